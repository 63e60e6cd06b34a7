// What is asked of an attribute of any kind.
#pragma once

#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_attribute {

using kiv::Message;

inline constexpr Message<t_symbol*()> getname { sym::getname };
inline constexpr Message<int32_t()> getoffset { sym::getoffset };      // of its field in the object; 0: it has none

// The value that an object has, in one line: at most so many atoms and characters (0: all), as the flags of atoms_text say. Without a
// text it is made, and the caller frees it.
inline constexpr Message<t_word(void* x, int32_t* size, char** text, int32_t most_atoms, int32_t most_characters, int32_t flags)>
    gettext { sym::gettext };

// The atoms of a message that sets it, with a placeholder for each value. The answer is their number.
inline constexpr Message<t_word(void* x, int32_t* argc, t_atom** argv)> getformat { sym::getformat };

}
