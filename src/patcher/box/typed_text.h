// What becomes of the text that the user has typed into a box.
#pragma once

#include <kiv/dictionary.h>
#include <kiv/jbox.h>

#include <span>

// Makes the box's atoms from a text. Where the patcher's arguments take the place of "#1" and the like, the text as it was
// typed is kept in the attribute "frozen_text".
void jbox_parsetext(t_jbox* b, const char* text);

// Words behind the name of a class that has a box of its own: "comment to do" is a comment that says "to do".
void add_typed_words(t_dictionary* d, std::span<t_atom> words);

void jbox_entertext(t_jbox* b);      // the same with the text field's text; a box without atoms stays as it is
