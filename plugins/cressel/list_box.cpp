#include "list_box.h"

#include <kiv/jgraphics.h>
#include <kiv/translation.h>
#include <kiv/util.h>

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "collection.h"

namespace {

template<class... Args> std::string formatted(const char* format, Args... args)
{
    char text[128];
    std::snprintf(text, sizeof text, format, args...);
    return text;
}

using Describe = std::string (*)(const Item&);

std::string index_of(const Item& item) { return std::to_string(item.index); }
std::string buffer_name_of(const Item& item) { return item.buffer_name->name; }

constexpr struct Column {
    const char *name, *label;
    int32_t width, least, most;      // a least width of 0 is the table's own
    Describe text;
    const char* cell_clue_label;
    Describe cell_clue;
    const char *clue_label, *clue;
} columns[] = {
    { "index", "#", 30, 20, 20, index_of, "Index of the buffer~", index_of, "index", "Column Index" },
    { "buffer~", "Buffer Name", 120, 0, 240, buffer_name_of, "Buffer Name", buffer_name_of, "Buffer Name",
        "Name of the buffer~ object" },
    { "filename", "File Name", 250, 0, 768, [](const Item& i) { return i.file_name; }, "File Name",
        [](const Item& i) { return i.file_name.empty() ? "This buffer~ doesn't refer to a sound file" : i.file_name; },
        "File Name", "File Name of the last Loaded Sound File" },
    { "duration", "Duration (ms)", 100, 0, 768, [](const Item& i) { return formatted("%.2f", i.duration); }, "Duration",
        [](const Item& i) { return formatted("%.2f (ms) / %d (samples)", i.duration, i.frames); }, "Duration",
        "Duration of the Buffer in milliseconds" },
    { "channels", "Ch.", 30, 15, 100, [](const Item& i) { return std::to_string(i.channels); }, "Channels",
        [](const Item& i) { return i.channels == 1 ? "1 Channel" : formatted("%d Channels", i.channels); }, "Channels",
        "Number of Channels of the buffer~ object" },
    { "samplerate", "Sample Rate (Hz)", 110, 0, 768, [](const Item& i) { return formatted("%.0f", i.sample_rate); },
        "Sample Rate (Hertz)", [](const Item& i) { return formatted("%.1f Hertz", i.sample_rate); }, "Sample Rate (Hertz)",
        "Sample Rate of the buffer~ object" },
};
constexpr const Column* index_column = columns;

const Column* column_named(t_symbol* name)
{
    auto* found = std::ranges::find_if(columns, [=](auto& column) { return std::strcmp(column.name, name->name) == 0; });
    return found == std::end(columns) ? nullptr : found;
}

t_jrgba rgba(const double (&color)[4]) { return { color[0], color[1], color[2], color[3] }; }
Item* row_itself(t_object*, Item* item) { return item; }

}

void ListBox::set_up()
{
    kiv::BoxClass<ListBox> c("cressel_data", JBOXCLASS_FONT);
    c.raw<&ListBox::enter_view>("newpatcherview")
        .raw<&ListBox::leave_view>("freepatcherview")
        .raw<jdataview_containersizechange>("containersizechange")
        .raw<jbox_notify>("notify")
        .raw<&ListBox::get_text>("getcelltext")
        .raw<&ListBox::get_value>("getcellvalue")
        .raw<method_false>("getcellmenu")
        .raw<row_itself>("getrowobject")
        .raw<&ListBox::get_row_color>("getrowcolor")
        .raw<method_false>("selected")
        .raw<&ListBox::open_buffer>("doubleclick")
        .raw<&ListBox::get_column_clue>("columnclue")
        .raw<&ListBox::get_cell_clue>("cellclue")
        .raw<&ListBox::get_tooltip>("getcelltooltip")
        .attribute<&ListBox::m_table>("dv", ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOSET)
        .attribute<&ListBox::m_stripe, jgraphics_attr_setrgba>("stripecolor")
        .about({ .default_value = "1. 1. 1. 1." })
        .attribute<&ListBox::m_second_stripe, jgraphics_attr_setrgba>("stripe2color")
        .about({ .default_value = "0.96 0.96 0.96 1." })
        .attribute<&ListBox::m_selection, jgraphics_attr_setrgba>("selectcolor")
        .about({ .default_value = "0.65 0.67 0.75 1." })
        .attribute<&ListBox::m_row_height>("rowheight")
        .about({ .default_value = "18" });
}

void ListBox::ready()
{
    if (m_table)
        return;
    auto* made = jdataview_new();
    m_table = reinterpret_cast<t_object*>(made);
    jdataview_setclient(made, this);
    jdataview_setautosizeright(made, 0);
    jdataview_setautosizebottom(made, 0);
    jdataview_setselectcolor(made, rgba(m_selection));
    jdataview_setheight(made, int32_t(m_row_height));
    jdataview_setfontname(made, fontname);
    jdataview_setfontsize(made, fontsize);
    jdataview_setcolumnheadercluemsg(made, sym::columnclue);
    for (auto& c : columns) {
        auto* column = jdataview_addcolumn(made, gensym(c.name), nullptr);
        jcolumn_setlabel(column, gensym_tr(c.label));
        jcolumn_setwidth(column, c.width);
        if (c.least)
            jcolumn_setminwidth(column, c.least);
        jcolumn_setmaxwidth(column, c.most);
        jcolumn_setindentspacing(column, 15);
        jcolumn_sethideable(column, 1);
        jcolumn_setnumeric(column, &c == index_column);
        jcolumn_setcellcluemsg(column, sym::cellclue);
    }
    jdataview_setautosizerightcolumn(made, 1);
}

void ListBox::get_text(t_symbol* name, Item* item, char* text, int32_t size)
{
    if (auto* column = column_named(name))
        strncpy_zero(text, column->text(*item).c_str(), size);
}

void ListBox::get_value(t_symbol* column, Item* item, int32_t* count, t_atom* value)
{
    *count = column_named(column) == index_column;
    if (*count)
        atom_setlong(value, item->index);
}

void ListBox::get_row_color(Item*, int32_t is_odd, t_jrgba* color) { *color = rgba(is_odd ? m_stripe : m_second_stripe); }

void ListBox::get_tooltip(t_symbol*, Item* item, t_rect*, char* text, int32_t size)
{
    snprintf_zero(text, size_t(size), "Double Click to Open %s buffer~ Window", item->buffer_name->name);
}

void ListBox::get_cell_clue(t_symbol* name, Item* item, const char** label, const char** text)
{
    if (auto* column = column_named(name)) {
        m_clue = column->cell_clue(*item);
        *label = column->cell_clue_label;
        *text = m_clue.c_str();
    }
}

void ListBox::get_column_clue(t_symbol* name, const char** label, const char** text)
{
    if (auto* column = column_named(name)) {
        *label = column->clue_label;
        *text = column->clue;
    }
}

void ListBox::open_buffer(t_symbol*, Item* item)
{
    if (object_class(item->box))
        object_method_typed(item->buffer, sym::open, 0, nullptr, nullptr);
}
