#include "graphics/sketch/bitmap.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "graphics/images/surface.h"

Area Area::within(const Area& other) const
{
    return { std::max(left, other.left), std::max(top, other.top), std::min(right, other.right), std::min(bottom, other.bottom) };
}

Area Area::joined(const Area& other) const
{
    if (is_empty())
        return other;
    return { std::min(left, other.left), std::min(top, other.top), std::max(right, other.right), std::max(bottom, other.bottom) };
}

static float unit_range(float value) { return value > 0 ? std::min(value, 1.0f) : 0; }

uint8_t byte_of(float value) { return uint8_t(unit_range(value) * 255); }

static std::array<uint8_t, 4> pixel_of(const Rgba& color)
{
    return { byte_of(color[2]), byte_of(color[1]), byte_of(color[0]), byte_of(color[3]) };
}

Bitmap::Bitmap(uint8_t* memory, int32_t width, int32_t height)
    : t_sketch_bitmap { memory + int64_t(height - 1) * width * 4, width, height, -width * 4, 4, 8, 0, this }
    , m_memory(memory)
{
}

Bitmap::~Bitmap() { std::free(m_memory); }

std::unique_ptr<Bitmap> sketch_bitmap_new(int64_t width, int64_t height)
{
    auto* memory = can_be_held(width, height) ? static_cast<uint8_t*>(std::calloc(size_t(width * height), 4)) : nullptr;
    return std::unique_ptr<Bitmap>(memory ? new Bitmap(memory, int32_t(width), int32_t(height)) : nullptr);
}

void Bitmap::put_pixel(int64_t x, int64_t y, const Rgba& color)
{
    if (x >= 0 && x < width && y >= 0 && y < height)
        std::ranges::copy(pixel_of(color), at(x, y));
}

void Bitmap::get_pixel(int64_t x, int64_t y, Rgba& color) const
{
    if (x < 0 || x >= width || y < 0 || y >= height)
        return;
    auto* pixel = at(x, y);
    color = { pixel[RED] / 255.0f, pixel[GREEN] / 255.0f, pixel[BLUE] / 255.0f, pixel[ALPHA] / 255.0f };
}

void Bitmap::fill(const Rgba& color)
{
    for_each_pixel(bounds(), [bytes = pixel_of(color)](uint8_t* pixel) { std::memcpy(pixel, bytes.data(), 4); });
}

void Bitmap::copy_area(const Bitmap& source, const Area& area)
{
    for (auto y = area.top; y < area.bottom; y++)
        std::memcpy(at(area.left, y), source.at(area.left, y), size_t(area.width()) * 4);
}

// ---- the block copy ----------------------------------------------------------------------------------------------

namespace {

// One direction of a copy, cut to what lies in both bitmaps.
struct Span {
    int64_t from, to, length;

    Span(int64_t wanted_from, int64_t wanted_to, int64_t wanted_length, int64_t source_length, int64_t destination_length)
    {
        int64_t outside = std::max<int64_t>(-wanted_to, 0);
        from = std::max<int64_t>(wanted_from, 0) + outside;
        to = wanted_to + outside;
        length = (wanted_length < 1 ? source_length : wanted_length) - outside;
        length = std::min({ length, destination_length - to, source_length - from });
    }
};

// One row of the source as the destination needs it: as it is, with each 2 by 2 block as its mean, or with each pixel twice.
void fetch_row(const Bitmap& source, const Area& area, int64_t row, uint32_t flags, std::vector<uint8_t>& line)
{
    if (flags & BlockCopy::SOURCE_DOUBLED) {
        auto *upper = source.at(area.left, area.top + 2 * row), *lower = upper + source.rowbytes;
        for (size_t i = 0; i < line.size(); i++) {
            size_t first = i / 4 * 8 + i % 4;
            line[i] = uint8_t((upper[first] + upper[first + 4] + lower[first] + lower[first + 4]) >> 2);
        }
    } else if (flags & BlockCopy::DESTINATION_DOUBLED) {
        auto* from = source.at(area.left, area.top + row / 2);
        for (size_t x = 0; x < line.size() / 4; x++)
            std::memcpy(&line[x * 4], from + x / 2 * 4, 4);
    } else {
        std::memcpy(line.data(), source.at(area.left, area.top + row), line.size());
    }
}

void blend_row(const std::vector<uint8_t>& line, uint8_t* to, float opacity, bool counts_alpha)
{
    int factor = int(unit_range(opacity) * (counts_alpha ? 256 : 255));
    for (size_t i = 0; i < line.size(); i += 4) {
        int weight = counts_alpha ? factor * line[i + ALPHA] >> 8 : factor;
        weight += weight == 255;
        for (size_t channel = i; channel < i + ALPHA; channel++)
            to[channel] = uint8_t((line[channel] * weight + to[channel] * (256 - weight)) >> 8);
    }
}

}

std::optional<BlockCopy::Areas> BlockCopy::clipped(const Bitmap& source, const Bitmap& destination) const
{
    int64_t from = flags & SOURCE_DOUBLED ? 2 : 1, to = flags & DESTINATION_DOUBLED ? 2 : 1;
    Span x(from_x, to_x, width, source.width / from, destination.width / to);
    Span y(from_y, to_y, height, source.height / from, destination.height / to);
    if (x.length < 1 || y.length < 1)
        return {};
    return Areas { { x.from * from, y.from * from, (x.from + x.length) * from, (y.from + y.length) * from },
        { x.to * to, y.to * to, (x.to + x.length) * to, (y.to + y.length) * to } };
}

void BlockCopy::run(const Bitmap& source, Bitmap& destination, const Areas& areas) const
{
    auto& area = areas.destination;
    std::vector<uint8_t> line(size_t(area.width()) * 4);
    bool moves_down = area.top > areas.source.top;      // then the last row goes first: no row is read after it was written
    for (int64_t i = 0; i < area.height(); i++) {
        int64_t row = moves_down ? area.height() - 1 - i : i;
        fetch_row(source, areas.source, row, flags, line);
        auto* to = destination.at(area.left, area.top + row);
        if (flags & BLEND) {
            blend_row(line, to, opacity, !(flags & IGNORE_ALPHA));
            continue;
        }
        for (size_t alpha = ALPHA; flags & IGNORE_ALPHA && alpha < line.size(); alpha += 4)
            line[alpha] = byte_of(opacity);
        std::ranges::copy(line, to);
    }
}
