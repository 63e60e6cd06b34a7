// The canvas of one view: a component for each box and cord of the patcher, on layers of a world that lies in a viewport. It
// changes only when the view is told that the patcher has changed, or when it is scrolled and zoomed. Locked, the cords lie
// under the boxes; unlocked, over them.
#pragma once

#include <kiv/queue.h>

#include <unordered_map>

#include "patcherview/canvas/content.h"
#include "patcherview/canvas/layer.h"
#include "patcherview/canvas/viewport.h"
#include "patcherview/components/box_component.h"
#include "patcherview/components/cord_component.h"
#include "patcherview/view/view.h"
#include "ui/widgets/scroll_bars.h"

class PatcherComponent : public juce::Component {
private:
    juce::Component m_world;

public:
    explicit PatcherComponent(t_patcherview* view);
    ~PatcherComponent() override;

    t_patcherview* const view;
    t_jpatcher* const patcher;
    ViewTransform transform { m_world };

    // ---- boxes and cords --------------------------------------------------------------------------------------------
    void addBox(t_jbox* b);
    void removeBox(t_jbox* b);
    void addCord(t_object* cord);
    void removeCord(t_object* cord);
    void removeAll();                                // before the view goes, since boxes may still ask it for things
    void boxChanged(t_symbol* what, t_jbox* b);      // as the patcher tells it
    void cordChanged(t_symbol* what, t_object* cord);
    BoxComponent* getComponentForObject(t_object* box) const;
    PatchlineComponent* getComponentForPatchline(t_object* cord) const;
    void updateEditMode();      // after the view was locked, unlocked or shows the presentation
    void updateBackgroundLock();

    // ---- geometry (layout.cpp) --------------------------------------------------------------------------------
    void requestLayout() { qelem_set(m_layout_request); }
    void updateLayout();
    void setZoom(double zoom);
    void scrollToCanvasPoint(t_pt p, bool is_animated);
    void scrollToShowRect(t_rect r, bool is_animated);
    t_rect visibleArea() const;      // in canvas units
    t_rect wholeArea() const;        // all that can be scrolled over
    void fitInView(t_rect r);
    void applyScrollBars();
    juce::Point<int> canvasToComponentPoint(t_pt p, const juce::Component& target) const;
    t_pt componentToCanvasPoint(juce::Point<float> p, const juce::Component& source) const;
    juce::Image paintToImage(t_rect area);      // all of the content when the area is empty
    void visibleAreaChanged();

    // ---- the mouse: whether the box's object gets the event; otherwise it edits the patcher -------------------------
    bool handleBoxMouseDown(const juce::MouseEvent& e, BoxComponent& box);
    bool handleBoxMouseDrag(const juce::MouseEvent& e, BoxComponent& box);
    bool handleBoxMouseUp(const juce::MouseEvent& e, BoxComponent& box);
    bool handleBoxMouseMove(const juce::MouseEvent&, BoxComponent&) { return view->is_locked(); }
    bool handleBoxMouseEnter(const juce::MouseEvent&, BoxComponent&) { return view->is_locked(); }
    bool handleBoxMouseExit(const juce::MouseEvent&, BoxComponent&) { return view->is_locked() || view->unlockedinteraction; }

    // ---- keys that no box has taken (keys.cpp) ----------------------------------------------------------------
    bool handleKey(const juce::KeyPress& key);      // true when somebody used it
    void handleKeyState();
    void focusOfChildComponentChanged(FocusChangeType) override;

    bool is_painting_to_image = false;
    PatcherContentComponent content { *this };

    void paint(juce::Graphics& g) override;
    void resized() override;
    void focusGained(FocusChangeType) override { content.grabKeyboardFocus(); }

private:
    // From back to front.
    enum Layer { BACKGROUND_BOXES, BOXES, CORDS, COMPANIONS, BADGES, PRESENTATION, LAYER_COUNT };

    void placeBox(BoxComponent& c);
    void showCord(PatchlineComponent& c);
    void refreshCordsOf(t_jbox* b);
    void orderLayers();
    t_rect boundsOfContents() const;
    void cacheCords();
    void retire(std::unique_ptr<juce::Component> c);
    void releaseKeys(bool (*is_released)(const juce::KeyPress& key));

    PatcherViewport m_viewport { *this };
    DynamicScrollBarManager m_scroll_bars { m_viewport };
    PatcherLayerComponent m_layers[LAYER_COUNT];
    std::unordered_map<t_object*, std::unique_ptr<BoxComponent>> m_boxes;
    std::unordered_map<t_object*, std::unique_ptr<PatchlineComponent>> m_cords;
    std::vector<std::unique_ptr<juce::Component>> m_retired;      // taken away while the canvas was painted
    t_qelem* m_layout_request;
};
