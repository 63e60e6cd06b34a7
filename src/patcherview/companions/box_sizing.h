// A square on a box's outline by which the box is resized. An inactive one moves the box instead.
#pragma once

#include "app/services/clues.h"
#include "patcherview/companions/companion.h"
#include "patcherview/gestures/sizing.h"

class BoxSizingComponent : public BoxCompanion {
public:
    BoxSizingComponent(BoxComponent& box, Handle kind, bool is_active);

    // Outside of the presentation every kind stands at the bottom right, above the outlets.
    static t_rect square(const BoxComponent& box, Handle kind);

    t_rect getUnzoomedBounds() const override { return square(m_box, m_kind); }
    void paintZoomed(juce::Graphics& g, const juce::AffineTransform&) override;
    void mouseEnter(const juce::MouseEvent&) override;
    void mouseExit(const juce::MouseEvent&) override;
    void mouseDown(const juce::MouseEvent& e) override;
    void mouseDrag(const juce::MouseEvent& e) override;
    void mouseUp(const juce::MouseEvent& e) override;

private:
    Handle m_kind;
    bool m_is_active;
    PointerClue m_clue;
};
