// The record behind t_binbuf, whose atoms the program reads and changes directly.
#pragma once

#include <kiv/binbuf.h>
#include <kiv/box.h>

#include <cstdarg>
#include <string_view>
#include <vector>

#include "core/atoms/atom.h"

struct t_binbuf : kiv::Object {
    std::vector<t_atom> atoms;
};

// The values that binbuf_vinsert's format names.
void append_values(AtomList& message, const char* format, va_list values);

// Reads text of any character set behind the atoms. Where separators are not kept, they become symbols. False when there
// is no memory for it; the binbuf is empty then.
bool binbuf_read_text(t_binbuf* x, std::string_view text, bool keep_separators);

// Whether the binbuf begins as a patcher file does, with the name of somebody who is there.
bool binbuf_firstsym_issystem(const t_binbuf* x);

bool binbuf_is_table(const t_binbuf* x);      // whether it holds the numbers of a table
// Evaluates the binbuf, unless it is a table.
t_word binbuf_eval_unlesstable(t_binbuf* x, int32_t argc, const t_atom* argv);

// The integers behind a first symbol `name`, as int32_t. 1 when the atoms begin otherwise, -1 when there is no memory.
int32_t atoms_gethandle(std::span<const t_atom> atoms, t_symbol* name, t_handle* integers, int32_t* count);

void binbuf_initclass();
