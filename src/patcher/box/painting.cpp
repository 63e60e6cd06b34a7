// Painting of the patcher layer's own boxes: placeholders, inlets and outlets.
#include "patcher/box/painting.h"

#include <kiv/attribute.h>
#include <kiv/jgraphics.h>
#include <kiv/textlayout.h>

#include <string>

#include "core/atoms/known_symbols.h"
#include "patcher/hooks.h"
#include "patcher/model/patcher.h"
#include "patcher/settings/defaults.h"

// The largest size at which the label leaves a border; null when none does.
static t_jfont* font_for_label(const char* label, t_rect box)
{
    auto* program = sym::kiv->thing;
    auto* name = object_attr_get(program, sym::system_fontname) ? object_attr_getsym(program, sym::system_fontname) : sym::Arial;
    for (double size = 24; size >= 10; --size) {
        auto* font = jfont_create(name->name, 0, 0, size);
        double width, height;
        t_jfont_extents extents;
        jfont_text_measure(font, label, &width, &height);
        jfont_extents(font, &extents);
        if (width < 0.9 * box.width && extents.height < 0.9 * box.height)
            return font;
        jfont_destroy(font);
    }
    return nullptr;
}

static void draw_text(t_jgraphics* g, const char* text, t_jfont* font, t_rect place, int32_t justification, t_jrgba color)
{
    auto* layout = jtextlayout_create();
    jtextlayout_set(layout, text, font, place.x, place.y, place.width, place.height, justification, 0);
    jtextlayout_settextcolor(layout, &color);
    jtextlayout_draw(layout, g);
    jtextlayout_destroy(layout);
}

static t_jrgba placeholder_color(t_jbox* b)
{
    t_jrgba color { 0.73, 0.62, 0.52, 0.35 };
    int32_t count = 0;
    t_atom* atoms = nullptr;
    char is_copied = 0;
    if (defaults_lookup(b->patcher, sym::boguscolor, &count, &atoms, &is_copied) == 0)
        atoms_to_jrgba(count, atoms, &color);
    return color;
}

void paint_placeholder(t_jbox* b, void* view, t_symbol* missing)
{
    auto* g = patcher_hooks.graphics_of(view);
    t_rect rect;
    if (!g || jbox_get_rect_for_view(b, view, &rect) != 0)
        return;
    t_rect box { 0, 0, rect.width, rect.height };
    jgraphics_set_source_rgba(g, 0.8, 0.8, 0.8, 1);
    jgraphics_rectangle(g, 0, 0, box.width, box.height);
    jgraphics_stroke(g);
    t_jrgba color = placeholder_color(b);
    jgraphics_set_source_jrgba(g, &color);
    jgraphics_diagonal_line_fill(g, 5, box);

    std::string label = '(' + std::string(missing && *missing->name ? missing->name : "juibogus") + ')';
    if (auto* font = font_for_label(label.c_str(), box)) {
        t_rect inner { 0.1 * box.width, 0.1 * box.height, 0.9 * box.width, 0.9 * box.height };      // one line fits
        draw_text(g, label.c_str(), font, inner, JUSTIFY_LEFT | JUSTIFY_TOP, { 0.6, 0.6, 0.6, 1 });
        jfont_destroy(font);
    }
}

void paint_iolet(t_jbox* b, void* view, bool is_inlet, int32_t index)
{
    auto* g = patcher_hooks.graphics_of(view);
    t_rect rect;
    if (!g || jbox_get_rect_for_view(b, view, &rect) != 0)
        return;
    jgraphics_save(g);
    jgraphics_scale(g, rect.width, rect.height);
    jgraphics_set_source_rgba(g, 164 / 255.0, 164 / 255.0, 164 / 255.0, 1);
    jgraphics_rectangle_rounded(g, 0, 0, 1, 1, 0.6, 0.6);
    jgraphics_fill(g);
    if (is_inlet)
        jgraphics_set_source_rgba(g, 108 / 255.0, 95 / 255.0, 70 / 255.0, 1);
    else
        jgraphics_set_source_rgba(g, 0, 116 / 255.0, 127 / 255.0, 1);
    jgraphics_rectangle_rounded(g, 0.2, 0.2, 0.6, 0.6, 0.4, 0.4);
    jgraphics_fill(g);
    jgraphics_rectangle(g, 0.4, is_inlet ? 0 : 0.5, 0.2, 0.5);
    jgraphics_fill(g);
    jgraphics_restore(g);

    double width = rect.width;
    if (width < 14)
        return;
    auto* font = jfont_create("Arial", 0, 1, 0.45 * width * jgraphics_getfontscale());
    std::string text = index ? std::to_string(index) : is_inlet ? "i" : "o";
    t_rect inner { 0.2 * width, 0.2 * width, 0.6 * width, 0.6 * width };
    draw_text(g, text.c_str(), font, inner, JUSTIFY_CENTERED | JUSTIFY_MIDDLE, { 1, 1, 1, 1 });
    jfont_destroy(font);
}
