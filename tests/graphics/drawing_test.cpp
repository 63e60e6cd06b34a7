// The drawing interface: surfaces, contexts, paths, text and SVG.
#include <kiv/box.h>
#include <kiv/dictionary.h>
#include <kiv/memory.h>
#include <kiv/svg.h>

#include <cmath>
#include <ctime>
#include <gtest/gtest.h>
#include <thread>

#include "graphics/drawing/context.h"
#include "graphics/drawing/convert.h"
#include "graphics/text/font.h"
#include "support/support.h"
#include "system/desktop/font_info.h"

namespace {

constexpr double pi = 3.14159265358979323846, infinite = INFINITY, none = NAN;

// A surface with a context on it, and what a pixel shows: "rrggbbaa".
struct Canvas {
    t_jsurface* surface;
    t_jgraphics* g;

    explicit Canvas(int width = 40, int height = 40, double zoom = 1)
        : surface(jgraphics_image_surface_create(SURFACE_ARGB, width, height))
        , g(jgraphics_create_zoomed(surface, zoom))
    {
    }
    ~Canvas()
    {
        jgraphics_destroy(g);
        jgraphics_surface_destroy(surface);
    }

    std::string at(int x, int y) const
    {
        t_jrgba c;
        jgraphics_image_surface_get_pixel(surface, x, y, &c);
        char text[9];
        snprintf(
            text, sizeof text, "%02x%02x%02x%02x", int(c.red * 255), int(c.green * 255), int(c.blue * 255), int(c.alpha * 255));
        return text;
    }
    // How many pixels of a row or a column something was drawn on.
    int drawn(int x, int y, int dx, int dy) const
    {
        int count = 0;
        for (; x < surface->image.getWidth() && y < surface->image.getHeight(); x += dx, y += dy)
            count += at(x, y).substr(6) != "00";
        return count;
    }
};

std::array<double, 4> extents(t_jgraphics* g)
{
    std::array<double, 4> e;
    jgraphics_fill_extents(g, &e[0], &e[1], &e[2], &e[3]);
    for (auto& value : e)
        value = std::round(value);
    return e;
}

class Drawing : public testing::Test {
protected:
    void SetUp() override { start_core(); }
};

}

TEST_F(Drawing, RectanglesHaveTheirLeftAndTopEdgeOnly)
{
    t_rect r = { 10, 10, 20, 20 };
    EXPECT_TRUE(jgraphics_ptinrect({ 10, 10 }, r));
    EXPECT_FALSE(jgraphics_ptinrect({ 30, 15 }, r));
    EXPECT_FALSE(jgraphics_ptinrect({ 15, 30 }, r));

    t_rect beside = { 30, 10, 5, 5 }, flat = { 12, 12, 0, 5 };
    EXPECT_EQ(jgraphics_rectcontainsrect(&r, &r), -1);
    EXPECT_EQ(jgraphics_rectintersectsrect(&r, &r), -1);
    EXPECT_EQ(jgraphics_rectintersectsrect(&r, &beside), 0);
    EXPECT_EQ(jgraphics_rectintersectsrect(&flat, &r), 0);

    EXPECT_FALSE(jgraphics_ptinroundedrect({ 11, 11 }, r, 8, 8));
    EXPECT_TRUE(jgraphics_ptinroundedrect({ 13, 13 }, r, 8, 8));
    EXPECT_TRUE(jgraphics_ptinroundedrect({ 11, 11 }, r, 0, 0));
    EXPECT_TRUE(jgraphics_ptinroundedrect({ 11, 20 }, r, 50, 50));      // the corners meet in the middle
}

TEST_F(Drawing, HalvesAreRoundedUpwards)
{
    for (auto [x, rounded] :
        std::map<double, int> { { -2.5, -2 }, { -0.5, 0 }, { 0.5, 1 }, { 2.5, 3 }, { 2.4, 2 }, { 1e300, INT32_MAX } })
        EXPECT_EQ(jgraphics_round(x), rounded) << x;
    EXPECT_EQ(jgraphics_round(none), 0);
}

TEST_F(Drawing, ColorsPassThroughAtomsAndAttributes)
{
    struct Box : kiv::Object {
        static Box* create() { return kiv::make<Box>(); }
        double color[4];
        double old_color[4];
        t_symbol* fontname = gensym("Arial");
        float fontsize = 20;
        char fontface = 3;
    };
    kiv::Class<Box>("drawing.box", sym::nobox)
        .attribute<&Box::color, jgraphics_attr_setrgba>("color")
        .attribute<&Box::old_color, jgraphics_attr_setrgb_alias>("frgb")
        .attribute<&Box::fontname>("fontname")
        .attribute<&Box::fontsize>("fontsize")
        .attribute<&Box::fontface>("fontface");
    auto* x = Box::create();

    t_atom atoms[4];
    t_jrgba color = { 0.25, 0.5, 0.75, 0.5 }, read = {};
    jrgba_to_atoms(&color, atoms);
    EXPECT_EQ(atoms_to_jrgba(2, atoms, &read), -1);
    EXPECT_EQ(atoms_to_jrgba(3, atoms, &read), 0);
    EXPECT_EQ(read.alpha, 1);

    EXPECT_EQ(object_attr_setvalueof(x, gensym("color"), 3, atoms), 0);
    EXPECT_EQ(object_attr_getjrgba(x, gensym("color"), &read), 0);
    EXPECT_EQ(read.blue, 0.75);
    EXPECT_EQ(read.alpha, 1);
    EXPECT_EQ(object_attr_setjrgba(x, gensym("color"), &color), 0);
    EXPECT_EQ(object_attr_getjrgba(x, gensym("color"), &read), 0);
    EXPECT_TRUE(jrgba_compare(&color, &read));
    EXPECT_EQ(object_attr_getjrgba(x, gensym("nothing"), &read), 1);

    auto* d = dictionary_new();
    t_rect rect = { 1, 2.5, 30, 40 }, read_rect = {};
    EXPECT_EQ(dictionary_appendtrect(d, gensym("rect"), &rect), 0);
    EXPECT_EQ(dictionary_gettrect(d, gensym("rect"), &read_rect), 0);
    EXPECT_TRUE(read_rect.y == 2.5 && read_rect.height == 40);
    EXPECT_NE(dictionary_gettrect(d, gensym("none"), &read_rect), 0);
    dictionary_appendatoms(d, gensym("color"), 3, atoms);
    EXPECT_EQ(dictionary_getdefjrgba(d, gensym("color"), &read, &color), 0);
    EXPECT_EQ(read.alpha, 1);
    EXPECT_NE(dictionary_getdefjrgba(d, gensym("none"), &read, &color), 0);
    EXPECT_EQ(read.alpha, 0.5);
    object_free(d);

    atom_setlong(&atoms[0], 255);
    atom_setlong(&atoms[1], 51);
    atom_setlong(&atoms[2], 900);
    object_attr_setvalueof(x, gensym("frgb"), 3, atoms);
    EXPECT_EQ(x->old_color[0], 1);
    EXPECT_FLOAT_EQ(float(x->old_color[1]), 0.2f);
    EXPECT_EQ(x->old_color[2], 1);

    auto* font = jbox_createfont(x);
    EXPECT_TRUE(font->font.isBold() && font->font.isItalic());
    EXPECT_EQ(font->font.getHeight(), 20);
    jfont_destroy(font);
    object_free(x);
}

