// What boxes do with their typed text besides the interface's calls.
#pragma once

#include <kiv/atombuf.h>

#include <span>
#include <string_view>

#include "core/atomtext.h"

inline std::span<t_atom> atoms_of(t_atombuf* x) { return { x->atoms, size_t(x->count) }; }
inline std::span<const t_atom> atoms_of(const t_atombuf* x) { return { x->atoms, size_t(x->count) }; }

// The flags are those of atomtext.h: KEEP_COMMAS and KEEP_SEMICOLONS for the text of object boxes.
t_atombuf* atombuf_parsetext(t_atombuf** x, std::string_view text, int flags);
int32_t atombuf_totext_flags(const t_atombuf* x, t_handle text, int32_t* size, int flags);

// As atom_substpoundarg for every atom; whether any has changed.
bool atombuf_substargs(t_atombuf* x, std::span<const t_atom> arguments, char marker, bool keep_unmatched);
