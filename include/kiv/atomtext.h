// Atoms read from text and written as text. White space parts them, ";" and "," end a message, "$" and a digit stand
// for an argument, and double quotes or backslashes keep characters from all that.
#pragma once

#include <kiv/atom.h>

enum {
    ATOM_TEXT_PLAIN = 0x2,           // symbols as they are: what is written may not read back
    ATOM_TEXT_QUOTED = 0x4,          // every symbol between quotes
    ATOM_TEXT_COMMAS = 0x8,          // ", " between atoms
    ATOM_TEXT_ALL_ZEROS = 0x10,      // floats keep the zeros at their end
    ATOM_TEXT_TWELVE_DECIMALS = 0x20,
    ATOM_TEXT_TWO_DECIMALS = 0x40,
    ATOM_TEXT_AS_TYPED = 0x80      // floats without the traces of single precision: 33.3, not 33.299999
};

KIV_BEGIN

// Reads the next atom and moves the position; 0 at the end of the text. `token` is a buffer of 32768 bytes.
int32_t readatom(char* token, char** text, int32_t* position, int32_t length, t_atom* atom) noexcept;

const char* atom_string(const t_atom* atom) noexcept;      // valid until this thread's next call

// Writes into the caller's buffer, cut at `size`; without a buffer into a new one, which the caller frees with sysmem_freeptr.
int32_t atom_gettext(int32_t argc, const t_atom* argv, int32_t* size, char** text, int32_t flags) noexcept;
void atoms_totext(char* text, int32_t argc, const t_atom* argv) noexcept;      // checks no length: prefer atom_gettext

KIV_END
