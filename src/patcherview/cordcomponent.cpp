#include "patcherview/cordcomponent.h"

#include <kiv/jpatchline.h>

#include "core/atom.h"
#include "core/symbols.h"
#include "patcherview/paintcontext.h"

PatchlineComponent::PatchlineComponent(t_patcherview* view, ViewTransform& transform, t_object* cord)
    : SelectableComponent(transform)
    , m_view(view)
    , m_cord(cord)
{
    getProperties().set("PatchlineComponent", true);
    setInterceptsMouseClicks(false, false);      // the canvas looks for cords itself
}

t_symbol* PatchlineComponent::getObjectType() const { return sym::patchline; }

// The line has a width, and ends round.
t_rect PatchlineComponent::getUnzoomedBounds() const
{
    constexpr double margin = 3;
    t_rect r {};
    object_method(m_cord, sym::getbounds, &r);
    return { r.x - margin, r.y - margin, r.width + 2 * margin, r.height + 2 * margin };
}

// The cord draws in canvas coordinates.
void PatchlineComponent::paintZoomed(juce::Graphics& g, const juce::AffineTransform& transform)
{
    auto corner = m_transform.world().getLocalPoint(this, juce::Point<int>()) - juce::Point(ViewTransform::origin, ViewTransform::origin);
    PaintContext context(m_view, g, transform.translated(-corner.toFloat()), getWidth(), getHeight());
    object_method(m_cord, sym::paint, m_view, int32_t(isSelected()), 0);
}

int32_t PatchlineComponent::segmentIn(juce::Rectangle<int> area) const
{
    if (getBounds().isEmpty() || !getBounds().intersects(area))
        return -1;
    if (area.contains(getBounds()))
        return 0;
    t_pt from = m_transform.to_canvas(area.getTopLeft().toFloat()), to = m_transform.to_canvas(area.getBottomRight().toFloat());
    t_atom corners[] { as_atom(from.x), as_atom(from.y), as_atom(to.x - from.x), as_atom(to.y - from.y) }, answer = as_atom(-1);
    object_method_typed(m_cord, sym::hittest, 4, corners, &answer);
    return atom_getlong(&answer);
}

int32_t PatchlineComponent::segmentAt(juce::Point<int> place) const
{
    int side = std::max(1, juce::roundToInt(3 * m_transform.zoom()));
    return segmentIn(juce::Rectangle(side, side).withCentre(place));
}
