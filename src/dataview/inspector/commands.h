// The commands in the menus and toolbars of the inspector's windows, as tables. A command runs only while it is enabled.
#pragma once

#include "dataview/inspector/window.h"

struct InspectorCommand {
    const char* name;
    void (*act)(InspectorWindow& w, t_symbol* name);
    bool (*is_enabled)(InspectorWindow& w, t_symbol* name);
};

// Adds the commands of these tables, which must last, those on a row's value that both windows have, and "updatecommand".
void add_inspector_commands(t_class* c, std::span<const InspectorCommand> own, std::span<const InspectorCommand> more = {});

t_attreditor* selected_row(const InspectorWindow& w);      // null when there is none

// The rest of the commands on a row, which only the inspector of boxes has.
std::span<const InspectorCommand> box_row_commands();

// Passes "undo" or "redo" on to a view, which may be null.
void forward_command(t_object* view, t_symbol* name);
bool is_enabled_in(t_object* view, t_symbol* name);
