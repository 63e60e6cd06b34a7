#include "dataview/inspector/commands.h"

#include <kiv/console.h>
#include <kiv/menus.h>

#include <cstdio>
#include <functional>

#include "core/atoms/atom.h"
#include "core/object/object_range.h"
#include "core/text/translation.h"
#include "dataview/inspector/editing.h"
#include "patcher/box/box.h"
#include "patcherview/editing/clipboard.h"
#include "patcherview/editing/controller.h"

t_attreditor* selected_row(const InspectorWindow& w) { return w.inspector ? w.inspector->selected_row() : nullptr; }

void forward_command(t_object* view, t_symbol* name)
{
    t_atom unread;
    object_method_typed(view, name, 0, nullptr, &unread);
}

bool is_enabled_in(t_object* view, t_symbol* name) { return is_object(view) && object_commandenabled(view, name); }

namespace {

using Row = t_attreditor;
using Window = InspectorWindow;

bool has_inspector(Window& w) { return w.inspector && !w.inspector->inspected.empty(); }

template<auto Test> bool row_passes(Window& w)
{
    auto* row = selected_row(w);
    return row && std::invoke(Test, *row);
}

// A command that gives the selected row one of the values that it can go back to.
template<std::vector<t_atom> (Row::*Value)() const> constexpr InspectorCommand restoring(const char* name)
{
    return { name, [](Window& w) { w.inspector->change(selected_row(w), (selected_row(w)->*Value)()); },
        row_passes<[](Row& row) { return row.can_be_set() && !(row.*Value)().empty(); }> };
}

// ---- cut, copy and paste: of the text in an open cell, else of the attribute --------------------------------------------

bool has_selected_text(Window& w) { return is_cell_text_selected(w.inspector, false); }
bool has_open_editor(Window& w) { return is_cell_text_selected(w.inspector, true); }

void name_after_attribute(t_symbol* command)
{
    char text[256];
    std::snprintf(text, sizeof text, translated_format("%s Attribute"), command_label(command).c_str());
    jmenu_command_settext(command, text);
}

void copy(Window& w)
{
    if (has_selected_text(w))
        copy_cell_text(w.inspector);
    else
        copy_attribute(selected_row(w));
}

bool can_copy(Window& w)
{
    if (selected_row(w) && !has_selected_text(w))
        name_after_attribute(sym::copy);
    return selected_row(w);
}

void paste(Window& w)
{
    if (clipboard_getdatatypes() & CLIPBOARD_ATTRIBUTES)
        paste_attribute(selected_row(w));
    else
        paste_cell_text(w.inspector);
}

bool can_paste(Window& w)
{
    int32_t types = selected_row(w) ? clipboard_getdatatypes() : 0;
    if (types & CLIPBOARD_ATTRIBUTES)
        name_after_attribute(sym::paste);
    return (types & CLIPBOARD_ATTRIBUTES) || ((types & CLIPBOARD_TEXT) && has_open_editor(w));
}

// ---- showing what a row belongs to --------------------------------------------------------------------------------------

void show_reference(Window& w)
{
    auto* row = selected_row(w);
    char help[2048] = "";
    if (auto* box = box_of(row->first()))
        jbox_gethelpname(box, help);
    auto page = atoms_of(gensym((std::string(help) + ".kivref.xml").c_str()), sym::reference, row->name);
    object_method_typed(sym::kiv->thing, sym::showdoc, int32_t(page.size()), page.data(), nullptr);
}

void reveal(Window& w)
{
    std::vector<void*> objects(w.inspector->inspected.begin(), w.inspector->inspected.end());
    object_show(int32_t(objects.size()), objects.data(), nullptr);
}

bool can_freeze(Row& row) { return !has_mark(row.attribute(), sym::nofreeze) && row.can_be_set() && !row.is_frozen(); }

constexpr InspectorCommand value_commands[] = {
    restoring<&Row::value_to_revert_to>("revert"),
    restoring<&Row::default_value>("setdefault"),
    restoring<&Row::named_default>("setnameddefault"),
};

constexpr InspectorCommand row_commands[] = {
    restoring<&Row::frozen_value_to_restore>("setfrozen"),
    { "freeze", [](Window& w) { jinspector_freeze(selected_row(w), true); }, row_passes<can_freeze> },
    { "unfreeze", [](Window& w) { jinspector_freeze(selected_row(w), false); }, row_passes<&Row::is_frozen> },
    { "addattr", [](Window& w) { add_instance_attribute(w.inspector); }, has_inspector },
    { "removeattr", [](Window& w) { remove_instance_attribute(selected_row(w)); }, row_passes<&Row::is_instance_attribute> },
    { "cut", [](Window& w) { cut_cell_text(w.inspector); }, [](Window& w) { return selected_row(w) && has_selected_text(w); } },
    { "copy", copy, can_copy },
    { "paste", paste, can_paste },
    { "copyattribute", copy, row_passes<&Row::first> },
    { "attr_ref", show_reference, row_passes<&Row::first> },
    { "attr_reveal", reveal, has_inspector },
    { "showattrdetails", [](Window&) {}, has_inspector },
};

}

void add_value_commands(t_class* c)
{
    kiv::Members<InspectorWindow> members(c);
    add_more_commands<value_commands>(members);
}

void add_row_commands(t_class* c)
{
    kiv::Members<InspectorWindow> members(c);
    add_more_commands<row_commands>(members);
}
