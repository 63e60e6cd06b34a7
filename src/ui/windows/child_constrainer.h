// Keeps a component inside a window within limits while the user drags the window's edges, as if it grew and shrank with
// the window. Without a component nothing is limited.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// What stands between a window and the limited component, when it has bars around that.
class BarsAroundContent {
public:
    virtual juce::Rectangle<int> frameRectForContent(juce::Rectangle<int> content) const = 0;

protected:
    ~BarsAroundContent() = default;
};

class ChildComponentBoundsConstrainer : public juce::ComponentBoundsConstrainer {
public:
    void track(juce::Component* component) { m_tracked = component; }
    juce::Component* tracked() const { return m_tracked; }
    void checkBounds(juce::Rectangle<int>& bounds, const juce::Rectangle<int>& previous, const juce::Rectangle<int>& limits,
        bool is_top, bool is_left, bool is_bottom, bool is_right) override;

private:
    juce::Component::SafePointer<juce::Component> m_tracked;
};
