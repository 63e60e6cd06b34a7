// The mouse, the displays and the keys that are down. Places are pixels of the screen. Main thread only.
#pragma once

#include <kiv/surface.h>

// The modifiers that come with every mouse and key message. The Ctrl key sets two of them, and so does the right button.
enum {
    MODIFIER_COMMAND = 1,
    MODIFIER_SHIFT = 2,
    MODIFIER_CONTROL = 4,
    MODIFIER_ALT = 8,
    MODIFIER_LEFT_BUTTON = 16,
    MODIFIER_RIGHT_BUTTON = 32,
    MODIFIER_MIDDLE_BUTTON = 64,
    MODIFIER_POPUP = 128,
    MODIFIER_CAPS_LOCK = 256,
    MODIFIER_REPEATED = 512      // with keys only: held down, with each press after the first
};

// Key codes: a lower-case letter, any other character, or one of these.
enum {
    KEY_SPACE = -2,
    KEY_ESCAPE = -3,
    KEY_RETURN = -4,
    KEY_TAB = -5,
    KEY_DELETE = -6,
    KEY_BACKSPACE = -7,
    KEY_INSERT = -8,
    KEY_UP = -9,
    KEY_DOWN = -10,
    KEY_LEFT = -11,
    KEY_RIGHT = -12,
    KEY_PAGE_UP = -13,
    KEY_PAGE_DOWN = -14,
    KEY_HOME = -15,
    KEY_END = -16,
    KEY_F1 = -17,         // down to F16, -32
    KEY_PAD_0 = -33,      // down to 9, -42
    KEY_PAD_ADD = -43,
    KEY_PAD_SUBTRACT = -44,
    KEY_PAD_MULTIPLY = -45,
    KEY_PAD_DIVIDE = -46,
    KEY_PAD_SEPARATOR = -47,
    KEY_PAD_POINT = -48,
    KEY_PAD_EQUALS = -49,
    KEY_PAD_DELETE = -50,
    KEY_PLAY = -51,
    KEY_STOP = -52,
    KEY_FAST_FORWARD = -53,
    KEY_REWIND = -54
};

KIV_BEGIN

void jmouse_getposition_global(int32_t* x, int32_t* y) noexcept;
void jmouse_setposition_global(int32_t x, int32_t y) noexcept;
int32_t jmouse_setposition_view(t_object* view, double x, double y) noexcept;
int32_t jmouse_setposition_box(t_object* view, t_object* box, double x, double y) noexcept;      // from the box's corner

// The pointer's shape over a box in one view, or in all of them without a view; over the whole view without a box. 1 is the
// usual arrow, 0 none.
void jmouse_setcursor(t_object* view, t_object* box, int32_t type) noexcept;
void jmouse_setcursor_surface(t_object* view, t_object* box, t_jsurface* surface, int32_t xhotspot, int32_t yhotspot) noexcept;

// The whole display, or the part that panels leave free. Displays count from 0.
int32_t jmonitor_getnumdisplays(void) noexcept;
void jmonitor_getdisplayrect(int32_t workarea, int32_t index, t_rect* rect) noexcept;
void jmonitor_getdisplayrect_foralldisplays(int32_t workarea, t_rect* rect) noexcept;
void jmonitor_getdisplayrect_forpoint(int32_t workarea, t_pt pt, t_rect* rect) noexcept;

int32_t jkeyboard_getcurrentmodifiers(void) noexcept;      // as of the last event

KIV_END
