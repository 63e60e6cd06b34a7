// Painting of placeholder, inlet and outlet boxes. Nothing is painted when the view has no graphics context.
#pragma once

#include <kiv/jbox.h>

void paint_placeholder(t_jbox* b, void* view, t_symbol* missing);      // the class that was missing
void paint_iolet(t_jbox* b, void* view, bool is_inlet, int32_t index);
