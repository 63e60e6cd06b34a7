// The start-up steps of the graphics layer, and its hooks, which the layers above it set while they start.
#pragma once

#include <kiv/geometry.h>

struct GraphicsHooks {
    // Has a box drawn again. It may be an object of any kind.
    void (*redraw_box)(t_object* x) = [](t_object*) {};
    // The display service has started: from now on components may be made, and want their look.
    void (*display_started)() = [] {};
};

inline GraphicsHooks graphics_hooks;

// The colours that older boxes name by number, counted from 1 here; any other number is the first.
void set_jrgba_from_boxcolor_index(int32_t index, t_jrgba* color);

// Start-up steps in their order, between which other layers have theirs.
void jgraphics_init();
void mgraphics_initclass();      // the classes by which messages draw
void qd_initclass();
void sketch_initclass();      // and the classes of its images and strokes
