#include "app/lifecycle/application.h"

#include <juce_gui_basics/juce_gui_basics.h>
#include <kiv/attribute.h>
#include <kiv/console.h>
#include <kiv/window.h>

#include <cstdio>
#include <cstring>
#include <filesystem>
#include <optional>

#include "app/kiv/kiv_object.h"
#include "app/lifecycle/event_pump.h"
#include "app/lifecycle/foreground.h"
#include "app/lifecycle/lost_display.h"
#include "app/loading/loader.h"
#include "core/atoms/known_symbols.h"
#include "core/base/post.h"
#include "core/object/object_range.h"
#include "files/paths/names.h"
#include "graphics/drawing/display.h"
#include "patcher/model/patcher.h"
#include "system/events/later.h"

namespace {

// ---- the documents of a start -------------------------------------------------------------------------------------------

// Names are meant as the user's shell shows them; one that isn't there may be found in the search path.
bool find_document(const char* given, char* name, t_pathid* path)
{
    std::error_code failure;
    auto full_name = std::filesystem::absolute(given, failure).lexically_normal();
    if (path_frompathname(full_name.c_str(), path, name) == 0 && *name && path_fileexists(name, *path))
        return true;
    return put_name(name, given) && locatefile_extended(name, path, nullptr, nullptr, 0) == 0;
}

// Whoever started the program from a menu, or while another copy was running, sees only the console.
void report_missing(const char* given)
{
    if (!is_console_mirrored)
        cpost("Kiv: unable to open %s\n", given);
    error("Kiv: unable to open %s", given);
}

void open_document(const char* given)
{
    char name[name_size];
    t_pathid path = 0;
    if (find_document(given, name, &path))
        return open_chosen_file(name, path);
    AwaitedDocument awaited;
    report_missing(given);
}

// Whoever watches or controls the program from outside starts it with words of its own.
bool ends_documents(const std::string& argument)
{
    int number, end = 0;
    return argument == "/sms" || argument == "/nopaw"
        || (std::sscanf(argument.c_str(), "zud_%d%n", &number, &end) == 1 && size_t(end) == argument.size());
}

void open_documents(const Arguments& arguments)
{
    for (auto& argument : arguments) {
        if (ends_documents(argument) || is_quit_requested)
            break;
        if (!argument.starts_with('-'))
            open_document(argument.c_str());
    }
}

// The copy that runs already may have been started in another folder.
Arguments with_full_names(Arguments arguments)
{
    for (auto& argument : arguments) {
        std::error_code failure;
        if (auto full_name = std::filesystem::absolute(argument, failure);
            !argument.starts_with('-') && std::filesystem::exists(full_name, failure))
            argument = full_name.lexically_normal();
    }
    return arguments;
}

// Without a window that has menus the user could do nothing.
void show_console_if_needed()
{
    for (int32_t i = 0; i < jwind_getcount(); ++i)
        if (auto* window = jwind_getat(i); window && object_attr_getlong(window, sym::reallyhasmenu))
            return;
    jkivwindow_showfromactivewindow();
}

// A tooltip or a fading bubble would outlive the desktop that it is on.
void remove_temporary_windows()
{
    using Peer = juce::ComponentPeer;
    for (int i = Peer::getNumPeers(); --i >= 0;)
        if (auto* peer = Peer::getPeer(i); peer && peer->getStyleFlags() & Peer::windowIsTemporary)
            peer->getComponent().removeFromDesktop();
}

void close_documents()
{
    for (auto* p : std::vector(shown_patchers))
        if (is_object(p))
            object_free(p);
}

// ---- while it starts ----------------------------------------------------------------------------------------------------

// The start-up window, shown only when the start takes so long that the user might wonder.
class StartupWindow {
public:
    StartupWindow() { s_begin = juce::Time::getMillisecondCounter(); }
    ~StartupWindow() { s_window.reset(); }

    static void before_step(const char* name)
    {
        constexpr uint32_t noticeable = 300;
        static bool is_ready = false;      // the display may be opened once the windows' class has said how they look
        is_ready = is_ready || std::strcmp(name, "preferences_startup") == 0;
        if (!is_ready || s_window || juce::Time::getMillisecondCounter() - s_begin < noticeable)
            return;
        display_init();
        if (!has_display())
            return;
        s_window.emplace("Kiv is Starting Up", true);
        s_window->centreWithSize(300, 60);
        s_window->setVisible(true);
        juce::MessageManager::getInstance()->runDispatchLoopUntil(5);
    }

private:
    static inline uint32_t s_begin;
    static inline std::optional<juce::TopLevelWindow> s_window;
};

}

int run_application(const Arguments& arguments, const Sequences& sequences)
{
    if (auto status = hand_to_running_copy(with_full_names(arguments)))
        return *status;
    {
        StartupWindow window;
        sequences.start_up(window.before_step);
    }
    start_event_timer();
    watch_foreground();
    is_console_mirrored = !has_display();
    static auto* tear_down = sequences.tear_down;
    if (has_display())
        save_when_display_is_lost([] {
            stop_listening();
            tear_down();
        });
    heed_quit_signals();      // a document may ask the user something at once
    listen_to_later_starts(open_documents);
    open_documents(arguments);
    if (has_display())
        later<show_console_if_needed>();
    run_event_loop();
    stop_listening();
    close_documents();
    remove_temporary_windows();
    stop_event_timer();
    sequences.tear_down();
    return 0;
}
