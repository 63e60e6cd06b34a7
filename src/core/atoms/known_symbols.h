// Names that the program's own code knows besides those of the interface: one line in program_symbols.def makes
// sym::willfree. They are there once the symbol table is.
#pragma once

#include <kiv/symbol.h>

namespace sym {
#define P(name, text) inline t_symbol* name;
#include "core/atoms/program_symbols.def"
#undef P
}

// "name"_sym is the symbol of that text, looked up once.
template<unsigned long Size> struct SymbolText {
    constexpr SymbolText(const char (&given)[Size])
    {
        for (unsigned long i = 0; i < Size; ++i)
            text[i] = given[i];
    }
    char text[Size];
};

template<SymbolText name> t_symbol* operator""_sym()
{
    static t_symbol* const symbol = gensym(name.text);
    return symbol;
}
