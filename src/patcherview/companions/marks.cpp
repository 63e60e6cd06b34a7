#include "patcherview/companions/marks.h"

#include "core/atoms/known_symbols.h"
#include "graphics/images/surface.h"
#include "patcherview/companions/companions.h"

// ---- the palette's target -------------------------------------------------------------------------------------------

PaletteTargetComponent::PaletteTargetComponent(PatcherComponent& canvas, t_pt place)
    : Companion(canvas)
    , m_place(place)
{
    setInterceptsMouseClicks(false, false);
    startTimer(200);
}

void PaletteTargetComponent::paintZoomed(juce::Graphics& g, const juce::AffineTransform&)
{
    g.setColour(juce::Colours::red.withAlpha(float(m_tenths) / 10));
    g.drawRoundedRectangle(getLocalBounds().reduced(2).toFloat(), 6, 4);
    g.fillRoundedRectangle(juce::Rectangle(getWidth() / 2 - 3, getHeight() / 2 - 3, 6, 6).toFloat(), 2);
}

void PaletteTargetComponent::timerCallback()
{
    m_tenths += m_step;
    m_step = m_tenths > 7 ? -1 : m_tenths < 3 ? 1 : m_step;
    repaint();
}

// ---- the tinge ------------------------------------------------------------------------------------------------------

TingeComponent::TingeComponent(PatcherComponent& canvas, t_rect area, bool is_persistent)
    : Companion(canvas)
    , m_area(area)
    , m_is_persistent(is_persistent)
{
    setInterceptsMouseClicks(false, false);
    if (!is_persistent)
        startTimer(1000);
}

void TingeComponent::paintZoomed(juce::Graphics& g, const juce::AffineTransform&)
{
    g.setColour(juce::Colour(183, 255, 83).withAlpha(float(m_twentieths) / 20));
    g.fillRoundedRectangle(getLocalBounds().toFloat(), float(9 * m_transform.zoom()));
}

void TingeComponent::timerCallback()
{
    fade();
    repaint();
    if (--m_twentieths <= 0)
        m_canvas.companions->remove_tinge(*this);
}

// ---- the badge of a drag --------------------------------------------------------------------------------------------

constexpr float badge_size = 16;

// The picture is asked for at once, since its source may be gone by the first paint.
DragoverFeedbackBadgeComponent::DragoverFeedbackBadgeComponent(BoxComponent& box, t_object* source)
    : BoxCompanion(box)
{
    setInterceptsMouseClicks(false, false);
    setShadow(1);
    auto* question = sym::drawdragoverfeedback;
    if (auto* surface = zgetfn(source, question) ? reinterpret_cast<t_jsurface*>(object_method(source, question)) : nullptr) {
        m_image = surface->image;
        jgraphics_surface_destroy(surface);
    }
}

t_rect DragoverFeedbackBadgeComponent::getUnzoomedBounds() const
{
    t_rect r = m_box.rect();
    return { r.x + r.width - badge_size, r.y, badge_size, badge_size };
}

void DragoverFeedbackBadgeComponent::paintZoomed(juce::Graphics& g, const juce::AffineTransform& transform)
{
    if (m_image.isNull())
        return;
    juce::Rectangle<float> area(badge_size, badge_size);
    g.addTransform(transform);
    g.setColour(juce::Colours::white);
    g.drawEllipse(area, 3);
    g.drawImage(m_image, area.reduced(0.5f));
}

// ---- the screen -----------------------------------------------------------------------------------------------------

PatcherComponentDisableScreen::PatcherComponentDisableScreen(PatcherComponent& canvas)
{
    setAlwaysOnTop(true);
    setBounds(canvas.getLocalBounds());
    canvas.addAndMakeVisible(this);
}
