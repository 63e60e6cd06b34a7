// The line under a canvas that shows the current clue while its window is active and, if wanted, the load of the audio engine.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>
#include <kiv/object.h>

class StatusBarComponent : public juce::Component, public juce::TooltipClient, private juce::Timer {
public:
    StatusBarComponent();
    ~StatusBarComponent() override;

    void setStatusText(const juce::String& text);
    void setLoadShown(bool is_shown);
    const juce::String& loadText() const { return m_load; }

    juce::String getTooltip() override { return m_text; }
    void paint(juce::Graphics& g) override;

private:
    void timerCallback() override;

    juce::String m_text, m_load;
    t_object* m_listener;
};
