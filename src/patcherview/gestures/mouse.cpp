// The pointer on the empty canvas and on cords, and what all presses share.
#include "patcherview/gestures/mouse.h"

#include <kiv/jpatcher.h>

#include "app/menus/to_command_target.h"
#include "app/services/clues.h"
#include "core/atoms/known_symbols.h"
#include "patcher/cords/patchline.h"
#include "patcherview/canvas/canvas_event.h"
#include "patcherview/companions/companions.h"
#include "patcherview/companions/cord_handle.h"
#include "patcherview/components/box_clue.h"
#include "patcherview/gestures/box_gesture.h"
#include "patcherview/gestures/cord_drag.h"
#include "patcherview/gestures/opening_area_drag.h"
#include "patcherview/gestures/rubber_band.h"
#include "patcherview/view/editing_messages.h"

using Listener = PatcherComponentListener;

CanvasMouse::CanvasMouse(PatcherComponent& canvas)
    : m_canvas(canvas)
    , m_transaction(canvas.view)
    , m_finish_request(qelem_new(this, [](void* mouse) { static_cast<CanvasMouse*>(mouse)->finishPress(); }))
{
}

CanvasMouse::~CanvasMouse() { qelem_free(m_finish_request); }

juce::Rectangle<int> CanvasMouse::bandArea() const { return m_band ? m_band->area() : juce::Rectangle<int>(); }

// ---- presses --------------------------------------------------------------------------------------------------------

void CanvasMouse::beginPress(const juce::MouseEvent& e)
{
    t_pt place = m_canvas.canvasPointOf(e);
    juce::Component::SafePointer<juce::Component> receiver(e.eventComponent);
    finishPress();
    if ((m_press.receiver = receiver))
        receiver->addComponentListener(this);
    m_press.is_down = true;
    m_press.modifiers = e.mods;
    m_press_place = m_last_place = place;
    object_notify(m_canvas.view, sym::startdrag, nullptr);
}

void CanvasMouse::finishPress()
{
    CanvasEvent event(m_canvas, EVENTVARIANT_MOUSE);
    auto& cords = *m_canvas.cord_drag;
    qelem_unset(m_finish_request);
    auto press = std::exchange(m_press, {});
    if (press.receiver)
        press.receiver->removeComponentListener(this);
    if (cords.is_running() && (cords.is_broken() || !cords.is_segmented()))
        cords.end_cord_drag();
    if (!press.is_down)
        return;
    m_previous_part = press.part;
    m_band.reset();
    m_opening_area_drag.reset();
    m_transaction.close();
    m_canvas.box_gesture->end_resize_boxes();
    m_canvas.box_gesture->end_move_boxes();
    m_canvas.view->unlockedinteraction = 0;
    object_notify(m_canvas.view, sym::enddrag, nullptr);
}

void CanvasMouse::abandon()
{
    if (m_canvas.cord_drag->is_running())
        m_canvas.cord_drag->end_cord_drag();
    finishPress();
}

// A press on a cord goes on without the cord: the content, or a handle, hears the release.
void CanvasMouse::forget(SelectableComponent& c)
{
    if (m_press.component != &c)
        return;
    m_press.component = nullptr;
    if (m_press.part != CanvasPart::CORD)
        finishPressSoon();
}

// Scrolls when the pointer has left the visible area; false when the drag has nothing more to do.
bool CanvasMouse::dragTo(const juce::MouseEvent& e)
{
    if (!m_press.is_down || m_canvas.view->is_locked() || m_canvas.isCurrentlyBlockedByAnotherModalComponent())
        return false;
    t_pt place = m_canvas.canvasPointOf(e);
    m_canvas.scrollTowards(e);
    t_pt last = std::exchange(m_last_place, place);
    bool has_moved = place.x != last.x || place.y != last.y;
    m_press.has_moved |= has_moved;
    return has_moved;
}

// ---- cords ----------------------------------------------------------------------------------------------------------

// Where cords cross, a selected one is meant.
Hover CanvasMouse::cordAt(t_pt place) const
{
    auto part = m_canvas.view->is_locked() ? CanvasPart::LOCKED_CORD : CanvasPart::CORD;
    if (auto* handle = m_canvas.companions->active_cord_handle(); handle && handle->cord())
        return { part, handle->cord() };
    auto pixel = m_canvas.transform.to_world(place);
    Hover found;
    for (auto* child : m_canvas.layer(PatcherComponent::CORDS).getChildren()) {
        auto* c = child->isVisible() && child->getBounds().contains(pixel) ? dynamic_cast<PatchlineComponent*>(child) : nullptr;
        int32_t segment = c && (!found.component || c->isSelected()) ? c->hitTestPoint(pixel) : -1;
        if (segment >= 0)
            found = { part, c, segment };
    }
    return found;
}

