// The columns of the parameters window, and what each of its cells shows and allows. A column is named after the attribute of
// the parameter object that it shows.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "params/model/parameter.h"

enum class CellValue { NONE, LONG, FLOAT, SYMBOL, ATOMS, SWITCH, CHOICE };

struct ParameterColumn {
    enum { NUMERIC = 1, HIDDEN = 2, ALWAYS_SHOWN = 4, FIXED_WIDTH = 8, ONLY_IN_OSTRIN = 16, NEVER_MADE = 32 };

    const char* setting;      // without "parameter_"; the column's messages begin with it
    const char* label;
    int32_t width;
    CellValue value;
    int32_t flags = 0;

    t_symbol* name() const;
};

std::span<const ParameterColumn> parameter_columns();
const ParameterColumn* find_parameter_column(t_symbol* name);

struct MenuItem {
    const char* label;
    bool is_enabled = true;
};

enum { TOOL_REVEAL, TOOL_SET_TO_INITIAL = 2, TOOL_UPDATE_INITIAL, TOOL_REINHERIT = 5 };      // a row's menu ends before the last

bool is_cell_enabled(const t_param_object* p, t_symbol* column);
bool is_cell_editable(const t_param_object* p, t_symbol* column);
std::vector<t_atom> cell_value(t_param_object* p, t_symbol* column);
std::string cell_text(t_param_object* p, t_symbol* column);
std::vector<MenuItem> cell_menu(const t_param_object* p, t_symbol* column);      // by the codes of the setting
void set_cell(t_param_object* p, t_symbol* column, kiv::Atoms atoms);
