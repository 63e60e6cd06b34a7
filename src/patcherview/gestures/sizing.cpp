#include "patcherview/gestures/sizing.h"

#include <algorithm>

t_rect dragged_rect(t_rect start, Handle handle, t_pt offset, bool keeps_proportions)
{
    int across = moves_right_edge(handle) - moves_left_edge(handle), down = moves_bottom_edge(handle) - moves_top_edge(handle);
    double width = std::max(start.width + across * offset.x, std::min(start.width, smallest_side));
    double height = std::max(start.height + down * offset.y, std::min(start.height, smallest_side));
    if (keeps_proportions) {
        double x_scale = scale_between(start.width, width), y_scale = scale_between(start.height, height);
        if (across != 0 && (down == 0 || x_scale >= y_scale))
            height = start.height * x_scale;
        else
            width = start.width * y_scale;
    }
    // The edge opposite the handle stays; along the handle's edge the centre does.
    auto place = [](double from, double growth, int direction) { return from - growth * (1 - direction) / 2; };
    return { place(start.x, width - start.width, across), place(start.y, height - start.height, down), width, height };
}

t_pt place_of_handle(t_rect r, Handle handle)
{
    return { r.x + r.width * (1 + moves_right_edge(handle) - moves_left_edge(handle)) / 2,
        r.y + r.height * (1 + moves_bottom_edge(handle) - moves_top_edge(handle)) / 2 };
}
