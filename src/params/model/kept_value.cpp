// Copying the values that parameters keep.
#include "params/model/kept_value.h"

#include "core/atoms/atom.h"

static std::vector<t_atom> independent_copy(std::span<const t_atom> atoms)
{
    std::vector<t_atom> copy(atoms.begin(), atoms.end());
    for (auto& atom : copy) {
        if (atom.type != ATOM_OBJECT)
            continue;
        auto* clone = atomisdictionary(&atom) ? dictionary_clone(reinterpret_cast<t_dictionary*>(atom.o)) : nullptr;
        if (clone)
            atom_setobj(&atom, clone);
        else
            atom = as_atom(atomisstring(&atom) ? atom_getsym(&atom) : sym::empty);
    }
    return copy;
}

KeptValue::KeptValue(std::span<const t_atom> atoms)
    : m_atoms(independent_copy(atoms))
{
}

KeptValue::~KeptValue()
{
    for (auto& atom : m_atoms)
        if (atom.type == ATOM_OBJECT)
            object_free(atom.o);
}

void KeptValue::append_to(t_dictionary* d, t_symbol* key) const
{
    auto copy = independent_copy(m_atoms);
    dictionary_appendatoms(d, key, int32_t(copy.size()), copy.data());
}

SharedValue keep_value(std::span<const t_atom> atoms) { return atoms.empty() ? nullptr : std::make_shared<KeptValue>(atoms); }
