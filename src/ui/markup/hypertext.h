// Wrapped text made of runs, each with its own font and colour, some of which are links. It doesn't keep its source: to change
// it, clear it and append everything again. Appending lays nothing out, so that a long text costs one layout: that is made by
// updateLayout, or else before the text is next used. Main thread only.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <vector>

#include "ui/markup/token_layout.h"

class HypertextComponent : public juce::Component, public juce::SettableTooltipClient, private juce::AsyncUpdater {
public:
    struct Link {
        juce::String action;
        juce::String tooltip;
        int firstToken, lastToken;      // both belong to the link
    };

    struct Listener {
        virtual ~Listener() = default;
        virtual void linkClicked(HypertextComponent& hypertext, const juce::String& action) = 0;      // may delete it
    };

    // With automatic height every layout makes the component as tall as its text and its margins.
    explicit HypertextComponent(bool hasAutoHeight);

    // Runs are joined by one space, unless the later one begins with punctuation. A run whose colour is transparent black is
    // drawn in opaque black.
    void appendText(const juce::String& text, const juce::Font& font, juce::Colour colour);
    void appendLink(const juce::String& text, const juce::String& action, const juce::String& tooltip, const juce::Font& font,
        juce::Colour colour);
    void clear();

    void updateLayout();
    void setMargins(int x, int y);
    void setJustification(juce::Justification justification);

    void addListener(Listener* listener);
    void removeListener(Listener* listener) { std::erase(m_listeners, listener); }

    const TokenLayout& getTextLayout();
    const std::vector<Link>& getLinks() const { return m_links; }

    void paint(juce::Graphics& g) override;
    void resized() override { updateLayout(); }
    void mouseMove(const juce::MouseEvent& e) override;
    void mouseDown(const juce::MouseEvent& e) override;
    void mouseUp(const juce::MouseEvent& e) override;

private:
    void handleAsyncUpdate() override { updateLayout(); }
    int findLinkAt(juce::Point<float> point);      // its index, or -1
    int getTextWidth() const { return getWidth() - 2 * m_margins.x; }

    TokenLayout m_layout;
    std::vector<Link> m_links;
    std::vector<Listener*> m_listeners;
    juce::Justification m_justification = juce::Justification::centredLeft;
    juce::Point<int> m_margins;
    juce::juce_wchar m_lastCharacter = 0;      // of all that was appended
    int m_pressedLink = -1;
    int m_laidOutWidth = 0;
    bool m_isLaidOut = false;
    const bool m_hasAutoHeight;
};
