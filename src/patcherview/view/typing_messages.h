// The view's part in editing the text of a box: its messages for that, and the Edit menu's commands meanwhile.
#pragma once

#include "patcherview/view/view.h"

void add_typing_messages(kiv::Class<t_patcherview>& c);

t_jbox* edited_box(t_patcherview* v);      // null unless a text is being edited; the next two need one
bool can_run_text_command(t_patcherview* v, t_symbol* command);
void run_text_command(t_patcherview* v, t_symbol* command);
