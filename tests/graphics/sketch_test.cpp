// The sketch: its canvas in memory and in OpenGL, its commands, pixels, projection and text.
#include <gtest/gtest.h>
#include <kiv/attribute.h>

#include <thread>

#include "graphics/sketch/sketch.h"
#include "support/sketches.h"

namespace {

using Lines = std::vector<std::string>;
using Numbers = std::vector<float>;

const std::string white = "ffffffff", black = "000000ff", red = "ff0000ff", green = "00ff00ff", blue = "0000ffff";

class SketchTest : public testing::Test {
protected:
    SketchTest() { start_core(); }

    // What OpenGL says of its state, asked as a plug-in does.
    static Numbers state(const Driven& sketch, GLenum name, size_t count = 1)
    {
        sketch.send("setcontext");
        Numbers values(16);
        glGetFloatv(name, values.data());
        values.resize(count);
        return values;
    }

    static GLenum gl_error(const Driven& sketch)
    {
        sketch.send("setcontext");
        return glGetError();
    }

    // The smallest area around all pixels of the bitmap that are not white.
    static Area inked(const Driven& sketch)
    {
        auto& bitmap = *static_cast<Bitmap*>(sketch.native());
        Area ink;
        for (int64_t y = 0; y < bitmap.height; y++)
            for (int64_t x = 0; x < bitmap.width; x++)
                if (bitmap.at(x, y)[GREEN] < 128)
                    ink = ink.joined({ x, y, x + 1, y + 1 });
        return ink;
    }
};

TEST_F(SketchTest, HasABitmapOfItsSizeDoubledByFsaa)
{
    for (auto [arguments, size] : { std::pair { "", "64x64" }, { "4 5000", "16x4096" }, { "100", "200x64" } })
        EXPECT_EQ(Driven("sketch", arguments).size(), size);

    Driven sketch("sketch", "100 50");
    EXPECT_EQ(object_attr_getlong(sketch, gensym("fsaa")), 1);
    object_method(sketch, gensym("nofsaa"), 1);
    EXPECT_EQ(sketch.size(), "100x50");
    EXPECT_EQ(object_attr_getlong(sketch, gensym("fsaa")), 0);
    EXPECT_EQ(int32_t(object_method(sketch, gensym("getnativerowbytes"))), -400);
    EXPECT_EQ(object_method(sketch, gensym("getnativedata")), t_word(sketch.native()->pixels));
    EXPECT_EQ(object_method(sketch, gensym("getoffscreen")), t_word(sketch.native()->handle));
    object_method(sketch, gensym("nofsaa"), 0);
    sketch.send("size 3");
    EXPECT_EQ(sketch.size(), "6x6");
    EXPECT_EQ(posted(), Lines {});
}

TEST_F(SketchTest, ARebuildStartsWhiteAndKeepsTheColor)
{
    Driven sketch("sketch", "");
    sketch.send("glcolor 0 0 1, plane 2, setpixel 1 1 0 0 0 0, glbegin quads, depthbuffer 0");
    EXPECT_EQ(sketch.pixel(1, 1), white);
    sketch.send("gltranslate 1 0 0, plane 0.5");
    EXPECT_EQ(sketch.pixel(30, 16), blue);
    EXPECT_EQ(sketch.ask("depthatpixel 30 16"), Numbers { 0 });
    EXPECT_EQ(gl_error(sketch), GL_NO_ERROR);
}

TEST_F(SketchTest, AnImpossibleSizeLeavesItEmptyUntilAGoodOneComes)
{
    Driven other("sketch", ""), sketch("sketch", "");
    for (auto* size : { "size 0", "size -4 4", "size 8193 1", "size 8000", "size 2147483647" }) {
        sketch.send(size);
        EXPECT_EQ(posted(), (Lines { "sketch: could not create offscreen", "sketch: could not create context" })) << size;
        EXPECT_EQ(sketch.size(), "none");
        EXPECT_EQ(object_method(sketch, gensym("getoffscreen")), 0);
    }
    other.send("setcontext");
    sketch.send("glcolor 1 0 0, glrect -1 -1 1 1, plane");
    EXPECT_EQ(other.pixel(16, 16), white);
    sketch.send("size 10, plane");
    EXPECT_EQ(sketch.pixel(5, 5), red);
}

// In a process of its own, since the driver is looked for only once.
TEST_F(SketchTest, WithoutAGlDriverItIsABitmap)
{
    auto has_pixels_only = [] {
        setenv("__EGL_VENDOR_LIBRARY_FILENAMES", "/dev/null/none", 1);
        Driven sketch("sketch", "");
        sketch.send("setpixel 1 1 1 0 0, plane, text a, glfinish, setcontext");
        return Driven("sketch_image", "@", sketch).pixel(1, 1) == red
            && posted() == Lines { "sketch_create_context: no device for new gl context!", "sketch: could not create context" };
    };
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(_exit(has_pixels_only() ? 0 : 1), testing::ExitedWithCode(0), "");
}

TEST_F(SketchTest, CommandsSetWhatTheyName)
{
    struct {
        const char* messages;
        GLenum name;
        Numbers values;
    } cases[] = {
        { "glviewport 1 2 100 50", GL_VIEWPORT, { 2, 4, 200, 100 } },
        { "glscissor 1 2 100 50", GL_SCISSOR_BOX, { 1, 2, 100, 50 } },
        { "gllinewidth 3", GL_LINE_WIDTH, { 6 } },
        { "glcolor 1 0 0.5", GL_CURRENT_COLOR, { 1, 0, 0.5, 1 } },
        { "glloadmatrix 2 0 0 0 0 3 0 0 0 0 4 0", GL_MODELVIEW_MATRIX, { 2, 0, 0, 0, 0, 3, 0, 0, 0, 0, 4, 0, 0, 0, 0, 1 } },
        { "gllinestipple", GL_LINE_STIPPLE_PATTERN, { 240 } },
        { "glshademodel", GL_SHADE_MODEL, { GL_FLAT } },
        { "glshademodel 2", GL_SHADE_MODEL, { GL_SMOOTH } },
        { "glcullface 3", GL_CULL_FACE_MODE, { GL_FRONT_AND_BACK } },
        { "glcullface what", GL_CULL_FACE_MODE, { GL_BACK } },
        { "glpolygonmode 1 1", GL_POLYGON_MODE, { GL_FILL, GL_LINE } },
        { "glblendfunc what", GL_BLEND_SRC, { GL_ZERO } },
        { "glblendfunc 3", GL_BLEND_DST, { GL_ONE_MINUS_SRC_ALPHA } },
        { "gllogicop and_inverse", GL_LOGIC_OP_MODE, { GL_AND_REVERSE } },
        { "glenable light3", GL_LIGHT3, { 1 } },
        { "glenable 4", GL_LIGHT4, { 0 } },
        { "glfog exp2 0.25", GL_FOG_DENSITY, { 0.25 } },
        { "glfog linear 7, glfog", GL_FOG_END, { 7 } },
        { "gllightmodel what 1 0 1 1", GL_LIGHT_MODEL_AMBIENT, { 1, 0, 1, 1 } },
        { "glpushattrib, glenable fog, glpopattrib", GL_FOG, { 0 } },
        { "glmatrixmode 2, sphere", GL_MATRIX_MODE, { GL_MODELVIEW } },
        { "ortho3d, quality 1", GL_LIGHTING, { 1 } },
        { "defaultmode 7", GL_DEPTH_TEST, { 0 } },
    };
    Driven sketch("sketch", "");
    for (auto& c : cases) {
        sketch.send(c.messages);
        EXPECT_EQ(state(sketch, c.name, c.values.size()), c.values) << c.messages;
        EXPECT_EQ(gl_error(sketch), GL_NO_ERROR) << c.messages;
    }
}

TEST_F(SketchTest, GlErrorsWaitForALabelledCheck)
{
    Driven sketch("sketch", "");
    sketch.send("glhint, setpixel 1 1, point, getpixel 1 1, text a");
    EXPECT_EQ(posted(), Lines {});
    sketch.send("default2d, glbegin, gltranslate 1 0 0, glend");
    EXPECT_EQ(posted(), Lines { "sketch - sketch poly_mode:: GL Error: Invalid enumeration" });
    EXPECT_EQ(gl_error(sketch), GL_INVALID_OPERATION);
    EXPECT_EQ(sketch.ask("worldtoscreen")[0], 16);
}

TEST_F(SketchTest, ATextureIsPaddedAndSpansTheImage)
{
    Driven sketch("sketch", ""), image("sketch_image", "100 30"), top("sketch_image", "100 15");
    image.send("clear 0 0 1");
    top.send("clear 1 0 0");
    image.send("copypixels @", top);
    sketch.send("glcolor 1 1 1, glbindtexture @, plane", image);
    EXPECT_EQ(sketch.pixel(31, 3), red);
    EXPECT_EQ(sketch.pixel(31, 31), blue);
    auto matrix = state(sketch, GL_TEXTURE_MATRIX, 6);
    EXPECT_EQ(matrix[0], 0.78125);
    EXPECT_EQ(matrix[5], 0.9375);
}

TEST_F(SketchTest, PixelsLieInOrderWithWhatGlDraws)
{
    Driven sketch("sketch", "100 100");
    sketch.send("glcolor 0 0 1, plane, setpixel 10 50 1 0 0, setpixel 90 50 1 0 0 0.5, setpixel 89 50 0 0 0.5");
    sketch.send("glcolor 0 1 0 0.5, glrect 0 -1 1 1");
    EXPECT_EQ(sketch.pixel(10, 50), red);
    EXPECT_EQ(sketch.pixel(11, 50), blue);
    EXPECT_EQ(sketch.pixel(90, 50).substr(4), "007f");      // blended, and alpha as it was set
    EXPECT_NEAR(sketch.ask("getpixel 90 50")[1], 0.5, 0.01);
    EXPECT_EQ(sketch.pixel(91, 50).substr(6), "ff");
    EXPECT_EQ(sketch.pixel(-1, 0), black);

    sketch.send("setpixel 1 99 0 0 0 0, glenable scissor_test, glscissor 0 0 20 20, glclear depth");
    EXPECT_EQ(sketch.pixel(1, 99), "00000000");
    sketch.send("glclear");
    EXPECT_EQ(sketch.pixel(1, 99), white);
    EXPECT_EQ(sketch.pixel(90, 50).substr(6), "7f");
}

TEST_F(SketchTest, ThousandsOfPointsKeepTheirOrderAmongOtherMessages)
{
    Driven sketch("sketch", "40 40");
    sketch.send("fsaa 0, glloadidentity, glmatrixmode projection, glloadidentity, gluortho2d -0.5 39.5 39.5 -0.5, setpixel 0 0");
    for (int i = 0; i < 1600; i++)
        sketch.send("glcolor " + std::to_string(i % 2) + " 0 0, point " + std::to_string(i % 40) + " " + std::to_string(i / 40));
    sketch.send("glcolor 0 0 1, point 39 38, gltranslate 1 0 0, point 0 0, setpixel 38 38 0 1 0");
    EXPECT_EQ(sketch.pixel(1, 0), blue);
    EXPECT_EQ(sketch.pixel(38, 38), green);
    EXPECT_EQ(sketch.pixel(39, 38), blue);
    for (int i = 2; i < 1558; i++)
        ASSERT_EQ(sketch.pixel(i % 40, i / 40), i % 2 ? red : black) << i;
}

TEST_F(SketchTest, MovingPixelsIgnoresAndKeepsTheCallersGlState)
{
    Driven sketch("sketch", "");
    sketch.send("glcolormask, glenable fog, glenable scissor_test, glscissor, setcontext");
    glPixelStorei(GL_PACK_SKIP_ROWS, 1000);
    glPixelStorei(GL_UNPACK_ROW_LENGTH, 3);
    glPixelTransferf(GL_RED_SCALE, 0);
    sketch.send("setpixel 20 20 1 0 0, point");
    EXPECT_EQ(sketch.pixel(20, 20), red);
    EXPECT_EQ(state(sketch, GL_PACK_SKIP_ROWS), Numbers { 1000 });
    EXPECT_EQ(state(sketch, GL_UNPACK_ROW_LENGTH), Numbers { 3 });
    EXPECT_EQ(state(sketch, GL_RED_SCALE), Numbers { 0 });
    EXPECT_EQ(gl_error(sketch), GL_NO_ERROR);
}

TEST_F(SketchTest, WhatAnOutsideCallerWritesIsPartOfThePicture)
{
    Driven sketch("sketch", "");
    sketch.send("fsaa 0");
    auto& bitmap = *static_cast<Bitmap*>(sketch.native());
    bitmap.put_pixel(2, 16, { 1, 0, 0, 1 });
    bitmap.put_pixel(30, 16, { 1, 0, 0, 0 });
    sketch.send("glcolor 0 0 1, glbegin quads, glvertex 0 -1, glvertex 1 -1, glvertex 1 1, glvertex 0 1, glend");
    EXPECT_EQ(bitmap.at(30, 16)[BLUE], 255);      // without asking again
    EXPECT_EQ(sketch.pixel(30, 16), "0000ff00");
    EXPECT_EQ(sketch.pixel(2, 16), red);

    sketch.send("point");
    bitmap.put_pixel(3, 3, { 0, 1, 0, 1 });      // while OpenGL's picture is the newer one
    sketch.send("glfinish, point");
    EXPECT_EQ(sketch.pixel(3, 3), green);
    sketch.send("point");
    bitmap.put_pixel(4, 4, { 0, 1, 0, 0 });
    sketch.send("glclear");
    EXPECT_EQ(sketch.pixel(4, 4), white);
}

TEST_F(SketchTest, QueriesInsideAPrimitiveDoNotEndIt)
{
    Driven sketch("sketch", ""), image("sketch_image", "1");
    sketch.send("glcolor 1 0 0, glrect -1 0 1 1, glcolor 0 0 1, glbegin quads, glvertex -1 -1, glvertex 1 -1");
    EXPECT_EQ(sketch.pixel(16, 4), red);
    EXPECT_EQ(sketch.ask("worldtoscreen 1 0 0")[0], 32);
    sketch.send(
        "setpixel 2 2 0 1 0, glcolor 0 0 1 0, copypixels @ 3 3, glcolor 0 0 1, glvertex 1 0, glvertex -1 0, glend", image);
    EXPECT_EQ(sketch.pixel(16, 28), blue);
    EXPECT_EQ(sketch.pixel(2, 2), green);
    EXPECT_EQ(sketch.pixel(3, 3), red);
    EXPECT_EQ(gl_error(sketch), GL_NO_ERROR);
}

TEST_F(SketchTest, APlugInDrawsByItselfAfterSetcontext)
{
    Driven sketch("sketch", ""), other("sketch", "");
    sketch.send("setpixel 0 0 0 1 0, glcolor 1 0 0, glbegin quads, glvertex -0.5 -1, setcontext");
    glVertex2f(0.5, -1);
    glVertex2f(0.5, 1);
    sketch.send("glvertex -0.5 1, glend");
    EXPECT_EQ(sketch.pixel(16, 16), red);
    EXPECT_EQ(sketch.pixel(0, 0), green);

    sketch.send("setcontext");
    std::thread([&] { sketch.send("glclear"); }).join();
    EXPECT_EQ(posted(), Lines { "sketch_create_context: wglMakeCurrent failed - " + std::to_string(EGL_BAD_ACCESS) });
    other.send("moveto");
    EXPECT_EQ(eglGetCurrentContext(), EGL_NO_CONTEXT);
    std::thread([&] { sketch.send("glclear, setcontext"); }).join();
    EXPECT_EQ(sketch.pixel(16, 16), white);
    EXPECT_EQ(posted(), Lines {});
}

TEST_F(SketchTest, CopiesBlocksAtEitherResolution)
{
    for (auto* source_fsaa : { "fsaa 0", "fsaa 1" })
        for (auto* fsaa : { "fsaa 0", "fsaa 1" }) {
            SCOPED_TRACE(std::string(source_fsaa) + " to " + fsaa);
            Driven source("sketch", ""), sketch("sketch", "");
            source.send(source_fsaa);
            sketch.send(fsaa);
            source.send("glcolor 1 0 0, plane, setpixel 5 6 0 0 1");
            sketch.send("copypixels @ 20 10 5 6 10 2", source);
            EXPECT_EQ(sketch.pixel(20, 10), blue);
            EXPECT_EQ(sketch.pixel(29, 11), red);
            EXPECT_EQ(sketch.pixel(30, 11), white);
            EXPECT_EQ(sketch.pixel(29, 12), white);
        }

    Driven sketch("sketch", ""), image("sketch_image", "4"), source("sketch", "");
    image.send("clear 1 1 1");
    sketch.send("plane, glcolor 0 0 0 0.5, copypixels @", image);
    sketch.send("copypixels @ 10 0", source);
    EXPECT_EQ(sketch.pixel(3, 3), "7e7e7eff");
    EXPECT_EQ(sketch.pixel(10, 3), "7e7e7eff");
    sketch.send("gldisable blend, copypixels @", image);
    EXPECT_EQ(sketch.pixel(3, 3), white);
}

TEST_F(SketchTest, ProjectsThereAndBack)
{
    Driven sketch("sketch", "100 50");
    sketch.send("default3d");
    auto centre = sketch.ask("worldtoscreen");
    EXPECT_EQ(centre[0], 50);
    EXPECT_EQ(centre[1], 25);
    auto corner = sketch.ask("screentoworld 100 0");
    EXPECT_NEAR(corner[0], 2, 0.01);
    EXPECT_NEAR(corner[1], 1, 0.01);
    EXPECT_NEAR(corner[2], 0, 0.001);

    sketch.send("plane 0.5 2");
    EXPECT_NEAR(sketch.ask("depthatpixel 50 0")[0], centre[2], 0.001);
    EXPECT_EQ(sketch.ask("depthatpixel 2 2"), Numbers { 1 });
    EXPECT_EQ(sketch.ask("depthatpixel 100 2"), Numbers { 0 });
    sketch.send("glscale 0 0 0");
    EXPECT_EQ(sketch.ask("screentoworld 1 1"), (Numbers { 0, 0, 0 }));
}

TEST_F(SketchTest, TextStandsAtThePenByItsAlignment)
{
    Driven sketch("sketch", "200 200");
    sketch.send("fsaa 0, fontsize 40");
    auto size = sketch.ask("gettextinfo HH");
    EXPECT_EQ(size, (Numbers { 58, 45 }));
    EXPECT_EQ(sketch.ask("gettextinfo é"), sketch.ask("gettextinfo e"));

    auto ink_of = [&](const std::string& messages) {
        sketch.send("glclear, moveto, " + messages);
        return inked(sketch);
    };
    auto plain = ink_of("text HH");
    EXPECT_NEAR(double(plain.left), 103, 1);
    EXPECT_NEAR(double(plain.height()), 28, 1);
    EXPECT_NEAR(double(plain.bottom), 92, 1);      // the descenders need the rest
    auto moved = [&](int64_t x, int64_t y) { return Area { plain.left + x, plain.top + y, plain.right + x, plain.bottom + y }; };
    EXPECT_NEAR(double(ink_of("text H, text H").right), double(plain.right), 1);
    EXPECT_EQ(ink_of("textalign right top, text HH, text HH"), moved(-58, 45));
    EXPECT_EQ(ink_of("textalign center center, text HH"), moved(-29, 22));
    EXPECT_TRUE(ink_of("text 5").is_empty());

    sketch.send("fsaa 1");
    EXPECT_EQ(sketch.ask("gettextinfo HH"), (Numbers { 58, 44 }));
    EXPECT_NEAR(double(ink_of("text HH").height()), 56, 1);
    sketch.send("glcolor 1 0 0, text I, point 1 1");
    EXPECT_EQ(sketch.pixel(100, 100), red);
}

TEST_F(SketchTest, EveryMessageTakesAnyAtomsWithOrWithoutACanvas)
{
    void* freed = Driven("sketch_image", "");
    Driven sketch("sketch", "8 8"), empty("sketch", "");
    empty.send("size 0");
    std::vector<std::string> messages = { "default3d", "setcontext", "ortho3d" };
    for (auto table : { sketch_text_messages(), sketch_pixel_messages(), sketch_stroke_messages(), sketch_shape_messages(),
             sketch_gl_messages() })
        for (auto& message : table)
            messages.push_back(message.name);
    for (std::string word : { "", "nan", "inf", "-1e38", "2147483647", "-2147483648", "0", "@" }) {
        std::string atoms;
        for (int i = 0; i < 17; i++)
            atoms += " " + word;
        for (auto* x : { &sketch, &empty }) {
            x->send("default2d, shapeslice 3");
            for (auto& message : messages)
                if (message != "shapeslice")
                    x->send(message + atoms, freed);
            x->send("fontsize" + atoms + ", text Word, default2d, moveto, text Word, copypixels @" + atoms, sketch);
            for (auto* query : { "getpixel", "depthatpixel", "worldtoscreen", "screentoworld", "gettextinfo Word" })
                EXPECT_FALSE(x->ask(query + atoms).empty());
        }
    }
    sketch.send("size 8, glcolor 1 0 0, moveto, shapeorient, plane");
    EXPECT_EQ(sketch.pixel(4, 4), red);
}

}
