#include "graphics/drawing/test_drawings.h"

#include "graphics/drawing/context.h"

namespace {

constexpr double pi = juce::MathConstants<double>::pi;

// Most drawings stand in a square of size 1.
t_jgraphics* unit_square(const TestScene& scene)
{
    jgraphics_scale(scene.g, scene.width, scene.height);
    jgraphics_set_line_width(scene.g, 0.04);
    return scene.g;
}

void line(t_jgraphics* g, double x1, double y1, double x2, double y2)
{
    jgraphics_move_to(g, x1, y1);
    jgraphics_line_to(g, x2, y2);
}

void square(const TestScene& scene)
{
    auto* g = unit_square(scene);
    jgraphics_rectangle(g, -0.5, -0.5, 1, 1);
    jgraphics_stroke(g);
}

void arc_with_radii(const TestScene& scene, decltype(jgraphics_arc)* add_arc)
{
    constexpr double x = 0.5, y = 0.5, radius = 0.4, from = pi / 4, to = pi;
    auto* g = unit_square(scene);
    add_arc(g, x, y, radius, from, to);
    jgraphics_stroke(g);

    jgraphics_set_source_rgba(g, 1, 0.2, 0.2, 0.6);
    jgraphics_arc(g, x, y, 0.05, 0, 2 * pi);
    jgraphics_fill(g);
    jgraphics_set_line_width(g, 0.03);
    for (double angle : { from, to })
        line(g, x, y, x + radius * std::cos(angle), y + radius * std::sin(angle));
    jgraphics_stroke(g);
}

void arc(const TestScene& scene) { arc_with_radii(scene, jgraphics_arc); }
void arc_negative(const TestScene& scene) { arc_with_radii(scene, jgraphics_arc_negative); }

void curved_square(const TestScene& scene)
{
    auto* g = unit_square(scene);
    jgraphics_move_to(g, 0.1, 0.5);
    jgraphics_curve_to(g, 0.1, 0.1, 0.1, 0.1, 0.5, 0.1);
    jgraphics_curve_to(g, 0.9, 0.1, 0.9, 0.1, 0.9, 0.5);
    jgraphics_curve_to(g, 0.9, 0.9, 0.9, 0.9, 0.5, 0.9);
    jgraphics_curve_to(g, 0.1, 0.9, 0.1, 0.9, 0.1, 0.5);
    jgraphics_close_path(g);
    jgraphics_set_source_rgb(g, 0.5, 0.5, 1);
    jgraphics_fill_preserve(g);
    jgraphics_set_source_rgba(g, 0.5, 0, 0, 0.5);
    jgraphics_stroke(g);
}

void curve(const TestScene& scene)
{
    auto* g = unit_square(scene);
    jgraphics_move_to(g, 0.1, 0.5);
    jgraphics_curve_to(g, 0.4, 0.9, 0.6, 0.1, 0.9, 0.5);
    jgraphics_stroke(g);
    jgraphics_set_source_rgba(g, 1, 0.2, 0.2, 0.6);
    jgraphics_set_line_width(g, 0.03);
    line(g, 0.1, 0.5, 0.4, 0.9);
    line(g, 0.6, 0.1, 0.9, 0.5);
    jgraphics_stroke(g);
}

void add_sail(t_jgraphics* g)
{
    line(g, 0.5, 0.1, 0.9, 0.9);
    jgraphics_rel_line_to(g, -0.4, 0);
    jgraphics_curve_to(g, 0.2, 0.9, 0.2, 0.5, 0.5, 0.5);
}

void fill_blue_with_outline(t_jgraphics* g)
{
    jgraphics_set_source_rgb(g, 0, 0, 1);
    jgraphics_fill_preserve(g);
    jgraphics_set_source_rgb(g, 0, 0, 0);
    jgraphics_stroke(g);
}

void two_shapes(const TestScene& scene)
{
    auto* g = unit_square(scene);
    add_sail(g);
    jgraphics_close_path(g);
    jgraphics_move_to(g, 0.25, 0.1);
    jgraphics_rel_line_to(g, 0.2, 0.2);
    jgraphics_rel_line_to(g, -0.2, 0.2);
    jgraphics_rel_line_to(g, -0.2, -0.2);
    jgraphics_close_path(g);
    fill_blue_with_outline(g);
}

void one_shape(const TestScene& scene)
{
    auto* g = unit_square(scene);
    add_sail(g);
    jgraphics_close_path(g);
    fill_blue_with_outline(g);
}

void gradients(const TestScene& scene)
{
    auto* g = unit_square(scene);
    auto* linear = jgraphics_pattern_create_linear(0, 0, 0, 1);
    jgraphics_pattern_add_color_stop_rgba(linear, 1, 0, 0, 0, 1);
    jgraphics_pattern_add_color_stop_rgba(linear, 0, 1, 1, 1, 1);
    jgraphics_rectangle(g, 0, 0, 1, 1);
    jgraphics_set_source(g, linear);
    jgraphics_fill(g);
    jgraphics_pattern_destroy(linear);

    auto* radial = jgraphics_pattern_create_radial(0.4, 0.4, 0.1, 0.4, 0.8, 0.5);
    jgraphics_pattern_add_color_stop_rgba(radial, 0, 1, 1, 1, 1);
    jgraphics_pattern_add_color_stop_rgba(radial, 1, 0, 0, 0, 1);
    jgraphics_arc(g, 0.5, 0.5, 0.3, 0, 2 * pi);
    jgraphics_set_source(g, radial);
    jgraphics_fill(g);
    jgraphics_pattern_destroy(radial);
}

void turned_picture(const TestScene& scene)
{
    auto* g = unit_square(scene);
    double w = jgraphics_image_surface_get_width(scene.picture), h = jgraphics_image_surface_get_height(scene.picture);
    jgraphics_translate(g, 0.5, 0.5);
    jgraphics_rotate(g, pi / 4);
    jgraphics_scale(g, 1 / w, 1 / h);
    jgraphics_translate(g, -0.5 * w, -0.5 * h);
    jgraphics_set_source_surface(g, scene.picture, 0, 0);
    jgraphics_rectangle(g, 0, 0, w, h);
    jgraphics_fill(g);
}

void repeated_picture(const TestScene& scene)
{
    auto* g = unit_square(scene);
    t_jmatrix matrix;
    jgraphics_matrix_init_scale(
        &matrix, 5.0 * jgraphics_image_surface_get_width(scene.picture), 5.0 * jgraphics_image_surface_get_height(scene.picture));
    auto* pattern = jgraphics_pattern_create_for_surface(scene.picture);
    jgraphics_pattern_set_matrix(pattern, &matrix);
    jgraphics_set_source(g, pattern);
    jgraphics_rectangle(g, 0, 0, 1, 1);
    jgraphics_fill(g);
    jgraphics_pattern_destroy(pattern);
}

void open_path(const TestScene& scene)
{
    auto* g = unit_square(scene);
    add_sail(g);
    jgraphics_stroke(g);
}

void caps(const TestScene& scene)
{
    auto* g = unit_square(scene);
    jgraphics_set_line_width(g, 0.12);
    for (int cap : { CAP_BUTT, CAP_ROUND, CAP_SQUARE }) {
        jgraphics_set_line_cap(g, cap);
        line(g, 0.25 * (cap + 1), 0.2, 0.25 * (cap + 1), 0.8);
        jgraphics_stroke(g);
    }
    jgraphics_set_line_cap(g, CAP_BUTT);
    jgraphics_set_source_rgb(g, 1, 0.2, 0.2);
    jgraphics_set_line_width(g, 0.01);
    for (double x : { 0.25, 0.5, 0.75 })
        line(g, x, 0.2, x, 0.8);
    jgraphics_stroke(g);
}

void joins(const TestScene& scene)
{
    auto* g = unit_square(scene);
    jgraphics_set_line_width(g, 0.16);
    double y = 0.33;
    for (int join : { JOIN_MITER, JOIN_BEVEL, JOIN_ROUND }) {
        jgraphics_set_line_join(g, join);
        jgraphics_move_to(g, 0.3, y);
        jgraphics_rel_line_to(g, 0.2, -0.2);
        jgraphics_rel_line_to(g, 0.2, 0.2);
        jgraphics_stroke(g);
        y += 0.3;
    }
}

void dashes(const TestScene& scene)
{
    constexpr double lengths[] = { 0.2, 0.05, 0.05, 0.05 };
    auto* g = unit_square(scene);
    jgraphics_set_dash(g, lengths, 4, 0);
    add_sail(g);
    jgraphics_stroke(g);
}

void long_lines(const TestScene& scene)
{
    constexpr double colors[][3] = { { 1, 0, 0 }, { 1, 1, 0 }, { 0, 1, 0 }, { 0, 0, 1 } };
    auto* g = unit_square(scene);
    double x = 0.1;
    for (auto& color : colors) {
        line(g, x, -50, x, 50);
        jgraphics_set_source_rgb(g, color[0], color[1], color[2]);
        jgraphics_stroke(g);
        x += 0.1;
    }
}

void lines_in_one_path(const TestScene& scene)
{
    auto* g = unit_square(scene);
    for (double y : { 0.3, 0.5, 0.7 })
        line(g, 0.2, y, 0.8, y);
    jgraphics_set_line_width(g, 0.12);
    jgraphics_set_line_cap(g, CAP_ROUND);
    jgraphics_stroke(g);
}

void round_polyline(const TestScene& scene)
{
    auto* g = unit_square(scene);
    line(g, 0.2, 0.3, 0.8, 0.3);
    jgraphics_line_to(g, 0.3, 0.75);
    jgraphics_line_to(g, 0.8, 0.75);
    jgraphics_set_line_width(g, 0.22);
    jgraphics_set_line_cap(g, CAP_ROUND);
    jgraphics_set_line_join(g, JOIN_ROUND);
    jgraphics_stroke(g);
}

void clock_face(const TestScene& scene)
{
    auto* g = unit_square(scene);
    jgraphics_set_source_rgb(g, 1, 1, 1);
    jgraphics_paint(g);
    jgraphics_set_source_rgb(g, 0, 0, 0);
    jgraphics_set_line_cap(g, CAP_ROUND);
    jgraphics_set_line_width(g, 0.1);
    jgraphics_translate(g, 0.5, 0.5);
    jgraphics_arc(g, 0, 0, 0.4, 0, 2 * pi);
    jgraphics_stroke(g);

    constexpr double hour = -pi / 3, minute = pi / 6;
    jgraphics_set_source_rgba(g, 0.2, 0.2, 1, 0.6);
    jgraphics_move_to(g, 0, 0);
    jgraphics_arc(g, 0, 0, 0.3, hour, minute);
    jgraphics_close_path(g);
    jgraphics_fill(g);
    line(g, 0, 0, 0.2 * std::cos(hour), 0.2 * std::sin(hour));
    jgraphics_stroke(g);
    line(g, 0, 0, 0.3 * std::cos(minute), 0.3 * std::sin(minute));
    jgraphics_stroke(g);
}

void draw_green_square(t_jgraphics* g)
{
    jgraphics_rectangle(g, 0.2, 0.2, 0.6, 0.6);
    jgraphics_set_source_rgb(g, 0, 1, 0);
    jgraphics_fill_preserve(g);
    jgraphics_set_source_rgb(g, 0, 0, 1);
    jgraphics_stroke(g);
}

void group(const TestScene& scene)
{
    auto* g = unit_square(scene);
    jgraphics_set_source_rgb(g, 1, 0, 0);
    jgraphics_paint(g);
    jgraphics_push_group(g);
    draw_green_square(g);
    jgraphics_pop_group_to_source(g);
    jgraphics_paint_with_alpha(g, 0.5);
}

void own_surface(const TestScene& scene)
{
    jgraphics_set_source_rgb(scene.g, 1, 0, 0);
    jgraphics_paint(scene.g);
    auto* surface = jgraphics_image_surface_create(SURFACE_ARGB, jgraphics_round(scene.width), jgraphics_round(scene.height));
    auto* g = jgraphics_create(surface);
    draw_green_square(unit_square({ g, scene.width, scene.height, nullptr, "" }));
    jgraphics_destroy(g);
    jgraphics_set_source_surface(scene.g, surface, 0, 0);
    jgraphics_paint_with_alpha(scene.g, 0.5);
    jgraphics_surface_destroy(surface);
}

void even_odd(const TestScene& scene)
{
    jgraphics_rectangle(scene.g, 0, 0, 100, 100);
    jgraphics_rectangle(scene.g, scene.width - 100, scene.height - 100, 100, 100);
    jgraphics_set_fill_rule(scene.g, FILL_EVEN_ODD);
    jgraphics_set_source_rgb(scene.g, 0.2, 0.8, 0);
    jgraphics_fill(scene.g);
}

void hatching(const TestScene& scene)
{
    auto* surface = jgraphics_image_surface_create(SURFACE_ARGB, 16, 16);
    auto* lines = jgraphics_create(surface);
    for (int i = -16; i < 16; i += 4)
        line(lines, i, 0, i + 16, 16);
    jgraphics_stroke(lines);
    jgraphics_destroy(lines);

    jgraphics_set_source_surface(scene.g, surface, 0, 0);
    jgraphics_rectangle_rounded(scene.g, 10, 10, scene.width - 20, scene.height - 20, 40, 40);
    jgraphics_fill_preserve(scene.g);
    jgraphics_set_source_rgb(scene.g, 0, 0, 0);
    jgraphics_set_line_width(scene.g, 2);
    jgraphics_stroke(scene.g);
    jgraphics_surface_destroy(surface);
}

void lines_between_pixels(const TestScene& scene)
{
    jgraphics_set_line_width(scene.g, 1);
    for (double offset : { -100.0, -10.0, 0.5, 10.0 }) {
        line(scene.g, scene.width / 2 + offset, 0, scene.width / 2 + offset, scene.height);
        jgraphics_stroke(scene.g);
    }
}

void single_pixels(const TestScene& scene)
{
    constexpr int size = 256;
    auto* surface = jgraphics_image_surface_create(SURFACE_ARGB, size, size);
    for (int x = 0; x < size; x++)
        for (int y = 0; y < size; y++)
            jgraphics_image_surface_set_pixel(surface, x, y, { 0.9, 0.6, 0.2, 1 });
    jgraphics_image_surface_draw(scene.g, surface, { 0, 0, size, size }, { 0, 0, scene.width, scene.height });
    jgraphics_surface_destroy(surface);
}

void text_in_cells(const TestScene& scene)
{
    constexpr int places[] = { 9, 33, 17, 12, 36, 20, 10, 34, 18 };
    double w = scene.width / 3, h = scene.height / 3;
    auto* font = jfont_create("Arial", 0, 0, 10);
    auto* layout = jtextlayout_create();
    for (int i = 0; i < 9; i++) {
        double x = i / 3 * w, y = i % 3 * h;
        jtextlayout_set(layout, scene.text, font, x, y, w, h, places[i], 0);
        jtextlayout_draw(layout, scene.g);
        jgraphics_rectangle(scene.g, x, y, w, h);
        jgraphics_stroke(scene.g);
    }
    jtextlayout_destroy(layout);
    jfont_destroy(font);
}

void scrolling(const TestScene& scene)
{
    static int step = 0;
    static t_jsurface* surface = [&] {
        auto* s = jgraphics_image_surface_create(SURFACE_ARGB, jgraphics_round(scene.width), jgraphics_round(scene.height));
        auto* g = jgraphics_create(s);
        jgraphics_set_source_rgb(g, 0.7, 0.7, 0.7);
        jgraphics_paint(g);
        jgraphics_destroy(g);
        return s;
    }();
    int w = jgraphics_image_surface_get_width(surface), h = jgraphics_image_surface_get_height(surface);
    jgraphics_image_surface_scroll(surface, 0, 0, w, h, 1, 0, nullptr);
    for (int y = 0; y < h; y++)
        jgraphics_image_surface_set_pixel(surface, 0, y, { 0.9, 0.9, 0.9, 1 });
    jgraphics_image_surface_set_pixel(surface, 0, step++ % std::max(h, 1), { 0.1, 0.1, 0.1, 1 });
    jgraphics_image_surface_draw_fast(scene.g, surface);
}

void large_letter(const TestScene& scene)
{
    jgraphics_select_font_face(scene.g, "Arial", 0, 1);
    jgraphics_set_font_size(scene.g, scene.height);
    jgraphics_set_source_rgb(scene.g, 0.5, 0.5, 0.5);
    jgraphics_move_to(scene.g, scene.width * 0.3, scene.height * 0.8);
    jgraphics_show_text(scene.g, "f");
}

void thick_outline(const TestScene& scene)
{
    jgraphics_set_line_width(scene.g, 50);
    jgraphics_rectangle_rounded(scene.g, 0, 0, scene.width, scene.height, 60, 60);
    jgraphics_stroke(scene.g);
}

void text_twice(const TestScene& scene)
{
    auto* font = jfont_create("Arial", 0, 0, 16);
    auto* layout = jtextlayout_create();
    jtextlayout_set(layout, "herding cats", font, 0, 0, scene.width, scene.height / 2, JUSTIFY_CENTERED | JUSTIFY_MIDDLE, 0);
    jtextlayout_draw(layout, scene.g);
    jgraphics_translate(scene.g, 0, scene.height / 2);
    jtextlayout_draw(layout, scene.g);
    jtextlayout_destroy(layout);
    jfont_destroy(font);
}

void ovals(const TestScene& scene)
{
    jgraphics_scale(scene.g, 2, 2);
    jgraphics_set_source_rgb(scene.g, 1, 0, 0);
    jgraphics_ovalarc(scene.g, 30, 20, 25, 12, 0, 1.5 * pi);
    jgraphics_stroke(scene.g);
    jgraphics_set_source_rgb(scene.g, 0, 0.7, 0);
    jgraphics_ellipse(scene.g, 5, 36, 50, 24);
    jgraphics_stroke(scene.g);
}

}

std::span<void (*const)(const TestScene&)> test_drawings()
{
    static constexpr void (*drawings[])(const TestScene&) = { square, arc, arc_negative, curved_square, curve, two_shapes,
        one_shape, gradients, turned_picture, repeated_picture, open_path, caps, joins, dashes, long_lines, lines_in_one_path,
        round_polyline, clock_face, group, own_surface, even_odd, hatching, lines_between_pixels, single_pixels, text_in_cells,
        scrolling, large_letter, thick_outline, text_twice, ovals };
    return drawings;
}
