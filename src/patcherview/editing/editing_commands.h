// "undo", "cut" and their like in an unlocked view, and the attributes that tell and set what is selected.
#pragma once

#include <optional>
#include <span>

#include "app/menus/command_table.h"
#include "patcherview/view/view.h"

std::span<const Command<t_patcherview>> editing_commands();
std::optional<bool> can_edit_selection(t_patcherview* v, t_symbol* command);      // empty in a locked view
void edit_selection(t_patcherview* v, t_symbol* command, kiv::Atoms);
void add_selection(kiv::Class<t_patcherview>& c);
