// The fills behind t_jpattern.
#pragma once

#include "graphics/images/surface.h"

#include <variant>
#include <vector>

struct Gradient {
    struct Stop {
        double offset;
        juce::Colour color;
    };

    juce::Point<float> from;
    juce::Point<float> to;
    bool is_radial;
    std::vector<Stop> stops;      // in the order of their offsets

    juce::FillType fill(const juce::AffineTransform& transform) const;
};

struct t_jpattern : Counted {
    std::variant<juce::Colour, Gradient, Ref<t_jsurface>> content;
    juce::AffineTransform matrix;         // from the user's space to the pattern's
    juce::AffineTransform placement;      // from the pixels of a group, which are the device's, to the pattern's space
    int32_t extend = 0;

    // `transform` leads from the user's space to the space that JUCE draws in.
    juce::FillType fill(const juce::AffineTransform& transform, float opacity) const;
};

// A picture's fill for one shape, which the transform places on the target. JUCE repeats a picture without end, so where it computes pixels in between, the
// left and the top edge would take colours from the opposite one. This fill holds just what the shape shows, and goes on in the
// colours of its own edges.
juce::FillType picture_within(
    const juce::Path& shape, const juce::AffineTransform& placement, juce::FillType fill, juce::Graphics& target);

void jgraphics_pattern_translate(t_jpattern* p, double tx, double ty);
void jgraphics_pattern_scale(t_jpattern* p, double sx, double sy);
void jgraphics_pattern_rotate(t_jpattern* p, double radians);
void jgraphics_pattern_identity_matrix(t_jpattern* p);

t_jpattern* shared_source();      // a checkerboard of single pixels; the caller has no reference
