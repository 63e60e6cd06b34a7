// Texts of the user interface in the user's language. English is the key; a text without a translation is its own.
#pragma once

#include <kiv/api.h>

KIV_BEGIN

t_symbol* gensym_tr(const char* text) noexcept;
const char* str_tr(const char* text) noexcept;
t_symbol* symbol_tr(t_symbol* s) noexcept;
int32_t sprintf_tr(char* buffer, const char* format, ...) noexcept KIV_FORMAT(2, 3);

KIV_END