TEST_F(Drawing, SurfacesRefuseWhatCannotBeHeld)
{
    auto* least = jgraphics_image_surface_create(SURFACE_ARGB, 0, 0);
    EXPECT_EQ(jgraphics_image_surface_get_width(least), 1);
    jgraphics_surface_destroy(least);
    for (auto [width, height] :
        { std::pair(20000, 20000), std::pair(-5, 5), std::pair(5, INT32_MIN), std::pair(INT32_MAX, INT32_MAX) })
        EXPECT_EQ(jgraphics_image_surface_create(SURFACE_ARGB, width, height), nullptr);

    Canvas canvas;
    int32_t line = 0, pixel = 0;
    EXPECT_NE(jgraphics_image_surface_lockpixels(canvas.surface, 10, 10, 30, 30, &line, &pixel), nullptr);
    EXPECT_EQ(pixel, 4);
    EXPECT_EQ(jgraphics_image_surface_lockpixels(canvas.surface, 11, 10, 30, 30, &line, &pixel), nullptr);
    EXPECT_EQ(jgraphics_image_surface_lockpixels(canvas.surface, INT32_MAX, 0, 2, 2, &line, &pixel), nullptr);
    jgraphics_image_surface_unlockpixels(canvas.surface);
    EXPECT_EQ(canvas.at(-1, 50), "00000000");
}

TEST_F(Drawing, ForeignPixelsAreDrawnOnAndGivenBack)
{
    uint8_t pixels[2][2][4] = { { { 255, 255, 255, 128 }, { 9, 9, 9, 0 } }, { { 1, 2, 3, 255 }, {} } };
    int released = 0;
    auto* s = jgraphics_image_surface_create_for_data_premult(
        pixels, SURFACE_ARGB, 2, 2, 8, [](void* count) { ++*static_cast<int*>(count); }, &released);
    EXPECT_EQ(pixels[0][0][0], 127);
    EXPECT_EQ(pixels[0][1][0], 0);
    EXPECT_EQ(pixels[1][0][2], 3);

    auto* g = jgraphics_create(s);
    jgraphics_surface_destroy(s);
    jgraphics_set_source_rgb(g, 1, 0, 0);
    jgraphics_paint(g);
    EXPECT_EQ(pixels[1][1][2], 255);
    EXPECT_EQ(released, 0);
    jgraphics_destroy(g);
    EXPECT_EQ(released, 1);
}

TEST_F(Drawing, ScrollingTellsWhatIsToBeDrawnAgain)
{
    Canvas canvas(100, 100);
    jgraphics_image_surface_set_pixel(canvas.surface, 5, 5, { 1, 0, 0, 1 });
    t_jpath* exposed = nullptr;
    jgraphics_image_surface_scroll(canvas.surface, 0, 0, 100, 100, 0, 10, &exposed);
    EXPECT_EQ(canvas.at(5, 15), "ff0000ff");
    jgraphics_append_path(canvas.g, exposed);
    EXPECT_EQ(extents(canvas.g), (std::array<double, 4> { 0, 0, 100, 10 }));
    jgraphics_path_destroy(exposed);
}

TEST_F(Drawing, PicturesComeBackFromTheirFiles)
{
    Canvas canvas;
    jgraphics_set_source_rgb(canvas.g, 0.2, 0.4, 0.6);
    jgraphics_paint(canvas.g);
    for (int format : { SURFACE_FILE_PNG, SURFACE_FILE_JPEG }) {
        void* data;
        size_t size;
        jgraphics_write_image_surface_to_filedata(canvas.surface, format, &data, &size);
        auto* read = jgraphics_image_surface_create_from_filedata(data, size);
        t_jrgba color;
        jgraphics_image_surface_get_pixel(read, 39, 39, &color);
        EXPECT_NEAR(color.red, 0.2, 0.01);
        EXPECT_NEAR(color.blue, 0.6, 0.01);
        jgraphics_surface_destroy(read);
        for (size_t length = 0; length < size; length++)
            jgraphics_surface_destroy(jgraphics_image_surface_create_from_filedata(data, length));
        sysmem_freeptr(data);
    }

    auto png = png_data(canvas.surface->image, 72);
    auto* bytes = static_cast<const uint8_t*>(png.getData());
    EXPECT_EQ(std::string(bytes + 37, bytes + 41), "pHYs");
    EXPECT_EQ(bytes[43] << 8 | bytes[44], 2835);
    EXPECT_TRUE(read_image(png.getData(), png.getSize()).isValid());
}

TEST_F(Drawing, PicturesThatLieAreRefused)
{
    // 60000 x 60000 in a few bytes, and one that is none
    const char png[] = "\x89PNG\r\n\x1a\n\0\0\0\rIHDR\0\0\xea\x60\0\0\xea\x60\x08\2\0\0\0";
    const char jpeg[] = "\xff\xd8\xff\xe0\0\4\0\0\xff\xc0\0\x11\x08\xff\xff\xff\xff\3";
    EXPECT_FALSE(read_image(png, sizeof png).isValid());
    EXPECT_FALSE(read_image(jpeg, sizeof jpeg).isValid());
    EXPECT_EQ(jgraphics_image_surface_create_from_filedata("no picture at all", 17), nullptr);
    EXPECT_EQ(jgraphics_image_surface_create_from_filedata(nullptr, 17), nullptr);
}

TEST_F(Drawing, GifPicturesAreReadHoweverBroken)
{
    // 3 x 2: red green red / green red green
    std::string gif("GIF89a\3\0\2\0\x80\0\0\xff\0\0\0\xff\0,\0\0\0\0\3\0\2\0\0\2\3\x44\x34\x05\0;", 36);
    auto image = read_image(gif.data(), gif.size());
    ASSERT_TRUE(image.isValid());
    EXPECT_EQ(image.getPixelAt(0, 0).toDisplayString(false), "FF0000");
    EXPECT_EQ(image.getPixelAt(1, 0).toDisplayString(false), "00FF00");
    EXPECT_EQ(read_image(gif.data(), gif.size() - 1).getPixelAt(0, 0).toDisplayString(false), "FF0000");

    uint32_t random = 1;
    for (int i = 0; i < 20000; i++) {
        auto broken = gif.substr(0, 20 + i % 17);
        for (int j = 0; j < 3; j++) {
            random = random * 1664525 + 1013904223;
            broken[13 + (random >> 8) % (broken.size() - 13)] = char(random >> 24);
        }
        read_image(broken.data(), broken.size());
    }
}

