// The box that fills the parameters window ("param_hub_windata"): the client of a data view whose rows are parameter objects. It
// follows the hub's notifications, which may come from a host's thread.
#include <kiv/console.h>
#include <kiv/jgraphics.h>
#include <kiv/patcherview.h>
#include <kiv/post.h>
#include <kiv/translation.h>
#include <kiv/typednumber.h>

#include <algorithm>
#include <cstdio>
#include <limits>
#include <utility>

#include "core/base/thread_state.h"
#include "dataview/model/dataview.h"
#include "dataview/table/cells.h"
#include "dataview/windows/window_table.h"
#include "params/model/box_attributes.h"
#include "params/model/values.h"
#include "params/window/cells.h"
#include "params/window/window.h"

namespace {

using P = t_param_object;

bool sorts_ascending = true;      // the data view calls the comparison without the box

t_word order_sort(P* a, P* b) { return sorts_ascending ? is_restored_before(a, b) : is_restored_before(b, a); }

t_symbol* message_of(const ParameterColumn& column, const char* ending)
{
    return gensym((std::string(column.setting) + ending).c_str());
}

void reveal(P* p, bool opens)
{
    void* box = p->box();
    if (auto* view = box ? object_reveal(box, opens) : nullptr)
        object_tingeobjects(1, &box, view, nullptr);
}

class ParameterTable : public TableBox<ParameterTable, P*> {
public:
    static void set_up();
    void fill(t_jdataview* table);

    std::string text(t_symbol* column, P* p) { return cell_text(p, column); }
    std::vector<t_atom> value(t_symbol* column, P* p) { return cell_value(p, column); }
    CellMenu menu(t_symbol* column, P* p);

private:
    void add_column(const ParameterColumn& described);

    // ---- the hub's changes
    void notify(t_symbol* name, t_symbol* message, void* sender, void* data);
    void show_change(P* p, t_symbol* setting);
    void enable_cells(P* p);
    void redraw_all() { jdataview_redrawrow(dataview(), nullptr); }
    void renew();

    // ---- the data view's questions
    void get_text_color(t_symbol* column, P* p, t_jrgba* color);
    void get_component(t_symbol* column, P* p, int32_t* kind, int32_t* flags);
    void get_unit(t_symbol* column, P* p, char* text)
    {
        std::snprintf(text, to_client::unit_size, "%s", kiv::unit_of(object_attr_get(p->valueof_attr, column)).c_str());
    }
    bool is_editable(t_symbol* column, P* p) { return is_cell_editable(p, column); }
    t_object* row_object(P* p) { return p; }
    void select_row(P* p) { reveal(p, false); }
    void begin_sort(t_symbol*, t_jdataview_sort* sort) { sorts_ascending = sort->direction != 0; }
    void get_column_clue(t_symbol* column, const char** category, const char** key, char* is_name, char*);
    void get_cell_clue(t_symbol* column, P*, const char** category, const char** key, char* is_name, char* is_annotation)
    {
        get_column_clue(column, category, key, is_name, is_annotation);
    }
    void paint_tool(t_object* view, t_symbol*, P* p, double width, double height, int32_t);
    void use_tool(t_symbol*, P* p, int32_t count, t_atom* atoms);
    void set_value(t_symbol* column, P* p, int32_t count, t_atom* atoms) { set_cell(p, column, { atoms, size_t(count) }); }

