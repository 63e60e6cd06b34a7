// Pictures and drawings in files.
#include <gtest/gtest.h>
#include <kiv/attribute.h>
#include <kiv/post.h>

#include "files/search/search_path.h"
#include "graphics/images/surface.h"
#include "graphics/images/svg.h"
#include "support/file_tree.h"
#include "support/support.h"

namespace {

constexpr t_jrgba red = { 1, 0, 0, 1 }, blue = { 0, 0, 1, 1 };

class DrawingFiles : public testing::Test {
protected:
    DrawingFiles() { start_core(); }

    static std::string pixel(t_jsurface* s) { return s ? s->image.getPixelAt(1, 1).toString().toStdString() : "none"; }

    int32_t write(const char* name, int32_t format, t_jrgba color, int32_t dpi = 0)
    {
        auto* s = jgraphics_image_surface_create(format, 3, 2);
        jgraphics_image_surface_set_pixel(s, 1, 1, color);
        int32_t result = jgraphics_image_surface_writepng(s, name, folder, dpi);
        jgraphics_surface_destroy(s);
        return result;
    }

    FileTree tree;
    t_pathid folder = tree.path("");
};

TEST_F(DrawingFiles, PicturesAreWrittenAndRead)
{
    struct {
        int32_t format;
        t_jrgba color;
        const char* pixel;
    } cases[] = {
        { SURFACE_ARGB, red, "ffff0000" },
        { SURFACE_RGB, blue, "ff0000ff" },
        { SURFACE_ALPHA, blue, "ffffffff" },
    };
    for (auto& c : cases) {
        SCOPED_TRACE(c.format);
        EXPECT_EQ(write("picture.png", c.format, c.color), 0);
        auto* s = jgraphics_image_surface_create_from_file("Picture.PNG", folder);
        EXPECT_EQ(pixel(s), c.pixel);
        EXPECT_EQ(s->image.getFormat(), juce::Image::ARGB);
        jgraphics_surface_destroy(s);
    }
    EXPECT_EQ(tree.read("picture.png").find("pHYs"), std::string::npos);
    EXPECT_EQ(write("picture.png", SURFACE_RGB, red, 96), 0);
    EXPECT_EQ(tree.read("picture.png").substr(37, 8), std::string("pHYs\0\0\x0e\xc4", 8));

    tree.write("words.png", "no picture");
    EXPECT_EQ(jgraphics_image_surface_create_from_file("words.png", folder), nullptr);
    EXPECT_EQ(jgraphics_image_surface_create_from_file("missing.png", folder), nullptr);
    EXPECT_EQ(write("missing/picture.png", SURFACE_RGB, red), -1);
    EXPECT_EQ(jgraphics_image_surface_writepng(nullptr, "words.png", folder, 0), -1);
    EXPECT_EQ(tree.read("words.png"), "no picture");
    EXPECT_TRUE(posted().empty());
}

TEST_F(DrawingFiles, SharedPicturesAreReadOnceWhileTheyAreHeld)
{
    write("a.png", SURFACE_RGB, red);
    auto* first = jgraphics_image_surface_create_referenced("a.png", folder);
    write("a.png", SURFACE_RGB, blue);
    auto* second = jgraphics_image_surface_create_referenced("a.png", folder);
    EXPECT_EQ(first, second);
    EXPECT_EQ(pixel(second), "ffff0000");
    jgraphics_surface_destroy(first);
    jgraphics_surface_destroy(second);
    auto* third = jgraphics_image_surface_create_referenced("a.png", folder);
    EXPECT_EQ(pixel(third), "ff0000ff");
    jgraphics_surface_destroy(third);

    // Without a folder the document opened last has the say.
    tree.write("other/b", "");
    auto former = path_getdefault();
    path_setdefault(folder);
    first = jgraphics_image_surface_create_referenced("a.png", 0);
    path_setdefault(tree.path("other"));
    EXPECT_NE(first, nullptr);
    EXPECT_EQ(jgraphics_image_surface_create_referenced("a.png", 0), nullptr);
    jgraphics_surface_destroy(first);
    path_setdefault(former);
}

TEST_F(DrawingFiles, SvgFilesAreDrawnAndKept)
{
    tree.write("drawings/Kept.svg", "<svg xmlns='http://www.w3.org/2000/svg'><rect x='10' y='10' width='20' height='20'/></svg>");
    tree.write("drawings/broken.svg", "<svg");
    path_build(tree.path("drawings"), false);
    double width = 0, height = 0;
    auto* svg = jsvg_create_from_file("Kept.svg", tree.path("drawings"));
    jsvg_get_size(svg, &width, &height);
    EXPECT_EQ(width, 30);
    EXPECT_EQ(height, 30);
    jsvg_destroy(svg);
    EXPECT_EQ(jsvg_create_from_file("missing.svg", folder), nullptr);
    EXPECT_TRUE(posted().empty());
    EXPECT_EQ(jsvg_create_from_file("missing.svg", -32000), nullptr);
    EXPECT_EQ(posted(), std::vector<std::string> { "jsvg_create_from_file: can't get pathname" });

    t_atom name;
    auto load = [&](const char* file) {
        atom_setsym(&name, gensym(file));
        auto* x = object_new_typed(sym::nobox, gensym("mgraphics_svg"), 1, &name);
        bool is_loaded = object_attr_getlong(x, gensym("loaded"));
        object_free(x);
        return is_loaded;
    };
    EXPECT_TRUE(load("kept.svg"));
    EXPECT_FALSE(load("broken.svg"));
    EXPECT_EQ(posted(), std::vector<std::string> { "could not create svg object for file: broken.svg" });

    auto* drawing = jsvg_getcached(gensym("kept.svg"));
    ASSERT_NE(drawing, nullptr);
    tree.write("drawings/Kept.svg", "");
    EXPECT_EQ(jsvg_getcached(gensym("kept.svg")), drawing);
    EXPECT_EQ(jsvg_getcached(gensym("broken.svg")), nullptr);
    tree.write("drawings/broken.svg", "<svg xmlns='http://www.w3.org/2000/svg'><rect width='1' height='1'/></svg>");
    EXPECT_NE(jsvg_getcached(gensym("broken.svg")), nullptr);
}

// Many shapes are drawn in their order, each in the style of its group.
TEST_F(DrawingFiles, SvgFilesMayHoldThousandsOfShapes)
{
    std::string text = "<svg xmlns='http://www.w3.org/2000/svg'>\n<g fill='#00ff00'>\n";
    for (int i = 0; i < 5000; ++i)
        text +=
            "<rect x='" + std::to_string(i % 10) + "' y='0' width='1' height='1'" + (i < 4990 ? " fill='#ff0000'" : "") + "/>\n";
    auto* svg = jsvg_create_from_xmlstring((text + "</g></svg>").c_str());
    double width = 0, height = 0;
    jsvg_get_size(svg, &width, &height);
    EXPECT_EQ(width, 10);
    auto* surface = jgraphics_image_surface_create(SURFACE_ARGB, 10, 1);
    auto* g = jgraphics_create(surface);
    jsvg_render(svg, g);
    jgraphics_destroy(g);
    t_jrgba color {};
    for (int x = 0; x < 10; ++x) {
        jgraphics_image_surface_get_pixel(surface, x, 0, &color);
        EXPECT_GT(color.green, 0.9) << x;
        EXPECT_LT(color.red, 0.1) << x;
    }
    jgraphics_surface_destroy(surface);
    jsvg_destroy(svg);
}

TEST_F(DrawingFiles, PicturesAreNamedInMessages)
{
    write("dot.png", SURFACE_ARGB, red);
    path_build(folder, false);
    t_atom atom;
    atom_setlong(&atom, 10);
    auto* x = static_cast<t_object*>(object_new_typed(sym::nobox, gensym("mgraphics"), 1, &atom));
    auto draw = [&](const char* file) {
        atom_setsym(&atom, gensym(file));
        object_method_typed(x, gensym("image_surface_draw"), 1, &atom, nullptr);
    };
    draw("dot.png");
    EXPECT_EQ(pixel(reinterpret_cast<t_jsurface*>(object_method(x, gensym("get_surface_private")))), "fffe0000");
    EXPECT_TRUE(posted().empty());
    tree.write("words.txt", "no picture");
    draw("missing.png");
    draw("words.txt");
    EXPECT_EQ(posted(),
        (std::vector<std::string> {
            "sketch_image: can't find file missing.png", "sketch_image: words.txt error -1 opening file" }));
    object_free(x);
}

}