// ---- contexts and paths ------------------------------------------------------------------------------------------

TEST_F(Drawing, AReducedPictureIsTheMeanOfItsPixels)
{
    constexpr int32_t width = 801, height = 603;
    auto *picture = jgraphics_image_surface_create(SURFACE_ARGB, width, height),
         *target = jgraphics_image_surface_create(SURFACE_ARGB, 100, 100);
    auto* g = jgraphics_create(target);
    auto color_in = [&](int32_t size) {      // of the middle
        jgraphics_image_surface_draw(g, picture, { 0, 0, width, height }, { 0, 0, double(size), double(size) });
        t_jrgba color;
        jgraphics_image_surface_get_pixel(target, size / 2, size / 2, &color);
        return color;
    };
    for (int32_t x = 0; x < width; ++x)      // thin lines, three white ones beside each black one
        for (int32_t y = 0; y < height; ++y)
            jgraphics_image_surface_set_pixel(picture, x, y, x % 4 ? t_jrgba { 1, 1, 1, 1 } : t_jrgba { 0, 0, 0, 1 });
    for (int32_t size : { 7, 50, 80, 100 })
        EXPECT_NEAR(color_in(size).green, 0.75, 0.02) << size;
    jgraphics_image_surface_draw(g, picture, { 0, 0, width, height }, { 0, 0, 50, height });
    t_jrgba squeezed;
    jgraphics_image_surface_get_pixel(target, 25, 50, &squeezed);
    EXPECT_NEAR(squeezed.green, 0.75, 0.02);
    for (int32_t x = 0; x < width; ++x)
        for (int32_t y = 0; y < height; ++y)
            jgraphics_image_surface_set_pixel(picture, x, y, { 1, 0, 0, 1 });
    EXPECT_NEAR(color_in(50).green, 0, 0.01);
    jgraphics_destroy(g);
    jgraphics_surface_destroy(target);
    jgraphics_surface_destroy(picture);
}

// Where a pixel of the interface is several of the screen, as in a patcher that is zoomed in.
TEST_F(Drawing, AReducedPictureIsAsSharpAsTheScreen)
{
    constexpr int size = 40;
    auto* picture = jgraphics_image_surface_create(SURFACE_ARGB, size, size);
    auto is_black = [](int x, int y) { return (x + y) % 2 == 0; };
    for (int i = 0; i < size * size; ++i)
        jgraphics_image_surface_set_pixel(
            picture, i % size, i / size, is_black(i % size, i / size) ? t_jrgba { 0, 0, 0, 1 } : t_jrgba { 1, 1, 1, 1 });
    juce::Image screen(juce::Image::RGB, size, size, true);
    juce::Graphics graphics(screen);
    graphics.addTransform(juce::AffineTransform::scale(2));
    auto* g = jgraphics_create_forpaint(graphics, {}, size / 2, size / 2);
    jgraphics_image_surface_draw(g, picture, { 0, 0, size, size }, { 0, 0, size / 2, size / 2 });
    int wrong = 0;
    for (int i = 0; i < size * size; ++i)
        wrong += screen.getPixelAt(i % size, i / size).getBrightness() != (is_black(i % size, i / size) ? 0.0f : 1.0f);
    EXPECT_EQ(wrong, 0);
    jgraphics_destroy(g);
    jgraphics_surface_destroy(picture);
}

TEST_F(Drawing, MatricesComeBeforeWhatWasThere)
{
    Canvas canvas;
    jgraphics_restore(canvas.g);
    jgraphics_scale(canvas.g, 2, 2);
    jgraphics_translate(canvas.g, 10, 0);
    double x = 0, y = 0;
    jgraphics_user_to_device(canvas.g, &x, &y);
    EXPECT_EQ(x, 20);
    jgraphics_device_to_user(canvas.g, &x, &y);
    EXPECT_EQ(x, 0);

    t_jmatrix m, translation, scale;
    jgraphics_matrix_init(&m, 1, 0, 0, 1, 10, 20);
    jgraphics_matrix_scale(&m, 2, 3);
    EXPECT_EQ(m.xx, 2);
    EXPECT_EQ(m.y0, 60);
    jgraphics_matrix_init_translate(&translation, 10, 0);
    jgraphics_matrix_init_scale(&scale, 2, 2);
    jgraphics_matrix_multiply(&m, &translation, &scale);
    EXPECT_EQ(m.x0, 20);
    m = {};
    jgraphics_matrix_invert(&m);
    EXPECT_EQ(m.xx, 0);
}

TEST_F(Drawing, SavedStatesReturnAndGoWithTheirContext)
{
    Canvas canvas;
    jgraphics_save(canvas.g);
    jgraphics_set_line_width(canvas.g, 7);
    jgraphics_set_source_rgb(canvas.g, 1, 0, 0);
    jgraphics_restore(canvas.g);
    EXPECT_EQ(jgraphics_get_line_width(canvas.g), 1);
    jgraphics_paint(canvas.g);
    EXPECT_EQ(canvas.at(0, 0), "000000ff");

    // What another context left on the stack must not keep this one from drawing everywhere.
    auto* other = jgraphics_create(canvas.surface);
    jgraphics_save(other);
    canvas.surface->graphics->reduceClipRegion(0, 0, 1, 1);
    jgraphics_destroy(other);
    jgraphics_set_source_rgb(canvas.g, 0, 1, 0);
    jgraphics_paint(canvas.g);
    EXPECT_EQ(canvas.at(30, 30), "00ff00ff");
}

TEST_F(Drawing, SourcesAreCountedAndPlaced)
{
    Canvas canvas;
    auto* pattern = jgraphics_pattern_create_rgba(0, 0, 1, 1);
    jgraphics_set_source(canvas.g, pattern);
    jgraphics_set_source(canvas.g, pattern);
    EXPECT_EQ(pattern->references, 2);
    jgraphics_save(canvas.g);
    jgraphics_set_source_rgb(canvas.g, 0, 0, 0);
    jgraphics_restore(canvas.g);
    jgraphics_paint_with_alpha(canvas.g, 0.5);
    EXPECT_EQ(canvas.at(1, 1).substr(6), "80");
    jgraphics_paint(canvas.g);
    EXPECT_EQ(canvas.at(1, 1), "0000ffff");
    jgraphics_pattern_destroy(pattern);

    auto* dot = jgraphics_image_surface_create(SURFACE_ARGB, 40, 40);
    jgraphics_image_surface_set_pixel(dot, 0, 0, { 1, 0, 0, 1 });
    jgraphics_set_source_surface(canvas.g, dot, 10, 5);
    EXPECT_EQ(dot->references, 2);
    jgraphics_surface_destroy(dot);
    jgraphics_paint(canvas.g);
    EXPECT_EQ(canvas.at(10, 5), "ff0000ff");
}

