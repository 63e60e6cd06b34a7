// The canvas of one view: a component for each box and cord of the patcher, on layers of a world that lies in a viewport. It
// changes only when the view is told that the patcher has changed, or when it is scrolled and zoomed. Locked, the cords lie
// under the boxes; unlocked, over them. It keeps the selection and what the pointer is over; the gestures (patcherview/gestures),
// the feedback (patcherview/listeners) and the handles and buttons (patcherview/companions) are classes of their own.
#pragma once

#include <kiv/queue.h>

#include <memory>
#include <unordered_map>
#include <vector>

#include "patcherview/canvas/content.h"
#include "patcherview/canvas/layer.h"
#include "patcherview/canvas/listener.h"
#include "patcherview/canvas/selection.h"
#include "patcherview/canvas/viewport.h"
#include "patcherview/components/box_component.h"
#include "patcherview/components/cord_component.h"
#include "patcherview/view/view.h"
#include "ui/widgets/scroll_bars.h"

class BoxGesture;
class CanvasMouse;
class Companions;
class CordDrag;

// What the pointer is over, or what a press has landed on.
enum class CanvasPart { NOTHING, BOX, INLET, OUTLET, SIZING_HANDLE, CORD, LOCKED_CORD };

struct Hover {
    CanvasPart part = CanvasPart::NOTHING;
    SelectableComponent* component = nullptr;
    int32_t index = 0;      // of the inlet, the outlet, or the cord's segment

    BoxComponent* box() const { return dynamic_cast<BoxComponent*>(component); }
    PatchlineComponent* cord() const { return dynamic_cast<PatchlineComponent*>(component); }
    bool is_port() const { return part == CanvasPart::INLET || part == CanvasPart::OUTLET; }
    bool operator==(const Hover&) const = default;
};

class PatcherComponent : public juce::Component {
private:
    juce::Component m_world;

public:
    explicit PatcherComponent(t_patcherview* view);
    ~PatcherComponent() override;
    static void close(std::unique_ptr<PatcherComponent>& canvas);      // see canvas_event.h
    bool isClosed() const { return m_is_closed; }

    t_patcherview* const view;
    t_jpatcher* const patcher;
    ViewTransform transform { m_world };

    // From back to front.
    enum Layer { BACKGROUND_BOXES, BOXES, CORDS, COMPANIONS, BADGES, PRESENTATION, LAYER_COUNT };
    PatcherLayerComponent& layer(Layer which) { return m_layers[which]; }

    // ---- boxes and cords --------------------------------------------------------------------------------------------
    void addBox(t_jbox* b);
    void removeBox(t_jbox* b);
    void addCord(t_object* cord);
    void removeCord(t_object* cord);
    void boxChanged(t_symbol* what, t_jbox* b);      // as the patcher tells it
    void cordChanged(t_symbol* what, t_object* cord);
    BoxComponent* getComponentForObject(t_object* box) const;
    PatchlineComponent* getComponentForPatchline(t_object* cord) const;
    SelectableComponent* findComponent(const t_atom& atom) const;      // of an object, a reference, or a box's id
    void updateEditMode(bool is_animated = false);      // after the view was locked, unlocked or shows the presentation
    void updateBackgroundLock();
    void countChange();      // after many changes between two paints, everything is repainted as one area

    // ---- the selection, the pointer and typing (editing_state.cpp) --------------------------------------------------
    SelectedComponentSet selected_boxes { *this, sym::selectedboxes };
    SelectedComponentSet selected_cords { *this, sym::selectedlines };
    SelectedComponentSet& selectionFor(const SelectableComponent& c);
    std::vector<t_jbox*> selectedBoxes() const;
    void deselectAll();
    void selectOnly(SelectableComponent& c);
    void selectionChanged(t_symbol* attribute);
    juce::Colour selectionColour(bool is_active) const;

