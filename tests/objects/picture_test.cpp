// Pictures out of old patchers.
#include <gtest/gtest.h>
#include <kiv/classic.h>
#include <kiv/surface.h>

#include <string>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "support/support.h"

namespace {

// Bytes from numbers of 16 bits.
std::string words(std::initializer_list<int> numbers)
{
    std::string bytes;
    for (int n : numbers)
        bytes += { char(n >> 8), char(n) };
    return bytes;
}

// A picture of 4 by 2 pixels that begins at 10, 20.
std::string picture(const std::string& commands)
{
    auto data = words({ 0, 10, 20, 12, 24, 0x11, 0x2FF, 0xC00, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0 }) + commands;
    data += std::string(data.size() & 1, '\0') + words({ 0xFF });
    return data + std::string(-data.size() & 3, '\0');
}

// The command that draws a whole picture's pixels.
std::string pixels(int command, int row_size, int packing, int depth, const std::string& colors, const std::string& rows)
{
    return words({ command }) + (command == 0x9A ? words({ 0, 0xFF }) : "")
        + words({ row_size | 0x8000, 10, 20, 12, 24, 0, packing, 0, 0, 72, 0, 72, 0, 0, depth, 3, 8, 0, 0, 0, 0, 0, 0 }) + colors
        + words({ 10, 20, 12, 24, 10, 20, 12, 24, 0 }) + rows;
}

std::string operator""_bytes(const char* text, size_t size) { return std::string(text, size); }

class Pictures : public testing::Test {
protected:
    Pictures() { start_core(); }

    void send(const char* selector, std::vector<t_atom> atoms)
    {
        typedmess(sym::hash_K->thing, gensym(selector), int32_t(atoms.size()), atoms.data());
    }
    void load(const std::string& data)
    {
        newinstance(sym::picture, 0, nullptr);
        std::vector<t_atom> atoms { as_atom(0) };
        for (size_t i = 0; i < data.size(); i += 4) {
            uint32_t word = 0;
            for (size_t k = 0; k < 4; ++k)
                word = word << 8 | uint8_t(data[i + k]);
            atoms.push_back(as_atom(int32_t(word)));
        }
        send("replace", { as_atom(int32_t(data.size() / 4)) });
        send("set", atoms);
    }

