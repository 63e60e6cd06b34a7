// Why the program is about to crash, in words. Whoever reports the crash ends with them.
#pragma once

#include <string_view>

inline char crash_reason[1024] = "";      // empty when only the signal is known
inline bool are_crashes_reported = false;

void set_crash_reason(std::string_view text);
