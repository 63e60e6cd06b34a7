// Texts as objects, for atoms and dictionaries that hold one too long or too fleeting to be a symbol.
#pragma once

#include <kiv/api.h>

KIV_BEGIN

t_string* string_new(const char* text) noexcept;
const char* string_getptr(t_string* x) noexcept;      // valid until the string changes
t_string* string_reserve(t_string* x, int32_t size) noexcept;
void string_append(t_string* x, const char* text) noexcept;
void string_chop(t_string* x, int32_t bytes) noexcept;

KIV_END
