// Images: where their pixels come from, the picture import among that, and how messages edit them.
#include <gtest/gtest.h>
#include <kiv/imageimport.h>

#include <fstream>
#include <iterator>

#include "support/file_tree.h"
#include "support/folders.h"
#include "support/sketches.h"

namespace {

using Lines = std::vector<std::string>;

const std::string black = "000000ff", red = "ff0000ff", green = "00ff00ff", blue = "0000ffff", yellow = "ffff00ff";

// The pictures called "quarters" are 8 by 6: red and green above blue and yellow. Where the format has alpha, the red is
// 200 at an alpha of 128.
class SketchImages : public testing::Test {
protected:
    SketchImages()
    {
        start_core();
        char name[2048];
        path_frompathname(in_source_folder("tests/data/pictures/deep.png").c_str(), &pictures, name);
        path_setdefault(pictures);
    }
    ~SketchImages() override { path_setdefault(0); }

    static std::string bytes_of(const std::string& picture)
    {
        std::ifstream file(in_source_folder("tests/data/pictures/" + picture), std::ios::binary);
        return { std::istreambuf_iterator(file), {} };
    }

    static t_jsurface* surface_of(const Driven& image)
    {
        return reinterpret_cast<t_jsurface*>(object_method(image, gensym("get_image_surface")));
    }

