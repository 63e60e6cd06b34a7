// What a key means as a shortcut, in a menu, or where single keys make boxes: the Latin letter that lies on it, also on a keyboard that
// types another alphabet. That is the letter of the layout in use, else of another one that the user has, else of a US keyboard.
#pragma once

#include <cstdint>

struct KeyPlace {
    unsigned code = 0;      // of the X server
    int group = 0;          // the layout in use
    bool is_shifted = false;
};

int32_t latin_symbol(KeyPlace key);      // as X names it

// Of the key that has typed this character last.
int32_t latin_letter(int32_t character);

// From now on JUCE hears of shortcuts with Latin letters, and knows which key is held whatever it types.
void look_keys_up_for_juce();
