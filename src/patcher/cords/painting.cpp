// How cords look. The drawing begins at the corner of the cord's bounds.
#include <kiv/jgraphics.h>

#include "core/atoms/known_symbols.h"
#include "patcher/cords/patchline.h"
#include "patcher/hooks.h"
#include "patcher/settings/defaults.h"

namespace {

// The look of a cord by the type of its outlet: a name and the default for its colour.
struct Look {
    t_symbol* color_name;
    t_jrgba color;
    double width;
    bool is_striped;
};

}

static Look look_of(const t_jpatchline* l)
{
    auto* type = l->look ? l->look : jpatchline_outlet_resolvetype(l->outlet);
    auto begins_with = [&](const char* word) { return type && std::string_view(type->name).starts_with(word); };
    if (begins_with("signal"))
        return { sym::default_sigplcolor, { 0.27, 0.43, 0.65, 1 }, 3, true };
    if (begins_with("matrix"))
        return { sym::default_matrixplcolor, { 0.42, 0.55, 0.33, 1 }, 3, true };
    return { sym::default_plcolor, { 0.45, 0.48, 0.53, 1 }, 2, false };
}

static t_jrgba color_of(const t_jpatchline* l, const Look& look)
{
    if (l->has_color)
        return { l->color[0], l->color[1], l->color[2], l->color[3] };
    int32_t count = 0;
    t_atom* atoms = nullptr;
    char is_copied = 0;
    t_jrgba color = look.color;
    if (defaults_lookup(l->patcher, look.color_name, &count, &atoms, &is_copied) == 0)
        atoms_to_jrgba(count, atoms, &color);
    return color;
}

static void stroke(t_jgraphics* g, t_jrgba color, double width, std::initializer_list<double> dashes = {})
{
    jgraphics_set_source_jrgba(g, &color);
    jgraphics_set_line_width(g, width);
    jgraphics_set_dash(g, dashes.begin(), static_cast<int32_t>(dashes.size()), 0);
    jgraphics_stroke_preserve(g);
}

void t_jpatchline::paint(void* view, int32_t is_selected, int32_t is_hilited)
{
    auto* g = patcher_hooks.graphics_of(view);
    if (!g)
        return;
    t_rect bounds;
    jpatchline_getbounds(this, &bounds);
    Look look = look_of(this);
    t_jrgba color = color_of(this, look);
    if (disabled)
        color.alpha *= 0.4;

    jgraphics_save(g);
    jgraphics_translate(g, -bounds.x, -bounds.y);
    jgraphics_set_line_cap(g, CAP_ROUND);
    jgraphics_set_line_join(g, JOIN_ROUND);
    jgraphics_new_path(g);
    jgraphics_append_path(g, path());
    if (is_selected || is_hilited)
        stroke(g, { 0.53, 0.81, 0.92, 0.9 }, look.width + 4);
    if (hidden)
        stroke(g, color, look.width, { 4, 4 });
    else
        stroke(g, color, look.width);
    if (look.is_striped && !hidden)
        stroke(g, { 1, 1, 1, 0.6 * color.alpha }, look.width - 2, { 3, 5 });
    jgraphics_new_path(g);
    jgraphics_restore(g);
}
