#include "dataview/inspector/inspector.h"

#include <kiv/thread.h>
#include <kiv/translation.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "core/atoms/atom.h"
#include "core/attributes/to_attribute.h"
#include "core/object/object_range.h"
#include "dataview/inspector/controller.h"
#include "dataview/inspector/recent.h"
#include "dataview/inspector/single_inspector.h"
#include "dataview/inspector/start.h"
#include "files/preferences/preferences.h"
#include "patcher/box/box.h"
#include "patcher/box/to_box.h"
#include "system/events/event_context.h"

using Row = t_attreditor;

// ---- making and freeing -------------------------------------------------------------------------------------------------

// A number is never taken for an address: a document can make this box.
static bool are_objects(kiv::Atoms atoms)
{
    return !atoms.empty() && std::ranges::all_of(atoms, [](auto& a) { return a.type == ATOM_OBJECT && is_object(a.o); });
}

bool t_inspector::build(t_dictionary* d)
{
    int32_t count = 0;
    t_atom* atoms = nullptr;
    dictionary_getatoms(d, sym::inspectees, &count, &atoms);
    return set_inspectees({ atoms, size_t(count) });
}

bool t_inspector::set_inspectees(kiv::Atoms atoms)
{
    if (!are_objects(atoms))
        return false;
    drop_rows();
    for (auto& atom : atoms)
        inspected.push_back(atom.o);
    if (dv) {
        make_rows();
        refill();
    }
    return true;
}

// A view that is open already asks for the table before ready() is called.
void t_inspector::show_in(t_object* view)
{
    ready();
    jdataview_patchervis(dataview(), view, this);
}

void t_inspector::ready()
{
    if (dv)
        return;
    to_inspected::inspector_customize(inspected[0], this);
    make_table();
    make_rows();
    object_attach_byptr_register(this, this, sym::box);
}

void t_inspector::closed()
{
    end_change();
    object_free(std::exchange(dv, nullptr));
    drop_rows();
}

static t_jcolumn* add_column(t_jdataview* dv, t_symbol* name, const char* label, double width, double least, double most)
{
    auto* column = jdataview_addcolumn(dv, name, nullptr);
    column->label = gensym_tr(label);
    column->width = to_int(width);
    column->minwidth = to_int(least);
    column->maxwidth = to_int(most);
    column->cellcluemsg = sym::cell_clue;
    return column;
}

void t_inspector::make_table()
{
    auto* table = jdataview_new();
    dv = table;
    table->client = this;
    table->autosizeright = table->autosizerightcolumn = table->dragenabled = table->drawrowlines = true;
    table->rowheight = rowheight;
    table->fontname = fontname;
    table->fontsize = fontsize;
    table->rowcolor1 = brgba;
    table->rowcolor2 = frgba;
    table->selectcolor = frgba2;
    table->rowinset = top_inset;
    table->headercluemsg = sym::columnheaderclue;

    auto* names = add_column(table, sym::attrname, "Attribute", attrname_width, attrname_minwidth, attrname_maxwidth);
    auto* labels = add_column(table, sym::name, "Setting", name_width, name_minwidth, name_maxwidth);
    auto* values = add_column(table, sym::value, "Value", value_width, value_minwidth, value_maxwidth);
    names->hideable = true;
    names->hidden = !attrvisible;
    for (auto* column : { names, labels }) {
        column->rowcomponentmsg = sym::name_rowcomponent;
        column->valuemsg = sym::name_setvalue;
        column->cellcolormsg = sym::name_textcolor;
        column->celltextstylemsg = sym::name_textstyle;
        column->customsortmsg = sym::name_sort;
        column->indentspacing = 10;
    }
    values->rowcomponentmsg = sym::value_rowcomponent;
    jcolumn_setvaluemsg(values, sym::value_setvalue, sym::value_beginchange, sym::value_endchange);
    table->searchcolumn = labels;
    table->returneditcolumn = values;
    jdataview_setsortcolumn(table, sym::name);
}

// ---- rows ---------------------------------------------------------------------------------------------------------------

