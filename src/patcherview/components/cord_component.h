// One patch cord on the canvas. The cord itself says where it runs, draws itself and tells what of it is hit.
#pragma once

#include "patcherview/components/selectable.h"
#include "patcherview/view/view.h"

class PatchlineComponent : public SelectableComponent {
public:
    PatchlineComponent(t_patcherview* view, ViewTransform& transform, t_object* cord);

    void paintZoomed(juce::Graphics& g, const juce::AffineTransform& transform) override;
    t_rect getUnzoomedBounds() const override;
    t_object* getObject() const override { return m_cord; }
    t_symbol* getObjectType() const override;

    // The segment in a rectangle of the layer's pixels, or -1. A whole cord within it is 0.
    int32_t segmentIn(juce::Rectangle<int> area) const;
    int32_t segmentAt(juce::Point<int> place) const;

private:
    t_patcherview* m_view;
    t_object* m_cord;
};
