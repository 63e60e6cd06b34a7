#define JUCE_GUI_BASICS_INCLUDE_XHEADERS 1
#include "app/keys/latin_keys.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <clocale>
#include <string_view>
#include <unordered_map>

#include <X11/XKBlib.h>

#include "app/keys/input_method.h"

namespace {

bool is_ascii(int32_t symbol) { return symbol > 0x20 && symbol < 0x7f; }
bool is_letter(int32_t symbol) { return (symbol >= 'a' && symbol <= 'z') || (symbol >= 'A' && symbol <= 'Z'); }

// Neither a dead key nor one like Return, which are the same in all alphabets.
bool is_character(int32_t symbol) { return symbol != 0 && (symbol < 0xfd00 || symbol > 0xffff); }

int32_t symbol_at(unsigned code, int group, bool is_shifted)
{
    return int32_t(XkbKeycodeToKeysym(juce::XWindowSystem::getInstance()->getDisplay(), KeyCode(code), group, is_shifted));
}

// Keys like Return lie in one group alone.
int32_t symbol_in(int group, KeyPlace key)
{
    auto symbol = symbol_at(key.code, group, key.is_shifted);
    return symbol == 0 ? symbol_at(key.code, 0, key.is_shifted) : symbol;
}

bool writes_latin(int group)
{
    constexpr unsigned last_code = 255;
    for (unsigned code = 0; code <= last_code; ++code)
        if (symbol_at(code, group, false) == 'a')
            return true;
    return false;
}

int32_t symbol_on_us_keyboard(KeyPlace key)
{
    constexpr unsigned first_code = 10;
    constexpr std::string_view keys = "1234567890-=  qwertyuiop[]  asdfghjkl;'` \\zxcvbnm,./";
    constexpr std::string_view shifted_keys = "!@#$%^&*()_+  QWERTYUIOP{}  ASDFGHJKL:\"~ |ZXCVBNM<>?";
    static_assert(keys.size() == shifted_keys.size());
    if (key.code < first_code || key.code - first_code >= keys.size() || keys[key.code - first_code] == ' ')
        return 0;
    return (key.is_shifted ? shifted_keys : keys)[key.code - first_code];
}

int32_t symbol_of_latin_layout(KeyPlace key)
{
    for (int group = 0; group < XkbNumKbdGroups; ++group)
        if (writes_latin(group))
            return symbol_in(group, key);
    return symbol_on_us_keyboard(key);
}

struct TypingKey {
    KeyCode code;
    int32_t latin;
};
std::unordered_map<int32_t, TypingKey> typing_keys;      // by the character that each has typed
int group_in_use;                                        // when the last key was pressed

}

// The signs of other alphabets' layouts lie elsewhere, and some where a Latin layout has a letter: Greek has a semicolon on Q.
int32_t latin_symbol(KeyPlace key)
{
    auto typed = symbol_in(key.group, key);
    if (!is_character(typed) || writes_latin(key.group))
        return typed;
    auto latin = symbol_of_latin_layout(key);
    return is_letter(latin) || (is_ascii(latin) && !is_ascii(typed)) ? latin : typed;
}

int32_t latin_letter(int32_t character)
{
    auto found = typing_keys.find(character);
    return found != typing_keys.end() && is_letter(found->second.latin) ? found->second.latin : character;
}

// ---- what JUCE asks of Xlib ---------------------------------------------------------------------------------------------------

// With Control, a letter types a control character, as it does on a Latin keyboard.
static int type_latin(int32_t latin, char* text)
{
    text[0] = is_letter(latin) ? char(latin & 0x1f) : char(latin);
    text[1] = 0;
    return 1;
}

// JUCE reads the result as UTF-8, but looks the key up in the user's locale, which may have another character set or may not be
// installed. It puts the locale back itself.
static int look_key_up(XKeyEvent* key, const char* text, int size, KeySym* symbol, XComposeStatus* status)
{
    auto* written = const_cast<char*>(text);
    if (key->keycode == 0) {
        *symbol = NoSymbol;
        return read_composed_letter(written, size);
    }
    std::setlocale(LC_CTYPE, "C.UTF-8");
    int length = XLookupString(key, written, size, symbol, status);
    group_in_use = XkbGroupForCoreState(key->state);
    auto latin = latin_symbol({ key->keycode, group_in_use, (key->state & ShiftMask) != 0 });
    if (key->state & ControlMask && is_ascii(latin) && !writes_latin(group_in_use)) {
        *symbol = KeySym(latin);
        length = type_latin(latin, written);
    }
    auto character = int32_t(*juce::CharPointer_UTF8(text));
    typing_keys[character < 0x20 ? latin : character] = { KeyCode(key->keycode), latin };
    return length;
}

// JUCE asks so for a key that types no character. It names the first group, whichever is in use.
static KeySym symbol_of_key(Display*, KeyCode code, unsigned, unsigned level)
{
    return KeySym(latin_symbol({ code, group_in_use, level != 0 }));
}

// JUCE asks whether a key is still held, and names what it has typed.
static KeyCode key_of_symbol(Display* display, KeySym symbol)
{
    auto found = typing_keys.find(int32_t(symbol));
    return found == typing_keys.end() ? XKeysymToKeycode(display, symbol) : found->second.code;
}

void look_keys_up_for_juce()
{
    auto* xlib = juce::X11Symbols::getInstance();
    xlib->xLookupString = look_key_up;
    xlib->xkbKeycodeToKeysym = symbol_of_key;
    xlib->xKeysymToKeycode = key_of_symbol;
}
