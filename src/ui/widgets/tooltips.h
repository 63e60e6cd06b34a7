// The one window for tips. It shows the tip of what the mouse rests on; while it tracks, the patcher's canvas shows a box's tip
// at once, and clicks and held buttons don't take it away. Made with the first window that somebody can see.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class TrackingTooltipWindow : public juce::Component, private juce::Timer {
public:
    static TrackingTooltipWindow& instance();

    static bool isTracking() { return instance().m_is_tracking; }
    static void setTracking(bool is_on) { instance().m_is_tracking = is_on; }
    static void hideAndStopTracking() { instance().hideAndTrack(false); }
    static void hideAndStartTracking() { instance().hideAndTrack(true); }

    // How many milliseconds the mouse must rest on a component until its tip shows; 0 for the usual time.
    static void setTipDelay(juce::Component& c, int delay) { c.getProperties().set("tip_delay", delay); }

    void showTipFor(juce::Component& c);      // which is a TooltipClient
    juce::Component* getComponentUnderMouse();
    bool hidesTipOnMouseButtons() const { return !m_is_tracking; }
    const juce::String& tip() const { return m_tip; }      // shown now, or empty

    // While the window looks for what is under the mouse, components that take no clicks test their own shape.
    static inline bool tooltipHitTesting = false;

private:
    TrackingTooltipWindow();
    void show(const juce::String& tip);
    void hide();
    void hideAndTrack(bool is_tracking);
    juce::String wantedTip();
    void timerCallback() override;
    void paint(juce::Graphics& g) override;
    void mouseDown(const juce::MouseEvent&) override { m_was_clicked = true; }
    void mouseWheelMove(const juce::MouseEvent&, const juce::MouseWheelDetails&) override { m_was_clicked = true; }

    juce::String m_tip;
    juce::String m_wanted_tip;      // of what is under the mouse
    double m_wanted_since = 0;
    double m_hidden_since = -1e9;
    bool m_was_clicked = false;
    bool m_is_tracking = false;
};
