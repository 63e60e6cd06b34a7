// A box's value that outlives the call which brought it: an initial value, a stored one, one that waits in a restore. It never
// changes, so threads can share it. Strings have become symbols, dictionaries are its own copies, and no other object stays.
#pragma once

#include <kiv/dictionary.h>

#include <memory>
#include <span>
#include <vector>

class KeptValue {
public:
    explicit KeptValue(std::span<const t_atom> atoms);
    ~KeptValue();
    KeptValue(const KeptValue&) = delete;
    KeptValue& operator=(const KeptValue&) = delete;

    std::span<const t_atom> atoms() const { return m_atoms; }
    void append_to(t_dictionary* d, t_symbol* key) const;      // as an array, with further copies of the dictionaries

private:
    std::vector<t_atom> m_atoms;
};

using SharedValue = std::shared_ptr<const KeptValue>;

SharedValue keep_value(std::span<const t_atom> atoms);      // null without atoms
