#include "dataview/console/console.h"

#include <kiv/console.h>
#include <kiv/font.h>
#include <kiv/string.h>
#include <kiv/translation.h>

#include <algorithm>
#include <unordered_set>
#include <utility>

#include "core/atoms/atom.h"
#include "dataview/windows/window_table.h"
#include "patcher/box/to_box.h"

static constexpr double alternate_shading = 0.07;
static constexpr double rowheight_to_font = 1.33;

void KivViewer::set_up()
{
    kiv::Class<KivViewer> c("kivviewer", sym::nobox);
    c.on<&KivViewer::getcelltext>(to_client::getcelltext)
        .on<&KivViewer::getcellvalue>(to_client::getcellvalue)
        .on<&KivViewer::getcelltooltip>(to_client::getcelltooltip)
        .on<&KivViewer::getrowcolor>(to_client::getrowcolor)
        .on<&KivViewer::doubleclick>(to_client::doubleclick)
        .on<&KivViewer::columnclue>(to_client::columnclue, "columnclue")
        .on<&KivViewer::cellclue>(to_client::cellclue, "cellclue")
        .attribute<&KivViewer::dv>("dv")
        .attribute<&KivViewer::rowheight>("rowheight");
    c.attribute<&KivViewer::brgba, jgraphics_attr_setrgba>("brgba").about({ .marks = "paint" });
    c.attribute<&KivViewer::frgba, jgraphics_attr_setrgba>("frgba").about({ .marks = "paint" });
    c.attribute<&KivViewer::frgba2, jgraphics_attr_setrgba>("frgba2").about({ .marks = "paint" });
    c.attribute<&KivViewer::frgba3, jgraphics_attr_setrgba>("frgba3").about({ .marks = "paint" });
    c.attribute<&KivViewer::frgba4, jgraphics_attr_setrgba>("frgba4").about({ .marks = "paint" });
    c.attribute<&KivViewer::frgba5, jgraphics_attr_setrgba>("frgba5").about({ .marks = "paint" });
}

KivViewer* KivViewer::create(kiv::Atoms atoms)
{
    auto* viewer = kiv::make<KivViewer>();
    auto* attributes = object_dictionaryarg(int32_t(atoms.size()), atoms.data());
    if (viewer && attributes)
        attr_dictionary_process(viewer, attributes);
    return viewer;
}

KivViewer::KivViewer() { make_dataview(); }

void KivViewer::closed() { object_free(dv); }

static void add_column(t_jdataview* dv, const char* name, const char* label, int32_t width, int32_t least, int32_t most)
{
    auto* column = add_sized_column(dv, gensym(name), label, width, least, most);
    jcolumn_setcellcluemsg(column, sym::cellclue);
}

void KivViewer::make_dataview()
{
    auto* view = jdataview_new();
    dv = view;
    jdataview_setclient(view, this);
    jdataview_setusecharheightfont(view, 1);
    jdataview_setautosizeright(view, 1);
    jdataview_setautosizebottom(view, 1);
    apply_font();
    set_row_colors(view, brgba, frgba, frgba2);
    jdataview_setdragenabled(view, 0);
    jdataview_setcanselect(view);
    jdataview_setcolumnheadercluemsg(view, sym::columnclue);
    jdataview_setusesystemfont(view, 0);
    jdataview_setscrollvisible(view, 1, 0);
    jdataview_setautosizerightcolumn(view, 1);

    add_column(view, "order", "#", 35, 20, 100);
    add_column(view, "object", "Object", 50, 35, 500);
    add_column(view, "message", "Message", 250, 35, 2000);
    auto* order = jdataview_getnamedcolumn(view, sym::order);
    jcolumn_setnumeric(order, 1);
    jcolumn_setvisible(order, 0);
    jcolumn_sethideable(order, 1);
    jcolumn_sethideable(jdataview_getnamedcolumn(view, sym::object), 1);
}

void KivViewer::apply_font()
{
    auto* font = jfont_create(console_font.name->name, 0, 0, console_font.size);
    t_jfont_extents extents {};
    jfont_extents(font, &extents);
    jfont_destroy(font);
    rowheight = extents.height * rowheight_to_font;
    jdataview_setfontname(dataview(), console_font.name);
    jdataview_setfontsize(dataview(), console_font.size);
    jdataview_setheight(dataview(), int32_t(rowheight));
}

// ---- the rows -----------------------------------------------------------------------------------------------------------

void KivViewer::add_row(PostRow post)
{
    m_last_row = m_rows.emplace_back(new ConsoleRow { std::move(post), m_next_order++ }).get();
    m_new_rows.push_back(m_last_row);
}

bool KivViewer::add_to_last_row(const std::string& text)
{
    if (!m_last_row)
        return false;
    show_new_rows();
    m_last_row->post.text += ' ' + text;
    jdataview_redrawrow(dataview(), m_last_row);
    return true;
}

