#include "patcherview/canvas/viewport.h"

#include "patcherview/canvas/canvas.h"
#include "ui/look/look_and_feel.h"

constexpr int tick = 33;

void PatcherViewport::scrollToAnimated(juce::Point<int> position, int milliseconds)
{
    stopTimer();
    if (milliseconds <= 0)
        return setViewPosition(position);
    m_target = position;
    m_end = juce::Time::getMillisecondCounter() + juce::uint32(milliseconds);
    startTimer(tick);
}

void PatcherViewport::scrollBy(juce::Point<int> step)
{
    if (isTimerRunning())
        m_target += step;
    else
        setViewPosition(getViewPosition() + step);
    constrainViewPosition();
}

void PatcherViewport::timerCallback()
{
    int ticks_left = static_cast<int>(m_end - juce::Time::getMillisecondCounter()) / tick;
    if (ticks_left >= 1) {
        auto step = ((m_target - getViewPosition()).toFloat() / float(ticks_left)).roundToInt();
        setViewPosition(getViewPosition() + step);
        if (!step.isOrigin())
            return;
    }
    stopTimer();
    setViewPosition(m_target);
}

void PatcherViewport::constrainViewPosition()
{
    auto* content = getViewedComponent();
    auto scroll_range = [](int content, int seen) { return std::max(0, content - seen); };
    auto place = targetPosition();
    juce::Point<int> inside(std::clamp(place.x, 0, scroll_range(content->getWidth(), getViewWidth())),
        std::clamp(place.y, 0, scroll_range(content->getHeight(), getViewHeight())));
    if (isTimerRunning())
        m_target = inside;
    else
        setViewPosition(inside);
}

void PatcherViewport::paint(juce::Graphics& g)
{
    int x = getMaximumVisibleWidth(), y = getMaximumVisibleHeight();
    if (x < getWidth() && y < getHeight())
        KivLookAndFeel::instance().drawScrollbarCorner(g, x, y, getWidth() - x, getHeight() - y);
}

void PatcherViewport::visibleAreaChanged(const juce::Rectangle<int>&) { m_canvas.visibleAreaChanged(); }
