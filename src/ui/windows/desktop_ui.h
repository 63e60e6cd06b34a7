// The component behind t_jdesktopui, with timers whose messages go to its owner.
#pragma once

#include <kiv/desktopui.h>

#include <juce_gui_basics/juce_gui_basics.h>

#include "ui/input/pointer_entry.h"

// A timer that sends its selector to the owner, with the component, itself and its value. Its maker starts and stops it.
class DesktopUITimer : public juce::Timer {
public:
    DesktopUITimer(t_jdesktopui& ui, t_symbol* selector)
        : m_ui(ui)
        , m_selector(selector)
    {
    }
    int32_t value = 0;

private:
    void timerCallback() override;

    t_jdesktopui& m_ui;
    t_symbol* m_selector;
};

struct t_jdesktopui : juce::Component, PointerEntry, private juce::Timer, private juce::AsyncUpdater {
    t_jdesktopui(t_object* owner);

    DesktopUITimer* addTimer(t_symbol* selector);      // deleted with the component
    void show();
    void hide();
    void redraw(juce::Rectangle<int> area);

    t_object* owner;
    t_jgraphics* context = nullptr;
    int32_t fade_in_time = 0;
    int32_t fade_out_time = 0;

private:
    void paint(juce::Graphics& g) override;
    void resized() override { triggerAsyncUpdate(); }
    void handleAsyncUpdate() override { cutWindow(); }
    void cutWindow();
    bool hitTest(int x, int y) override;
    void mouseMove(const juce::MouseEvent& e) override;
    void pointerEntered(const juce::MouseEvent& e) override;
    void mouseExit(const juce::MouseEvent& e) override;
    void mouseDown(const juce::MouseEvent& e) override;
    void mouseDrag(const juce::MouseEvent& e) override;
    void mouseUp(const juce::MouseEvent& e) override;
    void mouseDoubleClick(const juce::MouseEvent& e) override;
    void mouseWheelMove(const juce::MouseEvent& e, const juce::MouseWheelDetails& wheel) override;
    void timerCallback() override;

    void notifyOwner(t_symbol* message, const juce::MouseEvent& e);
    void startFade(double milliseconds);

    float m_opacity = 1;
    bool m_is_fading_in = false;
    double m_fade_end = 0;
    std::vector<std::unique_ptr<DesktopUITimer>> m_timers;
};
