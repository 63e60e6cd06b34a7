// The attributes, messages and commands of a view that concern what surrounds its canvas: bars, tabs, the drawer, menus, and the
// windows that belong to it.
#pragma once

#include <optional>

#include "patcherview/view/view.h"

struct t_jtoolbaritem;

void add_frame_messages(kiv::Class<t_patcherview>& c);

void show_console_from(t_patcherview* v);                               // in its drawer, if it has one
void prepare_toolbar_menu(t_patcherview* v, t_jtoolbaritem* item);      // before the item shows it

// Gives the view a frame, with the drawer controller (the class "drawercontroller") if there is such a class. What the view asks
// it stands in to_drawer_controller.h; the view also sets its "activeview" and reads its "activeviewname".
void make_frame(t_patcherview* v);

std::optional<bool> can_run_frame_command(t_patcherview* v, t_symbol* name);      // empty when it is none of these
void run_frame_command(t_patcherview* v, t_symbol* name, kiv::Atoms);

// "openparents" comes with the text, the id and the level of the menu's entry.
std::optional<bool> can_open_parent(t_patcherview* v, t_symbol* name);
void open_parent(t_patcherview* v, t_symbol* name, kiv::Atoms entry);
