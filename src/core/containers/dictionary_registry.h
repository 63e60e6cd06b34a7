// Dictionaries by name: what the program does with them beyond the interface.
#pragma once

#include <kiv/dictobj.h>
#include <kiv/outlet.h>

#include "core/atoms/atom.h"
#include "core/containers/dictionary.h"

// A copy of atoms on their way out, made under the lock of the dictionary that they come from and sent without it. One
// dictionary goes by its name, which it gets then if it has none, and lives until it has been received.
class OutgoingAtoms {
public:
    OutgoingAtoms(int32_t argc, const t_atom* argv);
    OutgoingAtoms(const OutgoingAtoms&) = delete;
    OutgoingAtoms& operator=(const OutgoingAtoms&) = delete;

    bool empty() const { return m_atoms.empty(); }
    t_word send(t_outlet* o, t_symbol* selector = nullptr);      // without one, as the message that they form
    void send_behind(t_outlet* o, const t_atom& key);            // a number begins a list

private:
    AtomList m_atoms;
    OwnedDictionary m_dictionary;
};
