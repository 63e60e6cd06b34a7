// The dictionary that stands for a box in a document, on the clipboard and in the undo history.
#include <kiv/attrargs.h>
#include <kiv/convenience.h>
#include <kiv/string.h>

#include <algorithm>
#include <span>
#include <vector>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/access.h"
#include "core/containers/dictionary.h"
#include "core/text/atom_text.h"
#include "core/text/evaluate.h"
#include "patcher/box/box.h"
#include "patcher/box/to_box.h"
#include "patcher/box/to_text_field.h"
#include "patcher/box/typed_text.h"
#include "patcher/document/references.h"
#include "patcher/document/saved_attributes.h"

// ---- writing --------------------------------------------------------------------------------------------------------

static void write_text(t_jbox* b, t_dictionary* d)
{
    if (!b->textatoms)
        return;
    auto text = WritingForEditor::keeps_text(b->patcher) ? typed_text(b) : box_text(b);
    if (!text.empty())
        dictionary_appendstring(d, sym::text, text.c_str());
}

// Older classes keep their state as messages, which are sent to the object when it is made again.
static void write_messages(t_jbox* b, t_dictionary* d)
{
    if (!isnewex(b) || !b->object || !to_box::save.is_answered_by(b->object))
        return;
    auto* messages = binbuf_new();
    to_box::save(b->object, messages);
    dictionary_appendbinbuf(d, sym::save, messages);
    object_free(messages);
}

static void write_field_text(t_jbox* b, t_dictionary* d)
{
    if (!b->textfield || b->textatoms || object_attr_getlong(b->textfield, sym::dontsave))
        return;
    auto* text = to_text_field::getptr(b->textfield);
    if (text && *text)
        dictionary_appendstring(d, sym::text, text);
}

// A box that no view has laid out yet passes on the counts that it was made with.
static void write_line_counts(t_jbox* b, t_dictionary* d)
{
    if (!b->textfield || object_attr_getlong(b->textfield, sym::dontsave))
        return;
    auto lines_in = [&](const t_rect& r) { return r.width > 0 && r.height > 0 ? lay_out_text(b, r.width, r.height).lines : 1; };
    auto counts =
        b->boxstate & 2 ? saved_layout(b) : SavedTextLayout { 0, lines_in(b->patching_rect), lines_in(b->presentation_rect) };
    if (counts.lines > 1)
        dictionary_appendlong(d, sym::linecount, counts.lines);
    if (counts.presentation_lines > 1)
        dictionary_appendlong(d, sym::presentation_linecount, counts.presentation_lines);
}

// Takes over a part of the dictionary, unless nothing is in it.
static void append_part(t_dictionary* d, t_symbol* key, t_dictionary* part)
{
    if (dictionary_getentrycount(part) > 0)
        dictionary_appenddictionary(d, key, part);
    else
        object_free(part);
}

// The attributes that the user has given to this box, and what a placeholder keeps for the box that it stands for.
static void write_own_attributes(t_jbox* b, t_dictionary* d)
{
    if (!own_attributes(b))
        return;
    auto own = own_attributes_of(b);
    auto* given = dictionary_new();
    write_marked(b, own, sym::instanceattr, given, b->patcher->imprint);
    append_part(d, sym::instance_attributes, given);
    if (b->bogus)
        write_marked(b, own, sym::bogus, d);
}

static void write_frozen_names(t_jbox* b, t_dictionary* d)
{
    if (!own_attributes(b))
        return;
    AtomList names;
    for (auto* a : shared_attributes_of(b))
        if (object_attr_getlong(a, sym::frozen) && !object_attr_getlong(a, sym::autofrozen))
            names.append(as_atom(a->name));
    if (names.size() > 0)
        dictionary_appendatoms(d, sym::frozen_box_attributes, names.size(), names.data());
}

OwnedDictionary take_from_extra(t_jbox* b, t_symbol* key)
{
    t_dictionary* d = nullptr;
    return OwnedDictionary(object_obex_lookup(b, key, &d) == 0 && d && object_obex_chuck(b, key) == 0 ? d : nullptr);
}

