#include "graphics/images/gif.h"

#include "graphics/images/surface.h"

namespace {

// A reader of bytes that gives zeros past the end, which end every chain of blocks.
class Reader {
public:
    explicit Reader(std::span<const uint8_t> bytes)
        : m_bytes(bytes)
    {
    }

    bool is_at_end() const { return m_at >= m_bytes.size(); }
    uint8_t byte() { return is_at_end() ? 0 : m_bytes[m_at++]; }
    int word()
    {
        int low = byte();
        return low | byte() << 8;
    }
    void skip(size_t count) { m_at += count; }

    std::array<juce::Colour, 256> palette(int size)
    {
        std::array<juce::Colour, 256> colors;
        for (int i = 0; i < size; i++) {
            uint8_t red = byte(), green = byte(), blue = byte();
            colors[size_t(i)] = juce::Colour(red, green, blue);
        }
        return colors;
    }

    std::vector<uint8_t> blocks()
    {
        std::vector<uint8_t> joined;
        while (int length = byte())
            for (int i = 0; i < length && !is_at_end(); i++)
                joined.push_back(byte());
        return joined;
    }

private:
    std::span<const uint8_t> m_bytes;
    size_t m_at = 0;
};

// Each code stands for a row of colours that is one longer than that of an earlier code, its prefix. So prefixes lead
// back to a single colour, whatever the file holds.
std::vector<uint8_t> unpack(const std::vector<uint8_t>& data, int first_bits, size_t wanted)
{
    constexpr int most_codes = 4096;
    std::array<uint16_t, most_codes> prefix {};
    std::array<uint8_t, most_codes> last {};
    const int clear = 1 << first_bits, end = clear + 1;
    int next = end + 1, bits = first_bits + 1, previous = -1;

    std::vector<uint8_t> colors;
    uint8_t first = 0;
    for (size_t at = 0; at + size_t(bits) <= data.size() * 8 && colors.size() < wanted;) {
        int code = 0;
        for (int i = 0; i < bits; i++, at++)
            code |= (data[at / 8] >> at % 8 & 1) << i;

        if (code == clear) {
            next = end + 1;
            bits = first_bits + 1;
            previous = -1;
            continue;
        }
        if (code == end || code > next || (previous < 0 && code > clear))
            break;

        auto begin = ptrdiff_t(colors.size());
        int step = code;
        if (code == next) {      // the row before, and its first colour once more
            colors.push_back(first);
            step = previous;
        }
        for (; step > clear; step = prefix[size_t(step)])
            colors.push_back(last[size_t(step)]);
        first = uint8_t(step);
        colors.push_back(first);
        std::reverse(colors.begin() + begin, colors.end());

        if (previous >= 0 && next < most_codes) {
            prefix[size_t(next)] = uint16_t(previous);
            last[size_t(next)] = first;
            next++;
            if (next == 1 << bits && bits < 12)
                bits++;
        }
        previous = code;
    }
    return colors;
}

// The lines of an interlaced picture come in four passes.
std::vector<int> line_order(int height, bool is_interlaced)
{
    std::vector<int> order;
    constexpr int passes[][2] = { { 0, 8 }, { 4, 8 }, { 2, 4 }, { 1, 2 } };
    for (auto [start, step] : passes)
        for (int y = start; y < height && is_interlaced; y += step)
            order.push_back(y);
    for (int y = 0; y < height && !is_interlaced; y++)
        order.push_back(y);
    return order;
}

juce::Image read_picture(Reader& reader, std::array<juce::Colour, 256> palette, int transparent)
{
    reader.skip(4);
    int width = reader.word(), height = reader.word(), flags = reader.byte();
    if (flags & 0x80)
        palette = reader.palette(2 << (flags & 7));
    int first_bits = reader.byte();
    if (!can_be_held(width, height) || first_bits < 1 || first_bits > 8)
        return {};

    bool has_alpha = transparent >= 0;
    if (has_alpha)
        palette[size_t(transparent)] = juce::Colours::transparentBlack;
    juce::Image image(has_alpha ? juce::Image::ARGB : juce::Image::RGB, width, height, true);
    juce::Image::BitmapData pixels(image, juce::Image::BitmapData::writeOnly);
    auto colors = unpack(reader.blocks(), first_bits, size_t(width) * size_t(height));
    size_t at = 0;
    for (int y : line_order(height, flags & 0x40))
        for (int x = 0; x < width && at < colors.size(); x++)
            pixels.setPixelColour(x, y, palette[colors[at++]]);
    return image;
}

}

juce::Image read_gif(std::span<const uint8_t> bytes)
{
    Reader reader(bytes);
    reader.skip(10);
    int flags = reader.byte();
    reader.skip(2);
    auto palette = flags & 0x80 ? reader.palette(2 << (flags & 7)) : std::array<juce::Colour, 256>();
    int transparent = -1;
    while (!reader.is_at_end())
        switch (reader.byte()) {
        case ',': return read_picture(reader, palette, transparent);
        case '!': {
            bool is_control = reader.byte() == 0xf9;
            auto extension = reader.blocks();
            if (is_control && extension.size() >= 4)
                transparent = extension[0] & 1 ? extension[3] : -1;
            break;
        }
        case ';': return {};
        }
    return {};
}
