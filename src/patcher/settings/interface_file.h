// How the files in the folder "interfaces" are read, which hold the texts, menus and commands that users see: dictionaries
// within dictionaries, where whatever is not as expected is passed over.
#pragma once

#include <kiv/dictionary.h>

#include "core/atoms/known_symbols.h"
#include "patcher/model/patcher.h"

inline bool has_symbol(t_dictionary* d, t_symbol* key)
{
    auto atoms = entry_atoms(d, key);
    return atoms.size() == 1 && atoms[0].type == ATOM_SYMBOL;
}

// The empty symbol when it is something else, the fallback when it is not there.
inline t_symbol* symbol_in(t_dictionary* d, t_symbol* key, t_symbol* fallback = sym::empty)
{
    if (!dictionary_hasentry(d, key))
        return fallback;
    return has_symbol(d, key) ? entry_atoms(d, key)[0].s : sym::empty;
}

template<class Function> void each_dictionary(t_dictionary* d, t_symbol* key, Function function)
{
    for (auto& atom : entry_atoms(d, key))
        if (atomisdictionary(&atom))
            function(reinterpret_cast<t_dictionary*>(atom.o));
}
