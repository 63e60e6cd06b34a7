// Whether the object system, the pools and the scheduler post what they do: the "debug" message of the program turns it on.
#pragma once

#include <atomic>

inline std::atomic<bool> is_debugging = false;
