#include "ui/widgets/bubble.h"

#include <kiv/geometry.h>

#include "core/atoms/known_symbols.h"
#include "graphics/drawing/context.h"
#include "graphics/drawing/display.h"
#include "system/scheduler/systimer.h"
#include "ui/look/look_and_feel.h"
#include "ui/windows/window_shape.h"

static constexpr int frame_time = 33;      // milliseconds

static juce::Rectangle<int> work_area_at(juce::Point<int> place)
{
    auto* display = juce::Desktop::getInstance().getDisplays().getDisplayForPoint(place);
    return display ? display->userArea : juce::Rectangle<int>();
}

// ---- the body -------------------------------------------------------------------------------------------------------------

MyBubbleComponent::MyBubbleComponent() { setInterceptsMouseClicks(false, false); }

void MyBubbleComponent::setPortMarker(float radius, float line_width, bool, bool is_cold)
{
    m_has_marker = true;
    m_marker_radius = radius;
    m_marker_width = line_width;
    m_marker_color = juce::Colour(is_cold ? 0xff0000ff : 0xffff0000).withAlpha(0.3f);
}

juce::Point<int> MyBubbleComponent::bodySize()
{
    auto size = contentSize() + m_margin;
    return { std::max(size.x, m_minimum_width), size.y };
}

void MyBubbleComponent::placeBeside(juce::Rectangle<int> target)
{
    constexpr int gap = 6;
    m_has_marker = false;
    auto size = bodySize();
    auto screen = work_area_at(target.getCentre());
    int left = target.getX() - screen.getX(), right = screen.getRight() - target.getRight();
    int above = target.getY() - screen.getY(), below = screen.getBottom() - target.getBottom();
    int height = size.y + m_extra_height;
    auto body = juce::Rectangle<int>(size.x, size.y);
    int centred_x = target.getCentreX() - size.x / 2, centred_y = target.getCentreY() - height / 2;
    if (left > std::max({ right, above, below }))
        shape(body.withPosition(target.getX() - gap - size.x, centred_y), { target.getX(), target.getCentreY() }, RIGHT);
    else if (right > std::max(above, below))
        shape(body.withPosition(target.getRight() + gap, centred_y), { target.getRight(), target.getCentreY() }, LEFT);
    else if (above > below)
        shape(body.withPosition(centred_x, target.getY() - gap - height), { target.getCentreX(), target.getY() }, BOTTOM);
    else
        shape(body.withPosition(centred_x, target.getBottom() + gap), { target.getCentreX(), target.getBottom() }, TOP);
}

// The arrow ends a little short of the point. The pointer is there as a rule, and JUCE takes it away from a component wherever the
// rectangle of another window lies above, whatever that window's shape.
void MyBubbleComponent::placeAt(juce::Point<int> tip, juce::Rectangle<int> clear_of)
{
    constexpr int beside = 75, gap = 10, short_of = 12;
    auto size = bodySize();
    auto screen = work_area_at(tip);
    int y = clear_of.getY() - size.y - gap;
    if ((tip.y > clear_of.getCentreY() || screen.getY() >= y) && screen.getBottom() >= tip.y + size.y + gap)
        y = clear_of.getBottom() + gap;
    bool has_space_left = screen.getX() + size.x + beside < tip.x;
    bool is_left = (tip.x < clear_of.getCentreX() && has_space_left) || screen.getRight() < tip.x + size.x + beside;
    auto end = m_has_marker ? tip : tip.translated(is_left ? -short_of : short_of, 0);
    shape({ is_left ? tip.x - size.x - beside : tip.x + beside, y, size.x, size.y }, end, is_left ? RIGHT : LEFT);
}

void MyBubbleComponent::shape(juce::Rectangle<int> body, juce::Point<int> tip, Side side)
{
    auto* drawing = jgraphics_create(nullptr);
    jgraphics_bubble(drawing, body.getX(), body.getY(), body.getWidth(), body.getHeight() + m_extra_height, m_corner_size, tip.x,
        tip.y, side, 0.5, 6);
    m_body = drawing->path();
    jgraphics_destroy(drawing);
    m_marker.clear();
    if (m_has_marker)
        m_marker.addEllipse(juce::Rectangle(2 * m_marker_radius, 2 * m_marker_radius).withCentre(tip.toFloat()));

    auto all = m_has_marker ? m_body.getBounds().getUnion(m_marker.getBounds()) : m_body.getBounds();
    auto area = all.expanded(m_marker_width).getSmallestIntegerContainer();
    setBounds(area);
    auto to_local = juce::AffineTransform::translation(-area.getPosition().toFloat());
    m_body.applyTransform(to_local);
    m_marker.applyTransform(to_local);
    auto content = contentSize();
    m_content = body.translated(-area.getX(), -area.getY()).withSizeKeepingCentre(content.x, content.y);
    cutWindow();
    repaint();
}

