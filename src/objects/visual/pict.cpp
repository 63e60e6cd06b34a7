#include "objects/visual/pict.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <string>

#include "files/io/bytes.h"

namespace {

struct Point {
    int32_t x, y;
};

struct Rect {
    int32_t top, left, bottom, right;

    bool is_empty() const { return top >= bottom || left >= right; }
    int64_t area() const { return is_empty() ? 0 : int64_t(bottom - top) * (right - left); }
    Rect within(const Rect& r) const
    {
        return { std::max(top, r.top), std::max(left, r.left), std::min(bottom, r.bottom), std::min(right, r.right) };
    }
};

using Pattern = std::array<uint8_t, 8>;      // a bit for each pixel, set where it has the foreground's colour
constexpr Pattern solid { 255, 255, 255, 255, 255, 255, 255, 255 }, clear {};
constexpr uint32_t black = 0xFF000000, white = 0xFFFFFFFF;

uint32_t color_of(uint32_t red, uint32_t green, uint32_t blue) { return black | red << 16 | green << 8 | blue; }

// The eight colours that pictures knew first.
uint32_t early_color(uint32_t number)
{
    switch (number) {
    case 30: return white;
    case 69: return 0xFFFCF305;
    case 137: return 0xFFF20884;
    case 205: return 0xFFDD0806;
    case 273: return 0xFF02ABEA;
    case 341: return 0xFF008011;
    case 409: return 0xFF0000D4;
    default: return black;
    }
}

class PictPlayer {
public:
    PictPlayer(std::string_view data, const Rect& frame, uint32_t ground)
        : m_in(data)
        , m_frame(frame)
        , m_clip(frame)
        , m_pixels(size_t(frame.area()), ground)
    {
    }

    std::vector<uint32_t> play()
    {
        m_in.pass(10);
        m_is_long = m_in.byte() == 0;      // later pictures have commands of two bytes
        m_in.pass(m_is_long ? 3 : 1);
        while (m_in.is_good() && m_budget > 0 && play_command()) { }
        return std::move(m_pixels);
    }

private:
    struct Bits;

    bool play_command();
    bool pass_command(uint32_t command);
    void play_line(uint32_t command);
    void play_rect(uint32_t command);
    bool play_bits(uint32_t command);
    bool read_colors(Bits& bits);
    bool read_pixels(Bits& bits);
    std::string read_row(const Bits& bits);
    void draw_row(const Bits& bits, int32_t row, const std::string& bytes);
    static uint32_t pixel_of(const Bits& bits, const std::string& row, int32_t x);

    int32_t coordinate() { return int16_t(m_in.big16()); }
    Point read_point()
    {
        int32_t y = coordinate();
        return { coordinate(), y };
    }
    Rect read_rect()
    {
        int32_t top = coordinate(), left = coordinate(), bottom = coordinate();
        return { top, left, bottom, coordinate() };
    }
    Pattern read_pattern()
    {
        Pattern pattern;
        for (auto& row : pattern)
            row = m_in.byte();
        return pattern;
    }
    uint32_t read_color()
    {
        uint32_t red = m_in.big16() >> 8, green = m_in.big16() >> 8;
        return color_of(red, green, m_in.big16() >> 8);
    }
    void pass_region() { m_in.pass(std::max<size_t>(m_in.big16(), 2) - 2); }

    uint32_t& pixel(int32_t x, int32_t y)
    {
        return m_pixels[size_t(y - m_frame.top) * size_t(m_frame.right - m_frame.left) + size_t(x - m_frame.left)];
    }
    Rect visible(Rect r)
    {
        r = Rect { r.top - m_origin.y, r.left - m_origin.x, r.bottom - m_origin.y, r.right - m_origin.x }.within(m_clip);
        m_budget -= r.area() + 1;
        return r;
    }
    void fill(const Rect& r, const Pattern& pattern);
    void invert(const Rect& r);
    void line(Point from, Point to);

    ByteReader m_in;
    Rect m_frame, m_clip;
    std::vector<uint32_t> m_pixels;
    int64_t m_budget = 1 << 28;      // pixels that may still be painted: a few bytes can ask for many
    bool m_is_long = false;

