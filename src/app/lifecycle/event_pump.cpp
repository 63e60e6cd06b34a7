#include "app/lifecycle/event_pump.h"

#include <juce_events/juce_events.h>
#include <juce_events/native/juce_linux_EventLoopInternal.h>
#include <kiv/attribute.h>
#include <kiv/box.h>
#include <kiv/queue.h>
#include <kiv/scheduler.h>
#include <poll.h>
#include <signal.h>
#include <sys/eventfd.h>
#include <sys/signalfd.h>
#include <sys/timerfd.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <optional>
#include <thread>

#include "app/kiv/kiv_object.h"
#include "app/lifecycle/held_events.h"
#include "app/lifecycle/waiting.h"
#include "app/services/tracing.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/access.h"
#include "core/hooks.h"
#include "core/messages/to_application.h"
#include "graphics/drawing/display.h"
#include "system/events/event_context.h"
#include "system/events/later.h"
#include "system/scheduler/systimer.h"
#include "system/threads/threads.h"

namespace {

// ---- the timer -----------------------------------------------------------------------------------------------------------

std::atomic<bool> is_service_pending;
std::atomic<double> last_service = 0;
std::atomic<int> service_request = -1;      // the descriptor that wakes the loop, once the timer has been started

// Waits for its period on a thread of its own. There the main thread is only woken; a service that takes longer than the
// period finds one request waiting, not a heap of them.
class EventTimer {
public:
    EventTimer(int wake, int32_t milliseconds)
        : m_wake(wake)
        , m_timer(timerfd_create(CLOCK_MONOTONIC, TFD_CLOEXEC))
        , m_thread(start_thread([this] { run(); }))
    {
        timespec period { milliseconds / 1000, milliseconds % 1000 * 1000000 };
        itimerspec times { period, period };
        timerfd_settime(m_timer, 0, &times, nullptr);
    }
    ~EventTimer()
    {
        m_is_over = true;
        itimerspec at_once { {}, { 0, 1 } };
        timerfd_settime(m_timer, 0, &at_once, nullptr);
        m_thread.join();
        close(m_timer);
    }
    EventTimer(const EventTimer&) = delete;
    EventTimer& operator=(const EventTimer&) = delete;

private:
    void run()
    {
        uint64_t periods;
        while (read(m_timer, &periods, sizeof periods) == sizeof periods && !m_is_over)
            if (raw_time() - last_service > 1 && !is_service_pending.exchange(true))
                eventfd_write(m_wake, 1);
    }

    int m_wake;
    int m_timer;
    std::atomic<bool> m_is_over = false;
    std::thread m_thread;
};

std::optional<EventTimer> event_timer;

void serve(int wake)
{
    eventfd_t requests;
    eventfd_read(wake, &requests);
    if (event_timer)      // one request may be left from before it was stopped
        milf_idle();
    last_service = raw_time();
    is_service_pending = false;
    serve_held_events();      // JUCE's own loop, which runs for menus and dialogs, doesn't
}

// The descriptor that wakes the loop, registered once and kept: after a nested run JUCE may still call what was removed in it.
int wake_descriptor()
{
    static int wake = [] {
        display_init();      // JUCE's loop takes no descriptors before this
        int made = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
        juce::LinuxEventLoop::registerFdCallback(made, serve);
        return made;
    }();
    return wake;
}

// ---- the application object ------------------------------------------------------------------------------------------------

class ApplicationObject : public kiv::Object {
public:
    int32_t run()
    {
        int32_t own_depth = ++m_depth;
        wait_until([&] { return m_depth != own_depth; });
        if (is_quit_requested && m_depth == 0)      // it came in here, and ended only this
            juce::MessageManager::getInstance()->stopDispatchLoop();
        return 0;
    }

    int32_t quit(int32_t also_outside)
    {
        if (m_depth > 0)
            --m_depth;
        else if (also_outside)
            juce::MessageManager::getInstance()->stopDispatchLoop();
        return 0;
    }

