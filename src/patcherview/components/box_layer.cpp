#include "patcherview/components/box_layer.h"

#include <kiv/patcherview.h>

#include <algorithm>
#include <utility>

#include "patcher/model/patcher.h"
#include "patcherview/patcherview.h"
#include "patcherview/view/view.h"

void t_boxlayer::closed()
{
    jgraphics_destroy(std::exchange(context, nullptr));
    jgraphics_surface_destroy(std::exchange(surface, nullptr));
}

void boxlayer_initclass() { kiv::Class<t_boxlayer>("boxlayer", sym::nobox).raw<&t_boxlayer::invalidate>("invalidate"); }

// ---- drawing into a layer -------------------------------------------------------------------------------------------

static bool fits(const t_boxlayer* l, int32_t width, int32_t height)
{
    return l->surface && jgraphics_image_surface_get_width(l->surface) == width
        && jgraphics_image_surface_get_height(l->surface) == height;
}

// Larger layers would take more memory than any picture is worth.
static bool is_sane(double width, double height) { return width >= 1 && height >= 1 && width * height < 1 << 26; }

t_jgraphics* jbox_start_layer(t_jbox* b, void* view, t_symbol* name, double width, double height) noexcept
{
    constexpr double largest_zoom = 4;
    auto* v = as_view(view);
    auto* l = v && b && name ? v->box_layer(b, name) : nullptr;
    if (!l)
        return nullptr;
    t_rect rect;
    jbox_get_rect_for_view(b, view, &rect);
    width = width == 0 ? rect.width : width;
    height = height == 0 ? rect.height : height;
    l->zoom = v->zoom();
    l->surfacezoom = std::min(l->zoom, largest_zoom);

    double scale = l->surfacezoom * v->device_scale();
    bool is_drawable = is_sane(scale * width, scale * height);
    auto pixel_width = is_drawable ? static_cast<int32_t>(scale * width) : 0;
    auto pixel_height = is_drawable ? static_cast<int32_t>(scale * height) : 0;
    if (!l->invalid && fits(l, pixel_width, pixel_height))
        return nullptr;
    l->closed();
    l->invalid = 1;
    if (is_drawable)
        l->surface = jgraphics_image_surface_create(SURFACE_ARGB, pixel_width, pixel_height);
    if (!l->surface)
        return nullptr;
    l->width = width;
    l->height = height;
    l->invalid = 0;
    return l->context = jgraphics_create_zoomed(l->surface, scale);
}

int32_t jbox_end_layer(t_jbox* b, void* view, t_symbol* name) noexcept
{
    auto* v = as_view(view);
    auto* l = v && b && name ? v->box_layer(b, name) : nullptr;
    if (!l || !l->context)
        return -1;
    jgraphics_destroy(std::exchange(l->context, nullptr));
    return 0;
}

int32_t jbox_paint_layer(t_jbox* b, void* view, t_symbol* name, double x, double y) noexcept
{
    auto* v = as_view(view);
    auto* l = v && v->jgraphics && b && name ? v->box_layer(b, name) : nullptr;
    if (!l || !l->surface)
        return -1;
    auto* g = v->jgraphics;
    double device_scale = v->device_scale();
    if (l->surfacezoom != l->zoom || device_scale != 1) {
        double scale = device_scale * l->surfacezoom;
        jgraphics_image_surface_draw(g, l->surface, { 0, 0, l->width * scale, l->height * scale }, { x, y, l->width, l->height });
    } else {
        jgraphics_translate(g, x, y);
        jgraphics_image_surface_draw_fast(g, l->surface);
        jgraphics_translate(g, -x, -y);
    }
    return 0;
}

// ---- in one view or in all ------------------------------------------------------------------------------------------

// The answer of the last view; 0 when there is none to ask.
template<class Ask> static int32_t ask_views(t_jbox* b, void* view, Ask ask)
{
    if (!b)
        return -1;
    if (view) {
        auto* v = as_view(view);
        return v ? ask(v) : -1;
    }
    int32_t answer = 0;
    for (int32_t i = 0; b->patcher && i < b->patcher->view_count(); ++i)
        if (auto* v = as_view(b->patcher->nth_view(i)))
            answer = ask(v);
    return answer;
}

int32_t jbox_invalidate_layer(t_jbox* b, void* view, t_symbol* name) noexcept
{
    return ask_views(b, view, [&](auto* v) { return name ? v->invalidate_box_layer(b, name) : v->invalidate_all_box_layers(b); });
}

int32_t jbox_remove_layer(t_jbox* b, void* view, t_symbol* name) noexcept
{
    return ask_views(b, view, [&](auto* v) { return v->remove_box_layer(b, name); });
}
