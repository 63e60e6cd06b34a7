// File types and file kinds. A suffix gives a file's type, a code of four characters; types that belong together
// make a file kind, such as "audiofile". Lists of types are searched in their order, and with a count below 1 any type
// will do.
#pragma once

#include <kiv/path.h>

KIV_BEGIN

void fileformat_suffix(const char* name, char* suffix) noexcept;      // with its dot, or empty
int32_t fileformat_matchsuffix(const char* name, char* suffix, const uint32_t* types, int32_t count) noexcept;
int32_t fileformat_istextsuffix(const char* name) noexcept;
int32_t fileformat_stripsuffixfortypes(char* name, const uint32_t* types, int32_t count, int32_t flags) noexcept;
int32_t fileformat_suffixesfortype(uint32_t type, t_symbol** suffixes, int32_t* count) noexcept;

int32_t fileformat_gettype(
    int32_t count, const uint32_t* types, const char* name, t_pathid path, uint32_t* type, int32_t strict) noexcept;
int32_t fileformat_resolvetype(
    const char* name, t_pathid path, uint32_t* type, const uint32_t* types, int32_t count, int32_t strict) noexcept;

void fileformat_symtotype(t_symbol* s, uint32_t* type) noexcept;
void fileformat_typetosym(uint32_t type, t_symbol** s) noexcept;
int32_t typelist_contains(int32_t count, const uint32_t* types, uint32_t type) noexcept;

// The kind "file" is every other one. Types come as an array that the caller frees when `must_free` says so.
int32_t filekind_forfile(const char* name, uint32_t type, t_symbol** kind) noexcept;
int32_t filekind_getname(const char* name, t_pathid path, t_symbol** kind) noexcept;
void filekind_getkind(t_symbol* suffix, t_symbol** kind, t_symbol* type) noexcept;
int32_t filekind_getfiletypes(t_symbol* kind, int32_t* count, uint32_t** types, char* must_free) noexcept;

KIV_END
