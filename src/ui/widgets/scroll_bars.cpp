#include "ui/widgets/scroll_bars.h"

#include "system/scheduler/systimer.h"
#include "ui/look/look_and_feel.h"
#include "ui/widgets/fades.h"

static constexpr double hold_time = 400;      // milliseconds
static constexpr int fade_time = 250;
static constexpr int step_size = 16;      // pixels for an arrow key, and for the wheel over a bar

static bool wants_dynamic()
{
    auto* look = dynamic_cast<KivLookAndFeel*>(&juce::LookAndFeel::getDefaultLookAndFeel());
    return look && look->useDynamicScrollbars();
}

static bool can_scroll(const juce::ScrollBar& bar)
{
    auto shown = bar.getCurrentRange();
    return !shown.isEmpty() && bar.getRangeLimit().getLength() > shown.getLength();
}

DynamicScrollBarManager::DynamicScrollBarManager(juce::Viewport& viewport)
    : m_viewport(&viewport)
{
    viewport.addChildComponent(this);
    for (auto* b : { &m_horizontal, &m_vertical }) {
        b->bar.setAutoHide(false);      // this manager shows and hides the bar
        b->bar.setSingleStepSize(step_size);
        b->bar.addListener(this);
    }
    setDynamic(wants_dynamic());
}

DynamicScrollBarManager::~DynamicScrollBarManager() { setDynamic(false); }

void DynamicScrollBarManager::lookAndFeelChanged()
{
    setDynamic(wants_dynamic());
    layOut();
}

void DynamicScrollBarManager::setDynamic(bool is_on)
{
    if (is_on == m_is_dynamic)
        return;
    m_is_dynamic = is_on;
    m_is_held = false;
    stopTimer();
    if (!m_viewport)
        return;
    if (is_on) {
        m_vertical.was_shown = m_viewport->isVerticalScrollBarShown();
        m_horizontal.was_shown = m_viewport->isHorizontalScrollBarShown();
        m_viewport->setScrollBarsShown(false, false);
        for (auto* b : { &m_vertical, &m_horizontal })
            m_viewport->addChildComponent(b->bar);
        m_viewport->addMouseListener(&m_mouse, true);
        m_viewport->addKeyListener(this);
        layOut();
    } else {
        m_viewport->removeMouseListener(&m_mouse);
        m_viewport->removeKeyListener(this);
        follow(nullptr);
        for (auto* b : { &m_vertical, &m_horizontal })
            m_viewport->removeChildComponent(&b->bar);
        m_viewport->setScrollBarsShown(m_vertical.was_shown, m_horizontal.was_shown);
    }
}

// ---- layout ---------------------------------------------------------------------------------------------------------------

void DynamicScrollBarManager::follow(juce::Component* content)
{
    if (content == m_content)
        return;
    if (m_content)
        m_content->removeComponentListener(this);
    m_content = content;
    if (m_content)
        m_content->addComponentListener(this);
}

void DynamicScrollBarManager::layOut()
{
    if (!m_is_dynamic || !m_viewport)
        return;
    follow(m_viewport->getViewedComponent());
    int width = m_viewport->getWidth(), height = m_viewport->getHeight(), thickness = m_viewport->getScrollBarThickness();
    auto content = m_content ? m_content->getBounds() : juce::Rectangle<int>();
    m_vertical.bar.setBounds(width - thickness, 0, thickness, height);
    m_horizontal.bar.setBounds(0, height - thickness, width, thickness);
    m_vertical.bar.setRangeLimits(0, std::max(height, content.getHeight()), juce::dontSendNotification);
    m_vertical.bar.setCurrentRange(-content.getY(), height, juce::dontSendNotification);
    m_horizontal.bar.setRangeLimits(0, std::max(width, content.getWidth()), juce::dontSendNotification);
    m_horizontal.bar.setCurrentRange(-content.getX(), width, juce::dontSendNotification);
    if (m_is_held && m_held_size != juce::Point(width, height))
        endHold();
    updateBars(m_horizontal.was_shown && content.getWidth() > width, m_vertical.was_shown && content.getHeight() > height);
}

void DynamicScrollBarManager::scrollBarMoved(juce::ScrollBar* bar, double start)
{
    if (!m_viewport)
        return;
    auto position = m_viewport->getViewPosition();
    (bar == &m_vertical.bar ? position.y : position.x) = juce::roundToInt(start);
    m_viewport->setViewPosition(position);
}

// ---- showing and hiding ---------------------------------------------------------------------------------------------------

