// Fades a component in or out: it is hidden at once, and a picture of it, just behind its place, changes its opacity (and its
// size, up to `final_scale`) until it is gone or the component itself is shown.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class FadeInOutProxyComponent : public juce::Component, private juce::Timer {
public:
    static void startFadeOut(juce::Component& c, int milliseconds, float final_scale = 1);
    static void startFadeIn(juce::Component& c, int milliseconds, float final_scale = 1);
    static FadeInOutProxyComponent* of(juce::Component& c);      // the one that fades it now, or null

    ~FadeInOutProxyComponent() override;
    float alpha() const { return m_alpha; }

private:
    FadeInOutProxyComponent(juce::Component& c, float goal, int milliseconds, float final_scale);
    void setGoal(float goal, int milliseconds, float final_scale);
    void timerCallback() override;
    void parentHierarchyChanged() override;
    void paint(juce::Graphics& g) override;

    SafePointer<juce::Component> m_target;
    juce::Image m_picture;
    float m_picture_scale = 1;      // pixels for each unit
    bool m_has_place = false;
    double m_last_tick = 0;      // 0: none yet
    float m_alpha;
    float m_goal = 0;
    float m_alpha_speed = 0;      // each millisecond
    float m_scale = 1;
    float m_scale_speed = 0;
    juce::Point<int> m_centre;
};
