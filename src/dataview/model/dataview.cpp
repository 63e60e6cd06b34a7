#include "dataview/model/dataview.h"

#include <kiv/clock.h>
#include <kiv/dictionary.h>
#include <kiv/jbox.h>
#include <kiv/thread.h>

#include <algorithm>
#include <utility>

#include "system/events/later.h"

t_symbol* system_fontname()
{
    auto* name = object_attr_getsym(sym::kiv->thing, sym::system_fontname);
    return name ? name : sym::empty;
}

// ---- records ------------------------------------------------------------------------------------------------------------

static int32_t next_column_id()
{
    static int32_t last = 0;
    return ++last;
}

t_jcolumn::t_jcolumn(t_jdataview* dataview, t_symbol* name, t_symbol* insertbefore, bool hidden)
    : dataview(dataview)
    , name(name)
    , id(next_column_id())
    , insertbefore(insertbefore)
    , hidden(hidden)
{
}

t_jdataview::t_jdataview()
    : fontname(system_fontname())
    , m_redraw(this, [](void* x) { static_cast<t_jdataview*>(x)->notify(sym::cellschanged); })
{
    jdataview_addsection(this, sym::default_, nullptr, false);
}

t_jcolumn* t_jdataview::column(t_symbol* name) const
{
    auto found = std::find_if(columns.begin(), columns.end(), [&](auto* c) { return c->name == name; });
    return found == columns.end() ? nullptr : *found;
}

t_jcolumn* t_jdataview::column(int32_t id) const
{
    auto found = std::find_if(columns.begin(), columns.end(), [&](auto* c) { return c->id == id; });
    return found == columns.end() ? nullptr : *found;
}

t_jdataview_section* t_jdataview::section_of(void* id, int* index) const
{
    for (auto& section : sections)
        if (auto found = section->rows.index_of(id)) {
            if (index)
                *index = *found;
            return section.get();
        }
    return nullptr;
}

std::optional<t_jdataview_cell> t_jdataview::cell(t_symbol* name, void* id) const
{
    t_jdataview_cell cell {};
    auto* c = column(name);
    cell.column = c ? c->id : -1;
    cell.section = section_of(id, &cell.row);
    return cell.section ? std::optional(cell) : std::nullopt;
}

void t_jdataview::notify_rows()
{
    if (systhread_ismainthread())
        notify(sym::numrowschanged);
    else
        redraw_soon();
}

static void show_hidden_columns(t_jdataview* dv) { dv->notify(sym::showallcolumns); }
static t_word row_height(t_jdataview* dv) { return t_word(dv->rowheight); }

void jdataview_initclass()
{
    kiv::Class<t_jcolumn>("jcolumn", sym::nobox);
    kiv::Class<t_jdataview>("jdataview", sym::nobox)
        .raw<show_hidden_columns>("showhidden")
        .raw<&t_jdataview::notify>("notifycomponents")
        .raw<row_height>("getheight");
}

t_jdataview* jdataview_new() noexcept { return kiv::make<t_jdataview>(); }

void jdataview_setclient(t_jdataview* dv, void* client) noexcept { dv->client = static_cast<t_object*>(client); }

// ---- columns ------------------------------------------------------------------------------------------------------------

static t_jcolumn* jdataview_insertcolumn(t_jdataview* dv, t_symbol* name, t_symbol* before, bool hidden)
{
    auto* column = kiv::make<t_jcolumn>(dv, name ? name : sym::empty, before, hidden);
    if (!column)
        return nullptr;
    dv->columns.insert(std::find(dv->columns.begin(), dv->columns.end(), dv->column(before)), column);
    dv->notify(hidden ? sym::columnadded_hidden : sym::columnadded, column);
    return column;
}

t_jcolumn* jdataview_addcolumn(t_jdataview* dv, t_symbol* name, t_symbol* before) noexcept
{
    return jdataview_insertcolumn(dv, name, before, false);
}

t_jcolumn* jdataview_addcolumn_hidden(t_jdataview* dv, t_symbol* name, t_symbol* before) noexcept
{
    return jdataview_insertcolumn(dv, name, before, true);
}

void jdataview_deletecolumn(t_jdataview* dv, t_jcolumn* column) noexcept
{
    if (std::find(dv->columns.begin(), dv->columns.end(), column) == dv->columns.end())
        return;
    dv->notify(sym::columndeleted, column);
    std::erase(dv->columns, column);
    for (auto** user : { &dv->pendingsortcolumn, &dv->searchcolumn, &dv->returneditcolumn })
        if (*user == column)
            *user = nullptr;
    object_free(column);
}

