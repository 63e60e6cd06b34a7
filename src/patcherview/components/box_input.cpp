// What the user does to a box, as messages to its object.
#include <kiv/preferences.h>
#include <kiv/textfield.h>
#include <kiv/usergesture.h>

#include "app/services/clues.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/messages/watched_call.h"
#include "graphics/drawing/convert.h"
#include "patcherview/canvas/canvas_event.h"
#include "patcherview/components/box_clue.h"
#include "patcherview/components/box_component.h"
#include "patcherview/components/text_field_component.h"
#include "patcherview/drop_targets/file_drag.h"
#include "patcherview/gestures/cord_drag.h"
#include "patcherview/gestures/mouse.h"
#include "system/events/event_context.h"
#include "ui/input/keyboard.h"
#include "ui/widgets/tooltips.h"

using Self = juce::Component::SafePointer<BoxComponent>;

// ---- the mouse, as messages -----------------------------------------------------------------------------------------

t_pt BoxComponent::placeInBox(juce::Point<float> pixel) const
{
    t_rect r {};
    jbox_get_rect_for_view(m_box, m_view, &r);
    t_pt p = m_canvas.componentToCanvasPoint(pixel, *this);
    return { p.x - r.x, p.y - r.y };
}

// The object that the box holds may answer, or the box itself. Messages without words go by name: a box that is written in C may
// take them from users, too.
template<class Signature> static t_object* listener_for(t_jbox* b, const kiv::Message<Signature>& message)
{
    return message.is_answered_by(b) ? b : message.is_answered_by(object_of(b)) ? object_of(b) : nullptr;
}
static t_object* listener_for(t_jbox* b, t_symbol* selector)
{
    return zgetfn(b, selector) ? b : zgetfn(object_of(b), selector) ? object_of(b) : nullptr;
}

template<class Answer> Answer BoxComponent::sendMouse(
    const to_box::Pointer<Answer>& message, juce::Point<float> place, const juce::ModifierKeys& modifiers)
{
    return message(listener_for(m_box, message), m_view, placeInBox(place), modifiers_of(modifiers));
}

bool BoxComponent::hitTest(int x, int y)
{
    // JUCE heeds setInterceptsMouseClicks only in its own hitTest.
    if (m_box->ignoreclick && m_view->is_locked() && !TrackingTooltipWindow::tooltipHitTesting)
        return false;
    t_pt p = m_canvas.componentToCanvasPoint({ float(x) + 0.5f, float(y) + 0.5f }, *this);
    BoxPart part;
    int32_t index;
    jbox_hittest(m_box, m_view, p.x, p.y, &part, &index);
    return part != BoxPart::NOTHING;
}

juce::MouseCursor BoxComponent::getMouseCursor()
{
    if (m_mouse_target)
        return m_mouse_target->getMouseCursor();
    return m_view->is_locked() || m_view->unlockedinteraction ? Component::getMouseCursor() : juce::MouseCursor::NormalCursor;
}

// ---- press, drag and release ----------------------------------------------------------------------------------------

// An object may want presses on its body although the patcher is unlocked.
bool BoxComponent::askForInteraction(const juce::MouseEvent& e)
{
    Self self(this);
    if (m_view->is_locked() || isSelected() || m_canvas.cord_drag->is_running()
        || !sendMouse(to_box::wantsunlockedinteraction, e.position, e.mods) || !self)
        return false;
    if (m_canvas.mouse->partAt(*this, m_canvas.canvasPointOf(e)).part != CanvasPart::BOX)
        return false;
    m_canvas.setInteractingBox(this);
    return true;
}

// In an unlocked view the contained component takes no clicks by itself: those that are meant for it are handed on.
juce::Component* BoxComponent::findContained(const juce::MouseEvent& e)
{
    if (!m_contained || m_view->is_locked() || (e.mods.isCtrlDown() && e.mods.isShiftDown()))
        return nullptr;
    m_contained->setInterceptsMouseClicks(m_contained_takes_clicks, m_contained_children_take_clicks);
    auto* found = m_contained->getComponentAt(m_contained->getLocalPoint(this, e.position));
    refreshClicks();
    return found;
}

