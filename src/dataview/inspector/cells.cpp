// What an inspector answers when its data view asks about a cell. The columns are "attrname", "name" (the label) and "value".
#include "dataview/table/cells.h"

#include <kiv/fileformat.h>
#include <kiv/translation.h>
#include <kiv/typednumber.h>

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "core/object/object_range.h"
#include "core/text/atom_text.h"
#include "dataview/inspector/editing.h"
#include "dataview/inspector/to_inspector_window.h"
#include "dataview/table/cell_editor.h"
#include "files/formats/file_types.h"
#include "patcherview/editing/controller.h"
#include "ui/panels/font_panel.h"
#include "ui/panels/to_font_panel.h"

namespace {

using Row = t_attreditor;
using X = t_inspector;

// ---- how a value is shown and changed -----------------------------------------------------------------------------------

struct Editor {
    int32_t kind, flags;
};

bool names_a_file(t_symbol* style) { return std::strstr(style->name, "file") || std::strstr(style->name, "patcher"); }

// A setting may have gone a moment before its row does.
Editor text_editor_for(t_attribute* a)
{
    constexpr int32_t large = LABEL_BUTTON | LABEL_EDITS_TEXT;
    const std::pair<t_symbol*, int32_t> labels[] = {
        { sym::fontsize, LABEL_MENU },
        { sym::text_onesymbol, LABEL_SYMBOL },
        { sym::text_large, large },
        { sym::text_large_stringobject, large | LABEL_READONLY | LABEL_STRING },
        { sym::time, LABEL_UNIT },
        { sym::filtertext, a && a->name == sym::varname ? LABEL_REFUSES : LABEL_FILTERED },
    };
    auto* style = jinspector_getattrstyle(a);
    int32_t whole_text = holds_one_symbol(a) ? LABEL_SYMBOL : 0;
    for (auto& [name, flags] : labels)
        if (name == style)
            return { CELL_LABEL, flags | (flags & (LABEL_UNIT | LABEL_STRING) ? 0 : whole_text) };
    if (names_a_file(style))
        return { CELL_LABEL, LABEL_SYMBOL | LABEL_BUTTON | LABEL_CHOOSES_FILE };
    auto kind = numeric_kind(a);
    return { CELL_LABEL,
        kind == NumericKind::FLOAT       ? LABEL_DRAGS_FLOAT
            : kind == NumericKind::WHOLE ? LABEL_DRAGS_INT
                                         : whole_text };
}

// The editor's flags also say how the value is written: as it is, where the typed text becomes one symbol, and as a message elsewhere.
Editor editor_for(t_attribute* a)
{
    int32_t fonts = MENU_SELECTS_ROW | MENU_FONTS | (has_mark(a, sym::nofontpanel) ? MENU_NO_FONT_PANEL : 0)
        | (has_mark(a, sym::clearitem) ? MENU_CLEARS : 0);
    const std::pair<t_symbol*, Editor> editors[] = {
        { sym::rgba, { CELL_COLOR, 0 } },
        { sym::onoff, { CELL_CHECKBOX, 0 } },
        { sym::enum_, { CELL_MENU, MENU_SELECTS_ROW } },
        { sym::enumindex, { CELL_MENU, MENU_SELECTS_ROW | MENU_INDEX } },
        { sym::font, { CELL_MENU, fonts } },
    };
    auto* style = jinspector_getattrstyle(a);
    for (auto& [name, editor] : editors)
        if (name == style)
            return editor;
    return text_editor_for(a);
}

std::string value_text(Row* row)
{
    auto editor = editor_for(row->attribute());
    bool is_plain = editor.kind == CELL_LABEL && editor.flags & LABEL_SYMBOL;
    return jinspector_getattrtext(row->name, row->first(), is_plain ? ATOM_TEXT_PLAIN : 0);
}

// ---- texts and values ---------------------------------------------------------------------------------------------------

std::string text_in(t_symbol* column, Row* row)
{
    if (column == sym::value)
        return value_text(row);
    if (column == sym::attrname)
        return row->name->name[0] == '_' ? str_tr("(hidden)") : row->name->name;
    if (column != sym::name)
        return {};
    std::string label = row->label()->name;
    if (has_mark(row->attribute(), sym::frozen))
        label += " {" + frozen_text(row->name, row->first()) + "}";
    return label;
}

void get_text(X*, t_symbol* column, Row* row, char* text, int32_t size)
{
    std::snprintf(text, size_t(std::max(size, 0)), "%s", text_in(column, row).c_str());
}

void get_text_length(X*, t_symbol* column, Row* row, int32_t* length) { *length = int32_t(text_in(column, row).size()); }

// The count says how many atoms the caller's array holds.
void fill_array(const std::vector<t_atom>& atoms, int32_t* count, t_atom* array)
{
    *count = std::clamp(*count, 0, int32_t(atoms.size()));
    std::copy_n(atoms.begin(), *count, array);
}

void get_value(X*, t_symbol* column, Row* row, int32_t* count, t_atom* value)
{
    if (column == sym::value)
        fill_array(row->value(), count, value);
    else if (column == sym::name || column == sym::attrname)
        fill_array({ as_atom(column == sym::name ? row->label() : row->name) }, count, value);
    else
        *count = 0;
}

void get_units(X*, t_symbol* column, Row* row, char* text)
{
    *text = 0;
    if (column != sym::value)
        return;
    std::snprintf(text, to_client::unit_size, "%s", kiv::unit_of(row->attribute()).c_str());
    to_inspected::getunitstext(row->first(), row->name, text);
}

void set_units(X*, t_symbol* column, Row* row, t_symbol* unit)
{
    if (column == sym::value)
        for (auto* x : std::vector(row->objects().begin(), row->objects().end()))
            to_inspected::setunitsym(x, row->name, unit);
}

// The units may stand in one symbol, with spaces between them.
void get_unit_choices(X* x, t_symbol* column, Row* row, int32_t* count, t_atom** units)
{
    x->units = column == sym::value ? attribute_value(row->attribute(), sym::units) : std::vector<t_atom>();
    if (x->units.size() == 1)
        x->units = atoms_parsetext(name_in(x->units[0])->name);
    *count = int32_t(x->units.size());
    *units = x->units.data();
}

int32_t ticked_item(Row* row, std::span<t_atom> items)
{
    auto value = row->value();
    auto* style = row->style();
    int32_t index = -1;
    if (!value.empty() && style == sym::enumindex)
        index = atom_getlong(&value[0]);
    else if (!value.empty() && (style == sym::enum_ || style == sym::fontsize))
        index = int32_t(std::ranges::find_if(items, [&](auto& item) { return atom_isequal(&item, &value[0]); }) - items.begin());
    return index >= 0 && size_t(index) < items.size() ? index : -1;
}

void get_menu(X*, t_symbol* column, Row* row, int32_t* count, t_atom* items, char** enabled, int32_t* ticked)
{
    fill_array(column == sym::value ? attribute_value(row->attribute(), sym::enumvals) : std::vector<t_atom>(), count, items);
    *ticked = ticked_item(row, { items, size_t(*count) });
    auto flags = attribute_value(row->attribute(), sym::enumenabled);
    *enabled = flags.empty() || *count == 0 ? nullptr : static_cast<char*>(sysmem_newptr(*count));
    for (size_t i = 0; *enabled && i < size_t(*count); ++i)
        (*enabled)[i] = i >= flags.size() || atom_getlong(&flags[i]) != 0;
}

void get_file_types(X*, t_symbol*, Row* row, int32_t* count, uint32_t** types, char* must_free)
{
    static uint32_t folder = folder_type;
    auto* style = row->style();
    *count = 0;
    *must_free = 0;
    if (style == sym::file) {
        if (auto* message = symbol_mark(row->attribute(), sym::filetypemessage); message != sym::empty)
            to_inspected::filetypes.named(message)(row->first(), count, types, must_free);
    } else if (style == sym::filefolder) {
        *count = 1;
        *types = &folder;
    } else if (names_a_file(style) && filekind_getfiletypes(style, count, types, must_free) != 0) {
        *count = 0;
    }
}

t_symbol* get_filter_value(X*, t_symbol*, Row* row) { return symbol_mark(row->attribute(), sym::filterval); }
void get_description(X*, t_symbol*, Row* row, char* text) { std::snprintf(text, 512, "%s", row->label()->name); }

// ---- how cells look -----------------------------------------------------------------------------------------------------

void get_background(X* x, t_symbol*, Row*, int32_t is_odd, t_jrgba* color) { *color = is_odd ? x->frgba : x->brgba; }

int32_t get_indent(X* x, t_symbol* column, Row*)
{
    return column == sym::attrname || (column == sym::name && x->dataview()->column(sym::attrname)->hidden);
}

void get_text_color(X*, t_symbol*, Row* row, t_jrgba* color)
{
    if (object_attr_getdisabled(row->first(), row->name))
        *color = { 0.6, 0.6, 0.6, 1 };
    else if (row->is_frozen())
        *color = frozen_color;
}

// What would not be saved is in italics.
void get_text_style(X* x, t_symbol*, Row* row, int32_t* style, int32_t*)
{
    if (x->showsaveable && !row->is_saved() && !row->is_frozen() && !row->is_parameter())
        *style = juce::Font::italic;
}

void get_value_editor(X*, t_symbol*, Row* row, int32_t* kind, int32_t* flags)
{
    auto editor = row->can_be_set() ? editor_for(row->attribute()) : Editor { CELL_NONE, 0 };
    *kind = editor.kind;
    *flags = editor.flags | (object_attr_getdisabled(row->first(), row->name) ? CELL_DISABLED : 0)
        | (editor.kind == CELL_LABEL && kiv::takes_only_numbers(row->attribute()) ? LABEL_NUMBERS : 0);
}

void begin_change(X* x, t_symbol*, Row* row) { x->begin_change(row); }
void end_change(X* x, t_symbol*, Row*) { x->end_change(); }
void set_value(X* x, t_symbol*, Row* row, int32_t count, t_atom* value) { x->set_value(row, { value, size_t(count) }); }

void get_name_editor(X*, t_symbol*, Row* row, int32_t* kind, int32_t* flags)
{
    *kind = row->is_instance_attribute() ? CELL_LABEL : CELL_NONE;
    *flags = LABEL_SYMBOL;
}

void set_name(X*, t_symbol*, Row* row, int32_t count, t_atom* name)
{
    if (count > 0 && is_object(row))
        rename_instance_attribute(row, name_in(*name));
}

// ---- clues and fonts ----------------------------------------------------------------------------------------------------

void get_header_clue(X*, t_symbol* column, const char** category, const char** name, char* is_name, char*)
{
    *category = "inspector";
    *name = column == sym::attrname ? "attrnameheader" : column == sym::name ? "nameheader" : "valueheader";
    *is_name = 1;
}

// Preferences have no reference page, and labels that tell what they do.
void get_clue(X* x, t_symbol*, Row* row, const char** first, const char** second, char* is_name, char* is_annotation)
{
    *is_name = x->cluelookupattr != 0;
    *is_annotation = 0;
    *first = *is_name ? x->clueclass->name : "";
    *second = *is_name ? row->name->name : "";
}

t_object* first_inspected(X* x) { return x->inspected.empty() ? nullptr : x->inspected[0]; }
t_symbol* font_name(X* x) { return object_attr_getsym(first_inspected(x), sym::fontname); }
double font_size(X* x) { return object_attr_getfloat(first_inspected(x), sym::fontsize); }
int32_t font_face(X* x) { return object_attr_getlong(first_inspected(x), sym::fontface); }

// The caller frees the list.
void get_font_target(X* x, int32_t* count, t_atom** list, t_object** client)
{
    AtomList objects(int32_t(x->inspected.size()), x->inspected.data());
    *count = 0;
    *list = nullptr;
    atoms_copyout(count, list, objects.size(), objects.data());
    *client = *list ? to_inspector_window::getfontview(x->controller, *list) : nullptr;
}

void edit_attribute(X* x, t_symbol* name)
{
    if (auto* row = x->row_named(name))
        jdataview_editcell(x->dataview(), sym::value, row);
}

template<auto Operation> void to_open_editor(X* x)
{
    if (auto* editor = open_cell_editor(x->dataview()))
        (editor->*Operation)();
}

}

