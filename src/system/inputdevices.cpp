#include "system/inputdevices.h"

#include <xcb/xcb.h>

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <vector>

namespace {

template<class T> using Reply = std::unique_ptr<T, decltype(&std::free)>;

// Its connection is kept, since the state is asked for again and again.
struct Devices {
    Devices()
    {
        if (xcb_connection_has_error(display))
            return;
        auto* setup = xcb_get_setup(display);
        root = xcb_setup_roots_iterator(setup).data->root;
        auto first = setup->min_keycode, count = uint8_t(setup->max_keycode - first + 1);
        Reply<xcb_get_keyboard_mapping_reply_t> map(
            xcb_get_keyboard_mapping_reply(display, xcb_get_keyboard_mapping(display, first, count), nullptr), std::free);
        if (!map)
            return;
        auto* symbols = xcb_get_keyboard_mapping_keysyms(map.get());
        for (int i = 0; i < count; ++i)
            if (symbols[i * map->keysyms_per_keycode] == '.')
                period = first + i;
    }

    xcb_connection_t* display = xcb_connect(nullptr, nullptr);
    xcb_window_t root = 0;
    int period = 0;      // its key's number; 0: none
};

}

InputState read_input_devices()
{
    static Devices devices;
    if (!devices.root || xcb_connection_has_error(devices.display))
        return {};
    auto pointer_question = xcb_query_pointer(devices.display, devices.root);
    auto keys_question = xcb_query_keymap(devices.display);
    Reply<xcb_query_pointer_reply_t> pointer(xcb_query_pointer_reply(devices.display, pointer_question, nullptr), std::free);
    Reply<xcb_query_keymap_reply_t> keys(xcb_query_keymap_reply(devices.display, keys_question, nullptr), std::free);
    if (!pointer || !keys)
        return {};
    auto has = [&](int bit) { return (pointer->mask & bit) != 0; };
    constexpr int buttons = XCB_KEY_BUT_MASK_BUTTON_1 | XCB_KEY_BUT_MASK_BUTTON_2 | XCB_KEY_BUT_MASK_BUTTON_3;
    bool any_key = std::any_of(std::begin(keys->keys), std::end(keys->keys), [](uint8_t eight) { return eight != 0; });
    return {
        .ctrl = has(XCB_KEY_BUT_MASK_CONTROL),
        .shift = has(XCB_KEY_BUT_MASK_SHIFT),
        .alt = has(XCB_KEY_BUT_MASK_MOD_1),
        .caps_lock = has(XCB_KEY_BUT_MASK_LOCK),
        .right_button = has(XCB_KEY_BUT_MASK_BUTTON_3),
        .any = any_key || has(buttons),
        .period = (keys->keys[devices.period / 8] >> devices.period % 8 & 1) != 0,
        .x = pointer->root_x,
        .y = pointer->root_y,
    };
}
