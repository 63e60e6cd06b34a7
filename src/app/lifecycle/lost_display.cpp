#include "app/lifecycle/lost_display.h"

#include <X11/Xlib.h>
#include <unistd.h>

#include <cstdlib>
#include <utility>

#include "core/base/thread_state.h"
#include "files/io/file_dialogs.h"

static void (*save_first)();

// Xlib calls this on whatever thread has noticed the loss. The main thread is soon among them, and it alone can save.
static int end_program(Display*)
{
    while (!on_main_thread())
        pause();
    suppresses_dialogs = 1;
    if (auto* save = std::exchange(save_first, nullptr))
        save();
    _exit(EXIT_FAILURE);
}

void save_when_display_is_lost(void (*save)())
{
    save_first = save;
    XSetIOErrorHandler(end_program);
}
