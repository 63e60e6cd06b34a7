// Companions that only show something, and take no part in editing.
#pragma once

#include "patcherview/companions/companion.h"

// A pulsing mark at the place where the explorer will put the next object.
class PaletteTargetComponent : public Companion, private juce::Timer {
public:
    PaletteTargetComponent(PatcherComponent& canvas, t_pt place);
    t_rect getUnzoomedBounds() const override { return { m_place.x, m_place.y, 20, 20 }; }
    void paintZoomed(juce::Graphics& g, const juce::AffineTransform&) override;

private:
    void timerCallback() override;

    t_pt m_place;
    int m_tenths = 2, m_step = 1;      // of the opacity
};

// A green tint that draws the eye to some boxes. Unless it is persistent it fades away after a second.
class TingeComponent : public Companion, private juce::Timer {
public:
    TingeComponent(PatcherComponent& canvas, t_rect area, bool is_persistent);
    bool isPersistent() const { return m_is_persistent; }
    void fade() { startTimer(100); }
    t_rect getUnzoomedBounds() const override { return m_area; }
    void paintZoomed(juce::Graphics& g, const juce::AffineTransform&) override;

private:
    void timerCallback() override;

    t_rect m_area;
    bool m_is_persistent;
    int m_twentieths = 10;      // of the opacity
};

// The picture in a box's corner that shows what dropping would do. The object `source` draws it, once.
class DragoverFeedbackBadgeComponent : public BoxCompanion {
public:
    DragoverFeedbackBadgeComponent(BoxComponent& box, t_object* source);
    t_rect getUnzoomedBounds() const override;
    void paintZoomed(juce::Graphics& g, const juce::AffineTransform& transform) override;

private:
    juce::Image m_image;
};

// Covers the whole canvas and takes its clicks.
class PatcherComponentDisableScreen : public juce::Component {
public:
    explicit PatcherComponentDisableScreen(PatcherComponent& canvas);
    void paint(juce::Graphics& g) override { g.fillAll(juce::Colour(245, 245, 245).withAlpha(0.7f)); }
    void parentSizeChanged() override { setSize(getParentWidth(), getParentHeight()); }
};
