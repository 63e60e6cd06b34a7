// What the program does with atoms beyond the interface: comparing and copying them out, and lists of them for the length
// of a call.
#pragma once

#include <kiv/atom.h>

#include <span>

// Whether both hold the same value. Objects never do; an integer equals a float with less than a thousandth behind it.
bool atom_isequal(const t_atom* a, const t_atom* b);

// The last step of every reader: into the caller's atoms as far as they reach, or into new ones that the caller frees.
int32_t atoms_copyout(int32_t* argc, t_atom** argv, int32_t count, const t_atom* source);

// Atoms for the length of a call; few of them need no memory of their own. Not for anything that is kept.
class AtomList {
public:
    AtomList() = default;
    explicit AtomList(int32_t size) { resize(size); }      // not cleared
    AtomList(int32_t count, const t_atom* atoms) { append(count, atoms); }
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
    void append(int32_t count, const t_atom* atoms);
    void append(const t_atom& atom) { append(1, &atom); }

private:
    static constexpr int32_t few = 16;

    t_atom* m_atoms = m_few;
    int32_t m_size = 0;
    int32_t m_capacity = few;
    t_atom m_few[few];
};
