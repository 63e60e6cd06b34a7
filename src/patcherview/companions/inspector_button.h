// The button at a box's left edge that opens its circle menu, for users who prefer that the menu doesn't open by itself.
#pragma once

#include "app/services/clues.h"
#include "patcherview/companions/companion.h"

class InspectorButtonComponent : public BoxCompanion {
public:
    explicit InspectorButtonComponent(BoxComponent& box);

    t_rect getUnzoomedBounds() const override;
    void paintZoomed(juce::Graphics& g, const juce::AffineTransform&) override;
    void mouseEnter(const juce::MouseEvent&) override;
    void mouseExit(const juce::MouseEvent&) override;
    void mouseUp(const juce::MouseEvent& e) override;

private:
    bool listsObjects() const;      // at an object box that is being typed into

    PointerClue m_clue;
};