    // A letter for each pixel, a line for each row; "no surface" when there is none.
    std::string draw(const std::string& data)
    {
        load(data);
        auto* x = sym::hash_K->thing;
        t_jsurface* surface;
        object_method(x, gensym("getpictsurface"), &surface);
        std::string text;
        for (int y = 0; surface && y < jgraphics_image_surface_get_height(surface); ++y) {
            for (int i = 0; i < jgraphics_image_surface_get_width(surface); ++i) {
                t_jrgba c;
                jgraphics_image_surface_get_pixel(surface, i, y, &c);
                int bits = (c.red > 0.5) << 2 | (c.green > 0.5) << 1 | (c.blue > 0.5);
                text += c.alpha == 0 ? '.' : "KBGCRMYW"[bits];
            }
            text += '/';
        }
        if (surface)
            jgraphics_surface_destroy(surface);
        object_free(x);
        return surface ? text : "no surface";
    }
};

TEST_F(Pictures, AreDrawn)
{
    auto color = [](int r, int g, int b) { return words({ 0x1A, r, g, b }); };
    auto red = color(0xFFFF, 0, 0);
    auto green_and_blue = words({ 0, 0, 0, 1, 0, 0, 0xFFFF, 0, 1, 0, 0, 0xFFFF });
    struct Case {
        const char* name;
        std::string commands, pixels;
    };
    for (auto& each :
        { Case { "nothing", "", "..../..../" }, { "rectangle", red + words({ 0x31, 10, 21, 11, 23 }), ".RR./..../" },
            { "erased", words({ 0x32, 11, 20, 30, 22, 0x39 }), "..../KK../" },
            { "frame", red + words({ 0x30, 10, 20, 12, 24 }), "RRRR/RRRR/" },
            { "pattern", red + words({ 0xA, 0xAAAA, 0xAAAA, 0xAAAA, 0xAAAA, 0x34, 10, 20, 11, 24 }), "RWRW/..../" },
            { "line", red + words({ 0x20, 10, 20, 11, 21, 0x23, 0x100 }), "R.../.RR./" },
            { "clipped", words({ 1, 10, 10, 21, 12, 22, 0x31, 0, 0, 99, 99 }), ".K../.K../" },
            { "moved", words({ 0xC, 1, 1, 0x31, 11, 21, 12, 22 }), "K.../..../" },
            { "passed over",
                words({ 3, 1, 0xA1, 100, 3, 0x4142, 0x4300, 0x29, 0x102, 0x4142, 0x70, 4, 0, 0x51, 1, 1, 9, 9, 0x31, 10, 20, 11,
                    21 }),
                "K.../..../" },
            { "bitmap", red + words({ 0x90, 2, 10, 20, 12, 24, 10, 20, 12, 24, 10, 20, 12, 24, 0, 0x5000, 0xA000 }),
                "WRWR/RWRW/" },
            { "bitmap over", red + words({ 0x90, 2, 10, 20, 12, 24, 10, 20, 12, 24, 10, 20, 12, 24, 1, 0x5000, 0xA000 }),
                ".R.R/R.R./" },
            { "enlarged", red + words({ 0x90, 2, 0, 0, 1, 2, 0, 0, 1, 2, 10, 20, 12, 24, 0, 0x4000 }), "WWRR/WWRR/" },
            { "table", pixels(0x98, 8, 0, 8, green_and_blue, "\7\3\0\1\0\1\xFD\0\2\xF9\1"_bytes), "GBGB/BBBB/" },
            { "32 bits", pixels(0x9A, 16, 4, 32, "", "\xD\xB\xFF\xFF\0\0\0\xFF\xFF\0\0\0\0\xFF\2\xF5\xFF"_bytes), "RYGB/WWWW/" },
            { "16 bits", pixels(0x9A, 8, 3, 16, "", "\x8\xFF\x7C\0\1\3\xE0\0\x1F\3\xFD\x7F\xFF"_bytes), "RRGB/WWWW/" },
            { "cut", pixels(0x98, 8, 0, 8, green_and_blue, "\xFF\3"_bytes), "..../..../" } })
        EXPECT_EQ(each.pixels, draw(picture(each.commands))) << each.name;
    EXPECT_EQ("no surface", draw(words({ 0, 10, 20, 12 })));
    EXPECT_EQ("no surface", draw(words({ 0, 10, 20, 10, 24, 0 })));
    EXPECT_EQ("no surface", draw(words({ 0, -32768, -32768, 32767, 32767, 0 })));
}

TEST_F(Pictures, GatherTheirData)
{
    newinstance(sym::picture, 0, nullptr);
    auto data = [] {
        t_handle words;
        int32_t count;
        object_method(sym::hash_K->thing, gensym("getpictdata"), &words, &count);
        auto* first = words ? reinterpret_cast<uint32_t*>(words->data) : nullptr;
        return std::vector<uint32_t>(first, first + count);
    };
    send("set", { as_atom(0), as_atom(1) });
    EXPECT_EQ(std::vector<uint32_t>(), data());
    send("replace", { as_atom(4) });
    posted();
    send("set", { as_atom(0), as_atom(1), as_atom(2.9) });
    send("set", { as_atom(-1), as_atom(9), as_atom(9) });
    EXPECT_EQ((std::vector<uint32_t> { 1, 2, 0, 0 }), data());
    send("set", { as_atom(2), as_atom(gensym("3")), as_atom(gensym("x")), as_atom(5) });
    EXPECT_EQ((std::vector<uint32_t> { 0x1000000, 0x2000000, 0x3000000, 0 }), data());
    EXPECT_EQ(std::vector<std::string> { "x: bad number" }, posted());
    send("set", { as_atom(3), as_atom(4) });
    EXPECT_EQ((std::vector<uint32_t> { 0x1000000, 0x2000000, 0x3000000, 0x4000000 }), data());
    send("replace", { as_atom(-4) });
    EXPECT_EQ(4u, data().size());
    object_free(sym::hash_K->thing);
}

}
