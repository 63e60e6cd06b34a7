#include "patcher/document/saved_settings.h"

#include <kiv/attrargs.h>
#include <kiv/convenience.h>

#include <algorithm>
#include <span>
#include <utility>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/access.h"
#include "core/containers/dictionary.h"
#include "core/text/evaluate.h"
#include "patcher/box/box.h"
#include "patcher/document/references.h"
#include "patcher/document/saved_attributes.h"

// ---- what the box's own document says -------------------------------------------------------------------------------

// The present value of a setting of the box's value.
static std::vector<t_atom> setting_of(t_jbox* b, t_symbol* key)
{
    ReceivedAtoms value;
    object_attr_getvalueof(object_attr_get(object_of(b), sym::valueof), key, &value.argc, &value.argv);
    return { value.argv, value.argv + value.argc };
}

// Three dictionaries with values of settings stand with a box:
// - typed_settings: those that refer to the patcher's arguments, as they were typed
// - settled_settings: what these were when the box had all its values
// - settings_from_outside: pairs, a value that another document has given to the setting and what stands for it in the box's own
static kiv::Atoms kept_atoms(t_jbox* b, t_symbol* settings, t_symbol* key)
{
    t_dictionary* kept = nullptr;
    object_obex_lookup(b, settings, &kept);
    return entry_atoms(kept, key);
}

static t_atom value_in_file(kiv::Atoms pairs, const t_atom& present)
{
    for (size_t i = 0; i + 1 < pairs.size(); i += 2)
        if (same_value(pairs[i], present))
            return pairs[i + 1];
    return present;
}

std::vector<t_atom> setting_in_file(t_jbox* b, t_symbol* key)
{
    auto value = setting_of(b, key);
    if (value.size() == 1 && WritingForEditor::keeps_names_in_file())
        value[0] = value_in_file(kept_atoms(b, sym::settings_from_outside, key), value[0]);
    auto typed = kept_atoms(b, sym::typed_settings, key);
    if (typed.empty())
        return value;
    std::vector meant(typed.begin(), typed.end());
    for (auto& atom : meant)
        atom_substpoundarg(atom, b->patcher->arguments, '#', true, true);
    bool is_unchanged = std::ranges::equal(value, meant, same_value)
        || std::ranges::equal(value, kept_atoms(b, sym::settled_settings, key), same_value);
    if (is_unchanged)
        value.assign(typed.begin(), typed.end());
    return value;
}

void set_from_outside(t_jbox* b, t_symbol* key, const t_atom& in_file, const t_atom& present)
{
    t_dictionary* given = nullptr;
    if (object_obex_lookup(b, sym::settings_from_outside, &given) != 0)
        object_obex_store(b, sym::settings_from_outside, given = dictionary_new());
    auto former = entry_atoms(given, key);
    AtomList pairs;
    pairs.append(present);
    pairs.append(value_in_file(former, in_file));
    for (size_t i = 0; i + 1 < former.size(); i += 2)
        if (!same_value(former[i], present)) {
            pairs.append(former[i]);
            pairs.append(former[i + 1]);
        }
    dictionary_appendatoms(given, key, pairs.size(), pairs.data());
}

static bool is_usual_setting(t_jbox* b, t_symbol* key, const std::vector<t_atom>& value)
{
    ReceivedAtoms usual;
    object_attr_getvalueof(
        object_attr_get(object_attr_get(object_of(b), sym::valueof), key), sym::default_, &usual.argc, &usual.argv);
    return std::ranges::equal(value, std::span(usual.argv, size_t(usual.argc)), same_value);
}

// Settings that refer to the patcher's arguments do so again, and those that another document has given are the file's own.
static void write_settings_in_file(t_jbox* b, t_dictionary* settings)
{
    for (auto* key : { sym::typed_settings, sym::settings_from_outside }) {
        t_dictionary* changed = nullptr;
        if (object_obex_lookup(b, key, &changed) != 0)
            continue;
        DictionaryWalk walk(changed);
        while (auto* entry = walk.next()) {
            auto value = setting_in_file(b, entry->key);
            if (std::ranges::equal(value, setting_of(b, entry->key), same_value))
                continue;
            if (is_usual_setting(b, entry->key, value))
                dictionary_deleteentry(settings, entry->key);
            else
                put_atoms(settings, entry->key, value);
        }
    }
}

// ---- writing and reading --------------------------------------------------------------------------------------------

// A parameter whose document doesn't name it gets its names once it is registered.
static void leave_out_empty_names(t_dictionary* settings)
{
    for (auto* key : { sym::parameter_longname, sym::parameter_shortname })
        if (t_symbol* name = nullptr; dictionary_getsym(settings, key, &name) == 0 && name == sym::empty)
            dictionary_deleteentry(settings, key);
}

// Only boxes with a value have them.
void write_settings(t_jbox* b, t_dictionary* d)
{
    auto* x = object_of(b);
    if (!object_attr_get(x, sym::valueof))
        return;
    auto* all = dictionary_new();
    for (auto& attributes : { shared_attributes_of(x), own_attributes_of(x) })
        for (auto* a : attributes) {
            if (!object_attr_getlong(a, sym::attr_attr_save))
                continue;
            auto* marks = dictionary_new();
            write_marked(a, own_attributes_of(a), sym::save, marks);
            if (a->name == sym::valueof) {
                write_settings_in_file(b, marks);
                leave_out_empty_names(marks);
            }
            append_part(all, a->name, marks);
        }
    append_part(d, sym::saved_attribute_attributes, all);
}

void keep_settings(t_jbox* b, t_dictionary* d)
{
    auto* marks = dictionary_in(d, sym::saved_attribute_attributes);
    if (!marks)
        return;
    auto* copy = dictionary_clone(marks);
    auto& arguments = b->patcher->arguments;
    OwnedDictionary typed(dictionary_new());
    if (auto* value = dictionary_in(copy, sym::valueof)) {
        DictionaryWalk walk(value);
        while (auto* entry = walk.next()) {
            if (!have_references(entry->atoms()))
                continue;
            put_atoms(typed.get(), entry->key, entry_atoms(value, entry->key));
            if (has_arguments(b->patcher))
                dictionary_getatoms_poundargs(value, entry->key, int32_t(arguments.size()), arguments.data(), nullptr, nullptr);
        }
    }
    if (dictionary_getentrycount(typed.get()) > 0)
        object_obex_store(b, sym::typed_settings, typed.release());
    object_obex_store(b, sym::saved_attribute_attributes, copy);
}

void settle_settings(t_jbox* b)
{
    auto marks = take_from_extra(b, sym::saved_attribute_attributes);
    if (!marks)
        return;
    DictionaryWalk of_box(marks.get());
    while (auto* entry = of_box.next()) {
        t_dictionary* values = nullptr;
        auto* attribute = object_attr_get(object_of(b), entry->key);
        if (attribute && dictionary_getdictionary(marks.get(), entry->key, &values) == 0 && values)
            attr_dictionary_process(attribute, values);
    }

    t_dictionary* typed = nullptr;
    if (object_obex_lookup(b, sym::typed_settings, &typed) != 0)
        return;
    auto* settled = dictionary_new();
    DictionaryWalk walk(typed);
    while (auto* entry = walk.next()) {
        auto value = setting_of(b, entry->key);
        put_atoms(settled, entry->key, value);
    }
    object_obex_store(b, sym::settled_settings, settled);
}

void take_saved_settings(t_jbox* b, t_dictionary* d)
{
    keep_settings(b, d);
    settle_settings(b);
}
