// The pixels of sketches and images, and the copy of a block from one to another. Rows lie bottom-up in memory, as OpenGL
// has them; coordinates count from the top.
#pragma once

#include <kiv/bitwrap.h>

#include <array>
#include <memory>
#include <optional>

enum Channel { BLUE, GREEN, RED, ALPHA };      // the bytes of a pixel

using Rgba = std::array<float, 4>;

// A rectangle of pixels, without its right and bottom edge.
struct Area {
    int64_t left = 0, top = 0, right = 0, bottom = 0;

    int64_t width() const { return right - left; }
    int64_t height() const { return bottom - top; }
    bool is_empty() const { return right <= left || bottom <= top; }
    Area within(const Area& other) const;
    Area joined(const Area& other) const;      // the smallest area that holds both
    bool operator==(const Area&) const = default;
};

// The record that outside callers see, and the owner of its pixels; `handle` is the address of the owner.
class Bitmap : public t_sketch_bitmap {
public:
    ~Bitmap();
    Bitmap(const Bitmap&) = delete;
    Bitmap& operator=(const Bitmap&) = delete;

    Area bounds() const { return { 0, 0, width, height }; }
    uint8_t* at(int64_t x, int64_t y) const { return static_cast<uint8_t*>(pixels) + y * rowbytes + x * 4; }

    // Both leave out a pixel that lies outside.
    void put_pixel(int64_t x, int64_t y, const Rgba& color);
    void get_pixel(int64_t x, int64_t y, Rgba& color) const;

    template<class Function> void for_each_pixel(const Area& area, Function function) const
    {
        for (auto y = area.top; y < area.bottom; y++)
            for (auto *pixel = at(area.left, y), *end = at(area.right, y); pixel < end; pixel += 4)
                function(pixel);
    }

    void fill(const Rgba& color);
    void copy_area(const Bitmap& source, const Area& area);      // from the same place in a bitmap of the same size

private:
    friend std::unique_ptr<Bitmap> sketch_bitmap_new(int64_t width, int64_t height);
    Bitmap(uint8_t* memory, int32_t width, int32_t height);

    uint8_t* m_memory;
};

// All bytes are 0. Null for a size below 1 or too large to be held.
std::unique_ptr<Bitmap> sketch_bitmap_new(int64_t width, int64_t height);

uint8_t byte_of(float value);      // 0 to 1 as 0 to 255, truncated

// What a message asks of a block copy. Places and sizes are logical pixels; a size below 1 is that of the source.
struct BlockCopy {
    enum : uint32_t { SOURCE_DOUBLED = 1, DESTINATION_DOUBLED = 2, BLEND = 4, IGNORE_ALPHA = 8 };

    int64_t to_x = 0, to_y = 0, from_x = 0, from_y = 0, width = 0, height = 0;
    uint32_t flags = 0;
    float opacity = 1;

    struct Areas {
        Area source, destination;
    };

    // The pixels of both bitmaps that the copy reads and writes; nothing when it misses either.
    std::optional<Areas> clipped(const Bitmap& source, const Bitmap& destination) const;

    // The two bitmaps may be the same, and the areas may overlap.
    void run(const Bitmap& source, Bitmap& destination, const Areas& areas) const;
};
