#include "patcherview/companions/cord_badge.h"

#include <cmath>

#include "core/messages/message_stack.h"
#include "patcher/cords/patchline.h"

using juce::Colour;

// ---- the badge ------------------------------------------------------------------------------------------------------

constexpr float badge_diameter = 16;

PatchlineBadgeComponent::PatchlineBadgeComponent(PatchlineComponent& cord)
    : Companion(cord.canvas())
    , m_cord(cord)
{
    setInterceptsMouseClicks(false, false);
    setShadow(2);
}

juce::Point<float> PatchlineBadgeComponent::centre() const
{
    auto points = m_cord.cord()->points();
    auto length = [&](size_t i) { return std::hypot(points[i].x - points[i - 1].x, points[i].y - points[i - 1].y); };
    size_t longest = 1;
    for (size_t i = 2; i < points.size(); ++i)
        if (length(i) > length(longest))
            longest = i;
    return { float(points[longest].x + points[longest - 1].x) / 2, float(points[longest].y + points[longest - 1].y) / 2 };
}

t_rect PatchlineBadgeComponent::getUnzoomedBounds() const
{
    auto middle = centre();
    return { middle.x - badge_diameter / 2, middle.y - badge_diameter / 2, badge_diameter + 2, badge_diameter + 2 };
}

void PatchlineBadgeComponent::paintZoomed(juce::Graphics& g, const juce::AffineTransform& transform)
{
    enum { WATCHES = 1, BREAKS = 2 };
    const Colour watch_color(234, 161, 88), break_color(221, 70, 82), plain_color(204, 219, 204);
    auto* l = m_cord.cord();
    if (m_cord.is_leaving || (m_canvas.view->is_locked() && (l->hidden || !(is_tracing_messages() || l->disabled))))
        return;
    float alpha = is_tracing_messages() ? 1 : 0.4f;
    int32_t id = l->wiretap ? object_attr_getlong(l->wiretap, sym::id) : -1;
    int32_t mode = l->disabled ? BREAKS : l->wiretap ? object_attr_getlong(l->wiretap, sym::flags) & (WATCHES | BREAKS) : 0;
    juce::Rectangle<float> disc(badge_diameter, badge_diameter);
    g.addTransform(transform);
    g.setColour((mode & WATCHES ? watch_color : mode & BREAKS ? break_color : plain_color).withAlpha(alpha));
    g.fillEllipse(disc);
    if (mode == (WATCHES | BREAKS)) {
        g.setColour(break_color.withAlpha(alpha));
        g.fillEllipse(disc.reduced(0.2f * badge_diameter));
    }
    auto text = l->disabled ? juce::String("x") : id == -1 ? juce::String() : juce::String(id);
    g.setFont(juce::Font("Arial", text.length() < 2 ? 14 : 12, juce::Font::bold));
    g.setColour((mode != 0 ? juce::Colours::white : Colour(85, 85, 85)).withAlpha(alpha));
    g.drawText(text, disc, juce::Justification::centred, false);
}

// ---- the dot --------------------------------------------------------------------------------------------------------

constexpr int step_time = 20, travel_time = 250, pause_time = 500;

PatchlineMessageAnimation::PatchlineMessageAnimation(PatchlineComponent& cord)
    : Companion(cord.canvas())
    , m_cord(cord)
{
    setInterceptsMouseClicks(false, false);
    showIn(m_canvas.layer(PatcherComponent::BADGES));
}

void PatchlineMessageAnimation::start(bool is_outward)
{
    m_is_outward = is_outward;
    m_progress = 0;
    m_start_time = juce::Time::getMillisecondCounter();
    cordChanged();
    startTimer(step_time);
}

void PatchlineMessageAnimation::cordChanged()
{
    juce::Point<float> nearest;
    m_path = m_cord.path();
    m_stop = m_cord.badge() ? m_path.getNearestPoint(m_cord.badge()->centre(), nearest) : m_path.getLength() / 2;
    updateZoomedBounds();
}

void PatchlineMessageAnimation::timerCallback()
{
    if (m_progress >= 1)      // the pause is over
        return start(true);
    m_progress = std::min(1.0f, float(juce::Time::getMillisecondCounter() - m_start_time) / travel_time);
    updateZoomedBounds();
    if (m_progress >= 1 && m_is_outward)
        startTimer(pause_time);
    else if (m_progress >= 1)
        m_cord.removeMessageAnimation();
}

t_rect PatchlineMessageAnimation::getUnzoomedBounds() const
{
    float from = m_is_outward ? 0 : m_stop, to = m_is_outward ? m_stop : m_path.getLength();
    auto centre = m_path.getPointAlongPath(from + (to - from) * m_progress);
    return { centre.x - 7, centre.y - 7, 16, 16 };
}

void PatchlineMessageAnimation::paintZoomed(juce::Graphics& g, const juce::AffineTransform& transform)
{
    g.addTransform(transform);
    g.setColour(Colour(36, 145, 64).withAlpha(0.7f));
    g.fillEllipse(1, 1, 12, 12);
}
