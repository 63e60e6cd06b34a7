#include "system/desktop/other_windows.h"

#include <xcb/xcb.h>

#include <cstdlib>
#include <cstring>
#include <memory>
#include <vector>

namespace {

struct Disconnect {
    void operator()(xcb_connection_t* display) const { xcb_disconnect(display); }
};
using Display = std::unique_ptr<xcb_connection_t, Disconnect>;

template<class T> using Reply = std::unique_ptr<T, decltype(&std::free)>;

xcb_atom_t atom(xcb_connection_t* display, const char* name)
{
    auto request = xcb_intern_atom(display, false, uint16_t(std::strlen(name)), name);
    Reply<xcb_intern_atom_reply_t> reply(xcb_intern_atom_reply(display, request, nullptr), std::free);
    return reply ? reply->atom : xcb_atom_t(XCB_ATOM_NONE);
}

std::vector<uint32_t> property(xcb_connection_t* display, xcb_window_t window, const char* name)
{
    constexpr uint32_t most = 10000;
    auto request = xcb_get_property(display, false, window, atom(display, name), XCB_ATOM_ANY, 0, most);
    Reply<xcb_get_property_reply_t> reply(xcb_get_property_reply(display, request, nullptr), std::free);
    if (!reply || reply->format != 32)
        return {};
    auto* values = static_cast<const uint32_t*>(xcb_get_property_value(reply.get()));
    return { values, values + xcb_get_property_value_length(reply.get()) / 4 };
}

}

bool bring_process_to_front(int32_t id)
{
    Display display(xcb_connect(nullptr, nullptr));
    if (xcb_connection_has_error(display.get()))
        return false;
    xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(display.get())).data->root;
    for (auto window : property(display.get(), root, "_NET_CLIENT_LIST")) {
        if (property(display.get(), window, "_NET_WM_PID") != std::vector { uint32_t(id) })
            continue;
        constexpr uint32_t from_a_user = 2;
        xcb_client_message_event_t message = {};
        message.response_type = XCB_CLIENT_MESSAGE;
        message.format = 32;
        message.window = window;
        message.type = atom(display.get(), "_NET_ACTIVE_WINDOW");
        message.data.data32[0] = from_a_user;
        xcb_send_event(display.get(), false, root, XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT | XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY,
            reinterpret_cast<const char*>(&message));
        // The answer to any question shows that the message was taken: a display that sees us go may drop what it hasn't read.
        auto question = xcb_get_input_focus(display.get());
        return Reply<xcb_get_input_focus_reply_t>(xcb_get_input_focus_reply(display.get(), question, nullptr), std::free)
            != nullptr;
    }
    return false;
}