    Point m_origin {}, m_pen {}, m_pen_size { 1, 1 };
    Pattern m_pen_pattern = solid, m_fill_pattern = solid;
    uint32_t m_foreground = black, m_background = white;
    Rect m_last_rect {};
};

// ---- commands ----------------------------------------------------------------------------------------------------
bool PictPlayer::play_command()
{
    if (m_is_long)
        m_in.pass(m_in.position() % 2);
    uint32_t command = m_is_long ? m_in.big16() : m_in.byte();
    switch (command) {
    case 0x01: {
        size_t size = m_in.big16();
        auto bounds = read_rect();
        m_clip = Rect { bounds.top - m_origin.y, bounds.left - m_origin.x, bounds.bottom - m_origin.y, bounds.right - m_origin.x }
                     .within(m_frame);
        m_in.pass(std::max<size_t>(size, 10) - 10);
        return true;
    }
    case 0x07: m_pen_size = read_point(); return true;
    case 0x09: m_pen_pattern = read_pattern(); return true;
    case 0x0A: m_fill_pattern = read_pattern(); return true;
    case 0x0C: {
        int32_t dx = coordinate(), dy = coordinate();
        m_origin = { m_origin.x + dx, m_origin.y + dy };
        return std::abs(m_origin.x) < 1 << 20 && std::abs(m_origin.y) < 1 << 20;
    }
    case 0x0E: m_foreground = early_color(m_in.big32()); return true;
    case 0x0F: m_background = early_color(m_in.big32()); return true;
    case 0x1A: m_foreground = read_color(); return true;
    case 0x1B: m_background = read_color(); return true;
    case 0x20:
    case 0x21:
    case 0x22:
    case 0x23: play_line(command); return true;
    case 0x30:
    case 0x31:
    case 0x32:
    case 0x33:
    case 0x34: m_last_rect = read_rect(); [[fallthrough]];
    case 0x38:
    case 0x39:
    case 0x3A:
    case 0x3B:
    case 0x3C: play_rect(command & 7); return true;
    case 0x90:
    case 0x91:
    case 0x98:
    case 0x99:
    case 0x9A:
    case 0x9B: return play_bits(command);
    case 0xFF: return false;
    default: return pass_command(command);
    }
}

// Skips a command. Its number gives the length of its data, or where in the data the length stands.
bool PictPlayer::pass_command(uint32_t command)
{
    enum : int8_t { UNKNOWN = -1, LENGTH = -2, TEXT = -3 };
    constexpr int8_t lengths[0x30] { 0, 0, 8, 2, 1, 2, 4, 0, 2, 0, 0, 4, 0, 2, 0, 0, 8, 1, UNKNOWN, UNKNOWN, UNKNOWN, 2, 2, 0, 0,
        0, 0, 0, 0, 6, 0, 6, 0, 0, 0, 0, LENGTH, LENGTH, LENGTH, LENGTH, 4 + TEXT * 8, 1 + TEXT * 8, 1 + TEXT * 8, 2 + TEXT * 8,
        LENGTH, LENGTH, LENGTH, LENGTH };
    bool is_same = command & 8;      // the shape of the command before
    if (command < 0x30) {
        int8_t length = lengths[command];
        if (length == UNKNOWN)
            return false;
        if (length == LENGTH)
            m_in.pass(m_in.big16());
        else if (length < 0) {
            m_in.pass(size_t(length - TEXT * 8));
            m_in.pass(m_in.byte());
        } else
            m_in.pass(size_t(length));
    } else if (command < 0x60) {
        m_in.pass(is_same ? 0 : 8);
    } else if (command < 0x70) {
        m_in.pass(is_same ? 4 : 12);
    } else if (command < 0x90) {
        if (!is_same)
            pass_region();
    } else if (command == 0xA0) {
        m_in.pass(2);
    } else if (command < 0xB0) {
        m_in.pass(command == 0xA1 ? 2 : 0);
        m_in.pass(m_in.big16());
    } else if (command < 0xD0) {
        return true;
    } else if (command < 0x100 || command >= 0x8100) {
        m_in.pass(m_in.big32());
    } else if (command < 0x8000) {
        m_in.pass(size_t(command >> 8) * 2);
    }
    return true;
}

void PictPlayer::play_line(uint32_t command)
{
    if (command == 0x20 || command == 0x22)
        m_pen = read_point();
    Point to;
    if (command < 0x22) {
        to = read_point();
    } else {
        int32_t dx = int8_t(m_in.byte());
        to = { m_pen.x + dx, m_pen.y + int8_t(m_in.byte()) };
    }
    line(m_pen, to);
    m_pen = to;
}

void PictPlayer::play_rect(uint32_t verb)
{
    auto r = m_last_rect;
    switch (verb) {
    case 0: {
        auto [width, height] = m_pen_size;
        fill({ r.top, r.left, r.top + height, r.right }, m_pen_pattern);
        fill({ r.bottom - height, r.left, r.bottom, r.right }, m_pen_pattern);
        fill({ r.top, r.left, r.bottom, r.left + width }, m_pen_pattern);
        fill({ r.top, r.right - width, r.bottom, r.right }, m_pen_pattern);
        break;
    }
    case 1: fill(r, m_pen_pattern); break;
    case 2: fill(r, clear); break;
    case 3: invert(r); break;
    default: fill(r, m_fill_pattern);
    }
}

void PictPlayer::fill(const Rect& given, const Pattern& pattern)
{
    auto r = visible(given);
    for (int32_t y = r.top; y < r.bottom; ++y)
        for (int32_t x = r.left; x < r.right; ++x)
            pixel(x, y) = pattern[y & 7] >> (7 - (x & 7)) & 1 ? m_foreground : m_background;
}

void PictPlayer::invert(const Rect& given)
{
    auto r = visible(given);
    for (int32_t y = r.top; y < r.bottom; ++y)
        for (int32_t x = r.left; x < r.right; ++x)
            pixel(x, y) ^= 0xFFFFFF;
}

// Draws a line. The pen hangs below and to the right of its place.
void PictPlayer::line(Point from, Point to)
{
    int32_t steps = std::max({ std::abs(to.x - from.x), std::abs(to.y - from.y), 1 });
    for (int32_t i = 0; i <= steps && m_budget > 0; ++i) {
        int32_t x = from.x + int32_t(int64_t(to.x - from.x) * i / steps),
                y = from.y + int32_t(int64_t(to.y - from.y) * i / steps);
        fill({ y, x, y + m_pen_size.y, x + m_pen_size.x }, m_pen_pattern);
    }
}

// ---- pixel images ------------------------------------------------------------------------------------------------
struct PictPlayer::Bits {
    size_t row_size;
    Rect bounds, source, destination;
    uint32_t packing = 0;
    uint32_t depth = 1;
    uint32_t parts = 1;      // colours of a pixel that stand in rows of their own
    uint32_t mode;
    bool is_direct = false;
    bool is_packed = false;
    std::vector<uint32_t> colors;
};

bool PictPlayer::play_bits(uint32_t command)
{
    Bits bits;
    bits.is_direct = command >= 0x9A;
    if (bits.is_direct)
        m_in.pass(4);
    uint32_t row_size = m_in.big16();
    bits.row_size = row_size & 0x3FFF;
    bits.bounds = read_rect();
    bits.colors = { m_background, m_foreground };
    if (row_size & 0x8000 || bits.is_direct) {
        m_in.pass(2);
        bits.packing = m_in.big16();
        m_in.pass(14);
        bits.depth = m_in.big16();
        bits.parts = m_in.big16();
        m_in.pass(14);
        if (!bits.is_direct && !read_colors(bits))
            return false;
    }
    bits.source = read_rect();
    bits.destination = read_rect();
    bits.mode = m_in.big16();
    if (command & 1)
        pass_region();
    bits.is_packed = command >= 0x98 && bits.row_size >= 8 && !(bits.is_direct && (bits.packing == 1 || bits.packing == 2));
    return m_in.is_good() && read_pixels(bits);
}

bool PictPlayer::read_colors(Bits& bits)
{
    m_in.pass(4);
    bool is_in_order = m_in.big16() & 0x8000;
    size_t count = size_t(m_in.big16()) + 1;
    bits.colors.assign(256, black);
    for (size_t i = 0; i < count && m_in.is_good(); ++i) {
        size_t place = m_in.big16();
        uint32_t color = read_color();
        if (is_in_order)
            place = i;
        if (place < bits.colors.size())
            bits.colors[place] = color;
    }
    return m_in.is_good();
}

bool PictPlayer::read_pixels(Bits& bits)
{
    bool is_known = bits.is_direct ? bits.depth == 16 || (bits.depth == 32 && (bits.parts == 3 || bits.parts == 4))
                                   : bits.depth == 1 || bits.depth == 2 || bits.depth == 4 || bits.depth == 8;
    if (!is_known || bits.bounds.is_empty() || bits.source.is_empty() || bits.destination.is_empty())
        return false;
    for (int32_t y = bits.bounds.top; y < bits.bounds.bottom && m_budget > 0; ++y) {
        m_budget -= int64_t(bits.row_size) + 64;
        auto row = read_row(bits);
        if (!m_in.is_good())
            return false;
        draw_row(bits, y, row);
    }
    return true;
}

// Packed rows consist of runs: up to 128 units as they are, or one that is repeated.
std::string PictPlayer::read_row(const Bits& bits)
{
    bool has_no_pad = bits.is_direct && bits.packing == 2;
    if (!bits.is_packed)
        return std::string(m_in.text(has_no_pad ? bits.row_size / 4 * 3 : bits.row_size));
    size_t unit = bits.depth == 16 ? 2 : 1;
    ByteReader packed(m_in.text(bits.row_size > 250 ? m_in.big16() : m_in.byte()));
    std::string row;
    while (packed.left() > 0 && row.size() < bits.row_size) {
        int32_t run = int8_t(packed.byte());
        if (run >= 0) {
            row += packed.text(size_t(run + 1) * unit);
        } else if (run != -128) {
            auto repeated = packed.text(unit);
            for (; run <= 0; ++run)
                row += repeated;
        }
    }
    row.resize(bits.row_size);
    return row;
}

uint32_t PictPlayer::pixel_of(const Bits& bits, const std::string& row, int32_t x)
{
    auto byte = [&](size_t i) -> uint32_t { return i < row.size() ? uint8_t(row[i]) : 0; };
    auto place = size_t(x);
    if (!bits.is_direct) {
        size_t bit = place * bits.depth;
        uint32_t index = byte(bit / 8) >> (8 - bits.depth - bit % 8) & ((1u << bits.depth) - 1);
        return bits.colors[std::min<size_t>(index, bits.colors.size() - 1)];
    }
    if (bits.depth == 16) {
        uint32_t value = byte(2 * place) << 8 | byte(2 * place + 1);
        auto part = [&](int shift) { return (value >> shift & 31) * 255 / 31; };
        return color_of(part(10), part(5), part(0));
    }
    if (bits.is_packed) {      // all reds, then all greens, then all blues; before them there may be all alphas
        size_t width = size_t(bits.bounds.right - bits.bounds.left), first = (bits.parts - 3) * width + place;
        return color_of(byte(first), byte(first + width), byte(first + 2 * width));
    }
    size_t first = bits.packing == 2 ? 3 * place : 4 * place + 1;
    return color_of(byte(first), byte(first + 1), byte(first + 2));
}

// Draws one row of the source, which may cover many rows of the destination, or none.
void PictPlayer::draw_row(const Bits& bits, int32_t row, const std::string& bytes)
{
    constexpr uint32_t over = 1, transparent = 36;      // modes that leave out the background
    auto& from = bits.source;
    auto& to = bits.destination;
    if (row < from.top || row >= from.bottom)
        return;
    int64_t source_height = from.bottom - from.top, height = to.bottom - to.top;
    auto first_below = [&](int64_t y) { return int32_t(to.top + (y * height + source_height - 1) / source_height); };
    auto r = visible({ first_below(row - from.top), to.left, first_below(row - from.top + 1), to.right });
    for (int32_t x = r.left; x < r.right && r.top < r.bottom; ++x) {
        int64_t place = int64_t(x + m_origin.x - to.left) * (from.right - from.left) / (to.right - to.left) + from.left;
        if (place < bits.bounds.left || place >= bits.bounds.right)
            continue;
        uint32_t color = pixel_of(bits, bytes, int32_t(place) - bits.bounds.left);
        if ((bits.mode == over || bits.mode == transparent) && color == m_background)
            continue;
        for (int32_t y = r.top; y < r.bottom; ++y)
            pixel(x, y) = color;
    }
}

// A pixel with its transparency, computed from how it looks over white and over black.
uint32_t combined(uint32_t over_white, uint32_t over_black)
{
    auto part = [](uint32_t pixel, int shift) { return int32_t(pixel >> shift & 0xFF); };
    int32_t alpha = (part(over_black, 16) - part(over_white, 16) - 1) & 0xFF;
    if (alpha == 255)
        return over_white | black;
    uint32_t result = uint32_t(alpha) << 24;
    for (int shift : { 16, 8, 0 }) {
        int32_t sum = part(over_black, shift) + part(over_white, shift) + alpha - 255;
        result |= uint32_t(alpha == 0 ? 127 : std::clamp(sum * 256 / (2 * alpha), 0, 255)) << shift;
    }
    return result;
}

}

PictImage draw_pict(std::string_view data)
{
    constexpr int64_t most_pixels = 1 << 24;
    ByteReader in(data);
    in.pass(2);
    auto coordinate = [&] { return int32_t(int16_t(in.big16())); };
    Rect frame;
    for (auto* side : { &frame.top, &frame.left, &frame.bottom, &frame.right })
        *side = coordinate();
    if (!in.is_good() || frame.is_empty() || frame.area() > most_pixels)
        return {};
    PictImage image { frame.right - frame.left, frame.bottom - frame.top, PictPlayer(data, frame, white).play() };
    auto over_black = PictPlayer(data, frame, black).play();
    std::transform(image.pixels.begin(), image.pixels.end(), over_black.begin(), image.pixels.begin(), combined);
    return image;
}