// Without a compositor, what isn't painted would be black.
void MyBubbleComponent::cutWindow()
{
    if (!isOnDesktop() || has_compositor())
        return;
    auto outline = m_is_body_shown ? m_body : juce::Path();
    juce::Path ring;
    juce::PathStrokeType(m_marker_width).createStrokedPath(ring, m_marker);
    outline.addPath(ring);
    set_window_outline(*this, outline);
}

void MyBubbleComponent::showOnDesktop()
{
    using Peer = juce::ComponentPeer;
    bool takes_clicks, children_take_clicks;
    getInterceptsMouseClicks(takes_clicks, children_take_clicks);
    if (!isOnDesktop() && has_display()) {
        setAlwaysOnTop(true);
        addToDesktop(
            Peer::windowIsTemporary | Peer::windowIgnoresKeyPresses | (takes_clicks ? 0 : Peer::windowIgnoresMouseClicks));
        set_window_ignores_pointer(*this, !takes_clicks);
        cutWindow();
    }
    setVisible(true);
}

void MyBubbleComponent::paint(juce::Graphics& g)
{
    if (m_is_body_shown) {
        auto box = m_body.getBounds();
        juce::ColourGradient shade(grey(151), 0, box.getY(), grey(18), 0, box.getBottom(), false);
        auto add = [&](float y, int level) {
            shade.addColour(juce::jlimit(0.0, 1.0, double((y - box.getY()) / std::max(1.0f, box.getHeight()))), grey(level));
        };
        float top = float(m_content.getY()), height = float(m_content.getHeight());
        add(top, 151);
        add(top + 0.45f * height, 92);
        add(top + 0.55f * height, 56);
        add(top + height, 18);
        g.setGradientFill(shade);
        g.fillPath(m_body);
        g.setColour(findColour(juce::TooltipWindow::textColourId).withAlpha(0.4f));
        g.strokePath(m_body, juce::PathStrokeType(1.33f));
    }
    if (m_has_marker) {
        g.setColour(m_marker_color);
        g.strokePath(m_marker, juce::PathStrokeType(m_marker_width));
    }
    if (m_is_body_shown)
        paintContent(g, m_content);
}

// ---- the text -------------------------------------------------------------------------------------------------------------

MyBubbleMessageComponent::MyBubbleMessageComponent() { setLookAndFeel(&KivLookAndFeel::instance()); }

MyBubbleMessageComponent::~MyBubbleMessageComponent()
{
    follow(nullptr);
    setLookAndFeel(nullptr);
}

static juce::Colour text_color()
{
    t_jrgba color { 1, 1, 1, 1 };
    object_attr_getjrgba(sym::kiv->thing, sym::assistance_textcolor, &color);
    return color_of(color);
}

void MyBubbleMessageComponent::setBubbleText(const juce::String& text)
{
    juce::AttributedString words;
    words.setJustification(juce::Justification::centredLeft);
    words.append(text, KivLookAndFeel::systemFont(13, false), text_color());
    m_text.createLayoutWithBalancedLineLengths(words, 250);
    if (m_indicator)
        m_indicator->lightUp();
    repaint();
}

juce::Point<int> MyBubbleMessageComponent::contentSize()
{
    return { int(std::ceil(m_text.getWidth())) + (m_indicator ? indicator_width : 0), int(std::ceil(m_text.getHeight())) };
}

void MyBubbleMessageComponent::paintContent(juce::Graphics& g, juce::Rectangle<int> area)
{
    if (m_indicator) {
        juce::Graphics::ScopedSaveState saved(g);
        g.setOrigin(area.getPosition().translated(-8, 0));
        m_indicator->paintStatusDot(g, area.getHeight());
        area.removeFromLeft(indicator_width);
    }
    m_text.draw(g, area.toFloat());
}

void MyBubbleMessageComponent::paint(juce::Graphics& g)
{
    if (m_picture.isNull())
        return MyBubbleComponent::paint(g);
    g.setOpacity(m_alpha);
    g.drawImage(m_picture, getLocalBounds().toFloat());
}

// ---- showing --------------------------------------------------------------------------------------------------------------