// Left half red, right half blue; the same from top to bottom when it is turned.
TEST_F(Drawing, APicturesEdgesKeepTheirColors)
{
    auto* picture = jgraphics_image_surface_create(SURFACE_ARGB, 10, 10);
    for (int y = 0; y < 10; y++)
        for (int x = 0; x < 10; x++)
            jgraphics_image_surface_set_pixel(picture, x, y, { x < 5 ? 1.0 : 0.0, 0, x < 5 ? 0.0 : 1.0, 1 });
    for (bool is_turned : { false, true })
        for (bool is_painted : { false, true }) {
            Canvas canvas(20, 20);
            if (is_turned) {
                jgraphics_translate(canvas.g, 20, 0);
                jgraphics_rotate(canvas.g, pi / 2);
            }
            jgraphics_scale(canvas.g, 2, 2);
            jgraphics_set_source_surface(canvas.g, picture, 0, 0);
            if (is_painted) {
                jgraphics_paint(canvas.g);
            } else {
                jgraphics_rectangle(canvas.g, 0, 0, 10, 10);
                jgraphics_fill(canvas.g);
            }
            for (int i = 0; i < 20; i++) {
                auto color_at = [&](int x, int y) { return (is_turned ? canvas.at(y, x) : canvas.at(x, y)).substr(0, 6); };
                EXPECT_EQ(color_at(0, i), "ff0000") << i << is_turned << is_painted;
                EXPECT_EQ(color_at(19, i), "0000ff") << i << is_turned << is_painted;
            }
        }

    // Turned by any angle, the red edge shows no blue.
    Canvas slanted(40, 30);
    jgraphics_translate(slanted.g, 15, 5);
    jgraphics_rotate(slanted.g, 0.5);
    jgraphics_set_source_surface(slanted.g, picture, 0, 0);
    jgraphics_rectangle(slanted.g, 0, 0, 10, 10);
    jgraphics_fill(slanted.g);
    for (double along = 1; along < 9; along++) {
        t_jrgba color;
        jgraphics_image_surface_get_pixel(slanted.surface, int(15 + 0.5 * std::cos(0.5) - along * std::sin(0.5)),
            int(5 + 0.5 * std::sin(0.5) + along * std::cos(0.5)), &color);
        EXPECT_EQ(color.blue, 0) << along;
    }

    // What is larger than the picture shows it again, also when only a part is drawn.
    Canvas whole(60, 20), part(60, 20);
    for (auto* canvas : { &whole, &part }) {
        if (canvas == &part)
            canvas->g->graphics()->reduceClipRegion(23, 0, 9, 20);
        jgraphics_scale(canvas->g, 2, 2);
        jgraphics_set_source_surface(canvas->g, picture, 0, 0);
        jgraphics_paint(canvas->g);
    }
    EXPECT_EQ(whole.at(0, 5), "ff0000ff");
    EXPECT_EQ(whole.at(25, 5), "ff0000ff");
    EXPECT_EQ(whole.at(35, 5), "0000ffff");
    for (int x = 23; x < 32; x++)
        EXPECT_EQ(part.at(x, 5), whole.at(x, 5)) << x;
    jgraphics_surface_destroy(picture);
}

// The shade of each point is the one that its place has in the user's space, whichever way the gradient runs.
TEST_F(Drawing, AStretchedGradientKeepsItsShades)
{
    struct {
        double x1, y1, x2, y2;
    } const gradients[] = { { 0, 0, 40, 40 }, { 40, 0, 0, 40 }, { 40, 40, 0, 0 }, { 0, 10, 40, 20 }, { 0, 0, 0, 40 } };
    for (auto& way : gradients) {
        Canvas canvas(80, 40);
        jgraphics_scale(canvas.g, 2, 1);
        auto* pattern = jgraphics_pattern_create_linear(way.x1, way.y1, way.x2, way.y2);
        jgraphics_pattern_add_color_stop_rgba(pattern, 0, 0, 0, 0, 1);
        jgraphics_pattern_add_color_stop_rgba(pattern, 1, 1, 1, 1, 1);
        jgraphics_set_source(canvas.g, pattern);
        jgraphics_rectangle(canvas.g, 0, 0, 40, 40);
        jgraphics_fill(canvas.g);
        jgraphics_pattern_destroy(pattern);

        double dx = way.x2 - way.x1, dy = way.y2 - way.y1;
        for (int y = 2; y < 40; y += 7)
            for (int x = 2; x < 80; x += 7) {
                double along = ((x + 0.5) / 2 - way.x1) * dx + (y + 0.5 - way.y1) * dy;
                double shade = std::clamp(along / (dx * dx + dy * dy), 0.0, 1.0) * 255;
                t_jrgba color;
                jgraphics_image_surface_get_pixel(canvas.surface, x, y, &color);
                EXPECT_NEAR(color.red * 255, shade, 6) << way.x1 << ' ' << way.y1 << " at " << x << ' ' << y;
            }
    }
}

TEST_F(Drawing, ASurfacesOffsetHoldsFromItsFirstDrawing)
{
    for (bool is_drawn_before : { false, true }) {
        Canvas canvas;
        if (is_drawn_before)
            jgraphics_paint_with_alpha(canvas.g, 0);
        jgraphics_surface_set_device_offset(canvas.surface, 10, 10);
        jgraphics_rectangle_fill_fast(canvas.g, 0, 0, 5, 5);
        EXPECT_EQ(canvas.at(2, 2), "00000000") << is_drawn_before;
        EXPECT_EQ(canvas.at(12, 12), "000000ff") << is_drawn_before;
    }
}

TEST_F(Drawing, ColorStopsMayComeInAnyOrder)
{
    Canvas canvas(100, 1);
    auto* gradient = jgraphics_pattern_create_linear(0, 0, 100, 0);
    jgraphics_set_source(canvas.g, gradient);
    jgraphics_paint(canvas.g);      // without any stop nothing is drawn
    EXPECT_EQ(canvas.at(50, 0), "00000000");
    jgraphics_pattern_add_color_stop_rgba(gradient, 0.75, 0, 0, 1, 1);
    jgraphics_pattern_add_color_stop_rgba(gradient, 0.25, 1, 0, 0, 1);
    jgraphics_paint(canvas.g);
    EXPECT_EQ(canvas.at(5, 0), "ff0000ff");
    EXPECT_EQ(canvas.at(95, 0), "0000ffff");
    jgraphics_pattern_destroy(gradient);
}

