#include <unistd.h>

#include "app/application.h"
#include "app/eventpump.h"
#include "core/post.h"
#include "core/sanitizers.h"
#include "startup/startup.h"
#include "system/crashreport.h"

int main(int count, char** arguments)
{
    if (!is_watched)      // whoever watches reports better
        install_crash_reports();
    block_quit_signals();
    has_debugger_output = !isatty(STDERR_FILENO);
    is_console_mirrored = true;
    return run_application(Arguments(arguments + 1, arguments + count), { start_up, tear_down });
}
