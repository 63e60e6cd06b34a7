// The view's part in editing the text of a box: its messages for that, and the Edit menu's commands meanwhile.
#pragma once

#include <optional>

#include "patcherview/view/view.h"

void add_typing_messages(kiv::Class<t_patcherview>& c);

t_jbox* edited_box(t_patcherview* v);      // null unless a text is being edited
void begin_editing(t_patcherview* v, t_jbox* b);
void insert_box_text(t_patcherview* v, t_jbox* b, const char* text);      // without a text the editing only goes on
void highlight(t_patcherview* v, int32_t start, int32_t length);      // in the edited text; a length below 0 reaches to its end
void move_caret(t_patcherview* v, int32_t position);

// The text field that has the keyboard: in the find bar, in a table, or in a box. A toolbar's commands are not for it, but for what the
// toolbar belongs to.
inline bool is_toolbar_asking = false;
std::optional<bool> can_edit_field(t_patcherview* v, t_symbol* command);
void edit_field(t_patcherview* v, t_symbol* command, kiv::Atoms);

// The box whose text is being edited, also while a menu has the keyboard.
std::optional<bool> can_edit_box_text(t_patcherview* v, t_symbol* command);
void edit_box_text(t_patcherview* v, t_symbol* command, kiv::Atoms);