void MyBubbleMessageComponent::follow(juce::Component* target)
{
    if (m_target)
        m_target->removeComponentListener(this);
    m_target = target;
    if (m_target)
        m_target->addComponentListener(this);
}

void MyBubbleMessageComponent::showAroundRect(const juce::String& text, juce::Rectangle<int> target)
{
    setBubbleText(text);
    placeBeside(target);
    fadeIn();
}

void MyBubbleMessageComponent::showAtPoint(const juce::String& text, juce::Point<int> tip, juce::Rectangle<int> clear_of)
{
    setBubbleText(text);
    placeAt(tip, clear_of);
    fadeIn();
}

// Places the bubble at its target; false when a corner lies outside of the target's window.
bool MyBubbleMessageComponent::placeAtTarget()
{
    if (!m_target)
        return false;
    placeBeside(m_target->getScreenBounds());
    return m_target->getTopLevelComponent()->getScreenBounds().contains(getScreenBounds());
}

void MyBubbleMessageComponent::showForComponent(juce::Component& target, const juce::String& text)
{
    follow(nullptr);
    setBubbleText(text);
    follow(&target);
    if (placeAtTarget())
        fadeIn();
    else
        setVisible(false);
    startRemoval();
}

void MyBubbleMessageComponent::startRemoval()
{
    if (m_shown_time > 0 && !m_is_mouse_over)
        startTimer(REMOVAL, m_shown_time);
}

void MyBubbleMessageComponent::mouseEnter(const juce::MouseEvent&)
{
    m_is_mouse_over = true;
    stopTimer(REMOVAL);
}

void MyBubbleMessageComponent::mouseExit(const juce::MouseEvent&)
{
    m_is_mouse_over = false;
    startRemoval();
}

// ---- fading ---------------------------------------------------------------------------------------------------------------

// Only a compositor can blend a window with what lies below it.
void MyBubbleMessageComponent::fadeIn()
{
    m_is_leaving = false;
    m_picture = {};
    if (m_fade_in_time < 1 || !has_compositor()) {
        stopTimer(FADE);
        m_alpha = 1;
    } else {
        m_picture = createComponentSnapshot(getLocalBounds());
        m_alpha = 0;
        startFade(1, m_fade_in_time);
    }
    showOnDesktop();
}

void MyBubbleMessageComponent::startFade(float goal, int milliseconds)
{
    m_goal = goal;
    m_fade_end = raw_time() + milliseconds;
    startTimer(FADE, frame_time);
}

void MyBubbleMessageComponent::fadeOutAndDelete()
{
    if (m_fade_out_time <= 0 || !isVisible() || !has_compositor()) {
        delete this;
        return;
    }
    if (std::exchange(m_is_leaving, true))
        return;
    if (m_picture.isNull())
        m_picture = createComponentSnapshot(getLocalBounds());
    startFade(0, m_fade_out_time);
}

void MyBubbleMessageComponent::timerCallback(int timer)
{
    if (timer == REMOVAL) {
        stopTimer(REMOVAL);
        return fadeOutAndDelete();
    }
    if (double remaining = m_fade_end - raw_time(); remaining > 0) {
        m_alpha = juce::jlimit(0.0f, 1.0f, m_alpha + (m_goal - m_alpha) / float(std::max(1.0, remaining / frame_time)));
        return repaint();
    }
    stopTimer(FADE);
    m_alpha = m_goal;
    m_picture = {};
    if (m_is_leaving)
        delete this;
    else
        repaint();
}

// ---- what objects say -----------------------------------------------------------------------------------------------------

void ActivityIndicator::lightUp()
{
    m_is_active = true;
    m_owner.repaint();
    startTimer(175);
}

void ActivityIndicator::timerCallback()
{
    stopTimer();
    m_is_active = false;
    m_owner.repaint();
}

void ActivityIndicator::paintStatusDot(juce::Graphics& g, int height) const
{
    g.setColour(m_is_active ? juce::Colour(255, 230, 128) : grey(153));
    g.fillEllipse(4, float(height / 2) - 3.5f, 7, 7);
}

PopupComponent::PopupComponent(juce::Component& target)
    : m_target_component(&target)
{
    setInterceptsMouseClicks(true, true);
    m_indicator = std::make_unique<ActivityIndicator>(*this);
    setTimes(0, 250, 1500);
}

void PopupComponent::show(const juce::String& text)
{
    if (m_target_component)
        showForComponent(*m_target_component, text);
}
