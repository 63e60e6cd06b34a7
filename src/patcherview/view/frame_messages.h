// The attributes, messages and commands of a view that concern what surrounds its canvas: bars, tabs, the drawer, menus, and the
// windows that belong to it.
#pragma once

#include <optional>

#include "patcherview/view/view.h"

void add_frame_messages(kiv::Class<t_patcherview>& c);

// Gives the view a frame, with the drawer controller (the class "drawercontroller") if there is such a class. The view sends it
// "getfirsttab", "selecttab" with a name, "showreference", and "showconsole" with whether the drawer is open; it sets its
// "activeview" and reads its "activeviewname".
void make_frame(t_patcherview* v);

std::optional<bool> can_run_frame_command(t_patcherview* v, t_symbol* name);      // empty when it is none of these
void run_frame_command(t_patcherview* v, t_symbol* name, kiv::Atoms);

// "openparents" comes with the text, the id and the level of the menu's entry.
std::optional<bool> can_open_parent(t_patcherview* v, t_symbol* name);
void open_parent(t_patcherview* v, t_symbol* name, kiv::Atoms entry);
