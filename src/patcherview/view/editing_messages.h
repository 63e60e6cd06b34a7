// The messages by which others make boxes in a view, mark places on its canvas, and follow its mouse.
#pragma once

#include "patcherview/view/view.h"

void add_editing_messages(kiv::Class<t_patcherview>& c);

// Marks the area of some boxes, which are given by themselves or by name. A persistent mark is answered, for "fadetinge".
void* tinge_boxes(
    t_patcherview* v, int32_t count, t_atom* named, t_atom* colors, int32_t scrolls, int32_t is_animated, int32_t is_persistent);

void take_keyboard(t_patcherview* v);                                         // when it is shown
void patcherview_newobjectatpoint(t_patcherview* v, double x, double y);      // what a double click on the canvas does
void patcherview_setexplorertarget(t_patcherview* v, t_object* box);
