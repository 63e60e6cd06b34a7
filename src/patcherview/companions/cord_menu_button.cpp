#include "patcherview/companions/cord_menu_button.h"

#include <cmath>

#include "patcher/cords/patchline.h"

constexpr float diameter = 12;

PatchlineMenuButtonComponent::PatchlineMenuButtonComponent(PatchlineComponent& cord)
    : Companion(cord.canvas())
    , m_cord(cord)
{
    setShadow(2);
    setRepaintsOnMouseActivity(true);
    cord.addComponentListener(this);
}

t_rect PatchlineMenuButtonComponent::getUnzoomedBounds() const
{
    constexpr double shortest_cord = 33;      // shorter ones have only space for their handles
    t_pt from = m_cord.cord()->start(), to = m_cord.cord()->end();
    if (std::hypot(to.x - from.x, to.y - from.y) < shortest_cord)
        return {};
    return { (from.x + to.x - diameter) / 2, (from.y + to.y - diameter) / 2, diameter + 2, diameter + 2 };
}

void PatchlineMenuButtonComponent::paintZoomed(juce::Graphics& g, const juce::AffineTransform& transform)
{
    g.addTransform(transform);
    g.setColour(juce::Colour(103, 206, 241).brighter(isMouseOver() ? 0.5f : 0));
    g.fillEllipse(0, 0, diameter, diameter);
    juce::Path arrow;      // drawn, since not every font has the character
    arrow.addTriangle(3, 4, 9, 4, 6, 9.5f);
    g.setColour(juce::Colours::black);
    g.fillPath(arrow);
}

void PatchlineMenuButtonComponent::mouseDown(const juce::MouseEvent&)
{
    if (m_canvas.selected_boxes.size() + m_canvas.selected_cords.size() <= 1)
        m_canvas.selectOnly(m_cord);
}
