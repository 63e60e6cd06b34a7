// "undo", "cut" and their like in an unlocked view, and the attributes that tell and set what is selected.
#pragma once

#include "patcherview/view/view.h"

bool can_edit(t_patcherview* v, t_symbol* command);
void run_editing_command(t_patcherview* v, t_symbol* command);      // nothing while it can't be chosen
void add_selection(kiv::Class<t_patcherview>& c);
