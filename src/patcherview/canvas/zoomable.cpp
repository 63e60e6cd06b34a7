#include "patcherview/canvas/zoomable.h"

#include "graphics/drawing/convert.h"
#include "ui/windows/assume_showing.h"

void ViewTransform::set_zoom(double zoom)
{
    m_zoom = zoom;
    m_transform = juce::AffineTransform::scale(static_cast<float>(zoom));
    m_inverse = m_transform.inverted();
}

juce::Point<int> ViewTransform::to_world(t_pt p) const
{
    auto pixel = [&](double x) {
        return jgraphics_round(std::clamp(m_transform.mat00 * x, -double(origin), double(origin))) + origin;
    };
    return { pixel(p.x), pixel(p.y) };
}

juce::Rectangle<int> ViewTransform::to_world(t_rect r) const
{
    return { to_world(t_pt { r.x, r.y }), to_world(t_pt { r.x + r.width, r.y + r.height }) };
}

t_pt ViewTransform::to_canvas(juce::Point<float> pixel) const
{
    pixel -= { float(origin), float(origin) };
    return { double(pixel.x) * m_inverse.mat00, double(pixel.y) * m_inverse.mat11 };
}

ZoomableComponent::ZoomableComponent(ViewTransform& transform)
    : m_transform(transform)
{
    getProperties().set("ZoomableComponent", true);
}

ZoomableComponent::~ZoomableComponent() { deleteAllChildren(); }

void ZoomableComponent::updateZoomedBounds()
{
    AssumeShowing assumed;
    auto area = m_transform.to_world(getUnzoomedBounds());
    auto* parent = getParentComponent();
    auto& animator = m_transform.animator;
    if (parent && animator.isAnimating() && animator.isAnimating(parent))      // keeps its place in the parent on the way
        return setBounds(area - animator.getComponentDestination(parent).getPosition());
    auto place = [&](juce::Point<int> p) {
        return parent ? parent->getLocalPoint(&m_transform.world(), p) : m_transform.world().localPointToGlobal(p);
    };
    juce::Rectangle<int> bounds(place(area.getTopLeft()), place(area.getBottomRight()));
    if (isVisible() && m_transform.animation_time > 0 && bounds != getBounds())
        return animator.animateComponent(this, bounds, 1, m_transform.animation_time, false, 1, 1);
    if (animator.isAnimating())
        animator.cancelAnimation(this, true);
    setBounds(bounds);
}

void ZoomableComponent::showIn(juce::Component& layer)
{
    AssumeShowing assumed;
    layer.addAndMakeVisible(this);
    updateZoomedBounds();
}

juce::AffineTransform ZoomableComponent::canvasToLocal() const
{
    auto corner = juce::Point(ViewTransform::origin, ViewTransform::origin) - getPosition();
    return m_transform.transform().translated(corner.toFloat());
}

void ZoomableComponent::updateZoomRecursive(juce::Component* c)
{
    if (auto* zoomable = dynamic_cast<ZoomableComponent*>(c))
        zoomable->updateZoomedBounds();
    for (int i = c->getNumChildComponents(); --i >= 0;)
        updateZoomRecursive(c->getChildComponent(i));
}
