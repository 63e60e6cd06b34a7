// The older drawing interface.
#include <kiv/qd.h>

#include <gtest/gtest.h>

#include "graphics/drawing/context.h"
#include "support/support.h"

namespace {

class Qd : public testing::Test {
protected:
    void SetUp() override
    {
        start_core();
        surface = jgraphics_image_surface_create(SURFACE_ARGB, 40, 40);
        g = jgraphics_create(surface);
        x = qd_new(g);
    }
    void TearDown() override
    {
        freeobject(x);
        jgraphics_destroy(g);
        jgraphics_surface_destroy(surface);
    }
    bool is_drawn(int column, int row) const { return surface->image.getPixelAt(column, row).getAlpha() > 127; }

    t_jsurface* surface;
    t_jgraphics* g;
    t_qd* x;
};

}

TEST_F(Qd, RectanglesAndColorsAreConverted)
{
    t_rect wide = { 10.7, 20.2, 5.5, 5.5 };
    Rect r;
    qd_TRectToRect(&wide, &r);
    EXPECT_EQ((std::array { r.left, r.top, r.right, r.bottom }), (std::array<int16_t, 4> { 10, 20, 16, 25 }));
    qd_InsetRect(&r, 1, 2);
    qd_OffsetRect(&r, 30000, -1);
    EXPECT_EQ((std::array { r.left, r.top, r.right, r.bottom }), (std::array<int16_t, 4> { 30011, 21, 30015, 22 }));
    EXPECT_TRUE(qd_TPtInTRect(16.2, 25.7, &wide));
    EXPECT_FALSE(qd_TPtInTRect(16.3, 25.7, &wide));

    t_jrgba color = { 0.5, 1, 1.5, 0 };
    RGBColor narrow;
    qd_JRGBAToRGBColor(&color, &narrow);
    EXPECT_EQ((std::array { narrow.red, narrow.green, narrow.blue }), (std::array<uint16_t, 3> { 32768, 65535, 65535 }));
    qd_RGBColorToJRGBA(&narrow, &color);
    EXPECT_EQ(color.green, 1);
    EXPECT_EQ(color.alpha, 1);

    boxcolor_set(2, &narrow, 0);
    RGBColor named;
    for (auto [index, red] : { std::pair(3, 32768), std::pair(1, 0xaaaa), std::pair(0, 0xaaaa), std::pair(17, 0xaaaa) }) {
        qd_BoxcolorIndexForeColor(x, index);
        qd_GetForeColor(x, &named);
        EXPECT_EQ(named.red, red) << index;
    }
}

TEST_F(Qd, ThePenHangsToTheRightAndBelow)
{
    qd_PenSize(x, 2, 9);
    qd_MoveTo(x, 10, 10);
    qd_Line(x, 10, 0);
    EXPECT_TRUE(is_drawn(10, 10) && is_drawn(21, 11));
    EXPECT_FALSE(is_drawn(10, 9) || is_drawn(10, 12) || is_drawn(9, 10) || is_drawn(22, 10));
    EXPECT_EQ(jgraphics_get_line_width(g), 2);
    EXPECT_EQ(jgraphics_get_line_cap(g), CAP_SQUARE);
    qd_Line(x, 5, 5);
    EXPECT_EQ(jgraphics_get_line_cap(g), CAP_ROUND);
    double h, v;
    qd_GetPenLoc(x, &h, &v);
    EXPECT_EQ(h + v, 40);
}

TEST_F(Qd, RegionsAreRecordedAndPaintedElsewhere)
{
    qd_OpenPoly(x);
    qd_OpenRgn(x);
    qd_MoveTo(x, 0, 0);
    qd_LineTo(x, 10, 0);
    qd_LineTo(x, 10, 10);
    qd_LineTo(x, 0, 10);
    EXPECT_FALSE(is_drawn(5, 0));
    EXPECT_EQ(qd_CloseRgn(x), nullptr);
    auto* square = qd_ClosePoly(x);
    ASSERT_TRUE(square);
    EXPECT_EQ(qd_ClosePoly(x), nullptr);

    jgraphics_translate(g, 20, 20);
    qd_PaintRgn(x, square);
    EXPECT_TRUE(is_drawn(21, 29));
    EXPECT_FALSE(is_drawn(5, 5));
    jgraphics_set_line_width(g, 3);
    qd_FrameRgn(x, square);
    EXPECT_EQ(jgraphics_get_line_width(g), 3);
    qd_FramePoly(x, square);
    EXPECT_EQ(jgraphics_get_line_width(g), 1);
    qd_KillPoly(x, square);
}

TEST_F(Qd, ArcsBeginAtNoon)
{
    Rect all = { 0, 0, 40, 40 };
    qd_PaintArc(x, &all, 0, 90);
    EXPECT_TRUE(is_drawn(25, 15) && is_drawn(21, 1) && is_drawn(38, 18));
    EXPECT_FALSE(is_drawn(15, 15) || is_drawn(25, 25) || is_drawn(15, 25));
}

TEST_F(Qd, ErasingReturnsToTheForeground)
{
    Rect left = { 0, 0, 40, 20 }, right = { 0, 20, 40, 40 };
    RGBColor red = { 65535, 0, 0 }, blue = { 0, 0, 65535 }, pixel;
    qd_RGBForeColor(x, &red);
    qd_RGBBackColor(x, &blue);
    qd_EraseRect(x, &left);
    qd_PaintRect(x, &right);
    qd_GetCPixel(surface, 19.9, 39, &pixel);
    EXPECT_EQ(pixel.blue, 65535);
    qd_GetCPixel(surface, 20, 0, &pixel);
    EXPECT_EQ(pixel.red, 65535);
    qd_SetCPixel(surface, 3, 3, &red);
    qd_SetCPixel(surface, -1, 300, &red);
    qd_GetCPixel(surface, 3, 3, &pixel);
    EXPECT_EQ(pixel.red, 65535);

    t_qd copy;
    qd_initialize(&copy, nullptr);
    qd_copystate(&copy, x);
    EXPECT_EQ(copy.back.blue, 1);
    EXPECT_EQ(copy.g, nullptr);
    qd_PaintOval(&copy, &left);
}
