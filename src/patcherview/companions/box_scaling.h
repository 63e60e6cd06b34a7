// The frame around the selected boxes by which they are scaled together, or moved. It goes when the selection changes.
#pragma once

#include <optional>

#include "patcherview/companions/companion.h"
#include "patcherview/gestures/sizing.h"
#include "patcherview/listeners/layout_report.h"

class BoxScalingComponent : public Companion {
public:
    using Companion::Companion;

    t_rect getUnzoomedBounds() const override;
    void paintZoomed(juce::Graphics& g, const juce::AffineTransform&) override;
    bool hitTest(int x, int y) override { return handleAt({ x, y }).has_value(); }
    void mouseMove(const juce::MouseEvent& e) override;
    void mouseDown(const juce::MouseEvent& e) override;
    void mouseDrag(const juce::MouseEvent& e) override;
    void mouseUp(const juce::MouseEvent&) override;

private:
    juce::Rectangle<float> areaOf(Handle handle) const;      // in canvas units
    std::optional<Handle> handleAt(juce::Point<int> pixel) const;
    void report(bool scales_sizes);

    mutable t_rect m_bounds {};      // of the boxes, as of the last placing
    t_rect m_start {};
    std::optional<Handle> m_handle;      // while one is dragged
    LayoutReport m_report { m_canvas };
};
