#include <unistd.h>

#include <csignal>

#include "app/lifecycle/application.h"
#include "app/lifecycle/event_pump.h"
#include "core/base/post.h"
#include "core/base/sanitizers.h"
#include "startup/startup.h"
#include "system/os/crash_report.h"

int main(int count, char** arguments)
{
    if (!is_watched)      // whoever watches reports better
        install_crash_reports();
    block_quit_signals();
    signal(SIGPIPE, [](int) {});      // a library may write where nobody reads; programs that we start get the usual handler
    has_debugger_output = !isatty(STDERR_FILENO);
    is_console_mirrored = true;
    return run_application(Arguments(arguments + 1, arguments + count), { start_up, tear_down });
}
