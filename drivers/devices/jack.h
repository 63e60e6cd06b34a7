// The clients of a JACK server as devices, each with as many channels as it has ports. The library is loaded when it is first
// needed, so that the program starts without it.
#pragma once

#include "device.h"

namespace devices {

extern const DeviceList jack_devices;

}