t_jcolumn* jdataview_getnamedcolumn(t_jdataview* dv, t_symbol* name) noexcept { return dv->column(name); }
int32_t jdataview_getnumcolumns(t_jdataview* dv) noexcept { return int32_t(dv->columns.size()); }

t_symbol* jcolumn_getname(t_jcolumn* c) noexcept { return c->name; }
int32_t jcolumn_getid(t_jcolumn* c) noexcept { return c->id; }
int32_t jcolumn_getvisible(t_jcolumn* c) noexcept { return !c->hidden; }
void* jcolumn_getreference(t_jcolumn* c) noexcept { return c->reference; }

void jcolumn_update(t_jcolumn* c, t_symbol* message) noexcept { c->dataview->notify(message, c); }

template<class T> static void set_and_notify(t_jcolumn* c, T& field, T value, t_symbol* message)
{
    if (std::exchange(field, value) != value)
        jcolumn_update(c, message);
}

void jcolumn_setlabel(t_jcolumn* c, t_symbol* label) noexcept
{
    set_and_notify(c, c->label, label ? label : sym::empty, sym::columnnamechanged);
}
void jcolumn_setwidth(t_jcolumn* c, int32_t width) noexcept { set_and_notify(c, c->width, width, sym::columnwidthchanged); }
void jcolumn_setminwidth(t_jcolumn* c, int32_t width) noexcept
{
    set_and_notify(c, c->minwidth, width, sym::columnminmaxchanged);
}
void jcolumn_setmaxwidth(t_jcolumn* c, int32_t width) noexcept
{
    set_and_notify(c, c->maxwidth, width, sym::columnminmaxchanged);
}
void jcolumn_setvisible(t_jcolumn* c, int32_t flag) noexcept { set_and_notify(c, c->hidden, !flag, sym::visibilitychanged); }
void jcolumn_sethideable(t_jcolumn* c, int32_t flag) noexcept { set_and_notify(c, c->hideable, flag != 0, sym::hideablechanged); }
void jcolumn_setsortable(t_jcolumn* c, int32_t flag) noexcept { set_and_notify(c, c->sortable, flag != 0, sym::sortablechanged); }
void jcolumn_setdraggable(t_jcolumn* c, int32_t flag) noexcept
{
    set_and_notify(c, c->draggable, flag != 0, sym::draggablechanged);
}

void jcolumn_setinitiallysorted(t_jcolumn* c, int32_t flag) noexcept { c->initiallysorted = flag; }
void jcolumn_setnumeric(t_jcolumn* c, int32_t flag) noexcept { c->numeric = flag; }
void jcolumn_setindentspacing(t_jcolumn* c, double spacing) noexcept { c->indentspacing = spacing; }
void jcolumn_setreference(t_jcolumn* c, void* reference) noexcept { c->reference = reference; }
void jcolumn_setrowcomponentmsg(t_jcolumn* c, t_symbol* message) noexcept { c->rowcomponentmsg = message; }
void jcolumn_setcustompaint(t_jcolumn* c, t_symbol* message) noexcept { c->custompaintmsg = message; }
void jcolumn_setcustomsort(t_jcolumn* c, t_symbol* message) noexcept { c->customsortmsg = message; }
void jcolumn_setoverridesort(t_jcolumn* c, int32_t flag) noexcept { c->overridesort = flag; }
void jcolumn_setcellcluemsg(t_jcolumn* c, t_symbol* message) noexcept { c->cellcluemsg = message; }
void jcolumn_setcelltextstylemsg(t_jcolumn* c, t_symbol* message) noexcept { c->celltextstylemsg = message; }

void jcolumn_setvaluemsg(t_jcolumn* c, t_symbol* value, t_symbol* beginchange, t_symbol* endchange) noexcept
{
    c->valuemsg = value;
    c->beginchangemsg = beginchange;
    c->endchangemsg = endchange;
}

void jcolumn_setcheckbox(t_jcolumn* c, t_symbol* value) noexcept
{
    c->valuemsg = value;
    c->checkbox = c->numeric = value != nullptr;
}

// ---- rows and sections --------------------------------------------------------------------------------------------------

t_jdataview_section* jdataview_addsection(t_jdataview* dv, t_symbol* name, t_jsurface* icon, bool hasheader)
{
    return dv->sections.emplace_back(new t_jdataview_section { name, icon, hasheader }).get();
}

void jdataview_section_addrows(t_jdataview* dv, t_jdataview_section* section, std::span<void* const> ids)
{
    section->rows.append(ids);
    dv->notify_rows();
}

void jdataview_section_deleterows(t_jdataview* dv, t_jdataview_section* section, std::span<void* const> ids)
{
    section->rows.remove(ids);
    dv->notify_rows();
}

void jdataview_section_addrow(t_jdataview* dv, t_jdataview_section* section, void* id)
{
    jdataview_section_addrows(dv, section, { &id, 1 });
}

