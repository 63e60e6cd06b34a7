#include "patcherview/bars/animation_sequence.h"

int ComponentAnimationSequence::addStep(
    juce::Component& component, juce::Rectangle<int> bounds, float alpha, double start_speed, double end_speed)
{
    m_steps.push_back({ &component, bounds, alpha, start_speed, end_speed });
    return int(m_steps.size()) - 1;
}

void ComponentAnimationSequence::start()
{
    if (m_steps.empty())
        return;
    m_is_running = true;
    m_next = 0;
    playNextStep();
}

void ComponentAnimationSequence::stop()
{
    if (std::exchange(m_is_running, false))
        sendChangeMessage();
}

void ComponentAnimationSequence::clear()
{
    stop();
    m_steps.clear();
}

// Steps of components that have gone are passed over.
void ComponentAnimationSequence::playNextStep()
{
    constexpr int milliseconds = 200;
    m_current = nullptr;
    while (!m_current && m_next < m_steps.size()) {
        auto& step = m_steps[m_next++];
        m_current = step.component;
        if (m_current)
            m_animator.animateComponent(
                m_current, step.bounds, step.alpha, milliseconds, false, step.start_speed, step.end_speed);
    }
    if (!m_current)
        stop();
}

void ComponentAnimationSequence::changeListenerCallback(juce::ChangeBroadcaster*)
{
    if (m_is_running && !(m_current && m_animator.isAnimating(m_current)))
        playNextStep();
}
