// The explorer of objects and the boxes that it is made of: their start-up steps.
#pragma once

struct t_object;

void explorer_initclass();
void details_initclass();
void obc_initclass();
void iconpalette_initclass();

void show_floating_explorer(t_object* view, double x, double y);      // for a place in the view, or for none
