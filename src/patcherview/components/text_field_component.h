// The text of a box. The text field object paints it; while it is edited, an editor stands in this component.
#pragma once

#include "patcherview/canvas/zoomable.h"
#include "patcherview/view/view.h"

class BoxComponent;

class TextfieldComponent : public ZoomableComponent {
public:
    TextfieldComponent(BoxComponent& box, ViewTransform& transform, t_patcherview* view);

    t_rect getUnzoomedBounds() const override;
    void paintZoomed(juce::Graphics& g, const juce::AffineTransform& transform) override;

    bool beginEditing(const juce::KeyPress*) { return false; }
    void endEditing() { }
    void setEditText(const char*) { }

private:
    BoxComponent& m_box;
    t_patcherview* m_view;
};
