#include "app/application.h"

#include <kiv/post.h>
#include <kiv/scheduler.h>
#include <kiv/symbol.h>

#include <filesystem>

#include "app/eventpump.h"
#include "core/plugin.h"
#include "system/system.h"

// Plug-ins are loaded; they are the only documents that the program knows how to open.
static void open_document(const char* name)
{
    std::filesystem::path path = name;
    std::error_code failure;
    if (!std::filesystem::exists(path, failure)) {
        error("%s: no such file", name);
        return;
    }
    if (path.extension() != ".kve") {
        error("%s: can't open this kind of document", name);
        return;
    }
    load_plugin(std::filesystem::absolute(path).c_str(), gensym(path.stem().c_str()));
}

int run_application(std::span<const char* const> documents)
{
    sched_start();
    start_event_timer();
    for (auto* name : documents)
        open_document(name);
    run_event_loop();
    stop_event_timer();
    sched_stop();
    return 0;
}
