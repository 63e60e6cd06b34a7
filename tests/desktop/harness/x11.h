// The harness's own connection to the display, for what screen.h and input.h don't offer. Xlib's macros clash with GoogleTest,
// so a file that needs both includes this header last.
#pragma once

#include <X11/Xlib.h>

namespace desktop {

Display* connection();
void wait_for_manager();      // until the window manager has taken all events before

}
