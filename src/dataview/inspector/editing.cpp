#include "dataview/inspector/editing.h"

#include <kiv/convenience.h>
#include <kiv/post.h>
#include <kiv/window.h>

#include <algorithm>
#include <utility>

#include "core/containers/dictionary.h"
#include "core/object/object_range.h"
#include "patcher/box/box.h"
#include "patcherview/editing/clipboard.h"
#include "patcherview/editing/controller.h"
#include "system/events/event_context.h"

using Row = t_attreditor;

// A change may free any of the objects, which then leave the row's list.
static std::vector<t_object*> objects_of(Row* row) { return { row->objects().begin(), row->objects().end() }; }

static t_jpatcher* edited_patcher(t_object* x)
{
    if (is_patcher(x))
        return static_cast<t_jpatcher*>(x);
    auto* box = box_of(x);
    return box ? box->patcher : nullptr;
}

static t_jpatchercontroller* controller_for(t_object* x)
{
    auto* p = edited_patcher(x);
    return p && !p->is_being_freed ? controller_of(p) : nullptr;
}

// The history names boxes, and reaches the attribute of an object through the box that holds it. That fails, and the list is
// empty, when the box has an attribute of the same name.
static std::vector<t_object*> boxes_for_history(Row* row)
{
    std::vector<t_object*> boxes;
    for (auto* x : row->objects()) {
        auto* box = box_of(x);
        if (!box || (box != x && object_attr_get(box, row->name)))
            return {};
        boxes.push_back(box);
    }
    return boxes;
}

// ---- changing a value ---------------------------------------------------------------------------------------------------

static void mark_as_edited(Inspectees objects, bool is_edited)
{
    for (auto* x : objects)
        if (is_box(x))
            object_attr_setlong(x, sym::editactive, is_edited);
}

void t_inspector::begin_change(Row* row)
{
    end_change();
    if (!is_object(row))
        return;
    m_is_editing = true;
    row->keep_value_for_revert();
    if (boxtarget)
        mark_as_edited(inspected, true);
    m_transaction = boxtarget || is_patcher(row->first()) ? controller_for(row->first()) : nullptr;
    if (m_transaction) {
        object_retain(m_transaction);
        m_transaction->begin(transaction_label(boxtarget ? sym::attrchange : sym::patcherattrchange).c_str());
    }
}

static void jinspector_setattrvalue(Inspectees objects, t_symbol* name, kiv::Atoms value)
{
    for (auto* x : objects) {
        EventContext context(EVENTCONTEXT_UI, jpatcher_get_toppatcher(edited_patcher(x)));
        if (auto* controller = is_patcher(x) ? controller_for(x) : nullptr) {
            auto message = edits::setpatcherattr(name, value);
            controller->set_patcher_attribute(message.name, message.atoms);
        } else {
            object_attr_setvalueof(x, name, int32_t(value.size()), value.data());
        }
    }
}

void t_inspector::set_value(Row* row, kiv::Atoms value)
{
    if (!is_object(row))
        return;
    auto* name = row->name;
    auto boxes = boxtarget ? boxes_for_history(row) : std::vector<t_object*>();
    jwind_suppressfocus(1);
    if (auto* editor = boxes.empty() ? nullptr : controller_for(boxes[0])) {
        EventContext context(EVENTCONTEXT_UI, jpatcher_get_toppatcher(editor->patcher));
        AtomList atoms(int32_t(boxes.size()), boxes.data());
        editor->change_attribute(transaction_label(sym::attrchange), name, value, atoms);
    } else {
        jinspector_setattrvalue(objects_of(row), name, value);
        if (!boxtarget)
            object_notify(owner, sym::inspectorchange, name);
    }
    jwind_suppressfocus(0);
}

