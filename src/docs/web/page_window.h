// The page program's X window, embedded over a component. An X window lies above all that JUCE draws, and JUCE neither cuts,
// moves nor hides it with its parents. So this class watches them, and keeps the window on just the part of the component that
// can be seen. Only with a display.
#pragma once

#include <juce_gui_extra/juce_gui_extra.h>

#include <functional>

class PageWindow : private juce::ComponentMovementWatcher {
public:
    // `place_page` gets the component's whole area, in pixels of the screen from the window's corner, when that has changed.
    PageWindow(juce::Component& holder, unsigned long window, std::function<void(juce::Rectangle<int>)> place_page);
    ~PageWindow() override;

    void takeKeyboard();

private:
    struct Embedded;

    void update();
    void componentMovedOrResized(juce::Component&, bool, bool) override { update(); }      // also a parent that only shrinks
    void componentMovedOrResized(bool, bool) override { update(); }
    void componentVisibilityChanged(juce::Component&) override { update(); }
    void componentVisibilityChanged() override { update(); }
    void componentPeerChanged() override { update(); }

    juce::Component& m_holder;
    juce::Component::SafePointer<juce::Component> m_embedded;
    std::function<void(juce::Rectangle<int>)> m_place_page;
    juce::Rectangle<int> m_place;
    bool m_is_updating = false;
};
