#include "support/support.h"

#include <kiv/console.h>
#include <kiv/scheduler.h>

#include <cstdio>
#include <cstdlib>
#include <new>
#include <utility>

#include "core/base/post.h"
#include "core/classes/class.h"
#include "files/database/database.h"
#include "startup/startup.h"
#include "support/first_classes.h"
#include "system/os/shared_segment.h"
#include "ui/windows/window_change.h"

// No test depends on the settings of whoever runs it; some give themselves a folder of their own.
[[maybe_unused]] static const int has_no_settings = setenv("XDG_CONFIG_HOME", "/dev/null/none", 1);
// Nor does one fill their cache with the GL driver's shaders: the driver ignores HOME.
[[maybe_unused]] static const int has_own_cache = setenv("XDG_CACHE_HOME", P_tmpdir "/kivrt-test-cache", 1);

static std::vector<t_symbol*> first_classes;

std::vector<t_symbol*> classes_at_start() { return first_classes; }

void start_core()
{
    static bool is_running = false;
    if (!std::exchange(is_running, true)) {
        has_debugger_output = false;
        segment_owner = "test" + std::to_string(getpid());
        start_up();
        alignas(WindowChange) static char place[sizeof(WindowChange)];
        new (place) WindowChange;      // for good, or the last window to close would end the event loop for later tests
        pathcache_wait();              // a test ends without the tasks of quitting
        for (auto* c : classes_in_namespace(sym::box))
            first_classes.push_back(c->name);
        systimer_stop();      // tests turn the clocks themselves
        has_debugger_output = true;
    }
    jkivwindow_savepreferences();      // or the console that an earlier test has opened would take what is posted
    posted();
}

std::vector<std::string> posted()
{
    struct Reader : PostReader {
        void add_row(PostRow row) override { texts.push_back(std::move(row.text)); }
        bool add_to_last_row(const std::string& text) override
        {
            if (texts.empty())
                return false;
            texts.back() += ' ' + text;
            return true;
        }
        std::vector<std::string> texts;
    } reader;
    while (drain_posts(reader))
        ;
    return reader.texts;
}
