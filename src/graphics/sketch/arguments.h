// The atoms of a message to a sketch, an image or a stroke. Any of them may be missing, and any number may be NaN or huge.
#pragma once

#include <kiv/atomarray.h>
#include <kiv/box.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <string_view>

#include "core/atoms/atom.h"

class Arguments {
public:
    Arguments(kiv::Atoms atoms)
        : m_atoms(atoms)
    {
    }

    kiv::Atoms atoms() const { return m_atoms; }
    Arguments from(size_t index) const { return m_atoms.subspan(std::min(index, m_atoms.size())); }
    bool has(size_t index) const { return index < m_atoms.size(); }
    bool is_number(size_t index) const
    {
        return has(index) && (m_atoms[index].type == ATOM_LONG || m_atoms[index].type == ATOM_FLOAT);
    }

    float number(size_t index, float absent = 0) const { return has(index) ? atom_getfloat(&m_atoms[index]) : absent; }
    int32_t integer(size_t index, int32_t absent = 0) const { return has(index) ? atom_getlong(&m_atoms[index]) : absent; }
    t_object* object(size_t index) const { return has(index) ? atom_getobj(&m_atoms[index]) : nullptr; }

    // The text of a symbol or string object; empty for any other atom.
    std::string_view word(size_t index, const char* absent = "") const
    {
        return has(index) ? atom_getsym(&m_atoms[index])->name : absent;
    }

    // The numbers that the atoms begin with; those that are missing stay as they are given.
    template<size_t Count, class Number = float> std::array<Number, Count> numbers(std::array<Number, Count> values = {}) const
    {
        return numbers_in(m_atoms, values);
    }

    // The object at that index when it is alive and of class T, else null.
    template<class T> T* instance(size_t index) const
    {
        auto* x = object(index);
        return x && object_class(x) == kiv::class_of<T> ? static_cast<T*>(x) : nullptr;
    }

private:
    kiv::Atoms m_atoms;
};

// Truncates toward zero, into a range that leaves 64-bit sums and products with a byte safe. NaN is 0.
inline int64_t truncated(double value)
{
    constexpr double limit = int64_t(1) << 40;
    return std::isnan(value) ? 0 : int64_t(std::clamp(value, -limit, limit));
}

inline int32_t saturated(int64_t value) { return int32_t(std::clamp<int64_t>(value, INT32_MIN, INT32_MAX)); }

// Answers a new list, which the caller frees.
template<class... Values> int32_t answer_list(t_atom* answer, Values... values)
{
    auto atoms = atoms_of(values...);
    return answer ? atom_setobj(answer, atomarray_new(int32_t(atoms.size()), atoms.data())) : -1;
}