    t_pathid pictures = 0;
};

TEST_F(SketchImages, BeginOpaqueBlackInTheirSize)
{
    for (auto [arguments, size] : { std::pair { "", "32x32" }, { "100", "100x100" }, { "0 -5", "1x1" } })
        EXPECT_EQ(Driven("sketch_image", arguments).size(), size);
    Driven image("sketch_image", "");
    image.send("clear 1 1 1, size 3 2");
    EXPECT_EQ(image.size(), "3x2");
    EXPECT_EQ(image.pixel(2, 1), black);
    image.send("size 0");
    EXPECT_EQ(posted(), Lines { "sketch_image: could not create image" });
    EXPECT_EQ(image.size(), "none");
}

TEST_F(SketchImages, ReadEveryFormatWithStraightAlpha)
{
    for (auto [file, corner] : { std::pair { "quarters.bmp", "ff0000ff" }, { "packed.bmp", "ff0000ff" },
             { "quarters.gif", "ff0000ff" }, { "quarters.png", "c8000080" }, { "quarters.tga", "c8000080" },
             { "quarters.tiff", "c7000080" }, { "invisible.png", "ff0000ff" } }) {
        SCOPED_TRACE(file);
        Driven image("sketch_image", file);
        EXPECT_EQ(image.size(), "8x6");
        EXPECT_EQ(image.pixel(0, 0), corner);
        EXPECT_EQ(image.pixel(7, 0), green);
        EXPECT_EQ(image.pixel(3, 3), blue);
    }
    EXPECT_GT(Driven("sketch_image", "gradient.jpg").ask("getpixel 9 63")[2], 0.95);
    EXPECT_EQ(Driven("sketch_image", "deep.png").pixel(0, 0), "808080ff");      // 16 bits without a gamma
    EXPECT_EQ(posted(), Lines {});
}

TEST_F(SketchImages, ReadRowsInEitherDirection)
{
    auto tga = bytes_of("quarters.tga");
    tga[17] ^= 0x20;
    FileTree tree;
    for (auto& file : { tga, bytes_of("quarters.bmp").replace(22, 4, "\xfa\xff\xff\xff") }) {
        tree.write("turned", file);
        EXPECT_EQ(Driven("sketch_image", tree.name + "/turned").pixel(7, 0), yellow);
    }
}

TEST_F(SketchImages, StayAsTheyWereWhenAFileIsCutOrLies)
{
    std::vector<std::string> files = { "", "no picture" };
    for (auto* picture :
        { "quarters.bmp", "packed.bmp", "quarters.gif", "quarters.png", "quarters.tga", "quarters.tiff", "gradient.jpg" }) {
        auto bytes = bytes_of(picture);
        files.push_back(bytes.substr(0, 20));
        files.push_back(bytes.substr(0, bytes.size() - (bytes.starts_with("II") ? 300 : 22)));
    }
    files.push_back(bytes_of("quarters.bmp").replace(18, 8, std::string("\0\x7f\0\0\0\x7f\0\0", 8)));
    files.push_back(bytes_of("quarters.gif").replace(6, 4, "\xff\xff\xff\xff"));
    files.push_back(bytes_of("quarters.tga").replace(12, 4, "\xff\xff\xff\xff"));

    FileTree tree;
    Driven image("sketch_image", "quarters.bmp");
    for (size_t i = 0; i < files.size(); i++) {
        tree.write("bad", files[i]);
        image.send("read " + tree.name + "/bad");
        EXPECT_EQ(posted(), Lines { "sketch_image: " + tree.name + "/bad error -1 opening file" }) << i;
        EXPECT_EQ(image.pixel(7, 5), yellow) << i;
    }
    EXPECT_EQ(Driven("sketch_image", tree.name + "/bad 5").size(), "5x5");
    posted();
    EXPECT_EQ(Driven("sketch_image", "missing.png").size(), "none");
    EXPECT_EQ(posted(), Lines { "sketch_image: can't find file missing.png" });
}

TEST_F(SketchImages, TheImportPlacesAPictureByItsScaleMode)
{
    auto* extra = qti_extra_new();
    // The offscreen's size, and the pixels at its top left and bottom right as they lie in memory.
    auto import = [&](int32_t mode, t_qti_offscreen* offscreen = nullptr) -> std::string {
        qti_extra_scalemode_set(extra, mode);
        if (int32_t result = qtimage_open("quarters.bmp", pictures, &offscreen, extra))
            return offscreen ? "left an offscreen" : std::to_string(result);
        Rect r;
        qti_offscreen_bounds(offscreen, &r);
        int width = r.right - r.left, height = r.bottom - r.top;
        auto *first = qti_offscreen_pixels(offscreen, nullptr), *last = first + (width * height - 1) * 4;
        char text[64];
        std::snprintf(text, sizeof text, "%dx%d %02x%02x%02x%02x %02x%02x%02x%02x", width, height, first[0], first[1], first[2],
            first[3], last[0], last[1], last[2], last[3]);
        qti_offscreen_free(offscreen);
        return text;
    };
    EXPECT_EQ(import(QTI_SCALE_OFFSCREEN), "8x6 ffff0000 ffffff00");
    EXPECT_EQ(import(QTI_SCALE_MATRIX), "8x6 ffff0000 ffffff00");
    EXPECT_EQ(import(QTI_SCALE_RECT), "1x1 ff000000 ff000000");
    Rect rect = { 2, 3, 20, 30 }, huge = { 0, 0, 32767, 32767 };
    qti_extra_rect_set(extra, &rect);
    EXPECT_EQ(import(QTI_SCALE_RECT), "30x20 ff000000 ffffff00");
    t_qti_offscreen* own = nullptr;
    qti_offscreen_new(&own, QTI_BGRA, &rect);
    EXPECT_EQ(import(QTI_SCALE_OFFSCREEN, own), "27x18 0000ffff 00ffffff");
    t_qti_matrix quarter_turn = { { { 0, 2 << 16, 0 }, { -65536, 0, 0 }, { 6 << 16, 0, 1 << 30 } } };
    qti_extra_matrix_set(extra, &quarter_turn);
    EXPECT_EQ(import(QTI_SCALE_MATRIX), "6x16 ff0000ff ff00ff00");
    qti_extra_rect_set(extra, &huge);
    EXPECT_EQ(import(QTI_SCALE_RECT), "-108");
    EXPECT_EQ(qti_extra_pixelformat_set(extra, 0), -1);
    qti_extra_pixelformat_set(extra, 16);
    EXPECT_EQ(import(QTI_SCALE_NONE), "-1");
    qti_extra_free(extra);
}

TEST_F(SketchImages, MessagesEditThePixels)
{
    struct {
        const char* messages;      // to the quarters; @ is another image of them
        const char* size;
        int x, y;
        std::string pixel;
    } cases[] = {
        { "clear 1 1 1 0", "8x6", 7, 5, "ffffff00" },
        { "setpixel 1 2 2 -1 0.5, setpixel 8 0", "8x6", 1, 2, "ff007fff" },
        { "clearchannel green 0.5, clearchannel what", "8x6", 0, 0, "ff7f00ff" },
        { "adjustchannel alpha 0.5, adjustchannel blue 1 0.2, adjustchannel red 1e30", "8x6", 0, 0, "ff00337f" },
        { "alphachroma 0 1 0 0.1 0.2", "8x6", 7, 0, "00ff0000" },
        { "setpixel 0 0 0.2 1 0, alphachroma 0 1 0 0.1 0.2", "8x6", 0, 0, "33ff0081" },
        { "flip", "8x6", 0, 0, yellow },
        { "flip 1 0", "8x6", 0, 0, green },
        { "swapxy", "6x8", 5, 0, blue },
        { "scale 2", "4x4", 0, 0, red },
        { "scale 16 12", "16x12", 15, 0, green },
        { "scale 100000", "8x6", 7, 0, green },
        { "clear, copychannel @ green blue", "8x6", 7, 0, blue },
        { "clear, copychannel @ green blue 1", "8x6", 0, 0, blue },
        { "clear, blendchannel @ 0.5", "8x6", 0, 0, "7f0000ff" },
        { "clear 0.5, blendchannel @ 3", "8x6", 0, 0, red },
        { "clear, copypixels @ -4 0", "8x6", 0, 0, green },
        { "clear, copypixels @ -4 0", "8x6", 4, 0, black },
        { "clear, copypixels @ 1 1 -9 3 1 1", "8x6", 1, 1, blue },
        { "clear 0 0 0 0, blendpixels @ 0.5", "8x6", 0, 0, "7e000000" },
        { "clear, blendpixels @", "8x6", 0, 0, red },
    };
    Driven other("sketch_image", "quarters.bmp");
    for (auto& c : cases) {
        Driven image("sketch_image", "@", other);
        image.send(c.messages, other);
        EXPECT_EQ(image.size(), c.size) << c.messages;
        EXPECT_EQ(image.pixel(c.x, c.y), c.pixel) << c.messages;
    }
}

TEST_F(SketchImages, ACopyWithinOneImageDoesNotSmear)
{
    for (auto [copy, x, y] : { std::tuple { "1 1", 5, 4 }, { "1 0", 5, 3 }, { "0 0 1 1", 3, 2 } }) {
        Driven image("sketch_image", "quarters.bmp");
        image.send(std::string("copypixels @ ") + copy, image);
        EXPECT_EQ(image.pixel(x, y), yellow) << copy;
        EXPECT_EQ(image.pixel(x - 1, y - 1), red) << copy;
    }
}

TEST_F(SketchImages, AreMadeFromSketchesAndDrawings)
{
    Driven sketch("sketch", "8 10"), drawing("mgraphics", "3 2");
    sketch.send("setpixel 1 1 1 0 0 0, glrect -1 -1 1 -0.9");      // half of the last row
    Driven photo("sketch_image", "@", sketch);
    EXPECT_EQ(photo.size(), "8x10");
    EXPECT_EQ(photo.pixel(1, 1), red);
    EXPECT_EQ(photo.pixel(1, 9), "7f7f7fff");

    drawing.send("set_source_rgba 1 0 0 0.4, paint");
    Driven copy("sketch_image", "@", drawing);
    EXPECT_EQ(copy.size(), "3x2");
    EXPECT_EQ(copy.pixel(2, 1), "66000066");

    drawing.send("set_source_rgba 0 0 0 1, image_surface_draw quarters.bmp");
    EXPECT_EQ(Driven("sketch_image", "@", drawing).pixel(0, 0), "fe0000ff");
}

TEST_F(SketchImages, TheSurfaceLastsAsLongAsTheBitmap)
{
    Driven image("sketch_image", "quarters.png");
    auto first_pixel = [&] {
        return *reinterpret_cast<uint32_t*>(jgraphics_image_surface_lockpixels(surface_of(image), 0, 0, 1, 1, nullptr, nullptr));
    };
    EXPECT_EQ(first_pixel(), 0x80640000);
    image.send("clear 1 1 1");
    EXPECT_EQ(first_pixel(), 0x80640000);
    for (auto [message, width] : { std::pair { "swapxy", 6 }, { "scale 9", 9 }, { "read quarters.bmp", 8 }, { "size 2", 2 } }) {
        image.send(message);
        EXPECT_EQ(jgraphics_image_surface_get_width(surface_of(image)), width) << message;
    }
}

TEST_F(SketchImages, EveryMessageTakesAnyAtomsWithOrWithoutABitmap)
{
    void* freed = Driven("sketch_image", "");
    Driven image("sketch_image", "4"), empty("sketch_image", "missing");
    for (std::string word : { "", "nan", "inf", "-1e38", "2147483647", "-2147483648" })
        for (auto* message :
            { "clear", "setpixel", "clearchannel red", "adjustchannel red", "alphachroma", "copypixels @", "blendpixels @",
                "copychannel @", "blendchannel @", "flip", "swapxy", "scale", "tonamedmatrix", "fromnamedmatrix" })
            for (void* source : { freed, static_cast<void*>(image), static_cast<void*>(empty) })
                for (int count : { 1, 7 }) {
                    std::string text = message;
                    for (int i = 0; i < count; i++)
                        text += " " + word;
                    image.send(text, source);
                    empty.send(text, source);
                }
    EXPECT_EQ(image.size(), "4x4");
    EXPECT_EQ(empty.pixel(0, 0), black);
    EXPECT_EQ(surface_of(empty), nullptr);
}

}