void jdataview_section_deleterow(t_jdataview* dv, t_jdataview_section* section, void* id)
{
    jdataview_section_deleterows(dv, section, { &id, 1 });
}

static std::span<void* const> rows(int32_t count, void** ids) { return { ids, count > 0 ? size_t(count) : 0 }; }

void jdataview_addrow(t_jdataview* dv, void* id) noexcept { jdataview_section_addrow(dv, dv->sections[0].get(), id); }
void jdataview_addrows(t_jdataview* dv, int32_t count, void** ids) noexcept
{
    jdataview_section_addrows(dv, dv->sections[0].get(), rows(count, ids));
}
void jdataview_deleterow(t_jdataview* dv, void* id) noexcept { jdataview_section_deleterow(dv, dv->sections[0].get(), id); }
void jdataview_deleterows(t_jdataview* dv, int32_t count, void** ids) noexcept
{
    jdataview_section_deleterows(dv, dv->sections[0].get(), rows(count, ids));
}

void jdataview_clear(t_jdataview* dv) noexcept
{
    dv->sections[0]->rows.clear();
    auto others = std::vector(std::make_move_iterator(dv->sections.begin() + 1), std::make_move_iterator(dv->sections.end()));
    dv->sections.resize(1);
    dv->notify(sym::numrowschanged);      // components may look at the old sections until they have heard it
}

void jdataview_setsectionopen(t_jdataview* dv, t_jdataview_section* section, bool open)
{
    if (std::exchange(section->open, open) != open)
        dv->notify(sym::numrowschanged);
}

int32_t jdataview_getnumrows(t_jdataview* dv) noexcept
{
    int32_t count = 0;
    for (auto& section : dv->sections)
        count += section->rows.count();
    return count;
}

int32_t jdataview_row2id(t_jdataview* dv, void* id, t_jdataview_section** section) noexcept
{
    int index = 0;
    auto* found = dv->section_of(id, &index);
    if (section)
        *section = found ? found : dv->sections[0].get();
    return index;
}

static void notify_cell(t_jdataview* dv, t_symbol* column, void* id, std::initializer_list<t_symbol*> messages, int32_t value)
{
    if (auto cell = dv->cell(column, id)) {
        cell->value = value;
        for (auto* message : messages)
            dv->notify(message, &*cell);
    }
}

void jdataview_enablerow(t_jdataview* dv, void* id, bool enable)
{
    notify_cell(dv, nullptr, id, { sym::rowenabled, sym::rowchanged }, enable);
}

void jdataview_enablecell(t_jdataview* dv, t_symbol* column, void* id, bool enable)
{
    notify_cell(dv, column, id, { sym::cellenabled, sym::onecellchanged }, enable);
}

// ---- redrawing, selecting, editing --------------------------------------------------------------------------------------

// From other threads a redraw goes by the row's id, since the row may stand elsewhere by then.
void jdataview_redrawrow(t_jdataview* dv, void* id) noexcept
{
    if (!id)
        dv->redraw_soon();
    else if (!systhread_ismainthread())
        later<jdataview_redrawrow>(dv, id);
    else
        notify_cell(dv, nullptr, id, { sym::rowchanged }, 0);
}

void jdataview_redrawcell(t_jdataview* dv, t_symbol* column, void* id) noexcept
{
    if (!column || column == sym::empty || !id)
        dv->redraw_soon();
    else if (!systhread_ismainthread())
        later<jdataview_redrawcell>(dv, column, id);
    else if (dv->column(column))
        notify_cell(dv, column, id, { sym::onecellchanged }, 0);
    else
        dv->redraw_soon();
}

void jdataview_showrow(t_jdataview* dv, void* id) noexcept { dv->notify(sym::showrow, id); }

t_word jdataview_selectcell(t_jdataview* dv, t_symbol* column, void* id) noexcept
{
    notify_cell(dv, column, id, { sym::selectcell }, 0);
    return column && id ? to_client::selected(dv->client, column, id) : 0;
}

void jdataview_editcell(t_jdataview* dv, t_symbol* column, void* id) noexcept
{
    dv->editcolumn = column;
    dv->editrow = id;
    auto edit = [](void* x, t_symbol*, int32_t, t_atom*) {
        auto* dv = static_cast<t_jdataview*>(x);
        notify_cell(dv, dv->editcolumn, std::exchange(dv->editrow, nullptr), { sym::editcell }, 0);
    };
    schedule_fdefer(dv, edit, 300, nullptr, 0, nullptr);
}

void jdataview_resort(t_jdataview* dv) noexcept { dv->notify(sym::resort); }

