// Names that the program's own code knows besides those of the interface: one line in program_symbols.def makes
// sym::willfree. They are there once the symbol table is.
#pragma once

#include <kiv/symbol.h>

namespace sym {
#define P(name, text) inline t_symbol* name;
#include "core/atoms/program_symbols.def"
#undef P
}