// The end of the transaction comes last: it may make the owner replace this box.
void t_inspector::end_change()
{
    if (!std::exchange(m_is_editing, false))
        return;
    if (boxtarget)
        mark_as_edited(inspected, false);
    auto* editor = std::exchange(m_transaction, nullptr);
    if (!editor)
        return;
    if (editor->is_editing() && !editor->open_group().elements.empty())
        for (auto* x : inspected)
            if (is_box(x))
                jbox_redraw(as_box(x));
    editor->end();
    object_release(editor);
}

void t_inspector::change(Row* row, std::vector<t_atom> value)
{
    EventContext context(EVENTCONTEXT_UI, this);
    begin_change(row);
    set_value(row, value);
    end_change();
    if (dv)
        jdataview_redrawcell(dataview(), sym::value, row);
}

void jinspector_freeze(Row* row, bool is_frozen)
{
    auto* name = row->name;
    for (auto* x : objects_of(row))
        object_attr_freeze(x, name, is_frozen);
    if (is_object(row))
        jdataview_redrawrow(row->inspector->dataview(), row);
}

// ---- instance attributes ------------------------------------------------------------------------------------------------

static bool is_in_use(t_inspector* inspector, t_symbol* name)
{
    return std::ranges::any_of(inspector->inspected, [=](auto* x) { return find_attribute(x, name).attribute != nullptr; });
}

static void add_to(t_object* x, t_symbol* name, kiv::Atoms value)
{
    t_atom one = as_atom(1);
    object_addattr(x, attribute_new(name->name, sym::atom, 0, nullptr, nullptr));
    object_attr_addattr_atoms(x, name, "instanceattr", sym::long_, 0, 1, &one);
    if (!value.empty())
        object_attr_setvalueof(x, name, int32_t(value.size()), value.data());
}

void add_instance_attribute(t_inspector* inspector)
{
    t_symbol* name = nullptr;
    do
        name = gensym(("untitled_attr_" + std::to_string(inspector->untitledcount++)).c_str());
    while (is_in_use(inspector, name));
    for (auto* x : std::vector(inspector->inspected))
        add_to(x, name, {});
    inspector->append_row(name);
    jdataview_showrow(inspector->dataview(), inspector->row_named(name));
}

void remove_instance_attribute(Row* row)
{
    if (!row->is_instance_attribute())
        return;
    for (auto* x : objects_of(row))
        object_deleteattr(x, row->name);
    row->inspector->remove_row(row->name);
}

// Each object keeps its own value under the new name.
void rename_instance_attribute(Row* row, t_symbol* name)
{
    if (name == row->name || !row->is_instance_attribute())
        return;
    if (name == sym::empty)
        return error("inspector: an attribute needs a name");
    if (is_in_use(row->inspector, name))
        return error("inspector: there is an attribute %s already", name->name);
    for (auto* x : objects_of(row)) {
        auto names = atoms_of(row->name, name);
        object_notify(x, sym::attr_renamed, names.data());
        auto value = attribute_value(x, row->name);
        add_to(x, name, value);
        object_deleteattr(x, row->name);
    }
    if (is_object(row))
        row->inspector->rename_row(row, name);
}

// ---- the clipboard ------------------------------------------------------------------------------------------------------

void copy_attribute(Row* row)
{
    auto *d = dictionary_new(), *attributes = dictionary_new();
    dictionary_appendattribute(attributes, row->name, row->name, row->first());
    dictionary_appenddictionary(d, sym::attributes, attributes);
    clipboard_setdictionary(d, false);
    object_free(d);
}

void paste_attribute(Row* row)
{
    auto* d = clipboard_dictionary();
    auto* attributes = dictionary_in(d, sym::attributes);
    if (attributes && is_object(row) && row->can_be_set()) {
        auto* name = row->name;
        auto objects = objects_of(row);
        std::optional<Transaction> transaction;
        if (auto* editor = controller_for(row->first())) {
            auto boxes = boxes_for_history(row);
            transaction.emplace(editor, transaction_label(sym::pasteattr));
            editor->record_attribute(name, boxes);
        }
        for (auto* x : objects)
            object_attr_setfromdictionary(attributes, x, name);
    }
    object_free(d);
}
