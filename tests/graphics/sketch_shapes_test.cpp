// The shapes and strokes of a sketch, seen through OpenGL's feedback: every vertex that it would draw.
#include <gtest/gtest.h>

#include <cmath>

#include "graphics/sketch/gl_context.h"
#include "support/sketches.h"

namespace {

struct Vertex {
    float x, y, z;
    float red, green, blue, alpha;
    float s, t, r, q;
};

class SketchShapes : public testing::Test {
protected:
    // The corners of the points, lines and triangles that the messages make. Coordinates from -8 to 8 come back as they were.
    std::vector<Vertex> trace(const std::string& messages)
    {
        sketch.send("moveto, shapeorient, shapeslice 40, shapeprim, glmatrixmode projection, glloadidentity");
        sketch.send("glortho -8 8 -8 8 8 -8, glmatrixmode, glloadidentity, setcontext");
        std::vector<float> buffer(200000);
        glFeedbackBuffer(GLsizei(buffer.size()), GL_3D_COLOR_TEXTURE, buffer.data());
        glRenderMode(GL_FEEDBACK);
        sketch.send(messages + ", setcontext");
        std::vector<Vertex> vertices;
        for (auto *at = buffer.data(), *end = at + glRenderMode(GL_RENDER); at < end;) {
            auto token = GLenum(*at++);
            int count = token == GL_POINT_TOKEN ? 1 : token == GL_POLYGON_TOKEN ? int(*at++) : 2;
            for (; count > 0; count--, at += 11)
                vertices.push_back({ at[0] / 4 - 8, at[1] / 4 - 8, at[2] * 16 - 8, at[3], at[4], at[5], at[6], at[7], at[8] });
        }
        return vertices;
    }

    // The smallest and largest x, y and z, rounded to hundredths.
    static std::vector<float> extent(const std::vector<Vertex>& vertices)
    {
        std::vector<float> result;
        for (auto axis : { &Vertex::x, &Vertex::y, &Vertex::z }) {
            auto [low, high] = std::ranges::minmax(vertices, {}, axis);
            result.insert(result.end(), { std::round(low.*axis * 100) / 100, std::round(high.*axis * 100) / 100 });
        }
        return result;
    }