// The first of several objects is not tested.
static bool is_common(Inspectees objects, t_symbol* name)
{
    if (objects.size() < 2)
        return !objects.empty() && is_listable(object_attr_get(objects[0], name));
    return object_attr_get(objects[0], name)
        && every_attribute(objects.subspan(1), name, [](auto* a) { return is_listable(a) && !has_mark(a, sym::unique); });
}

// The objects in the boxes, when they are of one class and have attributes to show.
static std::vector<t_object*> objects_held_by(const std::vector<t_object*>& boxes)
{
    std::vector<t_object*> held;
    if (!is_box(boxes[0]) || as_box(boxes[0])->selfhelp)
        return held;
    for (auto* x : boxes)
        held.push_back(is_box(x) ? object_of(as_box(x)) : x);
    if (held == boxes || !are_of_one_class(held) || is_patcher(held[0]))
        held.clear();
    return held;
}

Row* t_inspector::make_row(t_symbol* name, bool fromwrapped)
{
    auto*& row = rows[name];
    object_free(row);
    return row = kiv::make<Row>(this, name, fromwrapped);
}

void t_inspector::make_rows()
{
    wrapped = objects_held_by(inspected);
    if (!wrapped.empty())
        for (auto* name : attribute_names(wrapped[0]))
            if (is_listable(object_attr_get(wrapped[0], name)))
                make_row(name, true);
    if (rows.empty())
        wrapped.clear();
    for (auto* name : attribute_names(inspected[0]))
        if (is_common(inspected, name))
            make_row(name, false);
    fill_in_basic();
    for (auto* objects : { &inspected, &wrapped })
        for (auto* x : *objects)
            object_attach_byptr_register(this, x, sym::box);
}

// An object that marks few of its attributes as basic still shows something under "Basic".
void t_inspector::fill_in_basic()
{
    std::vector<Row*> own;
    size_t marked = 0;
    for (auto [name, row] : rows) {
        marked += row->basic;
        if (!row->boxattr)
            own.push_back(row);
    }
    if (marked >= 3)
        return;
    std::ranges::sort(own, [](Row* a, Row* b) { return std::strcmp(a->name->name, b->name->name) < 0; });
    for (size_t i = 0; i < std::min(own.size(), 5 - marked); ++i)
        own[i]->basic = true;
    for (auto* name : { sym::hidden, sym::varname, sym::annotation, sym::color })
        if (auto* row = row_named(name); row && row->boxattr && own.size() < 3)
            row->basic = true;
}

void t_inspector::drop_rows()
{
    if (dv)
        jdataview_clear(dataview());
    for (auto [name, row] : std::exchange(rows, {}))
        object_free(row);
    for (auto* objects : { &wrapped, &inspected })
        for (auto* x : std::exchange(*objects, {}))
            object_detach_byptr(this, x);
}

Row* t_inspector::row_named(t_symbol* name) const
{
    auto found = rows.find(name);
    return found == rows.end() ? nullptr : found->second;
}

Row* t_inspector::selected_row() const
{
    auto ids = dv ? jdataview_getselectedrows(dataview()) : std::vector<void*>();
    return ids.empty() ? nullptr : static_cast<Row*>(ids[0]);
}

void t_inspector::append_row(t_symbol* name, bool fromwrapped)
{
    auto& objects = fromwrapped ? wrapped : inspected;
    if (dv && !row_named(name) && !objects.empty() && object_attr_get(objects[0], name))
        jdataview_addrow(dataview(), make_row(name, fromwrapped));
}

void t_inspector::remove_row(t_symbol* name)
{
    auto* row = row_named(name);
    if (!row)
        return;
    if (row == selected_row())
        jdataview_deselectall(dataview());
    if (auto* section = dataview()->section_of(row))
        jdataview_section_deleterow(dataview(), section, row);
    rows.erase(name);
    object_free(row);
}

void t_inspector::rename_row(Row* row, t_symbol* name)
{
    rows.erase(std::exchange(row->name, name));
    rows[name] = row;
    jdataview_redrawrow(dataview(), row);
}