    t_jrgba brgba { 1, 1, 1, 1 };
    t_jrgba frgba { 0.95, 0.95, 0.95, 1 };
    kiv::QueueElement m_redraw { this, kiv::method<&ParameterTable::redraw_all> };
    kiv::QueueElement m_renew { this,
        kiv::method<&ParameterTable::renew> };      // once, however many parameters have come or changed
    std::vector<void*> m_new_rows;                  // not in the table yet
};

void ParameterTable::fill(t_jdataview* table)
{
    set_row_colors(table, brgba, frgba, { 0.8, 0.8, 0, 0.5 });
    jdataview_setcolumnheadercluemsg(table, sym::columnclue);
    jdataview_setautosizerightcolumn(table, 1);
    for (auto& column : parameter_columns())
        if (!(column.flags & ParameterColumn::NEVER_MADE)
            && (is_host_ostrin() || !(column.flags & ParameterColumn::ONLY_IN_OSTRIN)))
            add_column(column);
    auto* tool = table->column(sym::tool);
    jcolumn_setsortable(tool, 0);
    jcolumn_setcustompaint(tool, sym::tool_paint);
    jcolumn_setcustomsort(table->column(sym::parameter_order), sym::order_sort);
    jcolumn_setmaxwidth(table->column(sym::parameter_longname), 200);
    jcolumn_setmaxwidth(table->column(sym::parameter_mval), std::numeric_limits<int16_t>::max());
}

void ParameterTable::add_column(const ParameterColumn& described)
{
    auto add = described.flags & ParameterColumn::HIDDEN ? jdataview_addcolumn_hidden : jdataview_addcolumn;
    auto* column = add(dataview(), described.name(), nullptr);
    jcolumn_setlabel(column, gensym_tr(described.label));
    jcolumn_setminwidth(column, std::min(described.width, column->minwidth));
    if (described.flags & ParameterColumn::FIXED_WIDTH)
        jcolumn_setmaxwidth(column, described.width);
    jcolumn_setwidth(column, described.width);
    jcolumn_sethideable(column, !(described.flags & ParameterColumn::ALWAYS_SHOWN));
    jcolumn_setnumeric(column, described.flags & ParameterColumn::NUMERIC);
    jcolumn_setrowcomponentmsg(column, message_of(described, "_rowcomponent"));
    jcolumn_setvaluemsg(column, message_of(described, "_setvalue"), nullptr, nullptr);
    jcolumn_setcellcluemsg(column, sym::cellclue);
    if (described.value != CellValue::NONE && described.value != CellValue::SWITCH)
        column->cellcolormsg = sym::getcelltextcolor;
}

// ---- the hub's changes ----------------------------------------------------------------------------------------------

void ParameterTable::notify(t_symbol* name, t_symbol* message, void* sender, void* data)
{
    if (sender == this) {
        jbox_notify(this, name, message, sender, data);
    } else if (!on_main_thread()) {
        m_redraw.set();
    } else if (message == sym::param_modify) {
        auto* modification = static_cast<t_param_modification*>(data);
        show_change(modification->parameter, modification->name);
    } else if (message == sym::param_add) {
        m_new_rows.push_back(data);
        m_renew.set();
    } else if (message == sym::param_remove) {
        std::erase(m_new_rows, data);
        dataview()->sections[0]->rows.remove({ &data, 1 });
        m_renew.set();
    }
}

void ParameterTable::renew()
{
    auto rows = std::exchange(m_new_rows, {});
    jdataview_addrows(dataview(), int32_t(rows.size()), rows.data());
    jdataview_resort(dataview());
}

void ParameterTable::show_change(P* p, t_symbol* setting)
{
    t_symbol* deciding[] = { sym::parameter_bogus, sym::parameter_type, sym::parameter_type_enable, sym::parameter_modmode,
        sym::parameter_initial_enable, sym::parameter_unitstyle, sym::parameter_invisible };
    if (std::ranges::count(deciding, setting))
        enable_cells(p);
    else if (setting == sym::parameter_linknames)      // it colours the name
        jdataview_redrawrow(dataview(), p);
    else
        jdataview_redrawcell(dataview(), setting, p);
    if (setting == dataview()->sortedcolumn)
        m_renew.set();
}

// For the cells that are on the screen. Those that are made later ask get_component.
void ParameterTable::enable_cells(P* p)
{
    for (auto* column : dataview()->columns)
        if (!column->hidden)
            jdataview_enablecell(dataview(), column->name, p, is_cell_enabled(p, column->name));
}

// ---- the data view's questions --------------------------------------------------------------------------------------

CellMenu ParameterTable::menu(t_symbol* column, P* p)
{
    CellMenu menu { {}, object_attr_get(p, column) ? object_attr_getlong(p, column) : -1 };
    for (auto& item : cell_menu(p, column))
        menu.items.emplace_back(item.label, item.is_enabled);
    return menu;
}

void ParameterTable::get_text_color(t_symbol* column, P* p, t_jrgba* color)
{
    if (!is_cell_editable(p, column))
        *color = { 0.5, 0.5, 0.5, 1 };
    else if (column == sym::parameter_longname && p->linknames)
        *color = { 0.2, 0.2, 0.5, 1 };
}

void ParameterTable::get_component(t_symbol* column, P* p, int32_t* kind, int32_t* flags)
{
    auto* described = find_parameter_column(column);
    auto value = described ? described->value : CellValue::ATOMS;
    bool is_menu = value == CellValue::NONE || value == CellValue::CHOICE;
    *kind = is_menu ? CELL_MENU : value == CellValue::SWITCH ? CELL_CHECKBOX : CELL_LABEL;
    *flags = is_cell_enabled(p, column) ? 0 : CELL_DISABLED;
    if (value == CellValue::NONE)
        *flags |= MENU_INDEX | MENU_CUSTOM_PAINT | MENU_SELECTS_ROW;
    else if (value == CellValue::SYMBOL)
        *flags |= LABEL_SYMBOL;
    else if (*kind == CELL_LABEL && is_numeric_setting(p, column))
        *flags |= LABEL_NUMBERS;
}

void ParameterTable::get_column_clue(t_symbol* column, const char** category, const char** key, char* is_name, char*)
{
    *category = "paramswindow";
    *key = column->name;
    *is_name = 1;
}

void ParameterTable::paint_tool(t_object* view, t_symbol*, P* p, double, double height, int32_t)
{
    constexpr double diameter = 13;
    constexpr t_jrgba live { 61 / 255.0, 164 / 255.0, 181 / 255.0, 1 }, grey { 0.5, 0.5, 0.5, 1 };
    auto* g = patcherview_get_jgraphics(view);
    double corner = height / 2 - 8;
    jgraphics_set_source_jrgba(g, p->bogus == BOGUS_LIVE ? &live : &grey);
    jgraphics_ellipse(g, corner, corner, diameter, diameter);
    jgraphics_fill(g);
    jgraphics_set_source_rgb(g, 1, 1, 1);
    jgraphics_select_font_face(g, "Arial", 0, 0);
    jgraphics_set_font_size(g, 11);
    jgraphics_move_to(g, corner + 3.5, corner + 8.5);
    jgraphics_show_text(g, "p");
}

void ParameterTable::use_tool(t_symbol*, P* p, int32_t count, t_atom* atoms)
{
    int32_t item = count > 0 ? atom_getlong(atoms) : -1;
    if (item == TOOL_REVEAL)
        reveal(p, true);
    else if (item == TOOL_SET_TO_INITIAL && p->initial_enable)
        set_owner_value(p, p->read(&P::initial));
    else if (item == TOOL_UPDATE_INITIAL && p->owner)
        object_attr_setlong(p, sym::parameter_initial_enable, 1);      // takes the present value, also when it was on
    else if (item == TOOL_REINHERIT)
        post("reinherit: not yet implemented");
}

void ParameterTable::set_up()
{
    using T = ParameterTable;
    TableClass<T> c("param_hub_windata");
    c.attribute<&T::brgba, jgraphics_attr_setrgba>("brgba").about({ .default_value = "1. 1. 1. 1.", .marks = "paint" });
    c.attribute<&T::frgba, jgraphics_attr_setrgba>("frgba").about({ .default_value = "0.95 0.95 0.95 1.", .marks = "paint" });
    c.raw<&T::notify>("notify")
        .on<&T::get_unit>(to_client::getcellunits)
        .on<&T::is_editable>(to_client::getcelleditable)
        .raw<&T::get_text_color>("getcelltextcolor")
        .on<&T::row_object>(to_client::getrowobject)
        .on<&T::select_row>(to_client::selectedrow)
        .raw<order_sort>("order_sort")
        .on<&T::begin_sort>(to_client::sortdata)
        .on<&T::get_column_clue>(to_client::columnclue, "columnclue")
        .on<&T::get_cell_clue>(to_client::cellclue, "cellclue")
        .on<&T::paint_tool>(to_client::custompaint, "tool_paint")
        .on<&T::use_tool>(to_client::setvalue, "tool_setvalue");
    for (auto& column : parameter_columns()) {
        c.raw<&T::get_component>(message_of(column, "_rowcomponent")->name);
        if (column.value != CellValue::NONE)
            c.raw<&T::set_value>(message_of(column, "_setvalue")->name);
    }
}

}

void param_hub_windata_initclass() { ParameterTable::set_up(); }

void add_parameter_rows(t_jbox* table, const std::vector<t_param_object*>& parameters)
{
    std::vector<void*> ids(parameters.begin(), parameters.end());
    jdataview_addrows(static_cast<ParameterTable*>(table)->dataview(), int32_t(ids.size()), ids.data());
}
