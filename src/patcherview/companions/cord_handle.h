// The diamond at an end of a selected cord, by which that end is dragged to another port. The canvas handles its mouse events.
#pragma once

#include "patcherview/companions/companion.h"

class PatchlineHandleComponent : public Companion {
public:
    PatchlineHandleComponent(PatchlineComponent& cord, bool is_at_inlet);

    PatchlineComponent* cord() const { return m_cord && !m_cord->is_leaving ? m_cord.getComponent() : nullptr; }
    bool isAtInlet() const { return m_is_at_inlet; }
    void follow(PatchlineComponent* cord);      // takes its place on this cord, as that runs now

    t_rect getUnzoomedBounds() const override;
    void paintZoomed(juce::Graphics& g, const juce::AffineTransform&) override;
    bool hitTest(int x, int y) override;
    void mouseEnter(const juce::MouseEvent& e) override;
    void mouseExit(const juce::MouseEvent&) override;
    void mouseMove(const juce::MouseEvent& e) override;
    void mouseDown(const juce::MouseEvent& e) override;
    void mouseDrag(const juce::MouseEvent& e) override;
    void mouseUp(const juce::MouseEvent& e) override;

private:
    SafePointer<PatchlineComponent> m_cord;
    bool m_is_at_inlet;
    juce::Point<float> m_centre;      // in canvas units, as is the diamond
    juce::Path m_diamond;
};
