// Symbols: one record for each text, so that two names are equal when their addresses are. A symbol is never moved and
// never freed. Real-time threads may look a known text up: that takes no lock.
#pragma once

#include <kiv/api.h>

struct t_symbol {
    const char* name;      // UTF-8
    t_object* thing;       // whoever is found under this name, or null
};

KIV_BEGIN

t_symbol* gensym(const char* text) noexcept;

// The two halves of gensym, for code that holds the table's lock between them. `bucket` means something only to them.
t_symbol* gensym_lookup(const char* text, int32_t* bucket) noexcept;
t_symbol* gensym_add(const char* text, int32_t bucket) noexcept;
void symbol_table_lock(void) noexcept;
void symbol_table_unlock(void) noexcept;

// A name that nobody has: "u" and nine digits. It may be given out again once it was released.
t_symbol* symbol_unique(void) noexcept;

int32_t symbol_count(void) noexcept;
int32_t symbolarray_sort(int32_t count, t_symbol** symbols) noexcept;

// While the context is on, a name that begins with exactly three dashes gets the context's number in their place.
int32_t utils_usecontext(int16_t flag) noexcept;
void utils_setcontext(t_word unused, int32_t context) noexcept;

void post_sym(void* x, t_symbol* s) noexcept;
void error_sym(void* x, t_symbol* s) noexcept;

extern t_symbol kiv_static_symbols[532];
extern t_symbol* kiv_common_symbols[1455];

// The record of common symbols: word 0 holds 500, word n the symbol of slot n.
t_symbol** common_symbols_gettable(void) noexcept;

KIV_END

#ifdef __cplusplus
// Names that the program knows, without a look-up: sym::bang, sym::attributes. Those of C++'s own words end in _.
namespace sym {

namespace place {
enum : int {
#define S(name, text) name,
#include <kiv/static_symbols.def>
#undef S
    count
};
}

#define S(name, text) inline constexpr t_symbol* name = &kiv_static_symbols[place::name];
#include <kiv/static_symbols.def>
#undef S

#define C(slot, name, text) inline constexpr t_symbol* const& name = kiv_common_symbols[slot];
#define T(slot, text)
#include <kiv/common_symbols.def>
#undef C
#undef T

}
#endif
