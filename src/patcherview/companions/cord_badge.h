// What a cord shows of its state: a badge for a watchpoint or for being disabled, and a dot for a message that the debugger holds
// on it. The cord's component owns both.
#pragma once

#include "patcherview/companions/companion.h"

class PatchlineBadgeComponent : public Companion {
public:
    explicit PatchlineBadgeComponent(PatchlineComponent& cord);

    juce::Point<float> centre() const;      // the middle of the cord's longest segment
    t_rect getUnzoomedBounds() const override;
    void paintZoomed(juce::Graphics& g, const juce::AffineTransform& transform) override;

private:
    PatchlineComponent& m_cord;
};

// The dot runs from the outlet to the badge again and again; when the message goes on, it runs on to the inlet and is gone.
class PatchlineMessageAnimation : public Companion, private juce::Timer {
public:
    explicit PatchlineMessageAnimation(PatchlineComponent& cord);

    void start(bool is_outward);
    void cordChanged();
    t_rect getUnzoomedBounds() const override;
    void paintZoomed(juce::Graphics& g, const juce::AffineTransform& transform) override;

private:
    void timerCallback() override;

    PatchlineComponent& m_cord;
    juce::Path m_path;
    float m_stop = 0;      // the distance along the path at which the dot waits
    float m_progress = 0;
    bool m_is_outward = true;
    juce::uint32 m_start_time = 0;
};
