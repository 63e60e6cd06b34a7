// Lets an object follow every mouse event over a view's canvas, in canvas coordinates. The listener goes with the object or the view.
#pragma once

#include "patcherview/view/view.h"

int32_t add_mouse_listener(t_patcherview* v, t_object* target);
int32_t remove_mouse_listener(t_patcherview* v, t_object* target);      // -1 when the object had none
void remove_mouse_listeners(t_patcherview* v);
