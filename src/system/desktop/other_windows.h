// Windows of other programs.
#pragma once

#include <cstdint>

// Asks the window manager to show the first window of that process in front. False when there is none, or no display.
bool bring_process_to_front(int32_t id);
