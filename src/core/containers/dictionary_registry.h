// Dictionaries by name: what the program does with them beyond the interface.
#pragma once

#include <kiv/dictobj.h>
#include <kiv/outlet.h>

#include <string>
#include <vector>

#include "core/atoms/atom.h"

// Delays what may run a whole patch until a dictionary is unlocked: posting errors, which may have listeners, and freeing
// an object that was stored. Declare it before the lock.
class AfterLock {
public:
    explicit AfterLock(void* owner)
        : m_owner(owner)
    {
    }
    ~AfterLock();
    AfterLock(const AfterLock&) = delete;
    AfterLock& operator=(const AfterLock&) = delete;

    void error(const char* format, ...) KIV_FORMAT(2, 3);
    void keep(const t_atom& value);      // keeps an object in the value alive until the unlock

private:
    void* m_owner;
    std::vector<std::string> m_errors;
    std::vector<t_object*> m_kept;
};

// dictobj_key_parse for whoever has locked the dictionary.
int32_t find_place(AfterLock& after, t_dictionary* d, const t_atom& key, bool creates, t_dictionary** found, t_symbol** last_key,
    int32_t* index);

// A copy of atoms on their way out, made under the lock of the dictionary that they come from and sent without it. One
// dictionary goes by its name, which it gets now if it has none, and lives until it has been received.
class OutgoingAtoms {
public:
    OutgoingAtoms(int32_t argc, const t_atom* argv);
    ~OutgoingAtoms() { dictobj_release(m_dictionary); }
    OutgoingAtoms(const OutgoingAtoms&) = delete;
    OutgoingAtoms& operator=(const OutgoingAtoms&) = delete;

    bool empty() const { return m_atoms.empty(); }
    t_word send(t_outlet* o, t_symbol* selector = nullptr);      // without one, as the message that they form

private:
    AtomList m_atoms;
    t_dictionary* m_dictionary = nullptr;
};
