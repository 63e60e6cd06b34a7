#include "patcherview/components/cord_component.h"

#include <kiv/jpatchline.h>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "core/text/atom_text.h"
#include "graphics/drawing/convert.h"
#include "graphics/images/surface.h"
#include "patcher/cords/patchline.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/canvas/paint_context.h"
#include "patcherview/companions/cord_badge.h"
#include "ui/widgets/bubble.h"

PatchlineComponent::PatchlineComponent(PatcherComponent& canvas, t_jpatchline* cord)
    : SelectableComponent(canvas.transform)
    , m_canvas(canvas)
    , m_cord(cord)
{
    getProperties().set("PatchlineComponent", true);
    setInterceptsMouseClicks(false, false);      // the canvas looks for cords itself
}

PatchlineComponent::~PatchlineComponent()
{
    setComponentEffect(nullptr);
    m_watchpoint_display.deleteAndZero();
}

t_object* PatchlineComponent::getObject() const { return m_cord; }
t_symbol* PatchlineComponent::getObjectType() const { return sym::patchline; }
const juce::Path& PatchlineComponent::path() const { return m_cord->path()->path; }

t_rect PatchlineComponent::getUnzoomedBounds() const
{
    t_rect r {};
    jpatchline_getbounds(m_cord, &r);
    return r;
}

// The cord draws from the corner of its bounds on, which lies between the pixels that the component begins with.
void PatchlineComponent::paintZoomed(juce::Graphics& g, const juce::AffineTransform&)
{
    for (auto* end : { m_cord->box1, m_cord->box2 })
        if (is_leaving && end && !m_canvas.getComponentForObject(end))
            return;      // the cord goes with this box, which can no longer say where its ports are
    t_rect r = getUnzoomedBounds();
    auto place = juce::AffineTransform::translation(float(r.x), float(r.y)).followedBy(canvasToLocal());
    PaintContext context(m_canvas.view, g, place, r.width, r.height);
    m_cord->paint(m_canvas.view, isSelected() && !m_canvas.is_painting_to_image, m_highlight != nullptr);
}

int32_t PatchlineComponent::hitTestRect(juce::Rectangle<int> area) const
{
    if (getBounds().isEmpty() || !getBounds().intersects(area))
        return -1;
    if (area.contains(getBounds()))
        return 0;
    t_pt from = m_transform.to_canvas(area.getTopLeft().toFloat()), to = m_transform.to_canvas(area.getBottomRight().toFloat());
    t_atom corners[] { as_atom(from.x), as_atom(from.y), as_atom(to.x - from.x), as_atom(to.y - from.y) }, answer = as_atom(-1);
    m_cord->hit_test(sym::hittest, corners, &answer);
    return atom_getlong(&answer);
}

int32_t PatchlineComponent::hitTestPoint(juce::Point<int> place) const
{
    int side = std::max(1, juce::roundToInt(3 * m_transform.zoom()));
    return hitTestRect(juce::Rectangle(side, side).withCentre(place));
}

// ---- what hangs on the cord -----------------------------------------------------------------------------------------

void PatchlineComponent::selectionChanged(bool flag)
{
    SelectableComponent::selectionChanged(flag);
    if (flag)
        toFront(false);
}

void PatchlineComponent::shapeChanged()
{
    updateZoomedBounds();
    updateBadge();
    if (m_animation)
        m_animation->cordChanged();
}

void PatchlineComponent::setHilited(bool flag)
{
    if (flag == (m_highlight != nullptr))
        return;
    auto effect = flag ? std::make_unique<SoftShadow>() : nullptr;
    if (effect)
        effect->setShadowProperties({ juce::Colours::black, 3, {} });
    setComponentEffect(effect.get());
    m_highlight = std::move(effect);
}

void PatchlineComponent::updateBadge()
{
    if (!m_cord->wiretap && !m_cord->disabled) {
        m_watchpoint_display.deleteAndZero();
        return m_badge.reset();
    }
    if (!m_badge)
        m_badge = std::make_unique<PatchlineBadgeComponent>(*this);
    m_badge->showIn(m_canvas.layer(PatcherComponent::BADGES));
    m_badge->repaint();
}

void PatchlineComponent::showMessageAnimation()
{
    if (m_cord->pulsates && !m_animation)
        m_animation = std::make_unique<PatchlineMessageAnimation>(*this);
    if (m_animation)
        m_animation->start(m_cord->pulsates);
}

void PatchlineComponent::removeMessageAnimation() { m_animation.reset(); }

void PatchlineComponent::showWatchpointMessage()
{
    ReceivedAtoms message;
    if (!m_badge || !is_object(m_cord->wiretap) || !m_badge->isShowing()
        || object_attr_getvalueof(m_cord->wiretap, sym::lastmessage, &message.argc, &message.argv) != 0 || message.argc == 0)
        return;
    m_badge->repaint();
    if (!m_watchpoint_display)
        m_watchpoint_display = new PopupComponent(*m_badge);
    m_watchpoint_display->show(text_of(atoms_text({ message.argv, size_t(message.argc) }).c_str()));
}
