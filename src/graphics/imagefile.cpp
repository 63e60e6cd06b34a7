#include "graphics/gif.h"
#include "graphics/surface.h"

#include <optional>
#include <span>
#include <zlib.h>

namespace {

using Bytes = std::span<const uint8_t>;

struct Size {
    int64_t width;
    int64_t height;
};

uint32_t big_endian(Bytes bytes, size_t at, int count)
{
    uint32_t number = 0;
    for (int i = 0; i < count; i++)
        number = number << 8 | bytes[at + size_t(i)];
    return number;
}

bool begins_with(Bytes bytes, std::string_view signature)
{
    return bytes.size() >= signature.size() && memcmp(bytes.data(), signature.data(), signature.size()) == 0;
}

// The size stands in a frame header, behind other segments that tell their lengths.
std::optional<Size> announced_jpeg_size(Bytes bytes)
{
    for (size_t at = 2; at + 9 <= bytes.size();) {
        if (bytes[at] != 0xff) {
            at++;
            continue;
        }
        uint8_t marker = bytes[at + 1];
        bool is_frame = marker >= 0xc0 && marker <= 0xcf && marker != 0xc4 && marker != 0xc8 && marker != 0xcc;
        if (is_frame)
            return Size { big_endian(bytes, at + 7, 2), big_endian(bytes, at + 5, 2) };
        bool has_length = marker != 0xff && marker != 0x00 && marker != 0x01 && !(marker >= 0xd0 && marker <= 0xd8);
        at += has_length ? 2 + big_endian(bytes, at + 2, 2) : marker == 0xff ? 1 : 2;
    }
    return std::nullopt;
}

// What the file says its size is, read before the library makes room for it.
std::optional<Size> announced_size(Bytes bytes)
{
    if (begins_with(bytes, "\x89PNG\r\n\x1a\n") && bytes.size() >= 24)
        return Size { big_endian(bytes, 16, 4), big_endian(bytes, 20, 4) };
    if (begins_with(bytes, "\xff\xd8"))
        return announced_jpeg_size(bytes);
    return std::nullopt;
}

}

bool is_safe_picture(const void* data, size_t size)
{
    auto announced = announced_size({ static_cast<const uint8_t*>(data), data ? size : 0 });
    return announced && can_be_held(announced->width, announced->height);
}

juce::Image read_image(const void* data, size_t size)
{
    Bytes bytes(static_cast<const uint8_t*>(data), data ? size : 0);
    if (begins_with(bytes, "GIF8"))
        return read_gif(bytes);
    return is_safe_picture(data, size) ? juce::ImageFileFormat::loadFrom(data, size) : juce::Image();
}

juce::MemoryBlock png_data(const juce::Image& image, double dpi)
{
    juce::MemoryBlock data;
    {
        juce::MemoryOutputStream stream(data, false);
        juce::PNGImageFormat().writeImageToStream(image, stream);
    }
    constexpr size_t behind_header = 33;
    if (!(dpi > 0) || data.getSize() < behind_header)
        return data;

    auto per_metre = static_cast<uint32_t>(jgraphics_round(dpi * 39.3700787));
    juce::MemoryOutputStream chunk;
    chunk.writeIntBigEndian(9);
    chunk.write("pHYs", 4);
    chunk.writeIntBigEndian(int(per_metre));
    chunk.writeIntBigEndian(int(per_metre));
    chunk.writeByte(1);
    auto* checked = static_cast<const Bytef*>(chunk.getData()) + 4;
    chunk.writeIntBigEndian(int(crc32(0, checked, 13)));
    data.insert(chunk.getData(), chunk.getDataSize(), behind_header);
    return data;
}