void CanvasMouse::pressCord(Hover hit)
{
    auto& c = *hit.cord();
    auto* l = c.cord();
    m_press.part = CanvasPart::CORD;
    m_press.port = hit.index;
    m_press.component = &c;
    m_canvas.notifyListeners(&Listener::patchlineMouseDown);
    if (m_press.modifiers.isCtrlDown() && hit.index > 0) {
        if (EditingIn editing(m_canvas.view); editing.controller)
            editing.controller->remove_segment(l, hit.index - 1);
    } else if (m_press.modifiers.isShiftDown()) {
        m_canvas.selected_cords.set_selected(c, !c.isSelected());
    } else {
        m_press.drags_segment =
            !m_press.modifiers.isRightButtonDown() && hit.index >= 1 && size_t(hit.index) < l->midpoints.size();
        if (!c.isSelected())
            m_canvas.selectOnly(c);
    }
}

// A vertical segment moves only sideways, a horizontal one only up and down.
void CanvasMouse::dragSegment(t_pt from)
{
    auto* l = m_press.component ? static_cast<t_jpatchline*>(m_press.component->getObject()) : nullptr;
    int32_t last = m_press.port;
    EditingIn editing(m_canvas.view);
    if (!l || size_t(last) >= l->midpoints.size() || !editing.controller)
        return;
    t_pt a = l->midpoints[last - 1], b = l->midpoints[last];
    double dx = a.y == b.y && a.x != b.x ? 0 : m_last_place.x - from.x,
           dy = a.x == b.x && a.y != b.y ? 0 : m_last_place.y - from.y;
    bool is_first_step = from.x == m_press_place.x && from.y == m_press_place.y;
    m_transaction.open(transaction_label(sym::movesegment));
    editing.controller->move_segment(l, is_first_step, last - 1, dx, dy);
    editing.controller->move_segment(l, false, last, dx, dy);
}

// A press while a segmented cord hangs on the pointer.
void CanvasMouse::pressWithCord(const juce::MouseEvent& e)
{
    auto& cords = *m_canvas.cord_drag;
    if (e.mods.isCtrlDown())
        return cords.end_cord_drag();
    if (e.mods.isAltDown())
        return cords.remove_corner();
    cords.drag_cord_ends(m_last_place);
    if (m_canvas.hover().is_port())
        cords.complete_connection(e.mods.isShiftDown());
    else
        cords.add_corner(m_last_place);
}

void CanvasMouse::releaseCord(const juce::MouseEvent& e)
{
    auto& cords = *m_canvas.cord_drag;
    if (e.mods.isCtrlDown())
        cords.end_cord_drag();
    else if (!cords.is_segmented())
        cords.complete_connection(e.mods.isShiftDown());
}

// ---- events of the content ------------------------------------------------------------------------------------------

void CanvasMouse::mouseMove(const juce::MouseEvent& e)
{
    CanvasEvent event(m_canvas, EVENTVARIANT_MOUSE);
    m_last_place = m_canvas.canvasPointOf(e);
    m_canvas.companions->remove_box_companions();
    if (m_canvas.cord_drag->is_running())
        return m_canvas.cord_drag->drag_cord_ends(m_last_place);
    m_canvas.setHover(cordAt(m_last_place));
    if (m_canvas.view->is_locked())
        return;
    if (m_canvas.hover().cord())
        m_canvas.notifyListeners(&Listener::patchlineMouseMoved);
    else
        m_canvas.content.setMouseCursor(OpeningAreaDrag(m_canvas.view, m_last_place).cursor());
}

