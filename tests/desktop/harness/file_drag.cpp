#include "desktop/harness/file_drag.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <cstdio>

#include "desktop/harness/input.h"
#include "desktop/harness/waiting.h"
#include "desktop/harness/x11.h"

namespace desktop {

namespace {

std::string list_of_addresses(const std::vector<std::string>& paths)
{
    std::string list;
    for (auto& path : paths) {
        list += "file://";
        for (unsigned char byte : path) {
            char written[4];
            std::snprintf(written, sizeof written, std::isalnum(byte) || byte == '/' || byte == '.' ? "%c" : "%%%02X", byte);
            list += written;
        }
        list += "\r\n";
    }
    return list;
}

class DragSource {
public:
    DragSource(Window target, const std::vector<std::string>& paths)
        : m_target(target.id)
        , m_list(list_of_addresses(paths))
    {
        XSetSelectionOwner(m_display, atom("XdndSelection"), m_window, CurrentTime);
    }
    ~DragSource() { XCloseDisplay(m_display); }

    long atom(const char* name) const { return long(XInternAtom(m_display, name, False)); }

    void send(const char* type, std::array<long, 4> data)
    {
        XEvent event { .xclient = { .type = ClientMessage, .window = m_target, .message_type = Atom(atom(type)), .format = 32 } };
        event.xclient.data.l[0] = long(m_window);
        std::ranges::copy(data, event.xclient.data.l + 1);
        XSendEvent(m_display, m_target, False, NoEventMask, &event);
    }

    // Hands out the list of files to whoever asks meanwhile.
    void wait_for_answer(const char* type)
    {
        wait_for(type, [&] {
            while (XPending(m_display)) {
                XEvent event;
                XNextEvent(m_display, &event);
                if (event.type == SelectionRequest)
                    serve(event.xselectionrequest);
                else if (event.type == ClientMessage && long(event.xclient.message_type) == atom(type))
                    return true;
            }
            return false;
        });
    }

private:
    void serve(const XSelectionRequestEvent& request)
    {
        XChangeProperty(m_display, request.requestor, request.property, request.target, 8, PropModeReplace,
            reinterpret_cast<const unsigned char*>(m_list.data()), int(m_list.size()));
        XEvent answer { .xselection = { .type = SelectionNotify,
                            .requestor = request.requestor,
                            .selection = request.selection,
                            .target = request.target,
                            .property = request.property,
                            .time = request.time } };
        XSendEvent(m_display, request.requestor, False, NoEventMask, &answer);
    }

    Display* m_display = XOpenDisplay(nullptr);
    ::Window m_window = XCreateSimpleWindow(m_display, DefaultRootWindow(m_display), 0, 0, 1, 1, 0, 0, 0);
    ::Window m_target;
    std::string m_list;
};

}

void drop_files(Window target, Point at, const std::vector<std::string>& paths)
{
    constexpr long version = 3 << 24;
    DragSource source(target, paths);
    move(at);
    source.send("XdndEnter", { version, source.atom("text/uri-list") });
    source.wait_for_answer("XdndStatus");      // JUCE answers the entry, too
    for (int x : { at.x - 2, at.x - 1, at.x }) {
        source.send("XdndPosition", { 0, x << 16 | at.y, CurrentTime, source.atom("XdndActionCopy") });
        source.wait_for_answer("XdndStatus");
    }
    source.send("XdndDrop", { 0, CurrentTime });
    source.wait_for_answer("XdndFinished");
    settle();
}

}
