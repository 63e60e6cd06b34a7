// The remote control's trace in the debugger output, switched by "debugipc".
#pragma once

#include <kiv/api.h>

#include <atomic>

inline std::atomic<bool> is_remote_log_on = false;

KIV_FORMAT(2, 3) void kivremote_log(int level, const char* format, ...);      // each level indents by two spaces
