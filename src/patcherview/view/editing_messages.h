// The messages by which others make boxes in a view, mark places on its canvas, and follow its mouse.
#pragma once

#include "patcherview/view/view.h"

void add_editing_messages(kiv::Class<t_patcherview>& c);

void patcherview_newobjectatpoint(t_patcherview* v, double x, double y);      // what a double click on the canvas does
void patcherview_setexplorertarget(t_patcherview* v, t_object* box);
