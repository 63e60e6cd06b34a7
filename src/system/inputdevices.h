// Asks the display's server which keys and buttons are down at this moment, without the user-interface library. Without a
// display everything is up.
#pragma once

#include "system/inputstate.h"

InputState read_input_devices();
