// Finds how a box that is moved or resized falls into line: with its cords, with other boxes, or with the grid.
#pragma once

#include <optional>
#include <vector>

#include "patcher/box/sets.h"
#include "patcherview/gestures/sizing.h"
#include "patcherview/view/view.h"

struct SnapRequest {
    t_patcherview* view;
    t_jbox* reference;
    Boxes moving;
    Boxes others;       // the boxes in sight that stay
    Handle handle;      // WHOLE for a move
    double tolerance;
    bool to_objects, to_grid;
};

struct Snap {
    double left = 0, top = 0, right = 0, bottom = 0;      // how far each edge has to go
    std::optional<t_rect> vertical_guide, horizontal_guide;
};

Snap snapBoxes(const SnapRequest& request);