TEST_F(Drawing, GroupsAreAsLargeAsTheComponent)
{
    juce::Image image(juce::Image::ARGB, 200, 200, true);
    juce::Graphics graphics(image);
    auto* g = jgraphics_create_forpaint(graphics, juce::AffineTransform::scale(2), 100, 50);
    jgraphics_push_group(g);
    auto* group = jgraphics_pop_group_surface(g);
    EXPECT_EQ(jgraphics_image_surface_get_width(group), 200);
    EXPECT_EQ(jgraphics_image_surface_get_height(group), 100);
    EXPECT_EQ(group->references, 1);
    jgraphics_surface_destroy(group);

    jgraphics_translate(g, 3, 4);
    jgraphics_push_group(g);
    auto* pattern = jgraphics_pop_group(g);
    t_jmatrix matrix;
    jgraphics_pattern_get_matrix(pattern, &matrix);
    EXPECT_EQ(matrix.y0, 4);
    jgraphics_pattern_destroy(pattern);
    jgraphics_destroy(g);
}

TEST_F(Drawing, AGroupLandsWhereItsContentWouldInAZoomedBox)
{
    auto draw = [](bool is_grouped) {
        juce::Image image(juce::Image::ARGB, 100, 100, true);
        juce::Graphics graphics(image);
        auto* g = jgraphics_create_forpaint(graphics, juce::AffineTransform::translation(2, 2).scaled(2), 40, 40);
        jgraphics_translate(g, 3, 4);
        if (is_grouped)
            jgraphics_push_group(g);
        jgraphics_rectangle(g, 5, 5, 10, 10);
        jgraphics_fill(g);
        if (is_grouped) {
            jgraphics_pop_group_to_source(g);
            jgraphics_rectangle(g, 0, 0, 30, 30);
            jgraphics_fill(g);
        }
        jgraphics_destroy(g);
        juce::RectangleList<int> painted;
        image.createSolidAreaMask(painted, 0.5f);
        return painted.getBounds().toString().toStdString();
    };
    EXPECT_EQ(draw(false), "20 22 20 20");
    EXPECT_EQ(draw(true), "20 22 20 20");
}

TEST_F(Drawing, ArcsTurnTheWayTheyAreAskedTo)
{
    struct {
        decltype(jgraphics_arc)* add;
        double from, to;
        std::array<double, 4> extents;
    } arcs[] = {
        { jgraphics_arc, 0, pi / 2, { 20, 20, 30, 30 } },
        { jgraphics_arc, 0, -pi / 2, { 10, 10, 30, 30 } },
        { jgraphics_arc, 1, 8, { 10, 10, 30, 30 } },
        { jgraphics_arc, pi, pi + 1e-9, { 10, 20, 10, 20 } },
        { jgraphics_arc_negative, 0, -pi / 2, { 20, 10, 30, 20 } },
        { jgraphics_arc_negative, 0, pi / 2, { 10, 10, 30, 30 } },
    };
    for (auto& arc : arcs) {
        Canvas canvas;
        arc.add(canvas.g, 20, 20, 10, arc.from, arc.to);
        EXPECT_EQ(extents(canvas.g), arc.extents) << arc.from << " to " << arc.to;
    }
    Canvas canvas;
    jgraphics_move_to(canvas.g, 0, 0);
    jgraphics_arc(canvas.g, 20, 20, 10, 0, 1);
    EXPECT_EQ(extents(canvas.g)[0], 0);
}

TEST_F(Drawing, PathsAnswerInTheUsersSpace)
{
    Canvas canvas;
    EXPECT_EQ(extents(canvas.g), (std::array<double, 4> { 1e9, 1e9, -1e9, -1e9 }));
    jgraphics_scale(canvas.g, 2, 2);
    jgraphics_rectangle(canvas.g, 1, 2, 10, 10);
    jgraphics_rectangle(canvas.g, 3, 4, 4, 4);
    EXPECT_EQ(extents(canvas.g), (std::array<double, 4> { 1, 2, 11, 12 }));
    EXPECT_TRUE(jgraphics_path_intersects_line(canvas.g, 0, 5, 5, 5));
    EXPECT_FALSE(jgraphics_path_intersects_line(canvas.g, 0, 15, 5, 15));

    // The rule counts once something was drawn with it.
    jgraphics_set_fill_rule(canvas.g, FILL_EVEN_ODD);
    EXPECT_TRUE(jgraphics_in_fill(canvas.g, 5, 6));
    jgraphics_fill_preserve(canvas.g);
    EXPECT_FALSE(jgraphics_in_fill(canvas.g, 5, 6));

    jgraphics_move_to(canvas.g, 5, 5);
    jgraphics_rel_line_to(canvas.g, 1, 2);
    double x, y;
    jgraphics_get_current_point(canvas.g, &x, &y);
    EXPECT_EQ(x, 6);
    EXPECT_EQ(y, 7);
}

TEST_F(Drawing, LinesAndDashesGrowWithTheScale)
{
    for (double zoom : { 1.0, 2.0 }) {
        Canvas canvas(80, 80, zoom);
        jgraphics_scale(canvas.g, 2, 2);
        jgraphics_set_line_width(canvas.g, 4);
        jgraphics_move_to(canvas.g, 0, 10);
        jgraphics_line_to(canvas.g, 40, 10);
        jgraphics_stroke_preserve(canvas.g);
        EXPECT_EQ(canvas.drawn(20, 0, 0, 1), 8 * zoom);
        EXPECT_EQ(canvas.drawn(0, int(20 * zoom), 1, 0), 80);
    }
    Canvas canvas(80, 80);
    double dashes[] = { 4, 4 };
    jgraphics_scale(canvas.g, 2, 2);
    jgraphics_set_dash(canvas.g, dashes, 2, 0);
    jgraphics_move_to(canvas.g, 0, 10);
    jgraphics_line_to(canvas.g, 40, 10);
    jgraphics_stroke(canvas.g);
    EXPECT_EQ(canvas.drawn(0, 20, 1, 0), 40);
    EXPECT_EQ(canvas.at(7, 20).substr(6), "ff");
    EXPECT_EQ(canvas.at(9, 20).substr(6), "00");
}

TEST_F(Drawing, ARectangleLooksTheSameAloneAndAmongOthers)
{
    for (double x : { 3.0, 3.5 }) {
        Canvas alone, beside;
        for (auto* g : { alone.g, beside.g }) {
            if (g == beside.g)
                jgraphics_rectangle(g, 100, 100, 1, 1);
            jgraphics_rectangle(g, x, 4, 10, 10);
            jgraphics_fill(g);
        }
        for (int y : { 3, 4, 13, 14 })
            for (int column = 0; column < 20; column++)
                EXPECT_EQ(alone.at(column, y), beside.at(column, y)) << x << ": " << column << " " << y;
    }
}

// ---- text --------------------------------------------------------------------------------------------------------

