// Conversions between the values of the drawing interface and those of JUCE. JUCE draws in single precision, and badly
// or without end where coordinates are infinite or enormous, so none of those gets past here.
#pragma once

#include <kiv/atom.h>
#include <kiv/pattern.h>

#include <juce_graphics/juce_graphics.h>

juce::Colour color_of(const t_jrgba& color);
t_jrgba jrgba_from_argb(uint32_t argb);

inline juce::AffineTransform transform_of(const t_jmatrix& m)
{
    return { float(m.xx), float(m.xy), float(m.x0), float(m.yx), float(m.yy), float(m.y0) };
}

inline t_jmatrix matrix_of(const juce::AffineTransform& t) { return { t.mat00, t.mat10, t.mat01, t.mat11, t.mat02, t.mat12 }; }

template<class... Number> bool are_finite(Number... numbers) { return (std::isfinite(float(numbers)) && ...); }

inline bool is_finite(const juce::AffineTransform& t) { return are_finite(t.mat00, t.mat01, t.mat02, t.mat10, t.mat11, t.mat12); }

// The largest coordinate to each side: up to here single precision still resolves half a pixel.
constexpr float farthest = 1 << 22;

inline float within_reach(float x) { return x >= farthest ? farthest : x > -farthest ? x : x <= -farthest ? -farthest : 0.0f; }

inline bool is_within_reach(juce::Point<float> p) { return std::abs(p.x) <= farthest && std::abs(p.y) <= farthest; }

inline juce::Point<float> mapped(double x, double y, const juce::AffineTransform& t)
{
    juce::Point<float> p(static_cast<float>(x), static_cast<float>(y));
    t.transformPoint(p.x, p.y);
    return { within_reach(p.x), within_reach(p.y) };
}

// The same path, or a copy of it in `copy` that has been transformed and brought within reach.
const juce::Path& path_within_reach(const juce::Path& path, juce::AffineTransform& transform, juce::Path& copy);

// Each number by itself, so that a size doesn't change with the place.
inline juce::Rectangle<int> rounded(const t_rect& r)
{
    return { jgraphics_round(r.x), jgraphics_round(r.y), jgraphics_round(r.width), jgraphics_round(r.height) };
}
inline t_rect rect_of(juce::Rectangle<int> r)
{
    return { double(r.getX()), double(r.getY()), double(r.getWidth()), double(r.getHeight()) };
}

inline t_rect rect_in(const t_atom* four)
{
    return { atom_getfloat(&four[0]), atom_getfloat(&four[1]), atom_getfloat(&four[2]), atom_getfloat(&four[3]) };
}

// The text up to its first zero; bytes that are no UTF-8 become replacement characters. JUCE makes strings of them that are written and
// read beyond their end, so no text from outside reaches it by another way.
juce::String text_of(std::string_view text);
inline juce::String text_of(const char* text) { return text ? text_of(std::string_view(text)) : juce::String(); }
