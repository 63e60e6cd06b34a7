// Scroll bars that lie over the content and are shown only while the user scrolls, points at their place or presses a key for
// them. Put one of these beside any viewport; lists, trees and editors have one inside. The look says whether bars are dynamic;
// otherwise the viewport keeps its ordinary ones.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class DynamicScrollBarManager : private juce::Component,
                                private juce::ComponentListener,
                                private juce::KeyListener,
                                private juce::ScrollBar::Listener,
                                private juce::Timer {
public:
    explicit DynamicScrollBarManager(juce::Viewport& viewport);
    ~DynamicScrollBarManager() override;

    void setDynamic(bool is_on);
    bool isDynamic() const { return m_is_dynamic; }
    void updateBars(bool needs_horizontal, bool needs_vertical);
    void showVerticalForKey() { showForKey(m_vertical); }
    void showHorizontalForKey() { showForKey(m_horizontal); }

    const juce::ScrollBar& horizontalBar() const { return m_horizontal.bar; }
    const juce::ScrollBar& verticalBar() const { return m_vertical.bar; }

private:
    struct Bar {
        juce::ScrollBar bar;
        bool is_needed = false;
        bool was_shown = true;      // whether the viewport showed its own bar before
    };

    bool isActive() const;
    void showBar(Bar& bar, bool is_visible, int fade_time = 0);
    void showForKey(Bar& bar);
    void startHold();
    void endHold();
    void layOut();
    void follow(juce::Component* content);
    void pointAt(const juce::MouseEvent& e);

    // The manager is an invisible child of the viewport, and so hears of its changes.
    void parentSizeChanged() override { layOut(); }
    void lookAndFeelChanged() override;
    void componentMovedOrResized(juce::Component&, bool, bool) override { layOut(); }
    using juce::Component::keyPressed;
    bool keyPressed(const juce::KeyPress& key, juce::Component*) override;
    void scrollBarMoved(juce::ScrollBar* bar, double start) override;
    void timerCallback() override;

    // Listens to the mouse in the viewport and in all of its children.
    struct Mouse : juce::MouseListener {
        explicit Mouse(DynamicScrollBarManager& manager)
            : manager(manager)
        {
        }
        void mouseMove(const juce::MouseEvent& e) override { manager.pointAt(e); }
        void mouseEnter(const juce::MouseEvent& e) override { manager.pointAt(e); }
        void mouseExit(const juce::MouseEvent& e) override;
        void mouseDown(const juce::MouseEvent&) override { is_down = true; }
        void mouseUp(const juce::MouseEvent& e) override;
        void mouseWheelMove(const juce::MouseEvent& e, const juce::MouseWheelDetails& wheel) override;

        DynamicScrollBarManager& manager;
        bool is_down = false;
    };

    SafePointer<juce::Viewport> m_viewport;
    SafePointer<juce::Component> m_content;
    Bar m_horizontal { juce::ScrollBar(false) };
    Bar m_vertical { juce::ScrollBar(true) };
    Mouse m_mouse { *this };
    juce::Point<int> m_held_size;
    double m_last_activity = 0;
    bool m_is_held = false;
    bool m_is_dynamic = false;
};
