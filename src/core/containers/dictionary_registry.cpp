#include "core/containers/dictionary_registry.h"

#include <kiv/memory.h>
#include <kiv/post.h>

#include <algorithm>
#include <cstring>
#include <string>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/containers/held_dictionary.h"
#include "core/object/object_range.h"
#include "core/object/registry.h"

t_dictionary* dictobj_register(t_dictionary* d, t_symbol** name) noexcept
{
    if (!d || !name)
        return nullptr;
    if (!*name || *name == sym::empty)
        *name = symbol_unique();
    return static_cast<t_dictionary*>(object_register(sym::dictionary, *name, d));
}

int32_t dictobj_unregister(t_dictionary* d) noexcept { return object_unregister(d); }

t_dictionary* dictobj_findregistered_retain(t_symbol* name) noexcept
{
    auto* d = retain_registered(sym::dictionary, name);
    if (d && !object_classname_compare(d, sym::dictionary)) {
        object_release(d);
        return nullptr;
    }
    return static_cast<t_dictionary*>(d);
}

t_dictionary* dictobj_findregistered_clone(t_symbol* name) noexcept
{
    auto* d = dictobj_findregistered_retain(name);
    if (!d)
        return nullptr;
    auto* clone = dictionary_clone(d);
    dictobj_release(d);
    return clone;
}

int32_t dictobj_release(t_dictionary* d) noexcept { return d ? object_release(d) : 0; }

t_symbol* dictobj_namefromptr(t_dictionary* d) noexcept
{
    t_symbol* name = nullptr;
    object_findregisteredbyptr(nullptr, &name, d);
    return name;
}

int32_t dictobj_atom_safety(t_atom* atom) noexcept
{
    if (!atom || atom->type != ATOM_OBJECT)
        return 0;
    t_symbol* stand_in = sym::other_object;
    if (atomisdictionary(atom)) {
        auto* name = dictobj_namefromptr(static_cast<t_dictionary*>(atom->o));
        stand_in = name ? gensym(("(dictionary:" + std::string(name->name, strnlen(name->name, 242)) + ")").c_str())
                        : sym::dictionary_object;
    } else if (atomisatomarray(atom)) {
        stand_in = sym::atomarray_object;
    } else if (atomisstring(atom)) {
        stand_in = sym::string_object;
    }
    atom_setsym(atom, stand_in);
    return 1;
}

// ---- sending -----------------------------------------------------------------------------------------------------
OutgoingAtoms::OutgoingAtoms(int32_t argc, const t_atom* argv)
{
    if (argc == 1 && argv->type == ATOM_OBJECT && !argv->o)
        return;
    if (argc != 1 || !atomisdictionary(argv)) {
        m_atoms.append(argc, argv);
        for (auto& atom : m_atoms)
            dictobj_atom_safety(&atom);
        return;
    }
    m_dictionary = reference_to(static_cast<t_dictionary*>(argv->o));
    if (m_dictionary)
        m_atoms.append(as_atom(sym::dictionary));
}

// Looking for a name and giving one is one step, or two threads would each give their own.
static t_symbol* name_or_new_name(t_dictionary* d)
{
    Locked locked(d->lock);
    t_symbol* name = dictobj_namefromptr(d);
    if (!name)
        object_register(sym::dictionary, name = symbol_unique(), d);
    return name;
}

t_word OutgoingAtoms::send(t_outlet* o, t_symbol* selector)
{
    if (empty())
        return 0;
    if (m_dictionary)
        m_atoms.append(as_atom(name_or_new_name(m_dictionary.get())));
    t_word result = selector && selector != sym::empty ? outlet_anything(o, selector, m_atoms.size(), m_atoms.data())
                                                       : outlet_atoms(o, m_atoms.size(), m_atoms.data());
    return m_dictionary ? 0 : result;
}

void OutgoingAtoms::send_behind(t_outlet* o, const t_atom& key)
{
    if (key.type == ATOM_SYMBOL || empty())
        return void(send(o, key.s));
    m_atoms.append(key);
    std::rotate(m_atoms.begin(), m_atoms.end() - 1, m_atoms.end());
    send(o);
}

t_word dictobj_outlet_atoms(t_outlet* o, int32_t argc, t_atom* argv) noexcept { return OutgoingAtoms(argc, argv).send(o); }

// ---- writing through a path --------------------------------------------------------------------------------------
int32_t dictobj_key_parse(void* owner, t_dictionary* d, const t_atom* key, int32_t create, t_dictionary** found,
    t_symbol** last_key, int32_t* index) noexcept
{
    auto reference = reference_to(d);
    if (!reference || !key || !found || !last_key)
        return -1;
    KeyPath path(*key);
    if (index)
        path.take_index();
    HeldDictionary place(owner, std::move(reference));
    if (!place.find_place(path, create))
        return -1;
    if (index && path.index >= 0)
        *index = path.index;
    *found = place.get();
    *last_key = path.key;
    return 0;
}

// ---- comparing ---------------------------------------------------------------------------------------------------
// A float also holds the pattern's value only when it is the same to the last bit.
static bool is_same(const t_atom& a, const t_atom& b)
{
    return a.type == b.type && (a.type == ATOM_OBJECT || a.type == ATOM_SYMBOL ? a.s == b.s : a.l == b.l);
}

static bool conforms(std::span<const t_atom> pattern, std::span<const t_atom> candidate)
{
    if (candidate.empty())
        return false;
    if (!pattern.empty() && pattern[0].type == ATOM_SYMBOL && pattern[0].s == sym::times_sign)
        return true;
    return std::equal(pattern.begin(), pattern.end(), candidate.begin(), candidate.end(), is_same);
}

int32_t dictobj_validate(t_dictionary* validator, t_dictionary* candidate) noexcept
{
    if (!validator || !candidate)
        return 0;
    DictionaryWalk walk(validator);
    while (auto* entry = walk.next()) {
        AtomList pattern, value;
        read_atoms(validator, entry->key, pattern);
        if (!read_atoms(candidate, entry->key, value) || !conforms(pattern, value))
            return 0;
    }
    return 1;
}
