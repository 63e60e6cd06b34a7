// The sound devices of this machine, through ALSA: "default", then those that ALSA lists.
#pragma once

#include "device.h"

namespace devices {

extern const DeviceList alsa_devices;                // by ALSA's names; a device that is no card has two channels
extern const DeviceList described_alsa_devices;      // by the names that users read; each has all the channels that it takes

}
