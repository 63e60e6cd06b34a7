// Character sets. Text inside the system is UTF-8 in composed form; these calls bring it in and out, and walk it.
#pragma once

#include <kiv/api.h>

KIV_BEGIN

// New texts are blocks that the caller frees with sysmem_freeptr. Sets have the names "utf-8", "utf-16", "utf-16be",
// "utf-16le", "iso-8859-1", "us-ascii", "macroman", "ms-ansi" and "shift_jis".
int32_t charset_convert(
    t_symbol* from, const char* text, int32_t length, t_symbol* to, char** result, int32_t* result_length) noexcept;
uint16_t* charset_utf8tounicode(const char* text, int32_t* units) noexcept;
char* charset_unicodetoutf8(const uint16_t* text, int32_t units, int32_t* size) noexcept;
char* charset_macromantoutf8(int32_t length, const char* text, int32_t* result_length) noexcept;
t_symbol* charset_sym_macromantoutf8(t_symbol* s) noexcept;
int32_t charset_utf8normalize(const char* text, int32_t length, int32_t* size, char** result) noexcept;

int32_t charset_isvalidutf8(const char* text, int32_t length, int32_t* is_ascii) noexcept;
int32_t charset_utf8_count(const char* text, int32_t* bytes) noexcept;
char* charset_utf8_offset(const char* text, int32_t characters, int32_t* bytes) noexcept;

void* byteorder_swap64(void* bytes) noexcept;
void* byteorder_swap32(void* bytes) noexcept;

KIV_END
