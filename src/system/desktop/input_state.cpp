#include "system/desktop/input_state.h"

#include <kiv/inputstate.h>

#include "core/base/post.h"

InputHooks input_hooks;

static constexpr int32_t down = 0x8000;

int32_t CmdKeyDown() noexcept { return input_hooks.state().ctrl ? down : 0; }
int32_t ShiftKeyDown() noexcept { return input_hooks.state().shift ? down : 0; }
int32_t OptionKeyDown() noexcept { return input_hooks.state().alt ? down : 0; }
int32_t CtrlKeyDown() noexcept { return input_hooks.state().right_button ? down : 0; }
int32_t capslock_on() noexcept { return input_hooks.state().caps_lock; }
int32_t AnyKeyDown() noexcept { return input_hooks.state().any; }

int32_t IsKeyDown(int32_t code) noexcept
{
    switch (code) {
    case 0x37: return CmdKeyDown();
    case 0x38: return ShiftKeyDown();
    case 0x39: return capslock_on();
    case 0x3a: return OptionKeyDown();
    case 0x3b: return CtrlKeyDown();
    default: return 0;
    }
}

int32_t CurrentOptionKeysDown() noexcept
{
    auto state = input_hooks.state();
    return state.ctrl * 0x100 + state.shift * 0x200 + state.caps_lock * 0x400 + state.alt * 0x800 + state.right_button * 0x1000;
}

int32_t stopkeys_down() noexcept
{
    auto state = input_hooks.state();
    return state.ctrl && state.period;
}

void movecursor(uint32_t point) noexcept { input_hooks.move_pointer(int16_t(point >> 16), int16_t(point)); }

void wind_setcursor(int32_t cursor) noexcept
{
    static constexpr const char* names[] { "arrow", "wait", "edit", "hand", "cross", "pencil", "blank", "fourgrow", "twogrow",
        "diaggrow" };
    if (cursor >= 1 && cursor <= 10)
        post_bug("%scursor: not supported", names[cursor - 1]);
}
