// The commands in the menus and toolbars of the inspector's windows.
#pragma once

#include <algorithm>

#include "app/menus/command_table.h"
#include "dataview/inspector/window.h"

using InspectorCommand = Command<InspectorWindow>;

void add_value_commands(t_class* c);      // those on a row's value, which both windows have
void add_row_commands(t_class* c);        // the others on a row, which only the inspector of boxes has

t_attreditor* selected_row(const InspectorWindow& w);      // null when there is none

// ---- commands that somebody else does -------------------------------------------------------------------------------------

template<size_t Size> struct CommandName {
    consteval CommandName(const char (&name)[Size]) { std::copy_n(name, Size, text); }
    t_symbol* symbol() const { return gensym(text); }

    char text[Size];
};

// The view may be null.
void forward_command(t_object* view, t_symbol* name);
bool is_enabled_in(t_object* view, t_symbol* name);

template<CommandName Name, t_object* (*View)(InspectorWindow&)> constexpr InspectorCommand forwarded {
    Name.text,
    [](InspectorWindow& w) { forward_command(View(w), Name.symbol()); },
    [](InspectorWindow& w) { return is_enabled_in(View(w), Name.symbol()); },
};
