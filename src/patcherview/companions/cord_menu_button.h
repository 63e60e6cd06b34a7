// The round button halfway between the ends of the cord under the pointer. Pressing it selects that cord alone.
#pragma once

#include "patcherview/companions/companion.h"

class PatchlineMenuButtonComponent : public Companion, private juce::ComponentListener {
public:
    explicit PatchlineMenuButtonComponent(PatchlineComponent& cord);      // which must outlive the button
    ~PatchlineMenuButtonComponent() override { m_cord.removeComponentListener(this); }

    t_rect getUnzoomedBounds() const override;
    void paintZoomed(juce::Graphics& g, const juce::AffineTransform& transform) override;
    void mouseDown(const juce::MouseEvent&) override;

private:
    void componentMovedOrResized(juce::Component&, bool, bool) override { updateZoomedBounds(); }

    PatchlineComponent& m_cord;
};