void note_typed_values(t_jbox* b, t_object* x, std::span<const t_atom> words)
{
    take_from_extra(b, sym::saved_object_attributes);
    auto is_attribute = [](auto& word) { return word.type == ATOM_SYMBOL && word.s->name[0] == '@'; };
    if (std::ranges::none_of(words, is_attribute))
        return;
    auto* values = dictionary_new();
    for (auto& word : words) {
        auto* name = is_attribute(word) ? gensym(word.s->name + 1) : sym::empty;
        ReceivedAtoms value;
        if (object_attr_get(x, name) && object_attr_getvalueof(x, name, &value.argc, &value.argv) == 0 && value.argc > 0
            && !holds_objects({ value.argv, size_t(value.argc) }))
            dictionary_appendatoms(values, name, value.argc, value.argv);
    }
    object_obex_store(b, sym::saved_object_attributes, values);
}

// What the text says already isn't saved beside it: "@interval #1" would mean nothing any more. What has changed since is, even if it is
// the default now.
static void write_object_attributes(t_jbox* b, t_object* x, t_dictionary* d)
{
    t_dictionary* typed = nullptr;
    object_obex_lookup(b, sym::saved_object_attributes, &typed);
    std::vector<t_attribute*> usual, changed;
    for (auto* a : shared_attributes_of(x)) {
        auto before = entry_atoms(typed, a->name);
        ReceivedAtoms value;
        if (!before.empty())
            object_attr_getvalueof(x, a->name, &value.argc, &value.argv);
        if (before.empty())
            usual.push_back(a);
        else if (!std::ranges::equal(before, std::span(value.argv, size_t(value.argc)), same_value))
            changed.push_back(a);
    }
    write_marked(x, usual, sym::save, d);
    write_marked(x, changed, sym::save, d, true);
}

// The object in an object box saves its own attributes, and may add to the box's dictionary. A patcher saves itself.
static void write_held_object(t_jbox* b, t_dictionary* d)
{
    auto* x = b->object;
    if (!isnewex(b) || !x || b->bogus || is_patcher(x))
        return;
    auto* saved = dictionary_new();
    write_object_attributes(b, x, saved);
    append_part(d, sym::saved_object_attributes, saved);
    to_box::appendtodictionary(x, d);
}

// The present value of a setting of the box's value.
static std::vector<t_atom> setting_of(t_jbox* b, t_symbol* key)
{
    ReceivedAtoms value;
    object_attr_getvalueof(object_attr_get(object_of(b), sym::valueof), key, &value.argc, &value.argv);
    return { value.argv, value.argv + value.argc };
}

// Pairs: a value that another document has given to the setting, and what stands for it in the box's own.
static kiv::Atoms values_from_outside(t_jbox* b, t_symbol* key)
{
    t_dictionary* given = nullptr;
    return object_obex_lookup(b, sym::_parameter_names, &given) == 0 ? entry_atoms(given, key) : kiv::Atoms();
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
    if (value.size() == 1)
        value[0] = value_in_file(values_from_outside(b, key), value[0]);
    t_dictionary* all_typed = nullptr;
    object_obex_lookup(b, sym::replaced_args, &all_typed);
    auto typed = entry_atoms(all_typed, key);
    if (typed.empty())
        return value;
    std::vector meant(typed.begin(), typed.end());
    for (auto& atom : meant)
        atom_substpoundarg(atom, b->patcher->arguments, '#', true, true);
    bool is_unchanged = std::ranges::equal(value, meant, same_value)
        || std::ranges::equal(value, entry_atoms(dictionary_in(all_typed, sym::valueof), key), same_value);
    if (is_unchanged)
        value.assign(typed.begin(), typed.end());
    return value;
}

void set_from_outside(t_jbox* b, t_symbol* key, const t_atom& in_file, const t_atom& present)
{
    t_dictionary* given = nullptr;
    if (object_obex_lookup(b, sym::_parameter_names, &given) != 0)
        object_obex_store(b, sym::_parameter_names, given = dictionary_new());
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
    if (!WritingForEditor::keeps_attributes())
        return;
    for (auto* key : { sym::replaced_args, sym::_parameter_names }) {
        t_dictionary* changed = nullptr;
        if (object_obex_lookup(b, key, &changed) != 0)
            continue;
        DictionaryWalk walk(changed);
        while (auto* entry = walk.next()) {
            auto value = setting_in_file(b, entry->key);
            if (entry->key == sym::valueof || std::ranges::equal(value, setting_of(b, entry->key), same_value))
                continue;
            if (is_usual_setting(b, entry->key, value))
                dictionary_deleteentry(settings, entry->key);
            else
                put_atoms(settings, entry->key, value);
        }
    }
}