bool BoxComponent::forwardPress(const juce::MouseEvent& e, bool takes_focus)
{
    m_mouse_target = findContained(e);
    auto target = m_mouse_target;
    if (!target)
        return false;
    if (takes_focus || target->getMouseClickGrabsKeyboardFocus())
        target->grabKeyboardFocus();
    if (target)
        target->mouseDown(e.getEventRelativeTo(target));
    return true;
}

void BoxComponent::releaseMouseTarget()
{
    m_mouse_target = nullptr;
    m_view->unlockedinteraction = 0;
    if (m_canvas.interactingBox() == this)
        m_canvas.setInteractingBox(nullptr);
}

void BoxComponent::mouseDown(const juce::MouseEvent& e)
{
    CanvasEvent event(m_canvas, EVENTVARIANT_MOUSE);
    EventContext context(EVENTCONTEXT_UI, m_box, EVENTVARIANT_MOUSE);
    Self self(this);
    m_mouse_is_down = false;
    m_mouse_target = nullptr;
    bool wants_interaction = askForInteraction(e);
    bool is_for_object = self && m_canvas.mouse->handleBoxMouseDown(e, *this);
    // JUCE has given the keyboard to the box before it was known whom the press is for.
    if (self && !is_for_object && !m_view->is_locked())
        reportFocus(false);
    if (!self || !is_for_object)
        return;
    if (wants_interaction || m_box->canhilite)
        focusOfChildComponentChanged(focusChangedByMouseClick);
    if (auto* other = dynamic_cast<BoxComponent*>(getCurrentlyFocusedComponent()); other && other != this)
        other->enterTyped();
    if (self && m_text_field && !m_view->is_locked())
        m_text_field->mouseDown(e.getEventRelativeTo(m_text_field));
    if (!self || forwardPress(e, wants_interaction))
        return;
    bool wants_help = e.mods.isAltDown() && preferences_getlong("helpinlockedpatchers");
    if (m_view->is_locked() && e.mods.isRightButtonDown() && !wants_help
        && sendMouse(to_box::boxcontextmenu, e.position, e.mods) != 0)
        return;
    if (!self)
        return;
    m_mouse_is_down = true;
    usergesture_begin(1);
    sendMouse(to_box::mousedown, e.position, e.mods);
    if (!self || !m_mouse_is_down || !m_box->mousedragdelta)
        return;
    m_press_place = m_last_drag_place = e.source.getScreenPosition();
    e.source.enableUnboundedMouseMovement(true, false);
}

// Sends "mousedragdelta". The pointer is hidden meanwhile, and never comes to an edge of the screen.
void BoxComponent::dragByDeltas(const juce::MouseEvent& e)
{
    auto place = e.source.getScreenPosition();
    auto way = place - std::exchange(m_last_drag_place, place);
    auto& message = to_box::mousedragdelta;
    if (!way.isOrigin())
        message(listener_for(m_box, message), m_view, t_pt { way.x, way.y }, modifiers_of(e.mods));
}

void BoxComponent::mouseDrag(const juce::MouseEvent& e)
{
    EventContext context(EVENTCONTEXT_UI, m_box, EVENTVARIANT_MOUSE);
    Self self(this);
    if (m_view->is_locked() && m_box->hinttrack)
        TrackingTooltipWindow::instance().showTipFor(*this);
    if (m_mouse_target)
        return m_mouse_target->mouseDrag(e.getEventRelativeTo(m_mouse_target));
    if (!m_canvas.mouse->handleBoxMouseDrag(e) || !self || !m_mouse_is_down)
        return;
    if (m_box->mousedragdelta)
        dragByDeltas(e);
    else
        sendMouse(to_box::mousedrag, e.position, e.mods);
}