// As many stay as may wait while there is no console.
void KivViewer::drop_oldest()
{
    if (m_rows.size() <= most_waiting_lines)
        return;
    std::vector<void*> oldest;
    for (size_t i = 0; i < m_rows.size() - most_waiting_lines; ++i)
        oldest.push_back(m_rows[i].get());
    remove(oldest);
}

void KivViewer::show_new_rows()
{
    if (m_new_rows.empty())
        return;
    drop_oldest();
    auto rows = std::exchange(m_new_rows, {});
    jdataview_section_addrows(dataview(), dataview()->sections[0].get(), rows);
    jdataview_showrow(dataview(), rows.back());
}

void KivViewer::remove(std::span<void* const> ids)
{
    std::unordered_set<void*> gone(ids.begin(), ids.end());
    if (gone.contains(m_last_row))
        m_last_row = nullptr;
    jdataview_section_deleterows(dataview(), dataview()->sections[0].get(), ids);
    std::erase_if(m_rows, [&](auto& row) { return gone.contains(row.get()); });
}

void KivViewer::clear()
{
    m_last_row = nullptr;
    m_new_rows.clear();
    jdataview_clear(dataview());
    m_rows.clear();
    m_next_order = 0;
}

// ---- what the data view asks --------------------------------------------------------------------------------------------

static void copy_text(char* text, int32_t size, std::string_view from)
{
    text[cut_text(from, size_t(size) - 1).copy(text, size_t(size) - 1)] = 0;
}

void KivViewer::getcelltext(t_symbol* column, ConsoleRow* row, char* text, int32_t size)
{
    if (column == sym::object)
        copy_text(text, size, row->post.class_name->name);
    else if (column == sym::message)
        copy_text(text, size, row->post.text);
    else
        std::snprintf(text, size_t(size), "%d", row->order);
}

void KivViewer::getcellvalue(t_symbol* column, ConsoleRow* row, int32_t* count, t_atom* value)
{
    *count = column == sym::order;
    if (*count)
        *value = as_atom(row->order);
}

void KivViewer::getcelltooltip(t_symbol* column, ConsoleRow* row, const t_rect* cell, char* text, int32_t size)
{
    if (column != sym::message)
        return;
    auto* font = jfont_create(console_font.name->name, 0, 0, console_font.size);
    double width = 0, height = 0;
    jfont_text_measure(font, row->post.text.c_str(), &width, &height);
    jfont_destroy(font);
    if (width > cell->width - 4)
        copy_text(text, size, row->post.text);
}

void KivViewer::getrowcolor(ConsoleRow* row, int32_t is_odd, t_jrgba* color)
{
    switch (row->post.kind) {
    case POST_ERROR: *color = frgba3; break;
    case POST_WARNING: *color = frgba4; break;
    case POST_BUG: *color = frgba5; break;
    default: *color = is_odd ? frgba : brgba; return;
    }
    if (is_odd)
        for (auto* channel : { &color->red, &color->green, &color->blue })
            *channel /= 1 + alternate_shading;
}

void KivViewer::doubleclick(t_symbol*, ConsoleRow* row) { show_row(row); }

void KivViewer::columnclue(t_symbol* column, const char** group, const char** id, char* is_name, char*)
{
    *group = "kivwindow";
    *id = column->name;
    *is_name = 1;
}

void KivViewer::cellclue(t_symbol* column, ConsoleRow* row, const char** headline, const char** text, char* is_name, char*)
{
    if (column == sym::object) {
        *headline = str_tr("Name of Object Posting Message");
        *text = row->object() ? row->post.class_name->name : "";
    } else if (column == sym::message) {
        *headline = str_tr("Message");
        *text = row->post.text.c_str();
    } else {
        *headline = "kivwindow";
        *text = "ordercell";
        *is_name = 1;
    }
}

void show_row(ConsoleRow* row)
{
    void* object = row->object();
    if (!object)
        return;
    auto* text = string_new(row->post.text.c_str());
    object_show(1, &object, text);
    object_free(text);
}

// ---- the box that shows it in a patcher ---------------------------------------------------------------------------------

namespace {

class KivViewerBox : public kiv::Box {
public:
    static constexpr int32_t box_flags = JBOX_NOOUTLINE | JBOX_GROWBOTH | JBOX_HILITE;

    static void set_up()
    {
        kiv::BoxClass<KivViewerBox> c("kivviewerbox", JBOXCLASS_COLOR | JBOXCLASS_FONT);
        c.on<&KivViewerBox::newpatcherview>(to_box::newpatcherview)
            .on<&KivViewerBox::freepatcherview>(to_box::freepatcherview)
            .on<jdataview_containersizechange>(to_box::containersizechange)
            .raw<jbox_notify>("notify")
            .about("patching_rect", { .default_value = "0. 0. 200. 200." });
    }

    void newpatcherview(t_object* view) { jdataview_patchervis(console_viewer()->dataview(), view, this); }
    void freepatcherview(t_object* view) { jdataview_patcherinvis(console_viewer()->dataview(), view); }
};

}

void kivviewerbox_initclass() { KivViewerBox::set_up(); }