    int32_t notify(t_symbol*, t_symbol* message, t_object* sender, t_object* attribute)
    {
        if (sender == sym::kiv->thing && changed_attribute(message, attribute) == sym::eventinterval)
            later<start_event_timer>();      // from any thread
        return 0;
    }

private:
    int32_t m_depth = 0;
};

// The signals that end the program, except those that its parent wants it to ignore.
const sigset_t& quit_signals()
{
    static const sigset_t found = [] {
        sigset_t signals;
        sigemptyset(&signals);
        for (int signal : { SIGINT, SIGTERM, SIGHUP }) {
            struct sigaction action;
            if (sigaction(signal, nullptr, &action) == 0 && action.sa_handler != SIG_IGN)
                sigaddset(&signals, signal);
        }
        return signals;
    }();
    return found;
}

}

void block_quit_signals()
{
    auto& signals = quit_signals();
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

void unblock_quit_signals()
{
    auto& signals = quit_signals();
    pthread_sigmask(SIG_UNBLOCK, &signals, nullptr);
}

void kivapplication_initclass()
{
    kiv::Class<ApplicationObject>("kivapplication", sym::nobox)
        .raw<&ApplicationObject::run>("run")
        .on<&ApplicationObject::quit>(to_application::quit)
        .raw<&ApplicationObject::notify>("notify");
    auto* application = kiv::make<ApplicationObject>();
    sym::kivapplication->thing = application;
    set_tracing_hooks();
    hooks.wait_for_user = [] {
        static_cast<ApplicationObject*>(sym::kivapplication->thing)->run();
        return !juce::MessageManager::getInstance()->hasStopMessageBeenSent();
    };
    if (sym::kiv->thing)
        object_attach_byptr(application, sym::kiv->thing);
}

void start_event_timer()
{
    constexpr int32_t usual_interval = 2, longest_interval = 1000;      // with a longer one nobody could set it back
    auto* kiv = sym::kiv->thing;
    int32_t interval = kiv ? object_attr_getlong(kiv, sym::eventinterval) : usual_interval;
    event_timer.reset();
    service_request = wake_descriptor();
    event_timer.emplace(service_request, std::clamp(interval, 1, longest_interval));
}

void stop_event_timer() { event_timer.reset(); }

void begin_new_services() { is_service_pending = false; }

void request_event_service()
{
    if (int wake = service_request; wake >= 0)
        eventfd_write(wake, 1);
}

void heed_quit_signals()
{
    auto& signals = quit_signals();
    if (!sigismember(&signals, SIGINT))
        signal(SIGINT, SIG_IGN);      // JUCE has a handler of its own
    static int descriptor = signalfd(-1, &signals, SFD_CLOEXEC | SFD_NONBLOCK);
    juce::LinuxEventLoop::registerFdCallback(descriptor, [](int fd) {
        signalfd_siginfo signal;
        if (read(fd, &signal, sizeof signal) == sizeof signal)
            typedmess(sym::kiv->thing, sym::quit, 0, nullptr);
    });
}

void dispatch_events(int longest_wait)
{
    EventContext context(EVENTCONTEXT_UNKNOWN, nullptr);      // painting, timers and gestures may all call boxes
    free_what_was_kept();
    using Loop = juce::LinuxEventLoopInternal;
    if (serve_held_events())
        longest_wait = 0;      // they may have ended the caller's loop
    std::vector<pollfd> sources;
    for (int descriptor : Loop::getRegisteredFds())
        sources.push_back({ descriptor, POLLIN, 0 });
    if (poll(sources.data(), sources.size(), longest_wait) <= 0)
        return;
    for (auto& source : sources)
        if (source.revents) {
            free_what_was_kept();      // before anybody opens the same again
            Loop::invokeEventLoopCallbackForFd(source.fd);
        }
}

void run_event_loop()
{
    constexpr int longest_wait = 100;      // for who is registered on another thread
    auto* loop = juce::MessageManager::getInstance();
    while (!loop->hasStopMessageBeenSent())
        dispatch_events(longest_wait);
    free_what_was_kept();
    loop->runDispatchLoop();      // what was posted before the end
}
