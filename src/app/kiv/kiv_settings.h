// Settings made by messages of the kiv object, for code in this layer and above.
#pragma once

#include <atomic>

inline std::atomic<bool> is_console_left_out_of_menubars = false;      // from the Window menu of the box "menubar"