// ---- notifications ------------------------------------------------------------------------------------------------------

void t_inspector::notify(t_symbol* sender_name, t_symbol* message, void* sender, void* data)
{
    bool is_about_attribute = message == sym::attr_modified || message == sym::attr_setdisabled
        || message == sym::attr_setinvisible || message == sym::attr_added || message == sym::attr_deleted
        || message == sym::attr_freeze;
    Notice notice { message, is_about_attribute ? to_attribute::getname(data) : nullptr };
    if (sender == this) {
        if (message == sym::attr_modified && dv && systhread_ismainthread())
            follow_own_attribute(notice.name);
        jbox_notify(this, sender_name, message, sender, data);
        return;
    }
    if (message == sym::free && systhread_ismainthread())
        forget_object(static_cast<t_object*>(sender));
    if (!notice.name && message != sym::free)
        return;
    {
        std::lock_guard lock(m_notices_lock);
        std::erase(m_notices, notice);
        m_notices.push_back(notice);
    }
    m_take_notices.set();
}

void t_inspector::follow_own_attribute(t_symbol* name)
{
    if (name == sym::fontname)
        jdataview_setfontname(dataview(), fontname);
    else if (name == sym::fontsize)
        jdataview_setfontsize(dataview(), fontsize);
    else if (name == sym::top_inset || name == sym::bottom_inset)      // both ends take the top inset
        dataview()->rowinset = top_inset;
}

// Rows without objects go.
void t_inspector::forget_object(t_object* x)
{
    std::erase(inspected, x);
    std::erase(wrapped, x);
    if (!inspected.empty() && !wrapped.empty())
        return;
    std::vector<t_symbol*> orphans;
    for (auto [name, row] : rows)
        if (row->objects().empty())
            orphans.push_back(name);
    if (!orphans.empty())
        jdataview_clear(dataview());
    for (auto* name : orphans)
        remove_row(name);
}

void t_inspector::take_notices()
{
    EventContext context(EVENTCONTEXT_UI, this);
    std::vector<Notice> notices;
    {
        std::lock_guard lock(m_notices_lock);
        notices.swap(m_notices);
    }
    bool must_refill = false;
    for (auto [message, name] : notices) {
        if (!dv)
            return;
        auto* row = row_named(name);
        must_refill |= message == sym::free || (message == sym::attr_modified && name == sym::parameter_enable);
        if (message == sym::free) {
            std::erase_if(wrapped, [](auto* x) { return !is_object(x); });
            std::erase_if(inspected, [](auto* x) { return !is_object(x); });
            forget_object(nullptr);
        } else if (message == sym::attr_modified) {
            show_change(name);
        } else if (message != sym::attr_setdisabled && message != sym::attr_freeze) {
            reconsider_row(name);
        } else if (row) {
            jdataview_enablerow(dataview(), row, !object_attr_getdisabled(row->first(), name));
        }
    }
    if (must_refill && dv)
        refill();
}

void t_inspector::show_change(t_symbol* name)
{
    auto* row = row_named(name);
    if (!row)
        return;
    jdataview_redrawcell(dataview(), sym::value, row);
    if (name == sym::fontname || name == sym::fontsize)
        update_font_panel(this);
    if (controller)
        add_recent_attribute(row->recent_list(), name);
}

// An attribute has come, gone, or changed its visibility.
void t_inspector::reconsider_row(t_symbol* name)
{
    if (auto* row = row_named(name)) {
        if (!is_listable(row->attribute()))
            remove_row(name);
    } else if (is_common(inspected, name)) {
        append_row(name);
    } else if (!wrapped.empty() && is_listable(object_attr_get(wrapped[0], name))) {
        append_row(name, true);
    }
}

// ---- the class ----------------------------------------------------------------------------------------------------------

static void hide_in(t_inspector* x, t_object* view)
{
    if (x->dv)
        jdataview_patcherinvis(x->dataview(), view);
}

