#include "patcherview/view/picture_messages.h"

#include "core/atoms/atom.h"
#include "graphics/drawing/convert.h"
#include "graphics/images/surface.h"
#include "patcher/model/to_view.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/components/box_layer.h"

using View = t_patcherview;

// ---- pictures -------------------------------------------------------------------------------------------------------

// A picture of the area, or of everything; null when there is nothing to show.
static t_jsurface* get_zoomed_image(View* v, t_rect* area, double zoom)
{
    t_rect seen = v->canvas->visibleArea();
    double usual = v->zoom();
    v->canvas->setZoom(zoom);
    auto image = v->canvas->paintToImage(area ? *area : t_rect {});
    v->canvas->setZoom(usual);
    v->canvas->scrollToCanvasPoint({ seen.x, seen.y }, false);
    return jgraphics_surface_from_juceimage(image);
}
static t_jsurface* get_image(View* v, t_rect* area) { return get_zoomed_image(v, area, 1); }

// A picture of one box at four times its size, without the margin that its component has for the selection.
static t_jsurface* get_box_image(View* v, t_object* box, t_rect* area)
{
    constexpr int zoom = 4, margin = 3 * zoom;
    auto& canvas = *v->canvas;
    auto* c = canvas.getComponentForObject(box);
    if (!c || !area)
        return nullptr;
    t_rect seen = canvas.visibleArea();
    double usual = v->zoom();
    auto selected = canvas.selected_boxes.objects();
    canvas.selected_boxes.deselect_all();
    canvas.setZoom(zoom);
    auto image = c->createComponentSnapshot(rounded({ margin, margin, zoom * area->width, zoom * area->height }));
    canvas.setZoom(usual);
    canvas.selected_boxes.select_atoms(AtomList(int32_t(selected.size()), selected.data()));
    canvas.scrollToCanvasPoint({ seen.x, seen.y }, false);
    return jgraphics_surface_from_juceimage(image);
}

// ---- layers ---------------------------------------------------------------------------------------------------------

t_boxlayer* t_patcherview::box_layer(t_jbox* b, t_symbol* name)
{
    auto* c = canvas->getComponentForObject(b);
    return c ? c->layer(name, true) : nullptr;
}

int32_t t_patcherview::invalidate_box_layer(t_jbox* b, t_symbol* name)
{
    auto* c = canvas->getComponentForObject(b);
    auto* l = c ? c->layer(name, false) : nullptr;
    if (l)
        l->invalidate();
    return l ? 0 : -1;
}

int32_t t_patcherview::invalidate_all_box_layers(t_jbox* b)
{
    auto* c = canvas->getComponentForObject(b);
    if (c)
        c->invalidateLayers();
    return c ? 0 : -1;
}

int32_t t_patcherview::remove_box_layer(t_jbox* b, t_symbol* name)
{
    auto* c = canvas->getComponentForObject(b);
    return c && c->removeLayer(name) ? 0 : -1;
}

void add_picture_messages(kiv::Class<t_patcherview>& c)
{
    c.raw<get_image>("getimage")
        .on<get_zoomed_image>(to_view::getzoomedimage)
        .raw<get_box_image>("getboximage")
        .raw<&View::box_layer>("getboxlayer")
        .raw<&View::invalidate_box_layer>("invalidateboxlayer")
        .raw<&View::invalidate_all_box_layers>("invalidateallboxlayers")
        .raw<&View::remove_box_layer>("removeboxlayer");
}
