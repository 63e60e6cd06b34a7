// What the pointer does on a canvas: it hovers, selects, and starts and drives the gestures. Events come from the content, which
// also gets those over cords, and from the components of boxes and handles. Every press is finished exactly once: by its release,
// or soon after the component that would have heard the release has gone.
#pragma once

#include <memory>

#include "patcherview/canvas/canvas.h"
#include "patcherview/editing/editing_in.h"
#include "patcherview/gestures/sizing.h"

class OpeningAreaDrag;
class RubberBand;

class CanvasMouse : private juce::ComponentListener {
public:
    explicit CanvasMouse(PatcherComponent& canvas);
    ~CanvasMouse() override;

    // ---- events of the content (mouse.cpp) --------------------------------------------------------------------------
    void mouseMove(const juce::MouseEvent& e);
    void mouseDown(const juce::MouseEvent& e);
    void mouseDrag(const juce::MouseEvent& e);
    void mouseUp(const juce::MouseEvent& e);
    void reportToOuterPatcher(bool has_entered);

    // ---- events of boxes (box_mouse.cpp): true when the event is for the box's object, false when it edited ---------
    bool handleBoxMouseDown(
        const juce::MouseEvent& e, BoxComponent& box, CanvasPart part = CanvasPart::NOTHING, int32_t port = 0);
    bool handleBoxMouseDrag(const juce::MouseEvent& e);
    bool handleBoxMouseUp(const juce::MouseEvent& e);
    bool handleBoxMouseMove(const juce::MouseEvent& e, BoxComponent& box);
    bool handleBoxMouseEnter();
    bool handleBoxMouseExit();
    Hover partAt(BoxComponent& box, t_pt place) const;

    // For a companion that drives a gesture by itself, and so finishes the press as well.
    void beginPress(const juce::MouseEvent& e);
    void finishPress();
    void finishPressSoon() { qelem_set(m_finish_request); }      // where the patcher can't be edited at once

    void abandon();      // finishes the press, and cancels a cord that hangs on the pointer
    void forget(SelectableComponent& c);
    void noteSelectionChange() { m_press.has_changed_selection = true; }

    bool isButtonDown() const { return m_press.is_down; }
    t_pt pressPlace() const { return m_press_place; }      // in canvas units, as is the next
    t_pt lastPlace() const { return m_last_place; }
    juce::Rectangle<int> bandArea() const;      // in the content; empty without a rubber band

private:
    struct Press {
        bool is_down = false;
        CanvasPart part = CanvasPart::NOTHING;
        int32_t port = 0;      // or the segment, or the sizing handle
        juce::Component::SafePointer<SelectableComponent> component;
        juce::Component::SafePointer<juce::Component> receiver;      // of the events, which may be a handle or the content
        juce::ModifierKeys modifiers;
        bool edits_on_release = false;
        bool has_added_box = false;      // to the selection, with Shift
        bool has_changed_selection = false;
        bool has_pending_cord = false;      // which the first drag makes
        bool has_moved = false;
        bool drags_segment = false;
    };

    void componentBeingDeleted(juce::Component&) override { finishPressSoon(); }
    Hover cordAt(t_pt place) const;
    bool dragTo(const juce::MouseEvent& e);
    void releaseCord(const juce::MouseEvent& e);
    void pressWithCord(const juce::MouseEvent& e);
    void pressCord(Hover cord);
    void dragSegment(t_pt from);
    bool isDoubleClick(const juce::MouseEvent& e) const;

    bool isForObject(BoxComponent& box, CanvasPart part);
    void pressPort(BoxComponent& box);
    void pressBox(BoxComponent& box, bool may_edit);
    void dragBoxes(juce::ModifierKeys modifiers);
    void clickBox(BoxComponent& box);
    void showQuickReference(BoxComponent& box);

    PatcherComponent& m_canvas;
    Press m_press;
    CanvasPart m_previous_part = CanvasPart::NOTHING;
    t_pt m_press_place {}, m_last_place {};
    GestureTransaction m_transaction;
    std::unique_ptr<RubberBand> m_band;
    std::unique_ptr<OpeningAreaDrag> m_opening_area_drag;
    t_qelem* m_finish_request;
};
