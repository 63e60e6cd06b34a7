#include "ui/widgets/fades.h"

#include "system/scheduler/systimer.h"

static const juce::Identifier& property()
{
    static const juce::Identifier name("fade proxy");
    return name;
}

FadeInOutProxyComponent* FadeInOutProxyComponent::of(juce::Component& c)
{
    return reinterpret_cast<FadeInOutProxyComponent*>(intptr_t(juce::int64(c.getProperties()[property()])));
}

void FadeInOutProxyComponent::startFadeOut(juce::Component& c, int milliseconds, float final_scale)
{
    if (auto* running = of(c))
        running->setGoal(0, milliseconds, final_scale);
    else if (c.isShowing() && milliseconds > 0)
        new FadeInOutProxyComponent(c, 0, milliseconds, final_scale);
    c.setVisible(false);
}

void FadeInOutProxyComponent::startFadeIn(juce::Component& c, int milliseconds, float final_scale)
{
    if (auto* running = of(c))
        running->setGoal(1, milliseconds, final_scale);
    else if (c.isShowing() || milliseconds < 1)
        c.setVisible(true);
    else
        new FadeInOutProxyComponent(c, 1, milliseconds, final_scale);
}

// The proxy deletes itself when it reaches its goal; deleting it earlier ends the fade.
FadeInOutProxyComponent::FadeInOutProxyComponent(juce::Component& c, float goal, int milliseconds, float final_scale)
    : m_target(&c)
    , m_alpha(1 - goal)
{
    setInterceptsMouseClicks(false, false);
    c.setVisible(true);
    if (auto* peer = c.getPeer())
        m_picture_scale = float(peer->getPlatformScaleFactor());
    m_picture = c.createComponentSnapshot(c.getLocalBounds(), true, m_picture_scale);
    c.setVisible(false);

    setBounds(c.getBounds());
    if (auto* parent = c.getParentComponent()) {
        parent->addAndMakeVisible(this);
        toBehind(&c);
    } else if (auto* peer = c.getPeer()) {
        addToDesktop(peer->getStyleFlags());
        setVisible(true);
    }
    m_has_place = true;
    c.getProperties().set(property(), juce::int64(intptr_t(this)));
    setGoal(goal, milliseconds, final_scale);
    startTimer(33);
}

FadeInOutProxyComponent::~FadeInOutProxyComponent()
{
    if (!m_target)
        return;
    m_target->getProperties().remove(property());
    if (m_goal == 1)
        m_target->setVisible(true);
}

// The proxy is deleted with the window or component that it is in.
void FadeInOutProxyComponent::parentHierarchyChanged()
{
    if (m_has_place && !getParentComponent() && !isOnDesktop())
        delete this;
}

// A fade without a duration has reached its goal.
void FadeInOutProxyComponent::setGoal(float goal, int milliseconds, float final_scale)
{
    m_goal = goal;
    if (milliseconds < 1) {
        delete this;
        return;
    }
    m_alpha_speed = (goal - m_alpha) / float(milliseconds);
    m_scale_speed = (final_scale - 1) / float(milliseconds);
    m_centre = m_target->getBounds().getCentre();
}

void FadeInOutProxyComponent::timerCallback()
{
    double now = raw_time();
    float elapsed = m_last_tick ? float(now - m_last_tick) : 0;
    m_last_tick = now;
    m_alpha += elapsed * m_alpha_speed;
    bool is_there = m_goal == 1 ? m_alpha >= 1 : m_alpha <= 0;
    if (is_there || !m_target) {
        delete this;
        return;
    }
    if (m_scale_speed != 0) {
        m_scale += elapsed * m_scale_speed;
        auto size = [&](int pixels) { return juce::roundToInt(float(pixels) * m_scale / m_picture_scale); };
        setBounds(juce::Rectangle<int>(size(m_picture.getWidth()), size(m_picture.getHeight())).withCentre(m_centre));
    }
    repaint();
}

void FadeInOutProxyComponent::paint(juce::Graphics& g)
{
    g.setOpacity(juce::jlimit(0.0f, 1.0f, m_alpha));
    g.drawImage(m_picture, getLocalBounds().toFloat());
}
