// A box with an editor of its own, such as a code box, gets the editing commands while that editor has the keyboard. The
// commands that it has no message for can't be chosen then, so their keys reach the editor.
#pragma once

#include <kiv/symbol.h>

#include <optional>

struct t_patcherview;

std::optional<bool> is_enabled_in_focused_box(t_patcherview* v, t_symbol* command);      // empty without such a box
bool run_in_focused_box(t_patcherview* v, t_symbol* command);                            // false without such a box