TEST_F(Drawing, EveryFontNameFindsATypeface)
{
    EXPECT_TRUE(jfont_isarial("Arial"));
    EXPECT_FALSE(jfont_isarial("Arial Black"));
    jfont_cachedefaultfontname();
    EXPECT_EQ(default_font_name, juce::Font::getDefaultSansSerifFontName());
    for (const char* name : { "Arial", "Lucida Sans", "Tahoma", "No Such Font", "", "<Monospaced>" }) {
        auto* font = jfont_create(name, 0, 0, 20);
        double width = 0, height = 0;
        jfont_text_measure(font, "text", &width, &height);
        EXPECT_GT(width, 20) << name;
        EXPECT_EQ(height, 20);
        EXPECT_GT(jfont_get_heighttocharheightratio(font), 1);
        jfont_destroy(font);
    }
    EXPECT_TRUE(jfont_name_isfixedwidth("Courier New"));
    EXPECT_FALSE(jfont_name_isfixedwidth("Arial"));
    EXPECT_EQ(jfont_get_heighttocharheightratio(nullptr), 1);

    auto width_of = [](const char* name) {
        auto* font = jfont_create(name, 0, 0, 20);
        double width = 0, height = 0;
        jfont_text_measure(font, "text", &width, &height);
        jfont_destroy(font);
        return width;
    };
    fontmap_set(gensym("No Such Font"), gensym("Courier New"));
    EXPECT_EQ(width_of("No Such Font"), width_of("Courier New"));
    EXPECT_NE(width_of("No Such Font"), width_of("Another Font"));

    // The same holds where JUCE looks for a font itself.
    juce::Font plain("Tahoma", 12, juce::Font::plain);
    EXPECT_TRUE(plain.getTypefacePtr()->getName().isNotEmpty());

    int32_t count;
    t_symbol** names;
    jfont_getfontlist(&count, &names);
    EXPECT_GT(count, 0);
    EXPECT_EQ(std::set<t_symbol*>(names, names + count).size(), size_t(count));
    sysmem_freeptr(names);
}

// JUCE would write and read beyond the end of a text that is no UTF-8.
TEST_F(Drawing, TextsAreMadeOfWholeCharacters)
{
    std::string rest(1000, 'b'), bad = "\xef\xbf\xbd";
    std::pair<std::string, std::string> cases[] = { { "", "" },
        { "caf\xc3\xa9 \xe2\x82\xac \xf0\x9f\x8e\xb9", "caf\xc3\xa9 \xe2\x82\xac \xf0\x9f\x8e\xb9" },
        { "Sans \xc3", "Sans " + bad }, { "Sans \xf5S" + rest, "Sans " + bad + "S" + rest },
        { "\xe0\x80\x80" + rest, bad + bad + bad + rest }, { "\xc0" + rest, bad + rest } };
    for (auto& [given, wanted] : cases) {
        EXPECT_EQ(text_of(given.c_str()).toStdString(), wanted);
        t_jfont* font = jfont_create(given.c_str(), 0, 0, 20);
        double width = 0, height = 0, wanted_width = 0;
        jfont_text_measure(font, given.c_str(), &width, &height);
        jfont_text_measure(font, wanted.c_str(), &wanted_width, &height);
        EXPECT_EQ(width, wanted_width);
        jfont_destroy(font);
    }
}

TEST_F(Drawing, AMeasureStaysTheSameAndGrowsWithTheFont)
{
    auto* font = jfont_create("Arial", 0, 0, 12);
    double first, again, doubled, height = 0, unset = 5;
    jfont_text_measure(font, "some text", &first, nullptr);
    jfont_text_measure(font, "some text", &again, nullptr);
    EXPECT_EQ(first, again);
    jfont_set_font_size(font, 24);
    jfont_text_measure(font, "some text", &doubled, nullptr);
    EXPECT_FLOAT_EQ(float(doubled), float(2 * first));
    jfont_text_measure(font, nullptr, &unset, &height);
    EXPECT_EQ(unset, 5);
    EXPECT_EQ(height, 24);

    struct {
        const char* text;
        double wrap;
        int32_t lines;
    } wrapped[] = { { "a b", 1000, 1 }, { "a b", 1, 2 }, { "aaa bbb ccc", 5, 3 }, { "one\ntwo", 1000, 2 }, { "a b", 0, 0 },
        { "", 100, 0 } };
    for (auto& w : wrapped) {
        int32_t lines = -1;
        jfont_text_measuretext_wrapped(font, w.text, w.wrap, 0, &first, &height, &lines);
        EXPECT_EQ(lines, w.lines) << w.text;
        EXPECT_FLOAT_EQ(float(height), 24.0f * w.lines);
    }
    jfont_destroy(font);
}

TEST_F(Drawing, LayoutsCutWrapAndPlaceTheirText)
{
    auto* font = jfont_create("Arial", 0, 0, 10);
    auto* layout = jtextlayout_create();
    auto set = [&](double y, double width, double height, int32_t flags) {
        jtextlayout_set(
            layout, "a text that is longer than its place", font, 0, y, width, height, JUSTIFY_LEFT | JUSTIFY_TOP, flags);
        int32_t lines;
        jtextlayout_measuretext(layout, 0, -1, 1, nullptr, nullptr, &lines);
        return lines;
    };
    uint16_t last = 0;
    EXPECT_EQ(set(10, 60, 0, 0), 0);
    EXPECT_EQ(jtextlayout_getnumchars(layout), 0);
    EXPECT_EQ(jtextlayout_getchar(layout, 0, &last), -1);

    EXPECT_EQ(set(10, 60, 100, LAYOUT_ONE_LINE_ELLIPSIS), 1);
    EXPECT_EQ(jtextlayout_getchar(layout, jtextlayout_getnumchars(layout) - 1, &last), 0);
    EXPECT_EQ(last, '.');
    EXPECT_GT(set(10, 60, 100, 2), 2);

    t_rect box;
    EXPECT_EQ(jtextlayout_getcharbox(layout, 0, &box), 0);
    EXPECT_NEAR(box.y, 10, 0.5);
    EXPECT_EQ(box.height, 10);
    EXPECT_EQ(jtextlayout_getcharbox(layout, 10000, &box), -1);
    jtextlayout_destroy(layout);
    jfont_destroy(font);
}

TEST_F(Drawing, TextGoesOnWhereItEnded)
{
    Canvas canvas;
    jgraphics_set_font_size(canvas.g, 18);
    jgraphics_select_font_face(canvas.g, "Arial", 0, 0);
    double width, height, x, y;
    jgraphics_text_measure(canvas.g, "abc", &width, &height);
    EXPECT_EQ(height, 18);
    jgraphics_move_to(canvas.g, 5, 20);
    jgraphics_show_text(canvas.g, "abc");
    jgraphics_get_current_point(canvas.g, &x, &y);
    EXPECT_NEAR(x, 5 + width, 0.01);
    EXPECT_EQ(y, 20);
}

