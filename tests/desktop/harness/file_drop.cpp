#include "desktop/harness/file_drop.h"

#include <algorithm>
#include <initializer_list>

#include "desktop/harness/input.h"
#include "desktop/harness/waiting.h"
#include "desktop/harness/x11.h"

namespace desktop {

namespace {

Atom atom(const char* name) { return XInternAtom(connection(), name, False); }

void send(::Window target, const char* message, std::initializer_list<unsigned long> words)
{
    XEvent event { .xclient { .type = ClientMessage, .window = target, .message_type = atom(message), .format = 32 } };
    std::ranges::copy(words, event.xclient.data.l);
    XSendEvent(connection(), target, False, 0, &event);
}

// Waits until the target asks for what is dragged, and hands it the text.
void answer_request(::Window source, const std::string& text)
{
    XEvent asked;
    wait_for("the request for the dragged file",
        [&] { return XCheckTypedWindowEvent(connection(), source, SelectionRequest, &asked); });
    auto& request = asked.xselectionrequest;
    XChangeProperty(connection(), request.requestor, request.property, request.target, 8, PropModeReplace,
        reinterpret_cast<const unsigned char*>(text.data()), int(text.size()));
    XEvent answer { .xselection { .type = SelectionNotify,
        .requestor = request.requestor,
        .selection = request.selection,
        .target = request.target,
        .property = request.property,
        .time = request.time } };
    XSendEvent(connection(), request.requestor, False, 0, &answer);
}

}

void drop_file(const std::string& full_name, Window target, Point at)
{
    constexpr unsigned long protocol_version = 3;
    auto source = XCreateSimpleWindow(connection(), DefaultRootWindow(connection()), 0, 0, 1, 1, 0, 0, 0);
    XSetSelectionOwner(connection(), atom("XdndSelection"), source, CurrentTime);
    move(at);
    send(target.id, "XdndEnter", { source, protocol_version << 24, atom("text/uri-list") });
    send(target.id, "XdndPosition", { source, 0, unsigned(at.x << 16 | at.y), CurrentTime, atom("XdndActionCopy") });
    answer_request(source, "file://" + full_name + "\r\n");
    send(target.id, "XdndDrop", { source, 0, CurrentTime });
    wait_for("the end of the drop", [&] {
        XEvent event;
        return XCheckTypedWindowEvent(connection(), source, ClientMessage, &event)
            && event.xclient.message_type == atom("XdndFinished");
    });
    XDestroyWindow(connection(), source);
    settle();
}

}
