// Copying and scaling bitmaps.
#include <kiv/bitwrap.h>

#include <cmath>
#include <gtest/gtest.h>
#include <vector>

#include "core/base/post.h"
#include "support/support.h"

namespace {

struct Picture {
    Picture(int32_t width, int32_t height)
        : bytes(size_t(width * height * 4))
    {
        bitmap = { bytes.data(), width, height, width * 4, 4, 8, 0, nullptr };
    }
    uint8_t& at(int x, int y, int channel) { return bytes[size_t((y * bitmap.width + x) * 4 + channel)]; }

    std::vector<uint8_t> bytes;
    t_sketch_bitmap bitmap;
};

constexpr t_bitwrap_filter filters[] = { bitwrap_box_filter, bitwrap_triangle_filter, bitwrap_bell_filter, bitwrap_bspline_filter,
    bitwrap_mitchell_filter, bitwrap_lanczos3_filter, bitwrap_filter_filter };

}

TEST(Bitwrap, EdgesAreMirrored)
{
    Picture row(4, 1), half(2, 1);
    const int values[] = { 10, 40, 100, 220 };
    for (int x = 0; x < 4; x++)
        row.at(x, 0, 2) = uint8_t(values[x]);
    ASSERT_EQ(bitwrap_interp(&row.bitmap, &half.bitmap, bitwrap_box_filter, 99), 0);
    EXPECT_EQ(half.at(0, 0, 2), 30);       // (40 + 10 + 40) / 3
    EXPECT_EQ(half.at(1, 0, 2), 180);      // (100 + 220 + 220) / 3
    EXPECT_EQ(half.at(0, 0, 0), 0);
}

TEST(Bitwrap, KeepsWhatDoesNotChangeItsSize)
{
    Picture from(5, 7), to(5, 7);
    for (size_t i = 0; i < from.bytes.size(); i++)
        from.bytes[i] = uint8_t(i * 37);
    EXPECT_EQ(bitwrap_interp(&from.bitmap, &to.bitmap, bitwrap_triangle_filter, 1), 0);
    EXPECT_EQ(from.bytes, to.bytes);

    // Rows that go upwards in memory.
    from.bitmap.pixels = &from.at(0, 6, 0);
    from.bitmap.rowbytes *= -1;
    EXPECT_EQ(bitwrap_interp(
                  &from.bitmap, &to.bitmap, [](double x) { return std::max(0.0, 1 - std::abs(x)); }, 1),
        0);
    for (int y = 0; y < 7; y++)
        EXPECT_EQ(from.at(3, 6 - y, 1), to.at(3, y, 1));
}

TEST(Bitwrap, OneColorStaysThatColorAtAnySize)
{
    for (auto filter : filters)
        for (int from : { 1, 2, 3, 50 })
            for (int to : { 1, 2, 3, 50 }) {
                Picture source(from, 51 - from), result(to, from);
                std::fill(source.bytes.begin(), source.bytes.end(), 200);
                ASSERT_EQ(bitwrap_interp(&source.bitmap, &result.bitmap, filter, 0), 0);
                for (int byte : result.bytes)
                    ASSERT_NEAR(byte, 200, 5) << from << " to " << to;
            }
}

TEST(Bitwrap, RefusesOtherPixels)
{
    start_core();
    Picture from(4, 4), to(2, 2);
    std::fill(from.bytes.begin(), from.bytes.end(), 200);
    auto differ = [&](auto change) {
        auto bitmap = from.bitmap;
        change(bitmap);
        return bitwrap_interp(&bitmap, &to.bitmap, bitwrap_filter_default(), 2);
    };
    EXPECT_EQ(differ([](auto& b) { b.pixelsize = 3; }), -1);
    EXPECT_EQ(differ([](auto& b) { b.depth = 16; }), -1);
    EXPECT_EQ(differ([](auto& b) { b.width = 0; }), -1);
    EXPECT_EQ(bitwrap_interp(&from.bitmap, &to.bitmap, nullptr, 2), -1);
    EXPECT_EQ(to.bytes, std::vector<uint8_t>(16));
    EXPECT_EQ(bitwrap_wrap_gworld(), -1);
    EXPECT_EQ(posted(), std::vector<std::string> { "bitwrap_wrap_gworld: no longer supported on windows" });
}
