// Projects, as far as a host of devices needs them. Main thread only.
#pragma once

#include <kiv/jpatcher.h>

KIV_BEGIN

// Gives a device patcher an empty project with the device's name, such as "Echo.akvd"; it ends with the patcher. A patcher whose
// document holds a "project" gets that by itself. Null unless the host has bound "##is_host_Ostrin9##" to 1.
t_object* project_newfromdevice(t_symbol* name, t_jpatcher* device_patcher) noexcept;

KIV_END