void BoxComponent::mouseUp(const juce::MouseEvent& e)
{
    EventContext context(EVENTCONTEXT_UI, m_box, EVENTVARIANT_MOUSE);
    Self self(this);
    if (m_mouse_target) {
        m_mouse_target->mouseUp(e.getEventRelativeTo(m_mouse_target));
        auto* question = sym::unlockedinteraction_continuousfocus;
        auto* x = self ? listener_for(m_box, question) : nullptr;
        if (!(x && object_method(x, question)) && self)
            m_mouse_target = nullptr;
    }
    if (!self || !m_canvas.mouse->handleBoxMouseUp(e) || !self || !std::exchange(m_mouse_is_down, false))
        return;
    auto place = e.position;
    if (m_box->mousedragdelta) {
        e.source.enableUnboundedMouseMovement(false);
        juce::Desktop::setMousePosition(m_press_place.roundToInt());
        place = e.mouseDownPosition;
    }
    sendMouse(to_box::mouseup, place, e.mods);
    usergesture_end();
}

// An object without a face of its own opens what it has: a patcher its window, a port its menu.
void BoxComponent::mouseDoubleClick(const juce::MouseEvent& e)
{
    EventContext context(EVENTCONTEXT_UI, m_box, EVENTVARIANT_MOUSE);
    if (!m_view->is_locked() && !e.mods.isCtrlDown() && m_canvas.interactingBox() != this)
        return;
    if (auto* target = findContained(e))
        target->mouseDoubleClick(e.getEventRelativeTo(target));
    else if (listener_for(m_box, to_box::mousedoubleclick))
        sendMouse(to_box::mousedoubleclick, e.position, e.mods);
    else if (auto* x = object_of(m_box); x != m_box && !m_contained && zgetfn(x, sym::dblclick))
        call_watched_method(x, sym::dblclick);
}

// ---- the pointer over the box ---------------------------------------------------------------------------------------

void show_hint_as_clue(t_jbox* b)
{
    auto* hint = text_at(b->hint);
    if (!*hint)
        return;
    auto* named = object_attr_get(object_of(b), sym::annotation_name);
    auto* name = named ? object_attr_getsym(object_of(b), sym::annotation_name) : nullptr;
    if (name && name != sym::empty)
        return jclue_settext(name->name, !object_attr_getlong(named, sym::invisible), hint);
    if (b->varname == sym::empty)
        return jclue_settext(object_attr_getsym(b, sym::description)->name, 0, hint);
    auto headline = std::string(object_classname(named_object(b))->name) + " (" + b->varname->name + ')';
    jclue_settext(headline.c_str(), 1, hint);
}

// The box itself, or the nearest one around it that has a hint: a panel's counts for all that it shows.
BoxComponent* BoxComponent::hintedBox()
{
    auto* found = this;
    while (found && !*text_at(found->m_box->hint))
        found = findEnclosingBoxComponent(&found->m_canvas);
    return found;
}

void BoxComponent::mouseMove(const juce::MouseEvent& e)
{
    EventContext context(EVENTCONTEXT_UI, m_box, EVENTVARIANT_MOUSE);
    Self self(this);
    if (m_view->is_locked() && m_box->hinttrack) {
        TrackingTooltipWindow::setTracking(true);
        TrackingTooltipWindow::instance().showTipFor(*this);
    }
    if (m_canvas.mouse->handleBoxMouseMove(e, *this) && self)
        sendMouse(to_box::mousemove, e.position, e.mods);
    if (self)
        m_box->patcher->notify_box_listeners(sym::boxmousemove, m_box);
}

void BoxComponent::pointerEntered(const juce::MouseEvent& e)
{
    EventContext context(EVENTCONTEXT_UI, m_box, EVENTVARIANT_MOUSE);
    Self self(this);
    if (auto* hinted = hintedBox())
        show_hint_as_clue(hinted->m_box);
    if (m_canvas.mouse->handleBoxMouseEnter() && self)
        sendMouse(to_box::mouseenter, e.position, e.mods);
    if (self)
        m_box->patcher->notify_box_listeners(sym::boxmouseenter, m_box);
}