bool DynamicScrollBarManager::isActive() const
{
    return m_is_dynamic && (m_mouse.is_down || raw_time() - m_last_activity <= hold_time);
}

// A bar that is held stays as it is, but the vertical one may still be shown.
void DynamicScrollBarManager::showBar(Bar& b, bool is_visible, int fade)
{
    if (m_is_held && (&b == &m_horizontal || !is_visible))
        return;
    if (b.bar.isVisible() == is_visible)
        return;
    if (!is_visible && fade > 0)
        FadeInOutProxyComponent::startFadeOut(b.bar, fade);
    else
        b.bar.setVisible(is_visible);
}

void DynamicScrollBarManager::updateBars(bool needs_horizontal, bool needs_vertical)
{
    if (!isActive()) {
        showBar(m_horizontal, !m_is_dynamic && needs_horizontal);
        showBar(m_vertical, !m_is_dynamic && needs_vertical);
    }
    if (!m_is_dynamic)
        return;
    m_viewport->setScrollBarsShown(false, false, needs_vertical, needs_horizontal);      // for the wheel
    for (auto [b, is_needed] : { std::pair(&m_horizontal, needs_horizontal), std::pair(&m_vertical, needs_vertical) })
        if (!std::exchange(b->is_needed, is_needed) && is_needed && can_scroll(b->bar)) {
            showBar(*b, true);      // so that one sees that there is more
            startHold();
        }
}

void DynamicScrollBarManager::startHold()
{
    m_held_size = { m_viewport->getWidth(), m_viewport->getHeight() };
    m_last_activity = raw_time();
    m_is_held = true;
    startTimer(100);
}

void DynamicScrollBarManager::endHold()
{
    bool is_same_size = m_viewport && m_held_size == juce::Point(m_viewport->getWidth(), m_viewport->getHeight());
    stopTimer();
    m_is_held = false;
    for (auto* b : { &m_vertical, &m_horizontal })
        showBar(*b, false, b->is_needed && is_same_size ? fade_time : 0);
    if (m_viewport)
        m_viewport->repaint();
}

void DynamicScrollBarManager::timerCallback()
{
    if (raw_time() - m_last_activity > hold_time)
        endHold();
}

// ---- what the user does ---------------------------------------------------------------------------------------------------

void DynamicScrollBarManager::showForKey(Bar& b)
{
    if (!m_is_dynamic)
        return;
    m_is_held = false;
    showBar(b, true);
    startHold();
}

bool DynamicScrollBarManager::keyPressed(const juce::KeyPress& key, juce::Component*)
{
    using juce::KeyPress;
    auto is = [&](auto... codes) { return (key.isKeyCode(codes) || ...); };
    bool is_upright =
        is(KeyPress::upKey, KeyPress::downKey, KeyPress::pageUpKey, KeyPress::pageDownKey, KeyPress::homeKey, KeyPress::endKey);
    bool is_vertical = is_upright && m_vertical.is_needed;
    if (!is_vertical && !((is_upright || is(KeyPress::leftKey, KeyPress::rightKey)) && m_horizontal.is_needed))
        return false;
    is_vertical ? showVerticalForKey() : showHorizontalForKey();
    // A viewport scrolls by keys only while its own bars show. That of a list leaves the keys to the list.
    return m_viewport->getWantsKeyboardFocus() && (is_vertical ? m_vertical : m_horizontal).bar.keyPressed(key);
}

void DynamicScrollBarManager::pointAt(const juce::MouseEvent& e)
{
    auto place = e.getEventRelativeTo(m_viewport).getPosition();
    for (auto* b : { &m_horizontal, &m_vertical })
        showBar(*b, b->is_needed && b->bar.getBounds().contains(place));
}

void DynamicScrollBarManager::Mouse::mouseExit(const juce::MouseEvent&)
{
    manager.showBar(manager.m_horizontal, false);
    manager.showBar(manager.m_vertical, false);
}

void DynamicScrollBarManager::Mouse::mouseUp(const juce::MouseEvent& e)
{
    is_down = false;
    mouseExit(e);
}

void DynamicScrollBarManager::Mouse::mouseWheelMove(const juce::MouseEvent&, const juce::MouseWheelDetails& wheel)
{
    bool is_shown = false;
    auto show = [&](Bar& b, float delta) {
        if (delta == 0 || !b.is_needed)
            return;
        manager.m_is_held = false;
        manager.showBar(b, true);
        is_shown = true;
    };
    show(manager.m_horizontal, wheel.deltaX);
    show(manager.m_vertical, wheel.deltaY);
    if (is_shown)
        manager.startHold();
}
