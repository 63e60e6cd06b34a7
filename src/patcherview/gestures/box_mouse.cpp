// The pointer on boxes: whether an event is for the box's object, and what it does to an unlocked patcher otherwise.
#include <kiv/jpatcher.h>
#include <kiv/preferences.h>

#include <cmath>

#include "core/messages/message_stack.h"
#include "patcherview/canvas/canvas_event.h"
#include "patcherview/companions/companions.h"
#include "patcherview/gestures/box_gesture.h"
#include "patcherview/gestures/cord_drag.h"
#include "patcherview/gestures/mouse.h"
#include "patcherview/hooks.h"

using Listener = PatcherComponentListener;
using SafeBox = juce::Component::SafePointer<BoxComponent>;

Hover CanvasMouse::partAt(BoxComponent& box, t_pt place) const
{
    constexpr CanvasPart parts[] { CanvasPart::NOTHING, CanvasPart::BOX, CanvasPart::INLET, CanvasPart::OUTLET };
    BoxPart part;
    int32_t port;
    jbox_hittest(box.box(), m_canvas.view, place.x, place.y, &part, &port);
    return { parts[int(part)], &box, port };
}

// ---- hovering -------------------------------------------------------------------------------------------------------

bool CanvasMouse::handleBoxMouseEnter()
{
    if (m_canvas.view->is_locked())
        return true;
    CanvasEvent event(m_canvas, EVENTVARIANT_MOUSE);
    m_canvas.notifyListeners(&Listener::boxEntered);
    return false;
}

bool CanvasMouse::handleBoxMouseExit()
{
    CanvasEvent event(m_canvas, EVENTVARIANT_MOUSE);
    if (!m_press.is_down)
        m_canvas.setHover({});
    return m_canvas.view->is_locked() || m_canvas.view->unlockedinteraction;
}

bool CanvasMouse::handleBoxMouseMove(const juce::MouseEvent& e, BoxComponent& box)
{
    CanvasEvent event(m_canvas, EVENTVARIANT_MOUSE);
    m_last_place = m_canvas.canvasPointOf(e);
    if (m_canvas.view->is_locked()) {
        m_canvas.setHover({});
        return true;
    }
    if (m_canvas.cord_drag->is_running()) {
        m_canvas.cord_drag->drag_cord_ends(m_last_place);
        return false;
    }
    auto hit = partAt(box, m_last_place);
    if (auto cord = hit.is_port() ? Hover() : cordAt(m_last_place); cord.component)
        hit = cord;
    m_canvas.setHover(hit);
    if (m_canvas.hover().part == CanvasPart::BOX)
        m_canvas.notifyListeners(&Listener::boxMouseMoved);
    if (m_canvas.hover().part == CanvasPart::BOX && !e.mods.isAnyModifierKeyDown() && !m_canvas.view->presentation)
        m_canvas.companions->show_box_companions(*m_canvas.hover().box(), m_last_place);
    else
        m_canvas.companions->remove_box_companions();
    return false;
}

// ---- the press ------------------------------------------------------------------------------------------------------

bool CanvasMouse::isForObject(BoxComponent& box, CanvasPart part)
{
    auto* view = m_canvas.view;
    if (part == CanvasPart::SIZING_HANDLE || m_canvas.cord_drag->is_running())
        return false;
    bool is_interacting = m_canvas.interactingBox() == &box && !partAt(box, m_press_place).is_port();
    if (!(view->is_locked() || m_press.modifiers.isCtrlDown() || is_interacting))
        return false;
    view->unlockedinteraction = 1;
    view->unlockedinteraction = partAt(box, m_press_place).part != CanvasPart::NOTHING;
    return view->unlockedinteraction;
}

void CanvasMouse::showQuickReference(BoxComponent& box)
{
    int32_t inlet = m_press.port, flags = m_press.modifiers.isAltDown() ? 3 : 0;
    auto* b = box.box();
    finishPress();      // the menu takes the mouse
    m_canvas.setHover({});
    if (m_canvas.getComponentForObject(b) && jpatcher_is_boxnamespace(m_canvas.patcher))
        patcherview_hooks.show_quickref(b, m_canvas.view, inlet, flags);
}

void CanvasMouse::pressPort(BoxComponent& box)
{
    bool is_outlet = m_press.part == CanvasPart::OUTLET;
    if (!is_outlet && m_press.modifiers.isRightButtonDown())
        return showQuickReference(box);
    auto* b = box.box();
    m_canvas.deselectAll();
    if ((preferences_getlong("segpatchcords") != 0) != m_press.modifiers.isShiftDown())
        m_canvas.cord_drag->start_new_cord(b, m_press.port, is_outlet, true, m_press_place);
    else
        m_press.has_pending_cord = true;
}

void CanvasMouse::pressBox(BoxComponent& box, bool may_edit)
{
    if (m_press.modifiers.isShiftDown()) {
        m_press.has_added_box = !box.isSelected();
        return m_canvas.selected_boxes.select(box);
    }
    auto* preference = m_canvas.view->presentation ? "selecttextonclick_presentation" : "selecttextonclick_patching";
    m_press.edits_on_release =
        may_edit && !m_press.modifiers.isAnyModifierKeyDown() && (box.isSelected() || preferences_getlong(preference));
    if (!box.isSelected())
        m_canvas.selectOnly(box);
}

