// Where the state of the keyboard and the mouse comes from: the display, unless a test has another answer.
#pragma once

#include <cstdint>

struct InputState {
    bool ctrl;
    bool shift;
    bool alt;
    bool caps_lock;      // switched on
    bool right_button;
    bool any;      // any key or button
    bool period;
    int32_t x, y;      // the mouse pointer on the screen
};

InputState display_inputstate();      // everything is up where there is no display
void display_movepointer(int32_t x, int32_t y);

struct InputHooks {
    InputState (*state)() = display_inputstate;
    void (*move_pointer)(int32_t x, int32_t y) = display_movepointer;
};

extern InputHooks input_hooks;
