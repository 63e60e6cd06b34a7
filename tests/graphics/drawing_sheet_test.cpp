// One picture of all that the drawing interface can do, compared with the one in tests/data/. What it looks like now is
// written to drawings.png in the build folder; once it was looked at and found right, it can take the other's place.
#include <kiv/qd.h>
#include <kiv/svg.h>

#include <fstream>
#include <gtest/gtest.h>
#include <set>

#include "graphics/drawing/context.h"
#include "graphics/drawing/test_drawings.h"
#include "support/folders.h"
#include "support/support.h"

namespace {

constexpr int cell = 128, columns = 10;

t_jsurface* make_picture()
{
    auto* picture = jgraphics_image_surface_create(SURFACE_ARGB, 40, 40);
    auto* g = jgraphics_create(picture);
    jgraphics_set_source_rgb(g, 1, 0.8, 0);
    jgraphics_paint(g);
    jgraphics_set_source_rgb(g, 0.1, 0.3, 0.8);
    jgraphics_rectangle(g, 4, 4, 14, 14);
    jgraphics_ellipse(g, 22, 22, 14, 14);
    jgraphics_fill(g);
    jgraphics_destroy(g);
    return picture;
}

// ---- what the test drawings leave out ----------------------------------------------------------------------------

void bubble(const TestScene& s)
{
    for (int side = 0; side < 4; side++) {
        double x = side % 2 * 64 + 16, y = side / 2 * 64 + 16;
        double tip_x[] = { x + 10, x - 12, x + 20, x + 44 }, tip_y[] = { y - 12, y + 10, y + 44, y + 24 };
        jgraphics_bubble(s.g, x, y, 32, 32, 8, tip_x[side], tip_y[side], side, 0.3, 8);
    }
    jgraphics_set_source_rgb(s.g, 0.3, 0.7, 0.9);
    jgraphics_fill_preserve(s.g);
    jgraphics_set_source_rgb(s.g, 0, 0, 0);
    jgraphics_stroke(s.g);
}

void oval_ignores_matrix(const TestScene& s)
{
    jgraphics_translate(s.g, 50, 50);
    jgraphics_oval(s.g, 10, 10, 80, 40);
    jgraphics_fill(s.g);
}

void rounded_corners(const TestScene& s)
{
    jgraphics_move_to(s.g, 10, 110);
    jgraphics_line_to(s.g, 64, 10);
    jgraphics_line_to(s.g, 118, 110);
    jgraphics_close_path(s.g);
    jgraphics_path_roundcorners(s.g, 20);
    jgraphics_fill(s.g);
}

void relative_curve(const TestScene& s)
{
    jgraphics_scale(s.g, 2, 1);
    jgraphics_move_to(s.g, 5, 64);
    jgraphics_rel_curve_to(s.g, 15, -80, 35, 80, 54, 0);
    jgraphics_rel_move_to(s.g, -54, 40);
    jgraphics_rel_line_to(s.g, 54, 0);
    jgraphics_set_line_width(s.g, 4);
    jgraphics_stroke(s.g);
}

void copied_path(const TestScene& s)
{
    jgraphics_ellipse(s.g, 8, 8, 40, 40);
    auto* path = jgraphics_copy_path(s.g);
    jgraphics_translate(s.g, 60, 20);
    jgraphics_scale(s.g, 1, 2);
    jgraphics_append_path(s.g, path);
    jgraphics_path_destroy(path);
    jgraphics_fill(s.g);
}

void fast_shapes(const TestScene& s)
{
    jgraphics_set_source_rgb(s.g, 0.8, 0.1, 0.1);
    jgraphics_set_source_shared(s.g, 0);
    jgraphics_rectangle_fill_fast(s.g, 10.4, 10.4, 40, 40);
    jgraphics_rectangle_draw_fast(s.g, 60, 10, 50, 40, 5);
    jgraphics_line_draw_fast(s.g, 10, 110, 118, 70, 6);
}

void diagonal_lines(const TestScene& s) { jgraphics_diagonal_line_fill(s.g, 4, { 0, 0, s.width, s.height }); }

void checkerboard(const TestScene& s)
{
    jgraphics_set_source_shared(s.g, 0);
    jgraphics_rectangle_rounded(s.g, 10, 10, 108, 108, 30, 60);
    jgraphics_fill(s.g);
}

void changed_colors(const TestScene& s)
{
    jgraphics_scale_source_rgba(s.g, 0.5, 1, 1, 1);
    jgraphics_translate_source_rgba(s.g, 0.1, 0, 0.5, 0);
    jgraphics_set_source_rgb(s.g, 1, 0.5, 0);
    jgraphics_paint(s.g);
}

void part_of_picture(const TestScene& s)
{
    jgraphics_image_surface_draw(s.g, s.picture, { 0, 0, 20, 20 }, { 4, 4, 56, 56 });
    jgraphics_image_surface_draw(s.g, s.picture, { -20, -20, 40, 40 }, { 64, 64, 60, 60 });      // half of it is missing
    jgraphics_translate(s.g, 70, 10);
    jgraphics_image_surface_draw_fast(s.g, s.picture);
}

void sheared(const TestScene& s)
{
    t_jmatrix matrix = { 1, 0, -0.5, 1, 50, 0 };
    jgraphics_transform(s.g, &matrix);
    jgraphics_rectangle(s.g, 10, 20, 50, 80);
    jgraphics_stroke(s.g);
    jgraphics_identity_matrix(s.g);
    matrix = { 0, 1, 1, 0, 0, 0 };
    jgraphics_set_matrix(s.g, &matrix);
    jgraphics_rectangle(s.g, 110, 10, 10, 100);
    jgraphics_fill(s.g);
}

void turned_text(const TestScene& s)
{
    jgraphics_set_font_size(s.g, 24);
    jgraphics_set_underline(s.g, 1);
    jgraphics_rotate(s.g, 0.5);
    jgraphics_move_to(s.g, 20, 30);
    jgraphics_show_text(s.g, "turned");
    jgraphics_show_text(s.g, "!");
}

void zoomed_text(const TestScene& s)
{
    jgraphics_scale(s.g, 2.5, 2.5);
    jgraphics_set_underline(s.g, 1);
    jgraphics_move_to(s.g, 2, 20);
    jgraphics_show_text(s.g, "Zoom");
    jgraphics_move_to(s.g, 2, 42);
    auto* gradient = jgraphics_pattern_create_linear(0, 0, 50, 0);
    jgraphics_pattern_add_color_stop_rgba(gradient, 0.1, 1, 0, 0, 1);
    jgraphics_pattern_add_color_stop_rgba(gradient, 0.7, 0, 0, 1, 1);
    jgraphics_set_source(s.g, gradient);
    jgraphics_pattern_destroy(gradient);
    jgraphics_show_text(s.g, "Grad");
}

void text_outline(const TestScene& s)
{
    jgraphics_select_font_face(s.g, "Times New Roman", 1, 1);
    jgraphics_set_font_size(s.g, 100);
    jgraphics_move_to(s.g, 10, 90);
    jgraphics_text_path(s.g, "Ag");
    jgraphics_stroke(s.g);
}

void one_line_with_dots(const TestScene& s)
{
    auto* font = jfont_create("Courier New", 0, 0, 16);
    auto* layout = jtextlayout_create();
    t_jrgba color = { 0, 0.4, 0, 1 };
    jtextlayout_settextcolor(layout, &color);
    const char* text = "a text that is too long";
    jtextlayout_set(layout, text, font, 4, 4, 120, 30, JUSTIFY_LEFT, LAYOUT_ONE_LINE_ELLIPSIS);
    jtextlayout_draw(layout, s.g);
    jtextlayout_set(layout, text, font, 4, 30, 120, 90, JUSTIFY_SPREAD | JUSTIFY_BOTTOM, 0);
    jtextlayout_draw(layout, s.g);
    jtextlayout_destroy(layout);
    jfont_destroy(font);
}

void vector_drawing(const TestScene& s)
{
    auto* svg = jsvg_create_from_xmlstring(
        R"svg(<svg xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink">
        <defs><linearGradient id="g"><stop offset="0" stop-color="#fff"/><stop offset="1" stop-color="#08f"/>
        </linearGradient></defs>
        <rect id="r" x="4" y="4" width="50" height="30" rx="6" fill="url(#g)" stroke="black"/>
        <text x="4" y="58" font-family="Arial" font-size="24" font-weight="bold">SVG</text></svg>)svg");
    jgraphics_scale(s.g, 2, 2);
    jsvg_render(svg, s.g);
    jsvg_destroy(svg);
}

void transparent_lines(const TestScene& s)
{
    jgraphics_set_source_rgb(s.g, 0.8, 0, 0.4);
    jgraphics_set_line_width(s.g, 20);
    jgraphics_rectangle(s.g, 24, 24, 80, 80);
    jgraphics_fill_preserve_with_alpha(s.g, 0.2);
    jgraphics_stroke_with_alpha(s.g, 0.5);
}

void group_as_surface(const TestScene& s)
{
    jgraphics_push_group(s.g);
    jgraphics_ellipse(s.g, 10, 10, 60, 60);
    jgraphics_fill(s.g);
    auto* surface = jgraphics_pop_group_surface(s.g);
    jgraphics_image_surface_draw(s.g, surface, { 0, 0, 128, 128 }, { 0, 0, 64, 64 });
    jgraphics_image_surface_clear(surface, 40, 0, 128, 128);
    jgraphics_set_source_surface(s.g, surface, 50, 50);
    jgraphics_rectangle(s.g, 50, 50, 78, 78);
    jgraphics_fill(s.g);
    jgraphics_surface_destroy(surface);
}

void moved_surface(const TestScene& s)
{
    auto* g = jgraphics_create_zoomed(s.picture, 0.5);
    jgraphics_surface_set_device_offset(s.picture, 10, 10);
    jgraphics_set_source_rgb(g, 1, 0, 0);
    jgraphics_rectangle(g, 0, 0, 40, 40);
    jgraphics_fill(g);
    jgraphics_destroy(g);
    jgraphics_image_surface_draw(s.g, s.picture, { 0, 0, 40, 40 }, { 4, 4, 120, 120 });
}

void older_shapes(const TestScene& s)
{
    auto* x = qd_new(s.g);
    auto each = [&, place = 0](auto draw) mutable {
        Rect r = { 4, 4, 36, 36 };
        qd_OffsetRect(&r, int16_t(place % 3 * 42), int16_t(place / 3 * 42));
        place++;
        draw(r);
    };
    qd_PenSize(x, 5, 5);
    each([&](Rect r) { qd_FrameRect(x, &r); });
    each([&](Rect r) { qd_FrameOval(x, &r); });
    each([&](Rect r) { qd_FrameRoundRect(x, &r, 16, 16); });
    each([&](Rect r) { qd_FrameArc(x, &r, 45, 180); });
    each([&](Rect r) { qd_PaintArc(x, &r, 0, 270); });
    each([&](Rect r) { qd_PaintRoundRect(x, &r, 16, 16); });
    each([&](Rect r) { qd_LineSegment(x, r.left, r.top, r.right, r.bottom); });
    each([&](Rect r) { qd_PaintOval(x, &r); });
    each([&](Rect r) { qd_EraseRect(x, &r); });
    freeobject(x);
}

constexpr void (*others[])(const TestScene&) = { bubble, oval_ignores_matrix, rounded_corners, relative_curve, copied_path,
    fast_shapes, diagonal_lines, checkerboard, changed_colors, part_of_picture, sheared, transparent_lines, group_as_surface,
    moved_surface, older_shapes };
constexpr void (*others_with_text[])(
    const TestScene&) = { turned_text, zoomed_text, text_outline, one_line_with_dots, vector_drawing };

// ---- the sheet ---------------------------------------------------------------------------------------------------

juce::Image draw_cell(void (*drawing)(const TestScene&))
{
    juce::Image image(juce::Image::RGB, cell, cell, true);
    juce::Graphics graphics(image);
    graphics.fillAll(juce::Colours::white);
    auto* picture = make_picture();
    auto* g = jgraphics_create_forpaint(graphics, {}, cell, cell);
    drawing({ g, cell, cell, picture, "testing the textlayout stuff" });
    jgraphics_destroy(g);
    jgraphics_surface_destroy(picture);
    return image;
}

std::array<double, 3> mean_color(const juce::Image& image, juce::Rectangle<int> area)
{
    std::array<double, 3> mean = {};
    for (int y = area.getY(); y < area.getBottom(); y++)
        for (int x = area.getX(); x < area.getRight(); x++) {
            auto pixel = image.getPixelAt(x, y);
            mean[0] += pixel.getRed();
            mean[1] += pixel.getGreen();
            mean[2] += pixel.getBlue();
        }
    for (auto& channel : mean)
        channel /= area.getWidth() * area.getHeight();
    return mean;
}

// The largest difference between small squares, which are seen as one colour each.
double difference(const juce::Image& a, const juce::Image& b, juce::Rectangle<int> area)
{
    constexpr int square = 8;
    double largest = 0;
    for (int y = area.getY(); y < area.getBottom(); y += square)
        for (int x = area.getX(); x < area.getRight(); x += square) {
            auto first = mean_color(a, { x, y, square, square }), second = mean_color(b, { x, y, square, square });
            for (int i = 0; i < 3; i++)
                largest = std::max(largest, std::abs(first[i] - second[i]));
        }
    return largest;
}

// How much is drawn on white, where that is enough to be compared.
double ink(const juce::Image& image, juce::Rectangle<int> area)
{
    auto mean = mean_color(image, area);
    return std::max(5.0, 255 - (mean[0] + mean[1] + mean[2]) / 3);
}

}