bool is_cell_text_selected(t_inspector* x, int32_t is_open_enough)
{
    auto* editor = open_cell_editor(x->dataview());
    return editor && (is_open_enough || !editor->getHighlightedRegion().isEmpty());
}

void cut_cell_text(t_inspector* x) { to_open_editor<&juce::TextEditor::cutToClipboard>(x); }
void copy_cell_text(t_inspector* x) { to_open_editor<&juce::TextEditor::copyToClipboard>(x); }
void paste_cell_text(t_inspector* x) { to_open_editor<&juce::TextEditor::pasteFromClipboard>(x); }

void update_font_panel(t_inspector* x)
{
    ReceivedAtoms targets;
    t_object* client = nullptr;
    get_font_target(x, &targets.argc, &targets.argv, &client);
    if (client)
        to_font_panel::set(fontpanel_get(), targets.argc, targets.argv, client);
}

void add_cell_messages(kiv::Class<t_inspector>& c)
{
    c.on<get_text>(to_client::getcelltext)
        .on<get_text_length>(to_client::getcelltextlength)
        .on<get_value>(to_client::getcellvalue)
        .on<get_units>(to_client::getcellunits)
        .raw<set_units>("setcellunits")
        .on<get_unit_choices>(to_client::getcellunitsyms)
        .on<get_menu>(to_client::getcellmenu)
        .on<get_file_types>(to_client::getcellfiletypes)
        .on<get_description>(to_client::getcelldescription)
        .on<get_background>(to_client::getcellcolor)
        .on<get_filter_value>(to_client::getcellfilterval)
        .on<get_indent>(to_client::getcellindentlevel)
        .on<get_text_color>(to_client::textcolor, "name_textcolor")
        .on<get_text_style>(to_client::textstyle, "name_textstyle")
        .on<get_name_editor>(to_client::rowcomponent, "name_rowcomponent")
        .on<set_name>(to_client::setvalue, "name_setvalue")
        .on<get_value_editor>(to_client::rowcomponent, "value_rowcomponent")
        .on<begin_change>(to_client::beginchange, "value_beginchange")
        .on<set_value>(to_client::setvalue, "value_setvalue")
        .on<end_change>(to_client::endchange, "value_endchange")
        .raw<font_name>("clientfontname")
        .raw<font_size>("clientfontsize")
        .raw<font_face>("clientfontface")
        .on<get_font_target>(to_client::getfonttarget)
        .on<get_header_clue>(to_client::columnclue, "columnheaderclue")
        .on<get_clue>(to_client::cellclue, "cell_clue")
        .raw<edit_attribute>("editattr")
        .raw<cut_cell_text>("cut")
        .raw<copy_cell_text>("copy")
        .raw<paste_cell_text>("paste")
        .raw<is_cell_text_selected>("textselected");
}
