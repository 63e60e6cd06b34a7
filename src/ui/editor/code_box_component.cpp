#include "ui/editor/code_box_component.h"

#include <kiv/translation.h>

#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "graphics/drawing/convert.h"
#include "graphics/images/svg.h"
#include "graphics/text/font.h"
#include "ui/input/event_scope.h"
#include "ui/look/look_and_feel.h"

CodeBoxComponent::CodeBoxComponent(t_object* box, t_symbol* syntax)
    : record(box, syntax)
    , m_box(box)
    , m_unzoomed_font(make_font(jfont_default_fixedwidth_name(), false, false, 13))
{
    record.editor().compile_key_pressed = [this] { compile(); };
    record.component().setFont(m_unzoomed_font);
    addAndMakeVisible(record.component());
}

void CodeBoxComponent::setMargin(int margin)
{
    m_margin = margin;
    resized();
}

void CodeBoxComponent::setZoom(double zoom)
{
    if (std::exchange(m_zoom, float(zoom)) == float(zoom))
        return;
    record.component().setFont(m_unzoomed_font.withHeight(std::max(m_unzoomed_font.getHeight() * m_zoom, 2.0f)));
    resized();
}

void CodeBoxComponent::setInsideBar(bool is_inside)
{
    m_is_inside_bar = is_inside;
    resized();
}

void CodeBoxComponent::resized()
{
    int side = jgraphics_round(float(m_margin) * m_zoom), band = m_is_inside_bar ? 0 : jgraphics_round(16 * m_zoom);
    record.component().setBounds(getLocalBounds().reduced(side, band));
    repaint();
}

// ---- painting ----------------------------------------------------------------------------------------------------------------

void CodeBoxComponent::paint(juce::Graphics& g)
{
    if (m_is_inside_bar)
        return;
    paintFrame(g);
    paintButton(g);
}

void CodeBoxComponent::paintFrame(juce::Graphics& g)
{
    float width = float(getWidth()), height = float(getHeight()), band = bandHeight();
    auto with_round_top = [&](float bottom) {
        float radius = 10 * m_zoom;
        juce::Path path;
        path.startNewSubPath(0, bottom);
        path.lineTo(0, radius);
        path.quadraticTo(0, 0, radius, 0);
        path.lineTo(width - radius, 0);
        path.quadraticTo(width, 0, width, radius);
        path.lineTo(width, bottom);
        path.closeSubPath();
        return path;
    };
    float side = float(m_margin) * m_zoom + 1, side_height = std::max(height - 2 * (band - m_zoom), 0.0f);
    g.setColour(grey(211));
    g.fillPath(with_round_top(band));
    for (float x : { 0.0f, width - side })
        g.fillRect(x, band - m_zoom, side, side_height);
    g.fillRect(0.0f, height - band, width, band);

    g.setColour(grey(85).withAlpha(0.7f));
    g.strokePath(with_round_top(height), juce::PathStrokeType(m_zoom));
    g.setFont(make_font(jfont_default_fixedwidth_name(), true, false, 12.5f * m_zoom));
    g.drawText(text_of(str_tr("CodeBox")), juce::Rectangle(width - 5 * m_zoom, 16 * m_zoom), juce::Justification::centredRight);
}

void CodeBoxComponent::paintButton(juce::Graphics& g)
{
    float band = bandHeight();
    juce::Rectangle area(10 * m_zoom, float(getHeight()) - 0.8f * band, 0.6f * band, 0.6f * band);
    if (m_is_hovered) {
        g.setColour(juce::Colours::white.withAlpha(0.8f));
        g.fillRoundedRectangle(area.expanded(2), 6);
    }
    if (auto* icon = jsvg_getcached(sym::compile_svg))
        icon->drawWithin(g, area, juce::RectanglePlacement::centred, 1);
    if (m_is_hovered && m_is_pressed) {
        g.setColour(juce::Colours::black.withAlpha(0.2f));
        g.fillRoundedRectangle(area, 0.6f);
    }
}

// ---- the button --------------------------------------------------------------------------------------------------------------

bool CodeBoxComponent::isOnButton(const juce::MouseEvent& e) const
{
    float size = 0.8f * bandHeight(), right = e.position.x - 10 * m_zoom, up = float(getHeight()) - e.position.y;
    return !m_is_inside_bar && right >= 0 && right <= size && up >= 0 && up <= size;
}

void CodeBoxComponent::setButtonState(bool is_hovered, bool is_pressed)
{
    if (is_hovered != m_is_hovered || is_pressed != m_is_pressed)
        repaint();
    m_is_hovered = is_hovered;
    m_is_pressed = is_pressed;
}

void CodeBoxComponent::mouseUp(const juce::MouseEvent& e)
{
    bool is_click = m_is_pressed && isOnButton(e);
    setButtonState(isOnButton(e), false);
    if (is_click)
        compile();
}

void CodeBoxComponent::compile()
{
    EventScope scope(EventScope::MOUSE, *this);
    if (is_object(m_box))
        compile_code_of(m_box);
}