TEST(DrawingSheet, LooksAsItDid)
{
    start_core();
    std::vector<void (*)(const TestScene&)> drawings(test_drawings().begin(), test_drawings().end());
    drawings.insert(drawings.end(), std::begin(others), std::end(others));
    std::set<size_t> with_text = { 24, 26, 28 };
    for (auto* drawing : others_with_text) {
        with_text.insert(drawings.size());
        drawings.push_back(drawing);
    }

    int rows = (int(drawings.size()) + columns - 1) / columns;
    juce::Image sheet(juce::Image::RGB, columns * cell, rows * cell, true);
    for (size_t i = 0; i < drawings.size(); i++)
        juce::Graphics(sheet).drawImageAt(draw_cell(drawings[i]), int(i) % columns * cell, int(i) / columns * cell);
    auto png = png_data(sheet, 0);
    std::ofstream(in_build_folder("drawings.png"), std::ios::binary)
        .write(static_cast<const char*>(png.getData()), std::streamsize(png.getSize()));

    std::ifstream file(in_source_folder("tests/data/drawings.png"), std::ios::binary);
    std::string bytes(std::istreambuf_iterator<char>(file), {});
    auto right = read_image(bytes.data(), bytes.size());
    ASSERT_EQ(right.getBounds(), sheet.getBounds());
    for (size_t i = 0; i < drawings.size(); i++) {
        juce::Rectangle<int> area(int(i) % columns * cell, int(i) / columns * cell, cell, cell);
        auto place = "column " + std::to_string(i % columns) + ", row " + std::to_string(i / columns);
        if (!with_text.count(i)) {
            EXPECT_LE(difference(sheet, right, area), 8) << place;
            continue;
        }
        // The letters may be those of another font.
        for (auto half : { area.withHeight(cell / 2), area.withTrimmedTop(cell / 2) }) {
            double ratio = ink(sheet, half) / ink(right, half);
            EXPECT_TRUE(ratio > 0.55 && ratio < 1.8) << place << ": " << ratio;
        }
    }
}
