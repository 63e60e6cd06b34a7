// The words that float beside an item of a toolbar while the pointer is over it.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class ToolbarCaptionComponent : public juce::Component {
public:
    ToolbarCaptionComponent(juce::Rectangle<int> item_on_screen, bool clears_status_bar);

    void show(const juce::String& text, bool is_enabled);      // an empty text hides it
    juce::Rectangle<int> placeIn(juce::Rectangle<int> work_area, const juce::String& text) const;
    void paint(juce::Graphics& g) override;

private:
    juce::Font m_font;
    juce::String m_text;
    juce::Rectangle<int> m_item;
    bool m_clears_status_bar;
    bool m_is_enabled = false;
};
