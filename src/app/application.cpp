#include "app/application.h"

#include <kiv/post.h>
#include <kiv/scheduler.h>

#include <cstdio>
#include <filesystem>
#include <string>

#include "app/eventpump.h"
#include "app/loader.h"
#include "app/overdrive.h"
#include "core/objectrange.h"
#include "files/filedialogs.h"
#include "files/names.h"
#include "files/preferences.h"
#include "patcher/defaults.h"
#include "patcher/patcher.h"
#include "system/system.h"

// Names are meant as the user's shell shows them; one that isn't there may be found in the search path.
static bool find_document(const char* given, char* name, t_pathid* path)
{
    std::error_code failure;
    auto full_name = std::filesystem::absolute(given, failure).lexically_normal();
    if (path_frompathname(full_name.c_str(), path, name) == 0 && *name && path_fileexists(name, *path))
        return true;
    return put_name(name, given) && locatefile_extended(name, path, nullptr, nullptr, 0) == 0;
}

static void open_document(const char* given)
{
    char name[name_size];
    t_pathid path = 0;
    if (!find_document(given, name, &path))
        cpost("Kiv: unable to open %s\n", given);
    else if (!open_file_bytype(name, path))
        error("%s: can't open this kind of document", given);
}

// Whoever watches or controls the program from outside starts it with words of its own.
static bool ends_documents(std::string_view argument)
{
    int number, end = 0;
    return argument == "/sms" || argument == "/nopaw"
        || (std::sscanf(argument.data(), "zud_%d%n", &number, &end) == 1 && size_t(end) == argument.size());
}

static void close_documents()
{
    for (auto* p : std::vector(shown_patchers))
        if (is_object(p))
            object_free(p);
}

static void save_settings()
{
    overdrive_forgetlocks();
    preferences_write();
    defaults_save();
    fileutils_write();
}

int run_application(std::span<const char* const> arguments)
{
    sched_start();
    start_event_timer();
    for (auto* argument : arguments) {
        if (ends_documents(argument))
            break;
        if (*argument != '-')
            open_document(argument);
    }
    run_event_loop();
    close_documents();
    stop_event_timer();
    save_settings();
    sched_stop();
    return 0;
}
