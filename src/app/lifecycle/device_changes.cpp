#include "app/lifecycle/device_changes.h"

#include <juce_events/juce_events.h>
#include <kiv/box.h>
#include <linux/netlink.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "system/events/event_context.h"
#include "system/scheduler/systimer.h"

namespace {

class Detector : juce::Timer {
public:
    explicit Detector(t_object* listener)
        : m_listener(listener)
    {
        all.push_back(this);
    }
    ~Detector() override { std::erase(all, this); }

    static void noticeChange()
    {
        for (auto* detector : all) {
            detector->m_last_change = raw_time();
            detector->startTimer(quiet_time);
        }
    }

private:
    static constexpr int quiet_time = 500;

    void timerCallback() override
    {
        stopTimer();
        if (double left = m_last_change + quiet_time - raw_time(); left > 0)      // JUCE's timers may come early
            return startTimer(int(left) + 1);
        if (!is_object(m_listener))
            return;
        EventContext context(EVENTCONTEXT_UNKNOWN, m_listener);
        object_method(m_listener, sym::devicechangedetected);      // may free this
    }

    static inline std::vector<Detector*> all;      // the main thread's
    t_object* m_listener;
    double m_last_change = 0;
};

void read_messages(int socket)
{
    char message[8192];
    sockaddr_nl sender {};
    for (;;) {
        socklen_t size = sizeof sender;
        ssize_t length = recvfrom(socket, message, sizeof message, 0, reinterpret_cast<sockaddr*>(&sender), &size);
        if (length >= 0 && sender.nl_pid == 0)      // other programs may send here, too
            hear_kernel({ message, size_t(length) });
        else if (length < 0 && errno == ENOBUFS)      // there were more than the socket could hold
            Detector::noticeChange();
        else if (length < 0 && errno != EINTR)
            return;
    }
}

// Subscribes to the kernel's device messages, once and for good. Where there are none, no change is ever reported.
void listen_to_kernel()
{
    [[maybe_unused]] static bool is_listening = [] {
        int made = socket(AF_NETLINK, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, NETLINK_KOBJECT_UEVENT);
        sockaddr_nl address {};
        address.nl_family = AF_NETLINK;
        address.nl_groups = 1;      // the kernel's own
        if (bind(made, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) {
            close(made);
            return false;
        }
        juce::initialiseJuce_GUI();      // JUCE's loop takes no descriptors before this
        juce::LinuxEventLoop::registerFdCallback(made, read_messages);
        return true;
    }();
}

class DetectorObject : public kiv::Object {
public:
    // The name was that of a hidden window.
    static DetectorObject* create(t_object* listener, const char*)
    {
        listen_to_kernel();
        return kiv::make<DetectorObject>(listener);
    }
    explicit DetectorObject(t_object* listener)
        : m_detector(listener)
    {
    }

private:
    Detector m_detector;
};

}

void hear_kernel(std::string_view message)
{
    if (message.starts_with("add@") || message.starts_with("remove@"))
        Detector::noticeChange();
}

void jdevicechangedetector_initclass() { kiv::Class<DetectorObject>("jdevicechangedetector", sym::nobox); }