TEST_F(Drawing, ThreadsDrawOnSurfacesOfTheirOwn)
{
    auto draw = [](int number) {
        Canvas canvas;
        jgraphics_select_font_face(canvas.g, number % 2 ? "Arial" : "Courier New", number % 3, 0);
        jgraphics_set_font_size(canvas.g, 8 + number % 30);
        jgraphics_move_to(canvas.g, 0, 30);
        jgraphics_show_text(canvas.g, std::string(3, char('0' + number % 70)).c_str());
        auto png = png_data(canvas.surface->image, 0);
        return std::string(static_cast<const char*>(png.getData()), png.getSize());
    };
    std::vector<std::string> pictures[4];
    std::vector<std::thread> threads;
    for (auto& own : pictures)
        threads.emplace_back([&] {
            for (int number = 0; number < 200; number++)
                own.push_back(draw(number));
        });
    for (auto& thread : threads)
        thread.join();
    for (auto& own : pictures)
        EXPECT_TRUE(own == pictures[0]);
}

// ---- SVG ---------------------------------------------------------------------------------------------------------

static std::pair<double, double> svg_size(const std::string& content)
{
    auto text = "<svg xmlns='http://www.w3.org/2000/svg' xmlns:xlink='http://www.w3.org/1999/xlink'>" + content + "</svg>";
    auto* svg = jsvg_create_from_xmlstring(text.c_str());
    double width = -1, height = -1;
    if (svg)
        jsvg_get_size(svg, &width, &height);
    jsvg_destroy(svg);
    return { width, height };
}

static std::string picture_in_base64()
{
    auto png = png_data(juce::Image(juce::Image::ARGB, 2, 2, true), 0);
    return juce::Base64::toBase64(png.getData(), png.getSize()).toStdString();
}

TEST_F(Drawing, SvgLinesMayHaveDashes)
{
    Canvas canvas;
    auto* svg = jsvg_create_from_xmlstring("<svg xmlns='http://www.w3.org/2000/svg'><g style='stroke-dasharray: 10, 5'>"
                                           "<path d='M0 5L40 5' stroke='black' stroke-width='4'/></g>"
                                           "<path d='M0 9L0 9' style='stroke-dasharray: none'/></svg>");
    jsvg_render(svg, canvas.g);
    jsvg_destroy(svg);
    EXPECT_EQ(canvas.drawn(0, 5, 1, 0), 30);
}

TEST_F(Drawing, SvgDrawingsTellTheirSizeAndSurviveMalice)
{
    EXPECT_EQ(svg_size("<rect x='10' y='10' width='20' height='20'/>"), std::pair(30.0, 30.0));
    EXPECT_EQ(jsvg_create_from_xmlstring("no XML"), nullptr);
    EXPECT_EQ(jsvg_create_from_xmlstring(nullptr), nullptr);

    std::string clips, dot = "data:image/png;base64," + picture_in_base64();
    for (int i = 0; i < 40; i++) {
        auto next = "<rect width='5' height='5' clip-path='url(#c" + std::to_string(i + 1) + ")'/>";
        clips += "<clipPath id='c" + std::to_string(i) + "'><g>" + next + next + "</g></clipPath>";
    }
    for (auto& malice : { std::string("<use id='a' xlink:href='#b'/><use id='b' xlink:href='#a'/>"),
             std::string("<defs id='b'/><use id='a' xlink:href='#b'/><use id='b' xlink:href='#a'/>"),
             std::string("<clipPath id='a'><g><path d='' clip-path='url(#a)'/></g></clipPath><g clip-path='url(#a)'/>"),
             clips + "<g clip-path='url(#c0)'/>", "<image width='1000000' height='1000000' xlink:href='" + dot + "'/>",
             std::string("<path d='M0 0L0 0' stroke='black' stroke-dasharray='0.0001'/><path d='M-9e8 0L0 0'/>"),
             std::string("<style>.a{stroke-dasharray: 0 0.01}</style><path class='a' d='M-9e8 0L0 0'/>") }) {
        auto start = std::clock();
        auto [width, height] = svg_size(malice + "<rect width='5' height='5'/>");
        EXPECT_EQ(width, 5) << malice;
        EXPECT_EQ(height, 5) << malice;
        EXPECT_LT(std::clock() - start, 2 * CLOCKS_PER_SEC) << malice;
    }
    std::string deep;
    for (int i = 0; i < 100000; i++)
        deep += "<g>";
    EXPECT_EQ(svg_size(deep).first, -1);
    std::string laughs = "<!DOCTYPE svg [<!ENTITY a0 'ha'>";
    for (int i = 1; i < 30; i++)
        laughs += "<!ENTITY a" + std::to_string(i) + " '&a" + std::to_string(i - 1) + ";&a" + std::to_string(i - 1) + ";'>";
    EXPECT_EQ(jsvg_create_from_xmlstring((laughs + "]><svg>&a29;</svg>").c_str()),
        nullptr);      // a thousand million letters

    const t_resource resources[] = { { "Icon.svg", "<svg/>", 6 }, {} };
    auto* svg = jsvg_create_from_resource(resources, "ICON.SVG");
    EXPECT_NE(svg, nullptr);
    jsvg_destroy(svg);
    EXPECT_EQ(jsvg_create_from_resource(resources, "other"), nullptr);
    EXPECT_EQ(jsvg_create_from_resource(nullptr, "icon.svg"), nullptr);
}

// ---- what nobody should ask for ----------------------------------------------------------------------------------

