// The symbol table's own calls.
#pragma once

#include <kiv/symbol.h>

#include <string_view>

// Builds the table: the first start-up step, before any name can be interned.
void mess_init();

// For a text that lies within another one. There is no NUL in it.
t_symbol* gensym(std::string_view text);

// The symbol's text when message text may hold it as it stands: no quotes, escapes or separators, nothing that reads as a
// number or an argument. Else it is empty.
std::string_view plain_text_of(const t_symbol* s);

// Hands back a name made by symbol_unique whose last owner has gone. Other names are left alone.
void release_unique_name(t_symbol* name);

// The number that a dollar symbol's text begins with stands for an atom of the message; the rest of the text follows it.
t_symbol* symbol_expanddollar(int32_t argc, const struct t_atom* argv, t_symbol* s);
