// Scrolls the canvas's content, at once or within a time.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class PatcherComponent;

class PatcherViewport : public juce::Viewport, private juce::Timer {
public:
    explicit PatcherViewport(PatcherComponent& canvas)
        : m_canvas(canvas)
    {
    }

    // Where the view stands when a scroll in progress has come to its end.
    juce::Point<int> targetPosition() const { return isTimerRunning() ? m_target : getViewPosition(); }
    void scrollToAnimated(juce::Point<int> position, int milliseconds);
    void scrollBy(juce::Point<int> step);
    void constrainViewPosition();

    void paint(juce::Graphics& g) override;
    void visibleAreaChanged(const juce::Rectangle<int>&) override;
    bool keyPressed(const juce::KeyPress&) override { return false; }      // arrow keys are the patcher's

private:
    void timerCallback() override;

    PatcherComponent& m_canvas;
    juce::Point<int> m_target;
    juce::uint32 m_end = 0;
};
