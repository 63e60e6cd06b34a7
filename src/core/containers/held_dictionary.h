// A dictionary that this thread uses: it has a reference and the lock as long as this lives. Whatever may run a whole patch waits
// until the lock is gone: posting errors, which may have listeners, and freeing an object that was stored.
#pragma once

#include <kiv/symbol.h>

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "core/containers/dictionary.h"

t_symbol* key_in(const t_atom& atom);      // a word, or the digits of a whole number; null for what can't be a key

class HeldDictionary {
public:
    HeldDictionary(void* owner, OwnedDictionary d);      // the errors are the owner's
    ~HeldDictionary();
    HeldDictionary(const HeldDictionary&) = delete;
    HeldDictionary& operator=(const HeldDictionary&) = delete;

    t_dictionary* get() const { return m_dictionary.get(); }
    t_dictionary* operator->() const { return get(); }

    // Goes on to the dictionary inside in which the path ends, holding one after the other. Answers the name that is missing on
    // the way, or null.
    t_symbol* enter(const KeyPath& path, bool creates = false);

    // The same for a message that writes there, or asks about the place: false, with an error, when it can't be reached.
    bool find_place(const KeyPath& path, bool creates = false);

    // What stands at the end of the path, in its place: all atoms, or the one that the path's index names.
    std::span<t_atom> atoms_at(const KeyPath& path) const;

    void error(const char* format, ...) KIV_FORMAT(2, 3);
    void keep(const t_atom& value);      // keeps an object in the value alive until the unlock

private:
    OwnedDictionary make_inner(t_symbol* name);

    void* m_owner;
    OwnedDictionary m_dictionary;
    std::optional<Access> m_access;
    std::vector<std::string> m_errors;
    std::vector<t_object*> m_kept;
};
