// What becomes of the text that the user has typed into a box.
#pragma once

#include <kiv/jbox.h>

// Makes the box's atoms from a text. Where the patcher's arguments take the place of "#1" and the like, the text as it was
// typed is kept in the attribute "frozen_text".
void jbox_parsetext(t_jbox* b, const char* text);

void jbox_entertext(t_jbox* b);      // the same with the text field's text; a box without atoms stays as it is
