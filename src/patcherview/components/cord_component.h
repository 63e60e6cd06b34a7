// One patch cord on the canvas. The cord itself says where it runs, draws itself and knows what of it is hit; the component adds
// the highlight and owns what hangs on the cord: its badge, the dot of a held message, and its watchpoint's bubble.
#pragma once

#include <memory>

#include "patcherview/components/selectable.h"
#include "patcherview/view/view.h"
#include "ui/widgets/soft_shadow.h"

class PatchlineBadgeComponent;
class PatchlineMessageAnimation;
class PopupComponent;

class PatchlineComponent : public SelectableComponent {
public:
    PatchlineComponent(PatcherComponent& canvas, t_jpatchline* cord);
    ~PatchlineComponent() override;

    void paintZoomed(juce::Graphics& g, const juce::AffineTransform& transform) override;
    t_rect getUnzoomedBounds() const override;
    t_object* getObject() const override;
    t_symbol* getObjectType() const override;
    void selectionChanged(bool flag) override;
    t_jpatchline* cord() const { return m_cord; }
    PatcherComponent& canvas() const { return m_canvas; }
    const juce::Path& path() const;      // in canvas units; valid until the cord changes

    // The segment in a rectangle of the layer's pixels, or -1. A whole cord within it is 0.
    int32_t hitTestRect(juce::Rectangle<int> area) const;
    int32_t hitTestPoint(juce::Point<int> place) const;

    void shapeChanged();
    void setHilited(bool flag);
    void updateBadge();
    void showMessageAnimation();
    void showWatchpointMessage();
    PatchlineBadgeComponent* badge() const { return m_badge.get(); }
    void removeMessageAnimation();

private:
    PatcherComponent& m_canvas;
    t_jpatchline* m_cord;
    std::unique_ptr<SoftShadow> m_highlight;      // while it is highlighted
    std::unique_ptr<PatchlineBadgeComponent> m_badge;
    std::unique_ptr<PatchlineMessageAnimation> m_animation;
    SafePointer<PopupComponent> m_watchpoint_display;      // which removes itself after a while
};
