// The eight handles by which a rectangle is resized, and what dragging one makes of the rectangle.
#pragma once

#include <kiv/geometry.h>

enum class Handle { TOP_LEFT, TOP, TOP_RIGHT, RIGHT, BOTTOM_RIGHT, BOTTOM, BOTTOM_LEFT, LEFT, WHOLE };

constexpr bool moves_left_edge(Handle h) { return h == Handle::TOP_LEFT || h == Handle::BOTTOM_LEFT || h == Handle::LEFT; }
constexpr bool moves_top_edge(Handle h) { return h <= Handle::TOP_RIGHT; }
constexpr bool moves_right_edge(Handle h) { return h >= Handle::TOP_RIGHT && h <= Handle::BOTTOM_RIGHT; }
constexpr bool moves_bottom_edge(Handle h) { return h >= Handle::BOTTOM_RIGHT && h <= Handle::BOTTOM_LEFT; }

constexpr double smallest_side = 5;

// A size of 0 scales by 1.
constexpr double scale_between(double from, double to) { return from > 0 ? to / from : 1; }

constexpr t_rect grown(t_rect r, double by) { return { r.x - by, r.y - by, r.width + 2 * by, r.height + 2 * by }; }

// The rectangle after its handle was dragged so far. No edge crosses the opposite one.
t_rect dragged_rect(t_rect start, Handle handle, t_pt offset, bool keeps_proportions);

t_pt place_of_handle(t_rect r, Handle handle);      // on the outline