static void add_row(t_inspector* x, t_symbol* name) { x->append_row(name); }
static Row* row_object(t_inspector*, Row* row) { return row; }
static void keep_direction(t_inspector* x, t_symbol*, t_jdataview_sort* sort) { x->sorts_ascending = sort->direction != 0; }
static t_word notify_selected(t_inspector* x, t_symbol*, Row* row)
{
    object_notify(x, sym::selectedrow, row);
    return 0;
}

static t_word get_selected(t_inspector* x, Row** row)
{
    *row = x->selected_row();
    return *row ? 0 : -1;
}

static void add_attributes(kiv::Class<t_inspector>& c)
{
    using X = t_inspector;
    constexpr int32_t by_code_only = ATTR_FLAG_USER_NOSET | ATTR_FLAG_NODICT;
    c.about("patching_rect", { .default_value = "0. 0. 200. 200." })
        .about("fontname", { .default_value = "Arial" })
        .about("fontsize", { .default_value = "10." });
    c.attribute<&X::dv>("dv", by_code_only | ATTR_FLAG_NOSET).attribute<&X::controller>("controller", by_code_only);
    c.attribute<&X::brgba>("brgba").about({ .marks = "paint" });
    c.attribute<&X::frgba>("frgba").about({ .marks = "paint" });
    c.attribute<&X::frgba2>("frgba2").about({ .marks = "paint" });
    c.attribute<&X::name_width>("name_width")
        .attribute<&X::name_minwidth>("name_minwidth")
        .attribute<&X::name_maxwidth>("name_maxwidth")
        .attribute<&X::attrname_width>("attrname_width")
        .attribute<&X::attrname_minwidth>("attrname_minwidth")
        .attribute<&X::attrname_maxwidth>("attrname_maxwidth")
        .attribute<&X::value_width>("value_width")
        .attribute<&X::value_minwidth>("value_minwidth")
        .attribute<&X::value_maxwidth>("value_maxwidth")
        .attribute<&X::rowheight>("rowheight")
        .attribute<&X::top_inset>("top_inset")
        .attribute<&X::bottom_inset>("bottom_inset")
        .attribute<&X::clueclass>("clueclass")
        .attribute<&X::autosize>("autosize")
        .attribute<&X::boxtarget>("boxtarget")
        .attribute<&X::attrvisible>("attrvisible")
        .attribute<&X::cluelookupattr>("cluelookupattr")
        .attribute<&X::showsaveable>("showsaveable")
        .attribute<&X::objtype>("objtype")
        .attribute<&X::savelasttab>("savelasttab")
        .attribute<&X::modal>("modal");
}

void t_inspector::set_up()
{
    using X = t_inspector;
    kiv::BoxClass<X> c("inspector", JBOXCLASS_FONT | JBOXCLASS_COLOR);
    add_attributes(c);
    constexpr int32_t set_only = ATTR_FLAG_NOGET | ATTR_FLAG_USER_NOGET | ATTR_FLAG_USER_NOSET | ATTR_FLAG_NODICT;
    c.attribute<&X::set_inspectees>("inspectees", set_only)
        .on<&X::show_in>(to_box::newpatcherview)
        .on<hide_in>(to_box::freepatcherview)
        .on<jdataview_containersizechange>(to_box::containersizechange)
        .raw<&X::notify>("notify")
        .raw<&X::select_view>("selectview")
        .raw<&X::select_category>("selectcategory")
        .raw<add_row>("attr_added")
        .raw<&X::remove_row>("attr_deleted")
        .on<row_object>(to_client::getrowobject)
        .on<keep_direction>(to_client::sortdata)
        .raw<name_sort>("name_sort")
        .on<notify_selected>(to_client::selected)
        .raw<get_selected>("getselected");
    add_cell_messages(c);
}

void jinspector_initclass()
{
    Row::set_up();
    t_inspector::set_up();
    t_inspectorcontroller::set_up();
    t_singleinspector::set_up();
    preferences_listen([](PreferencesEvent event, t_pathid folder) {
        if (event == PREFERENCES_READ)
            read_recent_attributes(folder);
        else
            write_recent_attributes(folder);
    });
}
