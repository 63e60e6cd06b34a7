// Where the state of the keyboard and the mouse comes from: whoever has windows sets it. Until then everything is up.
#pragma once

#include <cstdint>

struct InputState {
    bool ctrl;
    bool shift;
    bool alt;
    bool caps_lock;            // switched on
    bool right_button;
    bool any;                  // any key or button
    bool period;
    int32_t x, y;              // the mouse pointer on the screen
};

struct InputHooks {
    InputState (*state)() = [] { return InputState {}; };
    void (*move_pointer)(int32_t x, int32_t y) = [](int32_t, int32_t) { };
};

extern InputHooks input_hooks;
