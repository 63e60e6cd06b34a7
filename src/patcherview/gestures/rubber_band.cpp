#include "patcherview/gestures/rubber_band.h"

RubberBand::RubberBand(PatcherComponent& canvas, t_pt origin)
    : m_canvas(canvas)
    , m_origin(origin)
    , m_corner(origin)
{
    for (auto* b : canvas.patcher->boxes())
        if (auto* c = canvas.getComponentForObject(b); c && c->isVisible() && !(b->background && canvas.patcher->bglocked))
            m_boxes.push_back({ c, c->isSelected() });
}

juce::Rectangle<int> RubberBand::area() const
{
    return { m_canvas.canvasToComponentPoint(m_origin, m_canvas.content),
        m_canvas.canvasToComponentPoint(m_corner, m_canvas.content) };
}

void RubberBand::drag_to(t_pt place, juce::ModifierKeys modifiers)
{
    repaint();
    m_corner = place;
    repaint();
    juce::Rectangle<int> band(m_canvas.transform.to_world(m_origin), m_canvas.transform.to_world(m_corner));
    band.setSize(std::max(1, band.getWidth()), std::max(1, band.getHeight()));
    SelectedComponentSet::Batch box_batch(m_canvas.selected_boxes), cord_batch(m_canvas.selected_cords);
    auto apply = [&](SelectedComponentSet& set, SelectableComponent& c, bool is_hit, bool was_selected) {
        if (bool is_wanted = is_hit != (modifiers.isShiftDown() && was_selected); is_wanted != c.isSelected())
            set.set_selected(c, is_wanted);
    };
    for (auto& [safe, was_selected] : m_boxes)
        if (BoxComponent* c = safe)
            apply(m_canvas.selected_boxes, *c, band.intersects(c->getBounds().reduced(c->inset())), was_selected);

    if (!modifiers.isAltDown() || m_canvas.view->presentation)
        return;
    if (m_cords.empty())
        for (auto* child : m_canvas.layer(PatcherComponent::CORDS).getChildren())
            if (auto* c = dynamic_cast<PatchlineComponent*>(child); c && !c->is_leaving)
                m_cords.push_back({ c, c->isSelected() });
    for (auto& [safe, was_selected] : m_cords)
        if (PatchlineComponent* c = safe)
            apply(m_canvas.selected_cords, *c, c->hitTestRect(band) >= 0, was_selected);
}
