// The part of kiv/charset.h that is the program's own.
#pragma once

#include <kiv/charset.h>

// Makes the class "charset_converter". Everything else works without it.
void charset_init();

// The set that a text from a file is taken to be in. Text that is neither UTF-8 nor UTF-16 counts as "macroman".
t_symbol* charset_guess(int32_t length, const char* text);