// A sizing handle says which part it stands for; for the box's own component that is looked up.
bool CanvasMouse::handleBoxMouseDown(const juce::MouseEvent& e, BoxComponent& pressed, CanvasPart part, int32_t port)
{
    CanvasEvent event(m_canvas, EVENTVARIANT_MOUSE);
    SafeBox box(&pressed);
    beginPress(e);
    if (!box)
        return false;
    m_press.component = &pressed;
    if (box->box()->ignoreclick && (m_canvas.view->is_locked() || e.mods.isCtrlDown()))
        return false;
    if (m_canvas.interactingBox() != box)
        m_canvas.setInteractingBox(nullptr);
    bool is_for_object = isForObject(pressed, part);
    if (part != CanvasPart::SIZING_HANDLE && !(is_for_object && m_canvas.editingBox() == box))
        m_canvas.endEditingAnywhere();
    if (!box || is_for_object || m_canvas.view->is_locked())
        return box && is_for_object;

    Hover hit { part, box, port };
    if (part == CanvasPart::NOTHING) {
        m_canvas.companions->remove_box_companions();
        if (m_canvas.cord_drag->is_running()) {
            pressWithCord(e);
            return false;
        }
        hit = partAt(pressed, m_press_place);
        if (auto cord = hit.is_port() ? Hover() : cordAt(m_press_place); cord.component) {
            pressCord(cord);
            return false;
        }
    }
    m_press.part = hit.part;
    m_press.port = hit.index;
    m_canvas.setHover(hit);
    if (box && hit.is_port()) {
        pressPort(pressed);
    } else if (box && hit.part != CanvasPart::NOTHING) {
        m_canvas.notifyListeners(&Listener::boxMouseDown);
        pressBox(pressed, part == CanvasPart::NOTHING);
    }
    return false;
}

// ---- the drag -------------------------------------------------------------------------------------------------------

void CanvasMouse::dragBoxes(juce::ModifierKeys modifiers)
{
    constexpr double duplicating_distance = 4;      // in pixels
    auto& gesture = *m_canvas.box_gesture;
    t_pt offset { m_last_place.x - m_press_place.x, m_last_place.y - m_press_place.y };
    if (m_press.part == CanvasPart::SIZING_HANDLE) {
        auto* edited = m_canvas.editingBox();
        if (!gesture.is_resizing())
            gesture.start_resize_boxes(edited ? std::vector { edited->box() } : m_canvas.selectedBoxes(), Handle(m_press.port));
        return gesture.resize_boxes_by(offset, modifiers);
    }
    if (!gesture.is_moving() && !m_press.modifiers.isAltDown())
        gesture.start_move_selection(true);
    else if (!gesture.is_moving() && std::hypot(offset.x, offset.y) * m_canvas.transform.zoom() >= duplicating_distance)
        gesture.start_move_copies();
    gesture.move_boxes_by(offset, modifiers);
}

bool CanvasMouse::handleBoxMouseDrag(const juce::MouseEvent& e)
{
    CanvasEvent event(m_canvas, EVENTVARIANT_MOUSE);
    if (m_canvas.view->unlockedinteraction)
        return !m_canvas.isCurrentlyBlockedByAnotherModalComponent();
    t_pt from = m_last_place;
    auto modifiers = e.mods;
    if (!dragTo(e))
        return false;
    auto& cords = *m_canvas.cord_drag;
    if (std::exchange(m_press.has_pending_cord, false) && m_press.component) {
        auto* b = as_box(m_press.component->getObject());
        cords.start_new_cord(b, m_press.port, m_press.part == CanvasPart::OUTLET, false, m_last_place);
    } else if (cords.is_running()) {
        cords.drag_cord_ends(m_last_place);
    } else if (m_press.drags_segment) {
        dragSegment(from);
    } else if (m_press.component && (m_press.part == CanvasPart::BOX || m_press.part == CanvasPart::SIZING_HANDLE)) {
        dragBoxes(modifiers);
    }
    return false;
}

// ---- the release ----------------------------------------------------------------------------------------------------

// A press and a release on a box's body, with no drag between them.
void CanvasMouse::clickBox(BoxComponent& clicked)
{
    auto press = m_press;
    SafeBox box(&clicked);
    if (press.modifiers.isShiftDown()) {
        if (!press.has_added_box)
            m_canvas.selected_boxes.deselect(clicked);
    } else if (!press.modifiers.isAltDown() && !press.modifiers.isRightButtonDown()) {
        if (press.edits_on_release && !msg_stack_isactive() && clicked.beginEditing(nullptr))
            m_canvas.deselectAll();
        else if (box)
            m_canvas.selectOnly(clicked);
    }
}

bool CanvasMouse::handleBoxMouseUp(const juce::MouseEvent& e)
{
    CanvasEvent event(m_canvas, EVENTVARIANT_MOUSE);
    auto& cords = *m_canvas.cord_drag;
    bool is_for_object = m_canvas.view->unlockedinteraction, was_editing = m_press.is_down && !is_for_object;
    auto* box = was_editing ? dynamic_cast<BoxComponent*>(m_press.component.getComponent()) : nullptr;
    if (was_editing && cords.is_running()) {
        releaseCord(e);
    } else if (box && m_press.part == CanvasPart::BOX && !m_canvas.box_gesture->is_running()) {
        clickBox(*box);
    } else if (box && m_press.part == CanvasPart::INLET && !m_press.has_moved) {
        showQuickReference(*box);
    }
    finishPress();
    if (was_editing && !cords.is_running())
        m_canvas.notifyListeners(&Listener::boxMouseUp);
    return is_for_object;
}
