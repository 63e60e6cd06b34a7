// Animations of components that are played one after the other. Listeners get a change message when the last has ended, or when
// the sequence is stopped.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <vector>

class ComponentAnimationSequence : public juce::ChangeBroadcaster, private juce::ChangeListener {
public:
    ComponentAnimationSequence() { m_animator.addChangeListener(this); }
    ~ComponentAnimationSequence() override { m_animator.removeChangeListener(this); }

    int addStep(juce::Component& component, juce::Rectangle<int> bounds, float alpha, double start_speed, double end_speed);
    void start();
    void stop();      // the step that has begun is completed
    void clear();
    bool isRunning() const { return m_is_running; }
    juce::Rectangle<int> getLastTarget() const { return m_steps.empty() ? juce::Rectangle<int>() : m_steps.back().bounds; }

private:
    struct Step {
        juce::Component::SafePointer<juce::Component> component;
        juce::Rectangle<int> bounds;
        float alpha;
        double start_speed, end_speed;
    };

    void playNextStep();
    void changeListenerCallback(juce::ChangeBroadcaster*) override;

    juce::ComponentAnimator& m_animator = juce::Desktop::getInstance().getAnimator();
    std::vector<Step> m_steps;
    juce::Component::SafePointer<juce::Component> m_current;
    size_t m_next = 0;
    bool m_is_running = false;
};
