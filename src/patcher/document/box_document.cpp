// The dictionary that stands for a box in a document, on the clipboard and in the undo history.
#include <kiv/convenience.h>

#include <algorithm>
#include <span>
#include <vector>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/access.h"
#include "core/containers/dictionary.h"
#include "patcher/box/box.h"
#include "patcher/box/to_box.h"
#include "patcher/box/to_text_field.h"
#include "patcher/box/typed_text.h"
#include "patcher/document/references.h"
#include "patcher/document/saved_attributes.h"
#include "patcher/document/saved_settings.h"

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
    auto counts = b->boxstate & BOX_NOT_LAID_OUT
        ? saved_layout(b)
        : SavedTextLayout { 0, lines_in(b->patching_rect), lines_in(b->presentation_rect) };
    if (counts.lines > 1)
        dictionary_appendlong(d, sym::linecount, counts.lines);
    if (counts.presentation_lines > 1)
        dictionary_appendlong(d, sym::presentation_linecount, counts.presentation_lines);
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
    write_settings(b, d);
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
