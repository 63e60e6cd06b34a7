#include "patcherview/components/cord_component.h"

#include <kiv/jpatchline.h>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "patcherview/canvas/paint_context.h"

PatchlineComponent::PatchlineComponent(t_patcherview* view, ViewTransform& transform, t_object* cord)
    : SelectableComponent(transform)
    , m_view(view)
    , m_cord(cord)
{
    getProperties().set("PatchlineComponent", true);
    setInterceptsMouseClicks(false, false);      // the canvas looks for cords itself
}

t_symbol* PatchlineComponent::getObjectType() const { return sym::patchline; }

t_rect PatchlineComponent::getUnzoomedBounds() const
{
    t_rect r {};
    object_method(m_cord, sym::getbounds, &r);
    return r;
}

// The cord draws from the corner of its bounds on, which lies between the pixels that the component begins with.
void PatchlineComponent::paintZoomed(juce::Graphics& g, const juce::AffineTransform& transform)
{
    t_rect r = getUnzoomedBounds();
    auto corner = m_transform.to_world(t_pt { r.x, r.y }) - juce::Point(ViewTransform::origin, ViewTransform::origin);
    auto place = juce::AffineTransform::translation(float(r.x), float(r.y)).followedBy(transform).translated(-corner.toFloat());
    PaintContext context(m_view, g, place, r.width, r.height);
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