    const Hover& hover() const { return m_hover; }
    void setHover(Hover hover);
    void addListener(std::unique_ptr<PatcherComponentListener> listener) { m_listeners.push_back(std::move(listener)); }
    template<class... Parameters, class... Values>
    void notifyListeners(void (PatcherComponentListener::*operation)(PatcherComponent&, Parameters...), Values&&... values)
    {
        for (size_t i = m_listeners.size(); i-- > 0;)
            (*m_listeners[i].*operation)(*this, values...);
    }

    BoxComponent* interactingBox() const { return m_interacting_box; }      // its object gets the mouse though unlocked
    void setInteractingBox(BoxComponent* c);
    BoxComponent* editingBox() const { return m_editing_box; }      // its text is being edited
    void setEditingBox(BoxComponent* c);
    BoxComponent* endEditingBox();      // returns the edited box's component, which the edit may have made anew
    void endEditingAnywhere();          // also in the canvases around and inside this one
    void beginEditingWithKey(t_jbox* b, const char* text);

    // ---- geometry (layout.cpp) --------------------------------------------------------------------------------
    void requestLayout() { qelem_set(m_layout_request); }
    void updateLayout();      // does nothing while boxes are moved or resized
    void setZoom(double zoom);
    void scrollToCanvasPoint(t_pt p, bool is_animated);
    void scrollToShowRect(t_rect r, bool is_animated);
    void scrollToShowSelection(bool is_animated);
    void scrollTowards(const juce::MouseEvent& e);      // a step, when a drag has left the visible area
    t_rect visibleArea() const;                         // in canvas units
    t_rect wholeArea() const;                           // all that can be scrolled over
    void fitInView(t_rect r);
    void applyScrollBars();
    juce::Point<int> canvasToComponentPoint(t_pt p, const juce::Component& target) const;
    t_pt componentToCanvasPoint(juce::Point<float> p, const juce::Component& source) const;
    t_pt canvasPointOf(const juce::MouseEvent& e) const { return componentToCanvasPoint(e.position, *e.eventComponent); }
    juce::Rectangle<int> canvasToScreen(t_rect r) const;
    juce::Image paintToImage(t_rect area);      // all of the content when the area is empty
    void visibleAreaChanged();

    // ---- keys that no box has taken (keys.cpp) ----------------------------------------------------------------
    bool handleKey(const juce::KeyPress& key);      // true when somebody used it
    void handleKeyState();
    void focusOfChildComponentChanged(FocusChangeType) override;

    bool is_painting_to_image = false;
    bool is_drag_active = false;      // something is dragged over the view, which shows a frame for it
    PatcherContentComponent content { *this };
    std::unique_ptr<CanvasMouse> mouse;
    std::unique_ptr<BoxGesture> box_gesture;
    std::unique_ptr<CordDrag> cord_drag;
    std::unique_ptr<Companions> companions;

    void paint(juce::Graphics& g) override;
    void paintOverChildren(juce::Graphics&) override { m_changes = 0; }
    void resized() override;
    void visibilityChanged() override;
    void lookAndFeelChanged() override;
    void focusGained(FocusChangeType) override { content.grabKeyboardFocus(); }

private:
    friend class CanvasEvent;

    void removeAll();
    void pruneSelection();
    void forget(SelectableComponent& c);
    void setShown(SelectableComponent& c, bool is_shown);
    bool isWorthFading(const juce::Component& c) const;
    PatcherComponent& outermost();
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
    int m_changes = 0;      // since the last paint

    std::vector<std::unique_ptr<PatcherComponentListener>> m_listeners;
    Hover m_hover;
    SafePointer<BoxComponent> m_interacting_box, m_editing_box;
    SafePointer<PatcherComponent> m_editing_canvas;      // in the outermost canvas: the one that holds the editor

    int m_events = 0;      // open CanvasEvent scopes
    bool m_is_closed = false;
    std::unique_ptr<PatcherComponent> m_self;      // from the closing to the end of those scopes
};
