// What becomes of the text that the user has typed into a box.
#pragma once

#include <kiv/dictionary.h>
#include <kiv/jbox.h>

#include <span>
#include <string>

#include "core/text/atom_text.h"

// Makes the box's atoms from a text. Where the patcher's arguments take the place of "#1" and the like, the text as it was
// typed is kept in the attribute "frozen_text".
void jbox_parsetext(t_jbox* b, const char* text);
std::string typed_text(t_jbox* b);      // with "#1" where that was typed, unless a message has changed the text since

void forget_typed_text(t_jbox* b);      // the words stay as they are

inline int text_flags(const t_jbox* b) { return b->objecttext ? KEEP_COMMAS | KEEP_SEMICOLONS : 0; }

// The class that a user means who types that name, in any letters, when it has a box of its own. Null for others, and where a file in
// other letters is meant.
t_class* class_with_own_box(const t_jpatcher* p, t_symbol* name);

// Words behind the name of such a class: "comment to do" is a comment that says "to do".
void add_typed_words(t_dictionary* d, std::span<t_atom> words);

void jbox_entertext(t_jbox* b);      // the same with the text field's text; a box without atoms stays as it is
