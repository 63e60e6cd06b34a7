#include "patcherview/bars/toolbar_caption.h"

#include "graphics/drawing/display.h"
#include "ui/look/look_and_feel.h"
#include "ui/windows/window_shape.h"

constexpr float corner_size = 4;

ToolbarCaptionComponent::ToolbarCaptionComponent(juce::Rectangle<int> item_on_screen, bool clears_status_bar)
    : m_font(KivLookAndFeel::systemFont(14, true))
    , m_item(item_on_screen)
    , m_clears_status_bar(clears_status_bar)
{
    setAlwaysOnTop(true);
}

juce::Rectangle<int> ToolbarCaptionComponent::placeIn(juce::Rectangle<int> work_area, const juce::String& text) const
{
    constexpr int gap = 2, status_bar_height = 20;
    int width = m_font.getStringWidth(text) + 5, height = juce::roundToInt(m_font.getHeight()) + 4;
    int x = std::max(std::min(m_item.getCentreX() - width / 2, work_area.getRight() - width), work_area.getX());
    int y = m_item.getBottom() + gap;
    if (y + height > work_area.getBottom())
        y = m_item.getY() - gap - height - (m_clears_status_bar ? status_bar_height : 0);
    return { x, y, width, height };
}

void ToolbarCaptionComponent::show(const juce::String& text, bool is_enabled)
{
    if (std::exchange(m_is_enabled, is_enabled) != is_enabled)
        repaint();
    if (std::exchange(m_text, text) == text || !has_display())
        return;
    if (text.isEmpty())
        return setVisible(false);
    setBounds(placeIn(juce::Desktop::getInstance().getDisplays().getDisplayForRect(m_item)->userArea, text));
    using Peer = juce::ComponentPeer;
    addToDesktop(Peer::windowIsTemporary | Peer::windowIgnoresMouseClicks | Peer::windowIgnoresKeyPresses);
    juce::Path outline;
    outline.addRoundedRectangle(getLocalBounds(), corner_size);
    set_window_outline(*this, outline);
    set_window_ignores_pointer(*this, true);
    setVisible(true);
    repaint();
}

void ToolbarCaptionComponent::paint(juce::Graphics& g)
{
    g.setColour(m_is_enabled ? juce::Colours::black.withAlpha(0.75f) : grey(128).withAlpha(0.82f));
    g.fillRoundedRectangle(getLocalBounds().toFloat(), corner_size);
    g.setColour(juce::Colours::white);
    g.setFont(m_font);
    g.drawText(m_text, getLocalBounds(), juce::Justification::centred, false);
}
