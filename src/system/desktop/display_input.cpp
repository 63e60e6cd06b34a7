// The keyboard's and the mouse's state, as the X server knows it. Only the main thread asks, over a connection of its own, and it asks
// in each pass of its queue. All others get the last answer, since the server may take long. An answer holds for a moment, since
// questions may come thousands of times a second.
#include <xcb/xcb.h>

#include <algorithm>
#include <cstdlib>
#include <memory>

#include "core/base/critical.h"
#include "core/base/thread_state.h"
#include "system/desktop/input_state.h"
#include "system/scheduler/systimer.h"

namespace {

template<class T> using Reply = std::unique_ptr<T, decltype(&std::free)>;

class DisplayInput {
public:
    DisplayInput()
        : m_display(xcb_connect(nullptr, nullptr))
    {
        if (xcb_connection_has_error(m_display))
            return;
        m_root = xcb_setup_roots_iterator(xcb_get_setup(m_display)).data->root;
        m_period = key_of('.');
    }

    InputState state()
    {
        constexpr double soon = 10;      // milliseconds
        if (double now = raw_time(); is_there() && now - m_asked > soon) {
            m_asked = now;
            m_state = ask();
        }
        return m_state;
    }

    void move_pointer(int32_t x, int32_t y)
    {
        if (!is_there())
            return;
        xcb_warp_pointer(m_display, XCB_NONE, m_root, 0, 0, 0, 0, int16_t(x), int16_t(y));
        xcb_flush(m_display);
        m_asked = 0;
    }

private:
    bool is_there() const { return m_root && !xcb_connection_has_error(m_display); }

    // The code of the first key that types a character, or 0.
    uint8_t key_of(uint32_t character)
    {
        auto* setup = xcb_get_setup(m_display);
        uint8_t first = setup->min_keycode;
        auto question = xcb_get_keyboard_mapping(m_display, first, uint8_t(setup->max_keycode - first + 1));
        Reply<xcb_get_keyboard_mapping_reply_t> reply(xcb_get_keyboard_mapping_reply(m_display, question, nullptr), std::free);
        if (!reply || !reply->keysyms_per_keycode)
            return 0;
        auto* begin = xcb_get_keyboard_mapping_keysyms(reply.get());
        auto* end = begin + xcb_get_keyboard_mapping_keysyms_length(reply.get());
        auto* found = std::find(begin, end, character);
        return found == end ? 0 : uint8_t(first + (found - begin) / reply->keysyms_per_keycode);
    }

    InputState ask()
    {
        auto keys_question = xcb_query_keymap(m_display);
        auto pointer_question = xcb_query_pointer(m_display, m_root);
        Reply<xcb_query_keymap_reply_t> keys(xcb_query_keymap_reply(m_display, keys_question, nullptr), std::free);
        Reply<xcb_query_pointer_reply_t> pointer(xcb_query_pointer_reply(m_display, pointer_question, nullptr), std::free);
        if (!keys || !pointer)
            return {};
        constexpr int buttons = XCB_KEY_BUT_MASK_BUTTON_1 | XCB_KEY_BUT_MASK_BUTTON_2 | XCB_KEY_BUT_MASK_BUTTON_3;
        auto is_on = [&](int mask) { return (pointer->mask & mask) != 0; };
        return {
            .ctrl = is_on(XCB_KEY_BUT_MASK_CONTROL),
            .shift = is_on(XCB_KEY_BUT_MASK_SHIFT),
            .alt = is_on(XCB_KEY_BUT_MASK_MOD_1),
            .caps_lock = is_on(XCB_KEY_BUT_MASK_LOCK),
            .right_button = is_on(XCB_KEY_BUT_MASK_BUTTON_3),
            .any = is_on(buttons) || std::any_of(keys->keys, keys->keys + 32, [](uint8_t down) { return down != 0; }),
            .period = (keys->keys[m_period / 8] >> m_period % 8 & 1) != 0,
            .x = pointer->root_x,
            .y = pointer->root_y,
        };
    }

    xcb_connection_t* m_display;
    xcb_window_t m_root = 0;
    uint8_t m_period = 0;
    double m_asked = 0;
    InputState m_state {};
};

DisplayInput& input()
{
    static DisplayInput& input = *new DisplayInput;
    return input;
}

CriticalRegion& region = *new CriticalRegion;      // for the last answer; a leaf. Other threads may ask until the very end.
InputState last_answer;

}

InputState display_inputstate()
{
    if (!on_main_thread()) {
        Locked lock(region);
        return last_answer;
    }
    auto answer = input().state();
    Locked lock(region);
    return last_answer = answer;
}
void display_movepointer(int32_t x, int32_t y) { input().move_pointer(x, y); }