    bool is_started = [] {
        start_core();
        return true;
    }();
    Driven sketch { "sketch", "" };
    const std::string square = "strokepoint -1 -1, strokepoint 1 -1, strokepoint 1 1, strokepoint -1 1, endstroke";
};

TEST_F(SketchShapes, HaveTheirVerticesAndExtent)
{
    struct {
        const char* messages;
        size_t count;
        std::vector<float> extent;
    } cases[] = {
        { "move 1 1, move 1, line 1 0 2, line 0 1", 4, { 2, 3, 1, 2, 0, 2 } },
        { "frametri 1 1 1 2 2 2 3, lineto 4", 8, { 1, 4, 0, 2, 0, 2 } },
        { "framecircle 2 0 90", 40 * 2, { 0, 2, 0, 2, 0, 0 } },
        { "moveto 1 1, ellipse 2 1", 40 * 3, { -1, 3, 0, 2, 0, 0 } },
        { "shapeprim points, sphere 1 0 180", 40 * 41 * 2, { -1, 1, 0, 1, -1, 1 } },
        { "shapeprim points, shapeslice 4 2, sphere 2 0 360 0 90", 2 * 5 * 2, { -2, 2, -2, 2, 0, 2 } },
        { "shapeprim points, shapeslice 4, shapeorient 90, cylinder 1 0 -2", 4 * 5 * 2, { -1, 1, -2, 2, -1, 1 } },
        { "shapeprim points, shapeslice 4 2, torus 2 0.5 0 360 0 180", 2 * 5 * 2, { -2.5, 2.5, 0, 2.5, -0.5, 0.5 } },
        { "shapeprim points, shapeslice 10, cube 1 2", 6 * 5 * 6 * 2, { -1, 1, -2, 2, -1, 1 } },
        { "shapeslice 1, plane 1 2 3 4", 6, { -3, 3, -4, 4, 0, 0 } },
        { "shapeslice 2 1, roundedplane 5 1 0.5", (4 * 2 + 2 * (2 + 1 + 2 + 1 + 2)) * 3, { -1, 1, -0.5, 0.5, 0, 0 } },
    };
    for (auto& c : cases) {
        auto vertices = trace(c.messages);
        ASSERT_EQ(vertices.size(), c.count) << c.messages;
        EXPECT_EQ(extent(vertices), c.extent) << c.messages;
    }
}

TEST_F(SketchShapes, ARoundedPlaneCarriesItsTextureEvenly)
{
    for (auto& v : trace("shapeslice 3, roundedplane 0.5 1 1")) {
        EXPECT_NEAR(v.s, (v.x + 1) / 2, 0.001);
        EXPECT_NEAR(v.t, (1 - v.y) / 2, 0.001);
    }
}

TEST_F(SketchShapes, FacesAreLitByTheirNormals)
{
    sketch.send("ortho3d, glcolor 1 1 1, gllightmodel two_side 0");
    EXPECT_GT(trace("tri 0 0 0 1 0 0 0 1 0")[0].red, 0.9);
    EXPECT_LT(trace("quad 0 0 0 0 1 0 1 1 0 1 0 0")[0].red, 0.3);
}

TEST_F(SketchShapes, TooFewSlicesDrawNothingAndTooManyAreRefused)
{
    for (std::string shape : { "circle", "ellipse", "sphere", "cylinder", "torus", "cube", "plane", "roundedplane" }) {
        EXPECT_TRUE(trace("shapeslice, " + shape + ", shapeslice -3 4, " + shape + ", shapeslice 2147483647, " + shape).empty());
        EXPECT_EQ(posted(), std::vector { "sketch: " + shape + " has too many vertices" });
    }
    for (std::string style : { "line", "basic2d" }) {
        EXPECT_TRUE(trace("beginstroke " + style + ", strokeparam segments 2147483647, " + square).empty());
        EXPECT_EQ(posted().size(), 1u);
    }
}

TEST_F(SketchShapes, ALineStrokeFollowsItsSpline)
{
    auto curve = trace("beginstroke, " + square);
    ASSERT_EQ(curve.size(), 62u * 2);
    EXPECT_NEAR(curve.front().x, -1, 0.001);
    EXPECT_NEAR(curve[20 * 2].x, 1, 0.001);      // the first span ends between the second and third point
    EXPECT_NEAR(curve[20 * 2].y, 0, 0.001);
    EXPECT_NEAR(curve.back().x, -1, 0.001);
    EXPECT_NEAR(curve.back().y, 1, 0.001);
    EXPECT_EQ(trace("beginstroke, strokeparam slices 1, strokeparam order 100, " + square).size(), 5u * 2);

    auto fading = trace("beginstroke, strokeparam color 1 0 0, strokepoint 0, strokeparam color 0, strokepoint 1, beginstroke");
    EXPECT_EQ(fading.front().red, 1);
    EXPECT_EQ(fading.back().red, 0);
}

TEST_F(SketchShapes, AStrokeWithoutSamplesChangesNothing)
{
    auto vertices = trace("glcolor 0 1 0, beginstroke, beginstroke, strokepoint, beginstroke basic2d, strokeparam closed, "
                          "strokepoint, endstroke, endstroke, point");
    ASSERT_EQ(vertices.size(), 1u);
    EXPECT_EQ(vertices[0].green, 1);
    EXPECT_EQ(vertices[0].alpha, 1);
}

TEST_F(SketchShapes, AClosedRibbonEndsWhereItBegan)
{
    std::string closed = "beginstroke basic2d, strokeparam closed, strokeparam outline 0, strokeparam scale 0.2, ";
    auto ring = trace(closed + square);
    EXPECT_EQ(extent(ring), (std::vector<float> { -1.1f, 1.1f, -1.1f, 1.1f, 0, 0 }));
    for (auto& v : ring) {
        EXPECT_GT(std::hypot(v.x, v.y), 0.89);      // no spike where two spans meet
        EXPECT_LT(std::hypot(v.x, v.y), 1.17);
    }
    EXPECT_EQ(
        extent(trace(closed + "strokepoint -2, strokepoint 2, endstroke")), (std::vector<float> { -1, 1, -0.1f, 0.1f, 0, 0 }));
}

TEST_F(SketchShapes, ARibbonWithAnOutlineColorIsDrawnBySegments)
{
    auto vertices = trace("glhint, beginstroke basic2d, strokeparam segments 1, strokeparam outcolor 1 0 0, strokeparam scale 1, "
                          "strokepoint 0, strokeparam scale 3, strokepoint 4, endstroke");
    ASSERT_EQ(vertices.size(), 6u + 2 + 4 + 2);
    EXPECT_EQ(extent(vertices), (std::vector<float> { 0, 4, -1.5, 1.5, 0, 0 }));
    EXPECT_EQ(vertices.front().red, 0);
    EXPECT_EQ(vertices.back().red, 1);
    EXPECT_EQ(posted(), std::vector<std::string> { "sketch - YOWSER2:: GL Error: Invalid enumeration" });
}

}
