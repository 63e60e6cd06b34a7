// The project of a device that runs in the outside host. It has no document of its own: the device's patcher holds that under the key
// "project", and is itself the project's one item without a file. Outside the host there are none.
#pragma once

#include <kiv/dictionary.h>
#include <kiv/project.h>

#include <string>

#include "docs/projects/project.h"

inline constexpr const char* device_suffix = ".akvd";
std::string without_device_suffix(const std::string& name);

t_project* project_newdeviceproject(t_object* device_patcher, t_dictionary* document);

t_symbol* project_devicename(t_object* device_patcher);      // empty without one
