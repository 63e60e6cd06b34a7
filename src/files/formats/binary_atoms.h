// The binary form of old patchers: a 32-bit word, 2 or 3, and then atoms, each a byte with its type and its value,
// lowest byte first; type 0 ends them. A float has its size, 4 or 8, in front; a symbol is a text with a zero byte
// behind it.
#pragma once

#include <kiv/binbuf.h>
#include <kiv/path.h>

#include <span>
#include <string>
#include <string_view>
#include <vector>

std::string binary_of(std::span<const t_atom> atoms);

// Reads all atoms; false when the bytes are not of this form. Damage ends the reading and is posted.
bool read_binary_atoms(std::string_view bytes, std::vector<t_atom>& atoms);

// Whether the file is of this form, not the oldest one that nobody reads any more.
int32_t bf_checkfile(t_pathid path, const char* name, int32_t* is_newer);

// Builds what the file describes; answers the last message's result.
t_word bf_readfile(t_pathid path, const char* name, int32_t argc, const t_atom* argv);
