// The look that the everyday boxes share: quiet surfaces, and one colour for whatever is active. Where users choose the
// colours, these are the defaults.
#pragma once

#include <kiv/patcherview.h>
#include <kiv/textlayout.h>
#include <kiv/uibox.h>

#include <cmath>
#include <utility>

namespace look {

constexpr t_jrgba text { 0.13, 0.15, 0.19, 1 };
constexpr t_jrgba quiet_text { 0.5, 0.54, 0.6, 1 };
constexpr t_jrgba outline { 0.66, 0.7, 0.76, 1 };
constexpr t_jrgba paper { 1, 1, 1, 1 };
constexpr t_jrgba button { 0.875, 0.895, 0.92, 1 };
constexpr t_jrgba pressed { 0.78, 0.815, 0.86, 1 };
constexpr t_jrgba strong { 0.42, 0.47, 0.55, 1 };      // under white text
constexpr t_jrgba mark { 0.6, 0.65, 0.72, 1 };
constexpr t_jrgba alive { 0.96, 0.62, 0.16, 1 };

inline void set_color(t_jgraphics* g, const t_jrgba& color) { jgraphics_set_source_jrgba(g, &color); }

// The white surface of boxes that hold a value, whose edge lights up while the user works with the box.
inline void set_paper(jbox_drawparams* p, double corner_radius, bool is_alive = false)
{
    p->corner_radius = float(corner_radius);
    p->outline_color = is_alive ? alive : outline;
    p->fill_color = paper;
}

// Colours as attributes, which hold red, green, blue and alpha.
using Color = double[4];

inline t_jrgba color_of(const Color& c) { return { c[0], c[1], c[2], c[3] }; }

template<auto Field, class T> void add_color(kiv::BoxClass<T>& c, const char* name, const char* label, const char* usual)
{
    c.template attribute<Field, jgraphics_attr_setrgba>(name).about(
        { .label = label, .category = "Color", .style = "rgba", .default_value = usual, .marks = "save paint" });
}

// With its edges on whole pixels, a rectangle is sharp at every zoom.
inline t_rect on_pixels(const t_jgraphics* g, const t_rect& r)
{
    double left = r.x, top = r.y, right = r.x + r.width, bottom = r.y + r.height;
    for (auto [x, y] : { std::pair { &left, &top }, std::pair { &right, &bottom } }) {
        jgraphics_user_to_device(g, x, y);
        *x = std::round(*x);
        *y = std::round(*y);
        jgraphics_device_to_user(g, x, y);
    }
    return { left, top, right - left, bottom - top };
}

inline void fill_sharp(t_jgraphics* g, const t_rect& rect)
{
    auto r = on_pixels(g, rect);
    jgraphics_rectangle(g, r.x, r.y, r.width, r.height);
    jgraphics_fill(g);
}

inline void draw_cross(t_jgraphics* g, t_pt centre, double half_side, double line_width, const t_jrgba& color)
{
    set_color(g, color);
    jgraphics_set_line_width(g, line_width);
    jgraphics_set_line_cap(g, CAP_ROUND);
    jgraphics_move_to(g, centre.x - half_side, centre.y - half_side);
    jgraphics_line_to(g, centre.x + half_side, centre.y + half_side);
    jgraphics_move_to(g, centre.x + half_side, centre.y - half_side);
    jgraphics_line_to(g, centre.x - half_side, centre.y + half_side);
    jgraphics_stroke(g);
}

inline double width_of(t_jbox* b, const char* text)
{
    double width = 0, height;
    auto* font = jbox_createfont(b);
    jfont_text_measure(font, text, &width, &height);
    jfont_destroy(font);
    return width;
}

// One line in a font that the caller has made, cut with dots where it is too long. It stands in the middle of the height unless
// it is justified otherwise.
inline void draw_text(
    t_jgraphics* g, const t_jfont* font, const char* text, const t_rect& r, int32_t justification, const t_jrgba& color)
{
    if (!(justification & (JUSTIFY_TOP | JUSTIFY_BOTTOM)))
        justification |= JUSTIFY_MIDDLE;
    auto* layout = jtextlayout_create();
    jtextlayout_set(layout, text, font, r.x, r.y, r.width, r.height, justification, LAYOUT_ONE_LINE_ELLIPSIS);
    jtextlayout_settextcolor(layout, &color);
    jtextlayout_draw(layout, g);
    jtextlayout_destroy(layout);
}

// Draws one line of text in the box's own font.
inline void draw_text(t_jgraphics* g, t_jbox* b, const char* text, const t_rect& r, int32_t justification, const t_jrgba& color)
{
    auto* font = jbox_createfont(b);
    draw_text(g, font, text, r, justification, color);
    jfont_destroy(font);
}

}
