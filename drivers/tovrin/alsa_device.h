// The sound devices of this machine, through ALSA: "default", then those that ALSA lists.
#pragma once

#include "device.h"

namespace tovrin {

extern const DeviceList alsa_devices;

}
