// What the program does with atoms beyond the interface: comparing and copying them out, and lists of them for the length
// of a call.
#pragma once

#include <kiv/atom.h>
#include <kiv/memory.h>

#include <algorithm>
#include <array>
#include <span>
#include <type_traits>

#include "core/base/number.h"

inline const char* name_of(const t_symbol* s) { return s ? s->name : ""; }

// One plain value into an atom and back: integers, bytes (0 to 255), floats, symbols, objects, and atoms themselves.
template<class T> t_atom as_atom(T value)
{
    if constexpr (std::is_same_v<T, t_atom>)
        return value;
    else if constexpr (std::is_floating_point_v<T>)
        return { ATOM_FLOAT, { .f = static_cast<float>(value) } };
    else if constexpr (std::is_same_v<T, t_symbol*>)
        return { ATOM_SYMBOL, { .s = value } };
    else if constexpr (std::is_pointer_v<T>)
        return { ATOM_OBJECT, { .o = value } };
    else
        return { ATOM_LONG, { .l = value } };
}

template<class... Values> std::array<t_atom, sizeof...(Values)> atoms_of(Values... values) { return { as_atom(values)... }; }

template<class T> T atom_as(const t_atom& a)
{
    if constexpr (std::is_same_v<T, t_atom>)
        return a;
    else if constexpr (std::is_floating_point_v<T>)
        return atom_getfloat(&a);
    else if constexpr (std::is_same_v<T, t_symbol*>)
        return atom_getsym(&a);
    else if constexpr (std::is_pointer_v<T>)
        return atom_getobj(&a);
    else
        return static_cast<T>(atom_getlong(&a));
}

// The atoms of a caller; none where it counts less than one.
inline std::span<const t_atom> atoms_given(int32_t argc, const t_atom* argv) { return { argv, size_t(std::max(argc, 0)) }; }

// What a message or a setter was given: the symbol (or the text of a string) at this place, and whether it means "on".
inline t_symbol* symbol_at(std::span<const t_atom> atoms, size_t index)
{
    return index < atoms.size() ? atom_getsym(&atoms[index]) : sym::empty;
}
inline bool is_on(std::span<const t_atom> atoms) { return !atoms.empty() && atom_getlong(&atoms[0]) != 0; }

// The numbers that the atoms begin with; those that are missing stay as they are given.
template<size_t Count, class Number = double>
std::array<Number, Count> numbers_in(std::span<const t_atom> atoms, std::array<Number, Count> numbers = {})
{
    for (size_t i = 0; i < std::min(Count, atoms.size()); ++i)
        numbers[i] = atom_getfloat(&atoms[i]);
    return numbers;
}

// Whether both hold the same value. Objects never do; an integer equals a float with less than a thousandth behind it.
bool atom_isequal(const t_atom* a, const t_atom* b);

// A getter's answer goes into the caller's atoms, as far as they reach, or into new ones that the caller frees.
// atoms_reserve only finds that buffer, leaves its size in argc, and answers -2 or -4 when it can't.
int32_t atoms_reserve(int32_t* argc, t_atom** argv, int32_t count);
int32_t atoms_copyout(int32_t* argc, t_atom** argv, int32_t count, const t_atom* source);

// The atoms that a getter returns: pass it &argc and &argv, and it allocates them. They are freed with this struct.
struct ReceivedAtoms {
    ReceivedAtoms() = default;
    template<class Reader> explicit ReceivedAtoms(Reader read) { read(&argc, &argv); }
    ~ReceivedAtoms() { sysmem_freeptr(argv); }
    ReceivedAtoms(const ReceivedAtoms&) = delete;
    ReceivedAtoms& operator=(const ReceivedAtoms&) = delete;

    int32_t argc = 0;
    t_atom* argv = nullptr;
};

// Atoms for the length of a call; few of them need no memory of their own. Not for anything that is kept.
class AtomList {
public:
    AtomList() = default;
    explicit AtomList(int32_t size) { resize(size); }      // not cleared
    template<class T> AtomList(int32_t count, const T* values) { append(count, values); }
    ~AtomList();
    AtomList(const AtomList&) = delete;
    AtomList& operator=(const AtomList&) = delete;

    int32_t size() const { return m_size; }
    bool empty() const { return m_size == 0; }
    t_atom* data() { return m_atoms; }
    t_atom* begin() { return m_atoms; }
    t_atom* end() { return m_atoms + m_size; }
    t_atom& operator[](int32_t index) { return m_atoms[index]; }
    operator std::span<t_atom>() { return { m_atoms, static_cast<size_t>(m_size) }; }

    void resize(int32_t size);      // new atoms are not cleared
    void append(t_atom atom)        // the atom may be one of the list's own
    {
        resize(m_size + 1);
        m_atoms[m_size - 1] = atom;
    }
    template<class T> void append(int32_t count, const T* values)      // nothing when `values` is null
    {
        auto place = m_size;
        resize(m_size + (values ? std::max(count, 0) : 0));
        for (; place < m_size; ++place)
            m_atoms[place] = as_atom(*values++);
    }

private:
    static constexpr int32_t few = 16;

    t_atom* m_atoms = m_few;
    int32_t m_size = 0;
    int32_t m_capacity = few;
    t_atom m_few[few];
};
