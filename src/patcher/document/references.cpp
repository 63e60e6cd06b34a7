#include "patcher/document/references.h"

#include <kiv/convenience.h>

#include <algorithm>
#include <cstring>
#include <span>
#include <vector>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/atoms/string.h"
#include "core/attributes/access.h"
#include "core/classes/class.h"
#include "core/containers/dictionary.h"
#include "core/text/atom_text.h"
#include "patcher/box/box.h"
#include "patcher/box/typed_text.h"
#include "patcher/document/saved_attributes.h"

bool has_arguments(const t_jpatcher* p)
{
    char itself[] = "#0";
    for (auto& argument : p->arguments) {
        if (argument.type != ATOM_SYMBOL || std::strcmp(argument.s->name, itself) != 0)
            return true;
        ++itself[1];
    }
    return false;
}

bool has_own_arguments(const t_jpatcher* p)
{
    return p->is_abstraction || (p->box && isbpatcher(p->box) && object_attr_getsym(p->box, sym::name) != sym::empty);
}

static bool may_refer(const t_atom& a)
{
    const char* text = a.type == ATOM_SYMBOL ? a.s->name : atomisstring(&a) ? plain_text(a) : "";
    return text[0] == '#' && text[1] >= '0' && text[1] <= '9';
}

static void freeze(t_jbox* b, t_symbol* name, int32_t argc, t_atom* argv)
{
    if (!object_attr_get(b, name))
        return;
    t_atom one = as_atom(1);
    object_attr_addattr_atoms(b, name, "frozen", sym::char_, 0, 1, &one);
    object_attr_addattr_atoms(b, name, "autofrozen", sym::char_, 0, 1, &one);
    object_attr_addattr_atoms(b, name, "freezevalue", sym::atom, 0, argc, argv);
}

bool holds_objects(std::span<const t_atom> atoms)
{
    return std::any_of(atoms.begin(), atoms.end(), [](auto& a) { return a.type == ATOM_OBJECT && !atomisstring(&a); });
}

bool have_references(std::span<const t_atom> atoms) { return !holds_objects(atoms) && std::ranges::any_of(atoms, may_refer); }

// Where there are no arguments, as when an abstraction's file itself is open, the references stay. The old values are kept under
// "replaced_args", for the next box.
void replace_references(t_jbox* b, t_dictionary* d)
{
    std::vector<t_symbol*> keys;
    DictionaryWalk walk(d);
    while (auto* entry = walk.next()) {
        if (entry->key != sym::text && have_references(entry->atoms()))
            keys.push_back(entry->key);
    }
    auto& arguments = b->patcher->arguments;
    t_dictionary* replaced = nullptr;
    for (auto* key : keys) {
        if (!has_arguments(b->patcher)) {
            AtomList typed;
            for (auto& atom : entry_atoms(d, key))
                typed.append(atomisstring(&atom) ? as_atom(atom_getsym(&atom)) : atom);
            freeze(b, key, typed.size(), typed.data());
            continue;
        }
        ReceivedAtoms old;
        if (!dictionary_getatoms_poundargs(d, key, int32_t(arguments.size()), arguments.data(), &old.argc, &old.argv))
            continue;
        if (!replaced)
            dictionary_appenddictionary(d, sym::replaced_args, replaced = dictionary_new());
        dictionary_appendatoms(replaced, key, old.argc, old.argv);
        freeze(b, key, old.argc, old.argv);
    }
}

void restore_replaced_arguments(t_dictionary* d)
{
    auto* replaced = dictionary_in(d, sym::replaced_args);
    if (!replaced)
        return;
    DictionaryWalk walk(replaced);
    while (auto* entry = walk.next()) {
        auto atoms = entry_atoms(replaced, entry->key);
        if (atoms.empty() || holds_objects(atoms))      // only in a document that has a "replaced_args" of its own
            continue;
        put_atoms(d, entry->key, atoms);
    }
    dictionary_deleteentry(d, sym::replaced_args);
}

// ---- afterwards -----------------------------------------------------------------------------------------------------

static bool is_reference(t_attribute* a) { return object_attr_getlong(a, sym::autofrozen); }

void references_settled(t_jbox* b)
{
    if (!own_attributes(b))      // an attribute is frozen in a copy of the box's own
        return;
    for (auto* a : shared_attributes_of(b))
        if (is_reference(a)) {
            ReceivedAtoms value;
            object_attr_getvalueof(b, a->name, &value.argc, &value.argv);
            object_attr_addattr_atoms(b, a->name, "settledvalue", sym::atom, 0, value.argc, value.argv);
        }
}

void stands_for_itself(t_jbox* b, t_symbol* name, int32_t count)
{
    auto* a = own_attributes(b) ? object_attr_get(b, name) : nullptr;
    if (!a || !is_reference(a))
        return;
    ReceivedAtoms typed, value;
    object_attr_getvalueof(a, sym::freezevalue, &typed.argc, &typed.argv);
    object_attr_getvalueof(b, name, &value.argc, &value.argv);
    std::copy_n(value.argv, std::min({ count, typed.argc, value.argc }), typed.argv);
    object_attr_setvalueof(a, sym::freezevalue, typed.argc, typed.argv);
}

void resolve_references(const std::vector<t_jbox*>& boxes, const std::vector<t_atom>& arguments)
{
    for (auto* b : boxes) {
        forget_typed_text(b);
        take_from_extra(b, sym::typed_settings);
        for (auto* a : own_attributes(b) ? shared_attributes_of(b) : std::vector<t_attribute*>())
            if (is_reference(a)) {
                object_attr_setlong(a, sym::autofrozen, 0);
                object_attr_setlong(a, sym::frozen, 0);
            }
        auto* p = as_patcher(b->object);
        if (!p || has_own_arguments(p))
            continue;
        p->arguments = arguments;
        resolve_references(p->boxes(), arguments);
    }
}

// ---- writing --------------------------------------------------------------------------------------------------------

bool WritingForEditor::keeps_text(const t_jpatcher* p) { return s_form != BY_PATCHER || p->save_frozen_text; }
