#include "dataview/windows/window_table.h"

#include <kiv/translation.h>

t_jdataview* make_window_table(t_object* client, double row_height, t_symbol* fontname, double fontsize)
{
    auto* table = jdataview_new();
    jdataview_setclient(table, client);
    jdataview_setautosizeright(table, 1);
    jdataview_setautosizebottom(table, 1);
    jdataview_setheight(table, int32_t(row_height));
    jdataview_setfontname(table, fontname);
    jdataview_setfontsize(table, fontsize);
    return table;
}

void set_row_colors(t_jdataview* table, const t_jrgba& first, const t_jrgba& second, const t_jrgba& selected)
{
    jdataview_setrowcolor1(table, first);
    jdataview_setrowcolor2(table, second);
    jdataview_setselectcolor(table, selected);
}

t_jcolumn* add_sized_column(t_jdataview* table, t_symbol* name, const char* label, int32_t width, int32_t least, int32_t most)
{
    auto* column = jdataview_addcolumn(table, name, nullptr);
    jcolumn_setlabel(column, gensym_tr(label));
    jcolumn_setminwidth(column, least);
    jcolumn_setmaxwidth(column, most);
    jcolumn_setwidth(column, width);
    return column;
}

void CellMenu::copy_to(int32_t* count, t_atom* texts, char** enabled, int32_t* ticked_item) const
{
    *count = std::min(*count, int32_t(items.size()));
    *enabled = static_cast<char*>(sysmem_newptr(items.size()));
    *ticked_item = ticked;
    for (size_t i = 0; i < size_t(*count); ++i) {
        texts[i] = items[i].text;
        (*enabled)[i] = items[i].is_enabled;
    }
}
