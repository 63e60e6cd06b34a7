// What boxes do with their typed text besides the interface's calls.
#pragma once

#include <kiv/atombuf.h>

#include <span>
#include <string_view>

#include "core/text/atom_text.h"

// The atoms of a buffer; empty for a null pointer.
inline std::span<t_atom> atoms_in(t_atombuf* x) { return x ? std::span(x->atoms, size_t(x->count)) : std::span<t_atom>(); }
inline std::span<const t_atom> atoms_in(const t_atombuf* x) { return atoms_in(const_cast<t_atombuf*>(x)); }

// The flags are those of core/text/atom_text.h: KEEP_COMMAS and KEEP_SEMICOLONS for the text of object boxes.
t_atombuf* atombuf_parsetext(t_atombuf** x, std::string_view text, int flags);
int32_t atombuf_totext_flags(const t_atombuf* x, t_handle text, int32_t* size, int flags);

// As atom_substpoundarg for every atom; whether any has changed.
bool atombuf_substargs(t_atombuf* x, std::span<const t_atom> arguments, char marker, bool keep_unmatched);
