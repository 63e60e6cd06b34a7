// Counts what code takes from the heap that must take nothing, such as all that runs on the audio thread. The system's own pools
// (kiv/memory.h) take their blocks from the kernel and aren't counted.
#pragma once

#include <cstddef>

size_t allocations();      // of this thread, since it began
