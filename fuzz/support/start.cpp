// What every target begins with: the core, the display's stand-in, and no posted lines among the reports.
#include <sanitizer/lsan_interface.h>

#include <cstdlib>

#include "core/base/post.h"
#include "graphics/drawing/display.h"
#include "support/support.h"

// Leaks are looked for before JUCE ends: it forgets the windows that are still open, and they would count as lost.
extern "C" int LLVMFuzzerInitialize(int*, char***)
{
    start_core();
    has_debugger_output = false;
    display_init();
    return std::atexit(__lsan_do_leak_check);
}