void BoxComponent::mouseExit(const juce::MouseEvent& e)
{
    EventContext context(EVENTCONTEXT_UI, m_box, EVENTVARIANT_MOUSE);
    Self self(this);
    if (hintedBox())
        jclue_settext("", -1, "");
    if (m_view->is_locked() && m_box->hinttrack)
        TrackingTooltipWindow::hideAndStopTracking();
    if (m_canvas.mouse->handleBoxMouseExit() && self)
        sendMouse(to_box::mouseleave, e.position, e.mods);
    if (self)
        m_box->patcher->notify_box_listeners(sym::boxmouseleave, m_box);
}

// The wheel scrolls the patcher unless the box takes it.
void BoxComponent::mouseWheelMove(const juce::MouseEvent& e, const juce::MouseWheelDetails& wheel)
{
    auto* x = m_view->is_locked() ? listener_for(m_box, to_box::mousewheel) : nullptr;
    if (!x)
        return Component::mouseWheelMove(e, wheel);
    EventContext context(EVENTCONTEXT_UI, m_box, EVENTVARIANT_MOUSE);
    to_box::mousewheel(x, m_view, placeInBox(e.position), modifiers_of(e.mods), wheel.deltaX, wheel.deltaY);
}

juce::String BoxComponent::getTooltip()
{
    auto tip = text_of(text_at(m_box->hint));
    if (!m_view->is_locked() || tip.isEmpty() || object_attr_getchar(m_box, sym::hint_disabled))
        return {};
    EventContext context(EVENTCONTEXT_UI, m_box, EVENTVARIANT_MOUSE);
    Self self(this);
    int32_t delay = 0;
    to_box::gethintdelay(listener_for(m_box, to_box::gethintdelay), &delay);
    if (self)
        TrackingTooltipWindow::setTipDelay(*this, delay);
    return tip;
}

// ---- files that are dropped -----------------------------------------------------------------------------------------

// A box that doesn't ask for files by itself is offered them as a drag of our own.
static bool takes_files_as_drag(t_jbox* b) { return !to_box::candropfiles.is_answered_by(b); }

bool BoxComponent::isInterestedInFileDrag(const juce::StringArray& files)
{
    EventContext context(EVENTCONTEXT_UI, m_box, EVENTVARIANT_MOUSE);
    if (files.isEmpty())
        return false;
    if (takes_files_as_drag(m_box))
        return isInterestedInDragSource(FileDrag(files).at({}));
    auto atoms = atoms_from_files(files);
    return to_box::candropfiles(m_box, m_view, int32_t(atoms.size()), atoms.data());
}

void BoxComponent::showFileDrag(bool is_over, t_symbol* message)
{
    EventContext context(EVENTCONTEXT_UI, m_box, EVENTVARIANT_MOUSE);
    if (std::exchange(m_has_files_over, is_over) != is_over)
        repaint();
    if (auto* x = listener_for(m_box, message))
        object_method(x, message);
}

void BoxComponent::fileDragEnter(const juce::StringArray&, int, int) { showFileDrag(true, sym::filedragenter); }

void BoxComponent::fileDragMove(const juce::StringArray&, int, int) { showFileDrag(true, sym::filedragmove); }

void BoxComponent::fileDragExit(const juce::StringArray&) { showFileDrag(false, sym::filedragexit); }

void BoxComponent::filesDropped(const juce::StringArray& files, int x, int y)
{
    EventContext context(EVENTCONTEXT_UI, m_box, EVENTVARIANT_MOUSE);
    Self self(this);
    auto atoms = atoms_from_files(files);
    if (takes_files_as_drag(m_box)) {
        if (FileDrag drag(files); isInterestedInDragSource(drag.at({ x, y })) && self)
            itemDropped(drag.at({ x, y }));
    } else {
        to_box::dropfiles(m_box, m_view, t_pt { double(x), double(y) }, int32_t(atoms.size()), atoms.data());
    }
    if (self)
        fileDragExit(files);
}