void jdataview_setsortcolumn(t_jdataview* dv, t_symbol* name)
{
    auto* column = dv->column(name);
    if (!column)
        return;
    column->sortdirection = 1;
    if (dv->components.empty())
        dv->pendingsortcolumn = column;
    else
        dv->notify(sym::sortcolumn, column);
}

// ---- appearance ---------------------------------------------------------------------------------------------------------

void jdataview_setheight(t_jdataview* dv, int32_t height) noexcept
{
    dv->rowheight = height;
    dv->notify(sym::rowheightchanged);
}

void jdataview_setfontname(t_jdataview* dv, t_symbol* name) noexcept
{
    dv->fontname = name ? name : sym::empty;
    dv->notify(sym::fontnamechanged);
}

void jdataview_setfontsize(t_jdataview* dv, double size) noexcept
{
    dv->fontsize = size;
    dv->notify(sym::fontsizechanged);
}

t_symbol* jdataview_getfontname(t_jdataview* dv) noexcept { return dv->fontname; }
double jdataview_getfontsize(t_jdataview* dv) noexcept { return dv->fontsize; }

static void set_color(t_jdataview* dv, t_jrgba& field, const t_jrgba& color)
{
    field = color;
    dv->notify(sym::rowcolorchanged);
}

void jdataview_setrowcolor1(t_jdataview* dv, t_jrgba color) noexcept { set_color(dv, dv->rowcolor1, color); }
void jdataview_setrowcolor2(t_jdataview* dv, t_jrgba color) noexcept { set_color(dv, dv->rowcolor2, color); }
void jdataview_setselectcolor(t_jdataview* dv, t_jrgba color) noexcept { set_color(dv, dv->selectcolor, color); }

void jdataview_setbordercolor(t_jdataview* dv, t_jrgba color) noexcept
{
    dv->bordercolor = color;
    dv->hasbordercolor = true;
    dv->notify(sym::borderchanged);
}

void jdataview_setborderthickness(t_jdataview* dv, int32_t thickness) noexcept
{
    dv->borderthickness = thickness;
    dv->notify(sym::borderchanged);
}

void jdataview_setkeyfocusable(t_jdataview* dv, int32_t flag) noexcept
{
    dv->keyfocusable = flag;
    dv->notify(sym::keyfocuschanged);
}

void jdataview_setcanselect(t_jdataview* dv)
{
    dv->canselect = true;
    dv->notify(sym::canselectchanged);
}

void jdataview_setcolumnheaderheight(t_jdataview* dv, double height) noexcept { dv->headerheight = height; }
void jdataview_setcolumnheadercluemsg(t_jdataview* dv, t_symbol* message) noexcept { dv->headercluemsg = message; }
void jdataview_setusesystemfont(t_jdataview* dv, int32_t flag) noexcept { dv->usesystemfont = flag; }
void jdataview_setusecharheightfont(t_jdataview* dv, int32_t flag) noexcept { dv->usecharheightfont = flag; }
void jdataview_setcustomselectcolor(t_jdataview* dv, int32_t flag) noexcept { dv->customselectcolor = flag; }
void jdataview_setusegradient(t_jdataview* dv, int32_t flag) noexcept { dv->usegradient = flag; }
void jdataview_setdrawgrid(t_jdataview* dv, int32_t flag) noexcept { dv->drawgrid = flag; }
void jdataview_setdragenabled(t_jdataview* dv, int32_t flag) noexcept { dv->dragenabled = flag; }
void jdataview_setautosizeright(t_jdataview* dv, int32_t flag) noexcept { dv->autosizeright = flag; }
void jdataview_setautosizebottom(t_jdataview* dv, int32_t flag) noexcept { dv->autosizebottom = flag; }
void jdataview_setautosizerightcolumn(t_jdataview* dv, int32_t flag) noexcept { dv->autosizerightcolumn = flag; }

int32_t jdataview_containersizechange(
    t_jbox* box, double width, double height, double* outwidth, double* outheight, int32_t right, int32_t bottom) noexcept
{
    t_rect rect {};
    jbox_get_patching_rect(box, &rect);
    if (right)
        *outwidth = rect.width = width - rect.x;
    if (bottom)
        *outheight = rect.height = height - rect.y;
    double size[] = { rect.width, rect.height };
    object_attr_setdouble_array(box, sym::patching_size, 2, size);
    return 1;
}

void jdataview_restorecolumnwidths(t_jdataview* dv, t_dictionary* widths) noexcept
{
    for (auto* column : dv->columns) {
        int32_t width = 0;
        if (dictionary_getlong(widths, column->name, &width) != 0)
            continue;
        jcolumn_setvisible(column, width > 0);
        if (width > 0)
            jcolumn_setwidth(column, width);
    }
}
