// Which keys and mouse buttons are down at this moment, and the mouse pointer. Without a display all of them are up.
#pragma once

#include <kiv/api.h>

KIV_BEGIN

// These functions answer 0x8000 while the key is down, else 0.
int32_t CmdKeyDown(void) noexcept;      // Ctrl
int32_t ShiftKeyDown(void) noexcept;
int32_t OptionKeyDown(void) noexcept;          // Alt
int32_t CtrlKeyDown(void) noexcept;            // the right mouse button
int32_t IsKeyDown(int32_t code) noexcept;      // 0x37, 0x38, 0x3A, 0x3B in the same order; 0x39 is Caps Lock and gives 1

// All modifiers at once: 0x100 Ctrl, 0x200 Shift, 0x400 Caps Lock, 0x800 Alt, 0x1000 the right mouse button.
int32_t CurrentOptionKeysDown(void) noexcept;

int32_t AnyKeyDown(void) noexcept;
int32_t capslock_on(void) noexcept;
int32_t stopkeys_down(void) noexcept;      // Ctrl and the period, which stop the scheduler

void movecursor(uint32_t point) noexcept;          // x in the high 16 bits, y in the low ones
void wind_setcursor(int32_t cursor) noexcept;      // kept for old plug-ins: says that it is gone

KIV_END
