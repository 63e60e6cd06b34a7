// The data view of a tool window: a table that fills the window from its box on, with a name and a width for each column.
#pragma once

#include "dataview/model/dataview.h"

// The client frees it.
t_jdataview* make_window_table(t_object* client, double row_height, t_symbol* fontname, double fontsize);

// Each colour is red, green, blue and alpha, as a colour attribute keeps it.
void set_row_colors(t_jdataview* table, const double (&first)[4], const double (&second)[4], const double (&selected)[4]);

// The label is translated. The user can drag the column to any width from `least` to `most`.
t_jcolumn* add_sized_column(t_jdataview* table, t_symbol* name, const char* label, int32_t width, int32_t least, int32_t most);
