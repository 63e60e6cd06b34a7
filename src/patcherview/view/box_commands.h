// The editing commands for a box that has the keyboard.
#pragma once

#include <kiv/box.h>

#include <optional>

struct t_patcherview;

// A box that shows a page is asked for each command whether that is possible.
std::optional<bool> can_edit_page(t_patcherview* v, t_symbol* command);
void edit_page(t_patcherview* v, t_symbol* command, kiv::Atoms);

// A box with an editor of its own, such as a code box. What it has no message for can't be chosen, so the keys reach the editor.
std::optional<bool> can_edit_code(t_patcherview* v, t_symbol* command);
void edit_code(t_patcherview* v, t_symbol* command, kiv::Atoms);

// Any box of a locked patcher that has a message for the command.
std::optional<bool> can_edit_locked_box(t_patcherview* v, t_symbol* command);
void edit_locked_box(t_patcherview* v, t_symbol* command, kiv::Atoms);
