// What messages of the kiv object have set, for those in this room and above who go by it.
#pragma once

#include <atomic>

inline std::atomic<bool> is_console_left_out_of_menubars = false;      // from the Window menu of the box "menubar"
