#include "ui/input/x_selection.h"

#include <poll.h>
#include <sys/eventfd.h>

#include <algorithm>
#include <chrono>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

#include "system/threads/threads.h"

// Xlib's macros would spoil other headers, so these come last.
#include <X11/Xatom.h>
#include <X11/Xlib.h>

namespace juce {
extern ::Window juce_messageWindowHandle;
}

namespace {

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

constexpr size_t part_size = 200'000, largest_size = size_t(1) << 28;
constexpr auto longest_silence = 900ms, longest_transfer = 10000ms;

// A connection to the X server, with a window that is never shown.
struct Connection {
    Connection()
        : display(XOpenDisplay(nullptr))
    {
        if (!display)
            return;
        window = XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, 1, 1, 0, 0, 0);
        XSelectInput(display, window, PropertyChangeMask);
    }
    Atom atom(const char* name) const { return display ? XInternAtom(display, name, False) : None; }
    Window owner() const { return XGetSelectionOwner(display, clipboard); }

    Display* const display;
    Window window = None;
    const Atom clipboard = atom("CLIPBOARD"), targets = atom("TARGETS"), in_parts = atom("INCR"), utf8 = atom("UTF8_STRING"),
               plain_text = atom("text/plain;charset=utf-8"), png = atom("image/png");
};

// ---- serving --------------------------------------------------------------------------------------------------------

class SelectionOwner : Connection {
public:
    static SelectionOwner& instance()
    {
        static auto& made = *new SelectionOwner;
        return made;
    }

    bool own(SelectionKind kind, std::string bytes)
    {
        if (!display || m_wake < 0 || bytes.size() > largest_size)
            return false;
        std::call_once(m_started, [this] { start(); });
        std::lock_guard guard(m_lock);
        m_kind = kind;
        m_bytes = std::make_shared<const std::string>(std::move(bytes));
        XSetSelectionOwner(display, clipboard, window, CurrentTime);
        bool is_ours = owner() == window;
        eventfd_write(m_wake, 1);      // waiting for that answer may have read events
        return is_ours;
    }

    std::optional<std::string> bytes_if_owner(Window owner, SelectionKind kind)
    {
        std::lock_guard guard(m_lock);
        if (owner != window || !m_bytes)
            return {};
        return kind == m_kind ? *m_bytes : std::string();
    }

private:
    struct Transfer {
        Window requestor;
        Atom property, type;
        std::shared_ptr<const std::string> bytes;
        size_t sent;
        Clock::time_point last_step;
    };

    // A program may go while it is served, and Xlib would end ours for writing to its window.
    void start()
    {
        static XErrorHandler others =
            XSetErrorHandler([](Display* d, XErrorEvent* e) { return d == instance().display || !others ? 0 : others(d, e); });
        start_thread([this] {
            for (pollfd waited[] { { ConnectionNumber(display), POLLIN, 0 }, { m_wake, POLLIN, 0 } };;) {
                if (poll(waited, 2, -1) > 0 && waited[0].revents & (POLLHUP | POLLERR))
                    return;
                eventfd_t count;
                eventfd_read(m_wake, &count);
                take_events();
            }
        }).detach();
    }

    void take_events()
    {
        std::lock_guard guard(m_lock);
        for (XEvent event; XPending(display) > 0;) {
            XNextEvent(display, &event);
            if (event.type == SelectionRequest)
                answer(event.xselectionrequest);
            else if (event.type == PropertyNotify && event.xproperty.state == PropertyDelete)
                send_next_part(event.xproperty);
        }
        std::erase_if(m_transfers, [](auto& t) { return Clock::now() - t.last_step > 30s; });
    }

    std::vector<Atom> offered() const
    {
        if (!m_bytes || m_bytes->empty())
            return { targets };
        if (m_kind == SelectionKind::PNG)
            return { targets, png };
        if (std::ranges::all_of(*m_bytes, [](char c) { return (c & 0x80) == 0; }))
            return { targets, utf8, plain_text, XA_STRING };
        return { targets, utf8, plain_text };
    }

    void write(Window to, Atom property, Atom type, int bits, const void* values, size_t count)
    {
        XChangeProperty(
            display, to, property, type, bits, PropModeReplace, static_cast<const unsigned char*>(values), int(count));
    }

    void answer(const XSelectionRequestEvent& r)
    {
        Atom property = r.property != None ? r.property : r.target;
        std::erase_if(m_transfers, [&](auto& t) { return t.requestor == r.requestor && t.property == property; });
        if (auto types = offered(); std::ranges::find(types, r.target) == types.end()) {
            property = None;
        } else if (r.target == targets) {
            write(r.requestor, property, XA_ATOM, 32, types.data(), types.size());
        } else if (m_bytes->size() <= part_size) {
            write(r.requestor, property, r.target, 8, m_bytes->data(), m_bytes->size());
        } else {
            unsigned long size = m_bytes->size();
            XSelectInput(display, r.requestor, PropertyChangeMask);
            write(r.requestor, property, in_parts, 32, &size, 1);
            m_transfers.push_back({ r.requestor, property, r.target, m_bytes, 0, Clock::now() });
        }
        XEvent notice {};
        notice.xselection = { SelectionNotify, 0, True, display, r.requestor, r.selection, r.target, property, r.time };
        XSendEvent(display, r.requestor, False, NoEventMask, &notice);
    }