TEST_F(Drawing, NoNumberKeepsItBusy)
{
    using Call = void (*)(t_jgraphics*, double);
    constexpr Call settings[] = {
        [](t_jgraphics* g, double v) { jgraphics_set_line_width(g, v); },
        [](t_jgraphics* g, double v) { jgraphics_scale(g, v, v); },
        [](t_jgraphics* g, double v) { jgraphics_translate(g, v, -v); },
        [](t_jgraphics* g, double v) { jgraphics_rotate(g, v); },
        [](t_jgraphics* g, double v) { jgraphics_set_font_size(g, v); },
        [](t_jgraphics* g, double v) { jgraphics_set_source_rgba(g, v, v, v, v); },
        [](t_jgraphics* g, double v) { jgraphics_scale_source_rgba(g, v, v, v, v); },
        [](t_jgraphics* g, double v) {
            double dashes[] = { v, 0, 1e-9 };
            jgraphics_set_dash(g, dashes, 3, v);
        },
        [](t_jgraphics* g, double v) {
            t_jmatrix matrix = { v, v, 1, v, v, v };
            jgraphics_transform(g, &matrix);
        },
        [](t_jgraphics* g, double v) {
            auto* gradient = jgraphics_pattern_create_radial(v, v, v, 5, -v, v);
            for (double offset : { v, 0.0, -v })
                jgraphics_pattern_add_color_stop_rgba(gradient, offset, v, 1, 0, 1);
            t_jmatrix matrix = { v, 0, 0, 1, v, v };
            jgraphics_pattern_set_matrix(gradient, &matrix);
            jgraphics_set_source(g, gradient);
            jgraphics_pattern_destroy(gradient);
        },
    };
    constexpr Call drawings[] = {
        [](t_jgraphics* g, double v) {
            jgraphics_move_to(g, v, 0);
            jgraphics_line_to(g, 10, v);
            jgraphics_rel_curve_to(g, v, v, -v, v, 3, v);
        },
        [](t_jgraphics* g, double v) { jgraphics_arc(g, 10, v, v, v, -v); },
        [](t_jgraphics* g, double v) { jgraphics_arc_negative(g, 10, 10, 10, -v, v); },
        [](t_jgraphics* g, double v) { jgraphics_ovalarc(g, 10, 10, v, 1, 0, v); },
        [](t_jgraphics* g, double v) { jgraphics_rectangle(g, -v, -v, v, 2 * v); },
        [](t_jgraphics* g, double v) { jgraphics_ellipse(g, -v, v, v, v); },
        [](t_jgraphics* g, double v) { jgraphics_oval(g, v, v, v, v); },
        [](t_jgraphics* g, double v) { jgraphics_rectangle_rounded(g, -v, -v, 2 * v, 2 * v, v, v); },
        [](t_jgraphics* g, double v) { jgraphics_bubble(g, -v, 0, v, 10, v, v, v, 2, v, v); },
        [](t_jgraphics* g, double v) {
            jgraphics_rectangle(g, 1, 1, 20, 20);
            jgraphics_path_roundcorners(g, v);
        },
        [](t_jgraphics* g, double v) {
            jgraphics_diagonal_line_fill(g, v, { 0, v, 30, v });
        },
        [](t_jgraphics* g, double v) {
            jgraphics_diagonal_line_fill(g, 1, { 0, 0, v, 30 });
        },
        [](t_jgraphics* g, double v) { jgraphics_line_draw_fast(g, -v, v, v, 0, v); },
        [](t_jgraphics* g, double v) { jgraphics_rectangle_draw_fast(g, -v, v, v, v, v); },
        [](t_jgraphics* g, double v) { jgraphics_rectangle_fill_fast(g, -v, v, v, v); },
        [](t_jgraphics* g, double v) {
            jgraphics_image_surface_draw(g, jgraphics_get_target(g), { v, v, v, v }, { -v, 0, v, v });
        },
        [](t_jgraphics* g, double v) {
            jgraphics_image_surface_draw(g, jgraphics_get_target(g), { 0, 0, 9, 9 }, { v, -v, v, v });
        },
        [](t_jgraphics* g, double v) {
            jgraphics_move_to(g, v, v);
            jgraphics_show_text(g, "text");
        },
        [](t_jgraphics* g, double v) {
            auto* font = jfont_create("Arial", 0, 0, v);
            auto* layout = jtextlayout_create();
            for (int32_t flags : { 0, 1, 3 })
                jtextlayout_set(layout, "some text", font, v, v, v, -v, 0x3c, flags);
            jtextlayout_draw(layout, g);
            jtextlayout_destroy(layout);
            jfont_text_measuretext_wrapped(font, "some text", v, 0, nullptr, nullptr, nullptr);
            jfont_destroy(font);
        },
        [](t_jgraphics* g, double v) {
            jgraphics_surface_set_device_offset(jgraphics_get_target(g), v, v);
            jgraphics_surface_set_device_offset(jgraphics_get_target(g), 0, 0);
        },
    };
    for (double v : { 0.0, -1.0, 1e-300, 1e-6, 1e6, 1e30, -1e300, none, infinite, -infinite })
        for (size_t i = 0; i < std::size(settings); i++)
            for (size_t j = 0; j < std::size(drawings); j++) {
                Canvas canvas(30, 30, i % 2 ? v : 1);
                auto start = std::clock();
                settings[i](canvas.g, v);
                drawings[j](canvas.g, v);
                jgraphics_fill_preserve(canvas.g);
                jgraphics_in_fill(canvas.g, 5, v);
                jgraphics_stroke(canvas.g);
                jgraphics_paint_with_alpha(canvas.g, v);
                EXPECT_LT(std::clock() - start, 2 * CLOCKS_PER_SEC) << v << " in " << i << " and " << j;
            }

    Canvas tall(10, 8000);
    auto start = std::clock();
    jgraphics_diagonal_line_fill(tall.g, 5, { 0, 0, 10, 30000 });
    EXPECT_LT(std::clock() - start, 2 * CLOCKS_PER_SEC) << "in a tall box";
}

TEST_F(Drawing, LinesMayGoOnAfterAClosedPath)
{
    Canvas canvas;
    jgraphics_rectangle(canvas.g, 10, 10, 20, 20);
    jgraphics_line_to(canvas.g, 30, 5);
    jgraphics_line_to(canvas.g, 5, 5);
    jgraphics_path_roundcorners(canvas.g, 4);
    EXPECT_EQ(extents(canvas.g), (std::array<double, 4> { 5, 5, 30, 30 }));
    jgraphics_stroke(canvas.g);
}

TEST_F(Drawing, TextFarAwayIsNotSeen)
{
    Canvas canvas(40, 40, 1000);
    auto* svg = jsvg_create_from_xmlstring("<svg xmlns='http://www.w3.org/2000/svg'><text y='20'>far</text></svg>");
    for (double x : { 1e4, 3e6, 1e12 }) {
        jgraphics_move_to(canvas.g, x, x);
        jgraphics_set_font_size(canvas.g, 0.1);
        jgraphics_show_text(canvas.g, "far");
        jgraphics_translate(canvas.g, x, x);
        jsvg_render(svg, canvas.g);
    }
    jsvg_destroy(svg);
    EXPECT_EQ(canvas.drawn(0, 20, 1, 0), 0);
}

TEST_F(Drawing, NullIsNothingToDrawWithOrOn)
{
    auto* g = jgraphics_create(nullptr);
    EXPECT_EQ(jgraphics_image_surface_get_width(jgraphics_get_target(g)), 1);
    jgraphics_image_surface_draw(g, nullptr, { 0, 0, 1, 1 }, { 0, 0, 1, 1 });
    jgraphics_set_source_surface(g, nullptr, 0, 0);
    jgraphics_paint(g);
    jgraphics_set_source(g, nullptr);
    jgraphics_paint(g);
    jgraphics_show_text(g, nullptr);
    jgraphics_append_path(g, nullptr);
    jsvg_render(nullptr, g);
    jtextlayout_draw(nullptr, g);
    jgraphics_destroy(g);

    jgraphics_rectangle(nullptr, 0, 0, 1, 1);
    jgraphics_fill(nullptr);
    jgraphics_save(nullptr);
    jgraphics_push_group(nullptr);
    EXPECT_EQ(jgraphics_pop_group(nullptr), nullptr);
    jgraphics_destroy(nullptr);
    jgraphics_surface_destroy(nullptr);
    jfont_destroy(nullptr);
    jgraphics_path_destroy(nullptr);
    EXPECT_EQ(jgraphics_image_surface_get_height(nullptr), 0);
}
