// A hypertext on a background colour, in a scrolling viewport or without one. A click on a link sends its owner the message
// "action" with the link's action as a text pointer. Text gets into it through ui/markup/markup.h.
#pragma once

#include <kiv/object.h>

#include <memory>

#include "ui/markup/hypertext.h"

class MarkupComponent : public juce::Component, private HypertextComponent::Listener {
public:
    MarkupComponent(t_object* owner, bool scrolls);      // the owner may be null
    ~MarkupComponent() override;

    HypertextComponent& getHypertext() { return m_hypertext; }
    void setBorder(int border);      // the margin on all four sides of the text
    void setBackgroundColour(juce::Colour colour);
    void scrollToTop();

    void paint(juce::Graphics& g) override;
    void resized() override;

private:
    class Scroller;

    void linkClicked(HypertextComponent&, const juce::String& action) override;

    t_object* m_owner;
    HypertextComponent m_hypertext;
    std::unique_ptr<Scroller> m_viewport;
    juce::Colour m_background;
};