    // The receiver asks for each part by deleting the one before. An empty part is the last.
    void send_next_part(const XPropertyEvent& e)
    {
        auto t = std::ranges::find_if(m_transfers, [&](auto& t) { return t.requestor == e.window && t.property == e.atom; });
        if (t == m_transfers.end())
            return;
        size_t size = std::min(part_size, t->bytes->size() - t->sent);
        write(t->requestor, t->property, t->type, 8, t->bytes->data() + t->sent, size);
        t->sent += size;
        t->last_step = Clock::now();
        if (size == 0)
            m_transfers.erase(t);
    }

    const int m_wake = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    std::once_flag m_started;
    std::mutex m_lock;      // guards the connection and all that follows
    SelectionKind m_kind = SelectionKind::TEXT;
    std::shared_ptr<const std::string> m_bytes;
    std::vector<Transfer> m_transfers;
};

// ---- reading --------------------------------------------------------------------------------------------------------

std::string utf8_from_latin1(const std::string& latin)
{
    std::string text;
    for (unsigned char c : latin) {
        if (c >= 0x80)
            text += char(0xc0 | c >> 6);
        text += char(c >= 0x80 ? c & 0xbf : c);
    }
    return text;
}

class SelectionReader : public Connection {
public:
    static SelectionReader& instance()
    {
        static auto& made = *new SelectionReader;
        return made;
    }

    // One command asks several times, so an owner that has kept us waiting is left alone for a while.
    std::string read(SelectionKind kind)
    {
        Window holder = display ? owner() : None;
        if (holder == None || (holder == m_silent_owner && Clock::now() < m_deadline + 2s))
            return {};
        if (auto own = SelectionOwner::instance().bytes_if_owner(holder, kind))
            return *own;
        m_has_waited_in_vain = false;
        m_last_deadline = Clock::now() + longest_transfer;
        auto bytes = convert(kind == SelectionKind::PNG ? png : utf8);
        if (!bytes && kind == SelectionKind::TEXT && !m_has_waited_in_vain)
            bytes = utf8_from_latin1(convert(XA_STRING).value_or(""));
        m_silent_owner = m_has_waited_in_vain ? holder : None;
        return bytes.value_or("");
    }

private:
    // Each question has a window of its own, so that a late answer to one can't be taken for that to the next.
    std::optional<std::string> convert(Atom target)
    {
        m_receiver = XCreateSimpleWindow(display, window, 0, 0, 1, 1, 0, 0, 0);
        XSelectInput(display, m_receiver, PropertyChangeMask);
        XConvertSelection(display, clipboard, target, clipboard, m_receiver, CurrentTime);
        auto bytes = receive();
        XDestroyWindow(display, m_receiver);
        XFlush(display);
        return bytes;
    }

    std::optional<std::string> receive()
    {
        XEvent event;
        if (!wait_for(SelectionNotify, event) || event.xselection.property == None)
            return {};
        std::string bytes;
        if (take_property(bytes) != in_parts)
            return bytes;
        while (bytes.size() <= largest_size && wait_for(PropertyNotify, event)) {
            size_t before = bytes.size();
            if (event.xproperty.state == PropertyNewValue && take_property(bytes) != None && bytes.size() == before)
                return bytes;
        }
        return {};
    }

    // Each answer has its own time: on a busy machine a long text takes many. What has arrived counts, however late we look.
    bool wait_for(int type, XEvent& event)
    {
        m_deadline = std::min(Clock::now() + longest_silence, m_last_deadline);
        for (pollfd waited { ConnectionNumber(display), POLLIN, 0 }; Clock::now() < m_last_deadline;) {
            auto left = std::chrono::ceil<std::chrono::milliseconds>(m_deadline - Clock::now());
            if (XPending(display) > 0) {
                XNextEvent(display, &event);
                if (event.type == type && event.xany.window == m_receiver)
                    return true;
            } else if (left > 0ms) {
                poll(&waited, 1, int(left.count()));
            } else {
                break;
            }
        }
        m_has_waited_in_vain = true;
        return false;
    }

    // Appends the bytes that the owner has written, deletes them, and answers their type.
    Atom take_property(std::string& bytes)
    {
        Atom type = None;
        int bits = 0;
        unsigned long count = 0, left = 0;
        unsigned char* values = nullptr;
        XGetWindowProperty(
            display, m_receiver, clipboard, 0, largest_size / 4, True, AnyPropertyType, &type, &bits, &count, &left, &values);
        if (values && bits == 8 && left == 0)
            bytes.append(reinterpret_cast<char*>(values), count);
        if (values)
            XFree(values);
        return type;
    }

    Window m_receiver = None, m_silent_owner = None;
    Clock::time_point m_deadline, m_last_deadline;      // of the next answer, and of the whole transfer
    bool m_has_waited_in_vain = false;
};

}

bool own_selection(SelectionKind kind, std::string bytes) { return SelectionOwner::instance().own(kind, std::move(bytes)); }
std::string read_selection(SelectionKind kind) { return SelectionReader::instance().read(kind); }

bool is_selection_owned_by_juce()
{
    auto& reader = SelectionReader::instance();
    return reader.display && juce::juce_messageWindowHandle != None && reader.owner() == juce::juce_messageWindowHandle;
}