void CanvasMouse::mouseDown(const juce::MouseEvent& e)
{
    CanvasEvent event(m_canvas, EVENTVARIANT_MOUSE);
    if (m_canvas.view->is_locked()) {
        m_press_place = m_last_place = m_canvas.canvasPointOf(e);
        return m_canvas.endEditingAnywhere();
    }
    beginPress(e);
    m_canvas.endEditingAnywhere();
    if (m_canvas.content.isShowing())
        m_canvas.content.grabKeyboardFocus();
    m_canvas.setInteractingBox(nullptr);
    if (m_canvas.cord_drag->is_running()) {
        m_press.part = CanvasPart::CORD;
        return pressWithCord(e);
    }
    bool keeps_selection = e.mods.isShiftDown() || e.mods.isRightButtonDown();
    if (!keeps_selection)
        m_canvas.selected_boxes.deselect_all();
    if (auto hit = cordAt(m_last_place); hit.component)
        pressCord(hit);
    else if (OpeningAreaDrag edges(m_canvas.view, m_last_place); edges.is_on_edge())
        m_opening_area_drag = std::make_unique<OpeningAreaDrag>(edges);
    else if (!keeps_selection)
        m_canvas.selected_cords.deselect_all();
}

void CanvasMouse::mouseDrag(const juce::MouseEvent& e)
{
    CanvasEvent event(m_canvas, EVENTVARIANT_MOUSE);
    t_pt from = m_last_place;
    auto modifiers = e.mods;
    if (!dragTo(e))
        return;
    auto* handle = m_canvas.companions->active_cord_handle();
    if (m_canvas.cord_drag->is_running()) {
        m_canvas.cord_drag->drag_cord_ends(m_last_place);
    } else if (m_press.drags_segment) {
        dragSegment(from);
    } else if (m_press.part == CanvasPart::CORD) {
        if (handle && handle->cord() && handle->cord() == std::exchange(m_press.component, nullptr).getComponent())
            m_canvas.cord_drag->start_connection_drag(*handle, m_last_place, m_press.modifiers.isAltDown());
    } else if (m_opening_area_drag) {
        m_opening_area_drag->drag_by({ m_last_place.x - m_press_place.x, m_last_place.y - m_press_place.y }, m_transaction);
    } else {
        if (!m_band)
            m_band = std::make_unique<RubberBand>(m_canvas, m_press_place);
        m_band->drag_to(m_last_place, modifiers);
    }
}

bool CanvasMouse::isDoubleClick(const juce::MouseEvent& e) const
{
    return e.getNumberOfClicks() == 2 && e.getLengthOfMousePress() < juce::MouseEvent::getDoubleClickTimeout() && !m_band
        && !e.mods.isAnyModifierKeyDown() && m_press.part == CanvasPart::NOTHING && m_previous_part == CanvasPart::NOTHING;
}

void CanvasMouse::mouseUp(const juce::MouseEvent& e)
{
    CanvasEvent event(m_canvas, EVENTVARIANT_MOUSE);
    if (int32_t state = 0; m_canvas.view->is_locked() && e.mods.isCtrlDown())
        to_command_target::updatecommand(m_canvas.view, sym::edit, &state);
    if (!m_press.is_down)
        return;
    auto& cords = *m_canvas.cord_drag;
    t_pt place = m_canvas.canvasPointOf(e);
    if (cords.is_running()) {
        releaseCord(e);
        return finishPress();
    }
    bool is_double_click = isDoubleClick(e), wants_scaling_tool = m_band && e.mods.isCtrlDown();
    bool keeps_hover = e.mods.isRightButtonDown() || (e.mods.isCtrlDown() && !m_press.has_changed_selection);
    finishPress();
    if (wants_scaling_tool)
        m_canvas.companions->toggle_scaling_tool();
    if (!keeps_hover)
        m_canvas.setHover(cordAt(place));
    if (!keeps_hover && m_canvas.hover().cord())
        m_canvas.notifyListeners(&Listener::patcherMouseUp);
    if (is_double_click && !m_canvas.isClosed()) {
        if (m_canvas.view->gridsnap)
            jpatcher_snaptogrid(&place.x, m_canvas.patcher, &place.y);
        patcherview_newobjectatpoint(m_canvas.view, place.x, place.y);
    }
}

// A patcher that is shown in a box counts as that box for those who follow the pointer in the patcher around it.
void CanvasMouse::reportToOuterPatcher(bool has_entered)
{
    CanvasEvent event(m_canvas, EVENTVARIANT_MOUSE);
    auto* box = BoxComponent::findEnclosingBoxComponent(&m_canvas);
    if (!box || box->is_leaving)
        return;
    if (!has_entered)
        jclue_settext("", -1, "");
    else if (auto* hinted = box->hintedBox())
        show_hint_as_clue(hinted->box());
    box->box()->patcher->notify_box_listeners(has_entered ? sym::boxmouseenter : sym::boxmouseleave, box->box());
}
