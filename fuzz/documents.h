// The start of a target whose documents run, and so may leave windows open, such as the console.
#pragma once

#include <sanitizer/lsan_interface.h>

#include <cstdlib>

#include "graphics/drawing/display.h"
#include "support/support.h"

// Leaks are looked for before JUCE ends: it forgets the windows that are still open, and they would count as lost.
extern "C" int LLVMFuzzerInitialize(int*, char***)
{
    start_core();
    display_init();
    return std::atexit(__lsan_do_leak_check);
}
