#include "patcher/document/saved_attributes.h"

#include <kiv/convenience.h>

#include <algorithm>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/access.h"
#include "core/classes/class.h"
#include "core/containers/dictionary.h"
#include "core/containers/hashtab.h"
#include "patcher/document/references.h"
#include "patcher/settings/defaults.h"

// ---- which ----------------------------------------------------------------------------------------------------------

std::vector<t_attribute*> shared_attributes_of(t_object* x)
{
    bool has_copies = own_attributes(x);
    std::vector<t_attribute*> found;
    for (auto* entry : entries(class_of(x)->attributes)) {
        auto* a = static_cast<t_attribute*>(read_shared(entry->value));
        found.push_back(has_copies ? object_attr_get(x, a->name) : a);
    }
    return found;
}

std::vector<t_attribute*> own_attributes_of(t_object* x)
{
    int32_t count = 0;
    t_symbol** names = nullptr;
    object_attr_getnames(x, &count, &names);
    std::vector<t_attribute*> found;
    for (int32_t i = 0; i < count; ++i)
        if (auto* a = object_attr_get(x, names[i]); a && !class_attr_get(object_class(x), names[i]))
            found.push_back(a);
    sysmem_freeptr(names);
    return found;
}

// ---- defaults -------------------------------------------------------------------------------------------------------

bool same_value(const t_atom& a, const t_atom& b)
{
    if (a.type == ATOM_OBJECT || b.type == ATOM_OBJECT)
        return a.type == b.type && a.o == b.o;
    if (a.type == ATOM_SYMBOL || b.type == ATOM_SYMBOL)
        return a.type == b.type && a.s == b.s;
    return atom_getfloat(&a) == atom_getfloat(&b);
}

static bool has_default_value(t_object* x, t_attribute* a)
{
    if (object_attr_get(a, sym::defaultname))
        return defaults_isdefault(x, a->name);
    if (!object_attr_get(a, sym::default_))
        return false;
    ReceivedAtoms usual, present;
    object_attr_getvalueof(a, sym::default_, &usual.argc, &usual.argv);
    object_attr_getvalueof(x, a->name, &present.argc, &present.argv);
    return std::equal(usual.argv, usual.argv + usual.argc, present.argv, present.argv + present.argc, same_value);
}

// ---- writing --------------------------------------------------------------------------------------------------------

// What the document refers to by "#1" is written so again, as far as it hasn't changed since.
static void take_references(t_attribute* a, ReceivedAtoms& value)
{
    ReceivedAtoms typed, settled;
    object_attr_getvalueof(a, sym::freezevalue, &typed.argc, &typed.argv);
    object_attr_getvalueof(a, sym::settledvalue, &settled.argc, &settled.argv);
    for (int32_t i = 0; typed.argc == value.argc && settled.argc == value.argc && i < value.argc; ++i)
        if (have_references({ &typed.argv[i], 1 }) && same_value(value.argv[i], settled.argv[i]))
            value.argv[i] = typed.argv[i];
}

// The objects among the values are copied: the dictionary may outlive the object, in the undo history.
static void write_value(t_object* x, t_attribute* a, bool is_frozen, t_dictionary* d)
{
    ReceivedAtoms value;
    bool is_reference = is_frozen && object_attr_getlong(a, sym::autofrozen);
    if (is_frozen && !is_reference)
        object_attr_getvalueof(a, sym::freezevalue, &value.argc, &value.argv);
    else
        object_attr_getvalueof(x, a->name, &value.argc, &value.argv);
    if (is_reference)
        take_references(a, value);
    if (value.argc <= 0)
        return;
    for (auto& atom : std::span(value.argv, size_t(value.argc)))
        clone_object_in(atom, a->name, "appendtodictionary");
    if (value.argc > 1 || object_classname(a) == sym::attr_offset_array)
        dictionary_appendatoms(d, a->name, value.argc, value.argv);
    else
        dictionary_appendatom(d, a->name, value.argv);
}

void write_marked(t_object* x, const std::vector<t_attribute*>& attributes, t_symbol* mark, t_dictionary* d, bool also_defaults)
{
    bool may_be_frozen = own_attributes(x);      // an attribute is frozen in a copy of the object's own
    for (auto* a : attributes) {
        bool is_frozen = may_be_frozen && object_attr_getlong(a, sym::frozen);
        bool is_wanted = object_attr_getlong(a, mark) || (is_frozen && mark == sym::save);
        if (is_wanted && (is_frozen || also_defaults || !has_default_value(x, a)))
            write_value(x, a, is_frozen, d);
    }
}

OwnedDictionary take_from_extra(t_jbox* b, t_symbol* key)
{
    t_dictionary* d = nullptr;
    return OwnedDictionary(object_obex_lookup(b, key, &d) == 0 && d && object_obex_chuck(b, key) == 0 ? d : nullptr);
}

void append_part(t_dictionary* d, t_symbol* key, t_dictionary* part)
{
    if (dictionary_getentrycount(part) > 0)
        dictionary_appenddictionary(d, key, part);
    else
        object_free(part);
}
