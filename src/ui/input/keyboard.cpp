#include "ui/input/keyboard.h"

#include "graphics/drawing/display.h"
#include "system/desktop/input_state.h"

using juce::KeyPress;
using juce::ModifierKeys;

int32_t modifiers_of(ModifierKeys modifiers)
{
    constexpr struct {
        int theirs;
        int32_t ours;
    } bits[] = {
        { ModifierKeys::ctrlModifier, MODIFIER_COMMAND | MODIFIER_CONTROL },
        { ModifierKeys::shiftModifier, MODIFIER_SHIFT },
        { ModifierKeys::altModifier, MODIFIER_ALT },
        { ModifierKeys::leftButtonModifier, MODIFIER_LEFT_BUTTON },
        { ModifierKeys::rightButtonModifier, MODIFIER_RIGHT_BUTTON | MODIFIER_POPUP },
        { ModifierKeys::middleButtonModifier, MODIFIER_MIDDLE_BUTTON },
    };
    int32_t result = input_hooks.state().caps_lock ? MODIFIER_CAPS_LOCK : 0;
    for (auto& bit : bits)
        if (modifiers.testFlags(bit.theirs))
            result |= bit.ours;
    return result;
}

int32_t jkeyboard_getcurrentmodifiers() noexcept { return modifiers_of(ModifierKeys::getCurrentModifiers()); }

int32_t jkeyboard_getmodifiers_realtime()
{
    display_init();
    return modifiers_of(ModifierKeys::getCurrentModifiersRealtime());
}

// JUCE's key codes for the special keys, from KEY_SPACE down.
static const std::vector<int>& special_keys()
{
    static const std::vector<int> keys { KeyPress::spaceKey, KeyPress::escapeKey, KeyPress::returnKey, KeyPress::tabKey,
        KeyPress::deleteKey, KeyPress::backspaceKey, KeyPress::insertKey, KeyPress::upKey, KeyPress::downKey, KeyPress::leftKey,
        KeyPress::rightKey, KeyPress::pageUpKey, KeyPress::pageDownKey, KeyPress::homeKey, KeyPress::endKey, KeyPress::F1Key,
        KeyPress::F2Key, KeyPress::F3Key, KeyPress::F4Key, KeyPress::F5Key, KeyPress::F6Key, KeyPress::F7Key, KeyPress::F8Key,
        KeyPress::F9Key, KeyPress::F10Key, KeyPress::F11Key, KeyPress::F12Key, KeyPress::F13Key, KeyPress::F14Key,
        KeyPress::F15Key, KeyPress::F16Key, KeyPress::numberPad0, KeyPress::numberPad1, KeyPress::numberPad2,
        KeyPress::numberPad3, KeyPress::numberPad4, KeyPress::numberPad5, KeyPress::numberPad6, KeyPress::numberPad7,
        KeyPress::numberPad8, KeyPress::numberPad9, KeyPress::numberPadAdd, KeyPress::numberPadSubtract,
        KeyPress::numberPadMultiply, KeyPress::numberPadDivide, KeyPress::numberPadSeparator, KeyPress::numberPadDecimalPoint,
        KeyPress::numberPadEquals, KeyPress::numberPadDelete, KeyPress::playKey, KeyPress::stopKey, KeyPress::fastForwardKey,
        KeyPress::rewindKey };
    return keys;
}

int32_t jkeyboard_keycode_tojuce(int32_t code)
{
    return code <= KEY_SPACE && code >= KEY_REWIND ? special_keys()[size_t(KEY_SPACE - code)] : code;
}

int32_t jkeyboard_keycode_fromjuce(int32_t code)
{
    auto& keys = special_keys();
    if (code == KeyPress::numberPadDelete)
        return KEY_DELETE;
    if (auto found = std::find(keys.begin(), keys.end(), code); found != keys.end())
        return KEY_SPACE - int32_t(found - keys.begin());
    return code >= 'A' && code <= 'Z' ? code + ('a' - 'A') : code;
}

int32_t jkeyboard_keypress_tokeycode(const KeyPress& key)
{
    int32_t ours = jkeyboard_keycode_fromjuce(key.getKeyCode());
    auto byte = [&]() -> int32_t {
        switch (ours) {
        case KEY_TAB: return 9;
        case KEY_PAGE_UP: return 11;
        case KEY_PAGE_DOWN: return 12;
        case KEY_END: return 4;
        case KEY_HOME: return 1;
        case KEY_LEFT: return 28;
        case KEY_UP: return 30;
        case KEY_RIGHT: return 29;
        case KEY_DOWN: return 31;
        case KEY_DELETE: return 127;
        }
        bool is_function_key = ours <= KEY_F1 && ours > KEY_F1 - 12;
        return is_function_key ? 16 : int32_t(key.getTextCharacter());
    }();
    auto modifiers = key.getModifiers();
    if (modifiers.isCtrlDown() && !modifiers.isAltDown()) {
        int32_t code = key.getKeyCode();
        int32_t control = code - (code >= 'a' && code <= 'z' ? 96 : 64);
        if (control >= 0 && control < 32)
            return control;
    }
    return byte;
}