// ---- keys -----------------------------------------------------------------------------------------------------------

// Keys whose press a box has received, until they are released. The focus may have moved on by then.
static std::vector<juce::KeyPress> held_keys;

bool BoxComponent::sendKey(const to_box::Key& message, const juce::KeyPress& key, bool is_repeat)
{
    EventContext context(EVENTCONTEXT_UI, m_box, EVENTVARIANT_KEYBOARD);
    return message(listener_for(m_box, message), m_view, jkeyboard_keycode_fromjuce(key.getKeyCode()),
        modifiers_of(key.getModifiers()) | (is_repeat ? MODIFIER_REPEATED : 0), jkeyboard_keypress_tokeycode(key));
}

// In an unlocked patcher the keys are for editing, unless the object was pressed and asked for them.
bool BoxComponent::keyPressed(const juce::KeyPress& key)
{
    if (!m_view->is_locked() && !m_view->unlockedinteraction && !m_has_focus)
        return false;
    bool is_repeat = std::find(held_keys.begin(), held_keys.end(), key) != held_keys.end();
    if (!is_repeat)
        held_keys.push_back(key);
    Self self(this);
    if (sendKey(to_box::key, key, is_repeat) || !self)
        return true;
    if (key == juce::KeyPress::escapeKey && hasKeyboardFocus(false))      // and no list or page in it
        m_canvas.content.grabKeyboardFocus();
    return false;
}

bool BoxComponent::isTypedInto()
{
    EventContext context(EVENTCONTEXT_UI, m_box, EVENTVARIANT_KEYBOARD);
    auto* x = listener_for(m_box, to_box::key);
    return x && zgetfn(x, sym::typing) && object_method(x, sym::typing) != 0;
}

bool BoxComponent::keyStateChanged(bool)
{
    Self self(this);
    for (auto& key : std::vector(held_keys.rbegin(), held_keys.rend()))
        if (self && !key.isCurrentlyDown()) {
            std::erase(held_keys, key);
            sendKey(to_box::keyup, key);
        }
    return false;
}

void BoxComponent::releaseKeys()
{
    Self self(this);
    for (auto keys = std::exchange(held_keys, {}); self && !keys.empty(); keys.pop_back())
        sendKey(to_box::keyup, keys.back());
}

// ---- the keyboard's focus -------------------------------------------------------------------------------------------

void BoxComponent::focusOfChildComponentChanged(FocusChangeType)
{
    bool has_focus = hasKeyboardFocus(true);
    if (is_leaving)
        return;
    if (!has_focus && m_mouse_target)
        releaseMouseTarget();
    if (m_canvas.editingBox() == this)
        repaint();
    if (m_view->is_locked() || m_view->unlockedinteraction || m_has_focus)
        reportFocus(has_focus);
}

// Lets a box that is typed into without a text field enter what it has, as when the keyboard leaves it. It keeps the keyboard.
void BoxComponent::enterTyped()
{
    Self self(this);
    if (!m_has_focus || m_text_field)
        return;
    reportFocus(false);
    if (self && hasKeyboardFocus(false))
        reportFocus(true);
}

void BoxComponent::reportFocus(bool has_focus)
{
    if (has_focus == m_has_focus)
        return;
    EventContext context(EVENTCONTEXT_UI, m_box, EVENTVARIANT_KEYBOARD);
    Self self(this);
    m_has_focus = has_focus;
    repaint();
    if (!has_focus)
        releaseKeys();
    auto& message = has_focus ? to_box::focusgained : to_box::focuslost;
    if (self)
        message(listener_for(m_box, message), m_view);
    if (self && has_focus && m_text_field && !m_text_field->editor() && !textfield_get_noactivate(m_box->textfield))
        m_text_field->beginEditing(nullptr);
}
