// Draws boxes into a view: nothing when it has no place to draw on.
#pragma once

#include <kiv/jbox.h>

void paint_placeholder(t_jbox* b, void* view, t_symbol* missing);      // the class that was missing
void paint_iolet(t_jbox* b, void* view, bool is_inlet, int32_t index);