// A parameter whose document doesn't name it gets its names once it is registered.
static void leave_out_empty_names(t_dictionary* settings)
{
    for (auto* key : { sym::parameter_longname, sym::parameter_shortname })
        if (t_symbol* name = nullptr; dictionary_getsym(settings, key, &name) == 0 && name == sym::empty)
            dictionary_deleteentry(settings, key);
}

// Writes the changed attributes of attributes, such as the range of a parameter. Only boxes with a value have them.
static void write_marks(t_jbox* b, t_dictionary* d)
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

static void write_symbol(t_dictionary* d, t_symbol* key, t_symbol* value)
{
    if (value && value != sym::empty)
        dictionary_appendsym(d, key, value);
}

void jbox_appendtodictionary(t_jbox* b, t_dictionary* d)
{
    if (!d)
        return;
    auto* real_class = object_attr_get(b, sym::realclass) ? object_attr_getsym(b, sym::realclass) : nullptr;
    dictionary_appendsym(d, sym::kivclass, real_class ? real_class : object_classname(b));
    write_symbol(d, sym::hint, object_attr_getsym(b, sym::hint));
    write_symbol(d, sym::annotation, object_attr_getsym(b, sym::annotation));
    write_symbol(d, sym::varname, b->varname);
    write_symbol(d, sym::prototypename, b->prototypename);
    write_text(b, d);
    write_field_text(b, d);
    write_line_counts(b, d);
    write_messages(b, d);

    write_marked(b, shared_attributes_of(b), sym::save, d, b->patcher->imprint);
    write_own_attributes(b, d);
    write_frozen_names(b, d);
    write_held_object(b, d);
    write_marks(b, d);
    to_box::jsave(object_of(b), b, d);
}

// ---- reading --------------------------------------------------------------------------------------------------------

// The copy owns the objects among the values.
static void add_own_attributes(t_jbox* b, t_dictionary* document)
{
    auto* d = dictionary_clone(document);
    object_obex_store(b, sym::instance_attributes, d);
    DictionaryWalk walk(d);
    while (auto* entry = walk.next()) {
        auto* name = entry->key;
        constexpr int32_t hidden = ATTR_FLAG_USER_NOGET | ATTR_FLAG_USER_NOSET;
        object_addattr(b, attribute_new(name->name, sym::atom, hidden | ATTR_FLAG_NODICT, nullptr, nullptr));
        t_atom one = as_atom(1);
        object_attr_addattr_atoms(b, name, "instanceattr", sym::long_, 0, 1, &one);
        AtomList value(static_cast<int32_t>(entry->atoms().size()), entry->atoms().data());
        object_attr_setvalueof(b, name, value.size(), value.data());
    }
}

// The settings of attributes, such as the range of a parameter.
static void keep_settings(t_jbox* b, t_dictionary* d)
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
        object_obex_store(b, sym::replaced_args, typed.release());
    object_obex_store(b, sym::saved_attribute_attributes, copy);
}

static void settle_settings(t_jbox* b)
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
    if (object_obex_lookup(b, sym::replaced_args, &typed) != 0)
        return;
    auto* settled = dictionary_new();
    DictionaryWalk walk(typed);
    while (auto* entry = walk.next())
        if (auto value = setting_of(b, entry->key); entry->key != sym::valueof)
            put_atoms(settled, entry->key, value);
    dictionary_appenddictionary(typed, sym::valueof, settled);
}

void take_saved_settings(t_jbox* b, t_dictionary* d)
{
    keep_settings(b, d);
    settle_settings(b);
}

// Settings that must wait until the box has all its attribute values are kept with the box, in a dictionary of their own.
void take_saved_attributes(t_jbox* b, t_dictionary* d)
{
    if (auto* own = dictionary_in(d, sym::instance_attributes))
        add_own_attributes(b, own);
    if (auto names = entry_atoms(d, sym::frozen_box_attributes); !names.empty()) {
        AtomList symbols;
        for (auto& name : names)
            symbols.append(as_atom(atom_getsym(&name)));
        auto* pending = dictionary_new();
        dictionary_appendatoms(pending, sym::frozen_box_attributes, symbols.size(), symbols.data());
        object_obex_store(b, sym::frozen_pendingattrs, pending);
    }
    keep_settings(b, d);
}

void settle_saved_attributes(t_jbox* b)
{
    if (auto pending = take_from_extra(b, sym::frozen_pendingattrs))
        for (auto& name : entry_atoms(pending.get(), sym::frozen_box_attributes))
            object_attr_freeze(b, atom_getsym(&name), 1);
    settle_settings(b);
}
