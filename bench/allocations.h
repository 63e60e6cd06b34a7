// Counts the calls of malloc, for benchmarks of code that must not allocate. Under a sanitizer, which has a malloc of its own, the
// count stays 0.
#pragma once

#include <atomic>
#include <cstddef>

inline std::atomic<size_t> allocations;
