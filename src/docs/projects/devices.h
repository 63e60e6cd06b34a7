// The project of a device that runs in the outside host. It has no document of its own: the device's patcher holds that under the key
// "project", and is itself the project's one item without a file. Outside the host there are none.
#pragma once

#include <kiv/dictionary.h>
#include <kiv/project.h>

#include <optional>
#include <string>

#include "docs/projects/project.h"

inline constexpr const char* device_suffix = ".akvd";
std::string without_device_suffix(const std::string& name);

t_project* project_newdeviceproject(t_object* device_patcher, t_dictionary* document);

// The device's file up to the end of its patcher. Nothing when it can't be read, or has no patcher near its beginning.
std::optional<std::string> project_devicebytes(t_project* x);
