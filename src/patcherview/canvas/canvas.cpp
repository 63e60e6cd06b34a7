#include "patcherview/canvas/canvas.h"

#include <kiv/preferences.h>

#include <utility>

#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "patcher/box/sets.h"
#include "patcher/cords/patchline.h"
#include "patcher/model/layers.h"
#include "patcherview/canvas/canvas_event.h"
#include "patcherview/canvas/paint_context.h"
#include "patcherview/companions/caption.h"
#include "patcherview/companions/companions.h"
#include "patcherview/companions/fade.h"
#include "patcherview/components/bpatcher_component.h"
#include "patcherview/components/text_field_component.h"
#include "patcherview/gestures/box_gesture.h"
#include "patcherview/gestures/cord_drag.h"
#include "patcherview/gestures/mouse.h"
#include "patcherview/listeners/listeners.h"
#include "patcherview/view/to_view_owner.h"
#include "ui/widgets/fades.h"
#include "ui/windows/assume_showing.h"

constexpr int many_changes = 64;

PatcherComponent::PatcherComponent(t_patcherview* view)
    : view(view)
    , patcher(view->patcher)
    , m_layout_request(qelem_new(this, [](void* canvas) { static_cast<PatcherComponent*>(canvas)->updateLayout(); }))
{
    constexpr int size = ViewTransform::world_size;
    addAndMakeVisible(m_viewport);
    m_viewport.setViewedComponent(&content, false);
    m_viewport.setWantsKeyboardFocus(false);
    content.addAndMakeVisible(m_world);
    m_world.setInterceptsMouseClicks(false, true);
    m_world.setBounds(-ViewTransform::origin, -ViewTransform::origin, size, size);
    for (auto& layer : m_layers)
        m_world.addAndMakeVisible(layer);
    m_layers[CORDS].setInterceptsMouseClicks(false, false);
    mouse = std::make_unique<CanvasMouse>(*this);
    box_gesture = std::make_unique<BoxGesture>(*this);
    cord_drag = std::make_unique<CordDrag>(*this);
    companions = std::make_unique<Companions>(*this);
    addListener(make_dragover_feedback_listener());
    addListener(make_assistance_listener());
    addListener(make_sizing_listener());
    addListener(make_signal_probe_listener());
    addListener(make_patchline_listener());
    orderLayers();
    applyScrollBars();
}

PatcherComponent::~PatcherComponent()
{
    m_listeners.clear();
    companions.reset();
    qelem_free(m_layout_request);
}

void PatcherComponent::close(std::unique_ptr<PatcherComponent>& canvas)
{
    CanvasEvent event(*canvas);
    canvas->removeAll();
    if (auto* parent = canvas->getParentComponent())
        parent->removeChildComponent(canvas.get());
    auto& self = canvas->m_self;
    self = std::move(canvas);
}

// The view is still whole here, since boxes may ask it for things as their components go.
void PatcherComponent::removeAll()
{
    AssumeShowing assumed;
    if (!patcher->is_being_freed)
        endEditingBox();
    m_is_closed = true;
    mouse->abandon();
    setHover({});
    notifyListeners(&PatcherComponentListener::patcherComponentDeleted);
    deselectAll();
    companions->remove_all();
    for (auto which : { BACKGROUND_BOXES, BOXES, CORDS })
        m_layers[which].removeAllChildren();
    auto cords = std::exchange(m_cords, {});
    auto boxes = std::exchange(m_boxes, {});
    auto retired = std::exchange(m_retired, {});
}

// JUCE merges every area to be repainted with all that came before it, which takes long when they are many.
void PatcherComponent::countChange()
{
    if (++m_changes != many_changes)
        return;
    m_layers[CORDS].repaint();
    repaint();
}

bool PatcherComponent::isWorthFading(const juce::Component& c) const
{
    return m_changes < many_changes && !m_is_closed && view->visible && getPeer() && !PaintContext::is_painting()
        && getLocalArea(&c, c.getLocalBounds()).intersects(getLocalBounds());
}

// Takes a component out of everything that refers to it.
void PatcherComponent::forget(SelectableComponent& c)
{
    countChange();
    c.is_leaving = true;
    if (c.isVisible() && !view->is_locked() && isWorthFading(c))
        fade_out_picture_of(c, m_layers[COMPANIONS]);
    if (c.hasKeyboardFocus(true) && !patcher->is_being_freed)
        content.grabKeyboardFocus();
    if (m_hover.component == &c)
        setHover({});
    notifyListeners(&PatcherComponentListener::componentRemoved, c);
    companions->forget(c);
    box_gesture->forget(c);
    cord_drag->forget(c);
    mouse->forget(c);
    selectionFor(c).deselect(c);
    requestLayout();
}

SelectableComponent* PatcherComponent::findComponent(const t_atom& atom) const
{
    auto* x = atom.type == ATOM_SYMBOL                  ? patcher->box_by_id(atom.s)
        : atom.type == ATOM_OBJECT && is_object(atom.o) ? jpatcher_resolve_objectref(atom.o, patcher)
                                                        : nullptr;
    if (auto* box = getComponentForObject(x))
        return box;
    return getComponentForPatchline(x);
}

BoxComponent* PatcherComponent::getComponentForObject(t_object* box) const
{
    auto found = m_boxes.find(box);
    return found == m_boxes.end() ? nullptr : found->second.get();
}

PatchlineComponent* PatcherComponent::getComponentForPatchline(t_object* cord) const
{
    auto found = m_cords.find(cord);
    return found == m_cords.end() ? nullptr : found->second.get();
}

// ---- boxes ----------------------------------------------------------------------------------------------------------

// The patcher in a box of the class "bpatcher", which may get another one.
static void show_panel(BoxComponent& c)
{
    auto* b = c.box();
    if (!isbpatcher(b))
        return;
    auto* shown = dynamic_cast<BpatcherComponent*>(c.containedComponent());
    auto* p = as_patcher(object_of(b));
    if (!p || p->is_being_freed)      // its outlets go first, and the box tells of that
        c.setContainedComponent(nullptr);
    else if (!shown || !shown->shows(p))
        c.setContainedComponent(new BpatcherComponent(c));
}

void PatcherComponent::addBox(t_jbox* b)
{
    if (m_boxes.contains(b) || m_is_closed)
        return;
    CanvasEvent event(*this);
    AssumeShowing assumed;
    countChange();
    deselectAll();
    jbox_firstlayout(b);
    auto& c = *(m_boxes[b] = std::make_unique<BoxComponent>(*this, b));
    show_panel(c);
    placeBox(c);
    c.setVisible(jbox_hiddeninview(view, b) == 0);
    c.updateZoomedBounds();
    to_box::newpatcherview(b, view);
    requestLayout();
}

void PatcherComponent::removeBox(t_jbox* b)
{
    CanvasEvent event(*this);
    AssumeShowing assumed;
    auto node = m_boxes.extract(b);
    if (node.empty())
        return;
    forget(*node.mapped());
    retire(std::move(node.mapped()));
}

// JUCE goes through the components while it paints them, and a box may be freed by its own "paint": delete it later then.
void PatcherComponent::retire(std::unique_ptr<juce::Component> c)
{
    if (!PaintContext::is_painting())
        return;
    c->setVisible(false);
    m_retired.push_back(std::move(c));
    requestLayout();
}

// In each layer the components lie as the patcher's boxes do.
void PatcherComponent::placeBox(BoxComponent& c)
{
    auto* b = c.box();
    auto& layer = m_layers[stands_in_background(b) ? BACKGROUND_BOXES : BOXES];
    if (c.getParentComponent() != &layer)
        layer.addChildComponent(c);
    auto* next = b->place->before;
    while (next && stands_in_background(next) != stands_in_background(b))
        next = next->place->before;
    if (auto* above = next ? getComponentForObject(next) : nullptr; above && above->getParentComponent() == &layer)
        c.toBehind(above);
    else
        c.toFront(false);
}

void PatcherComponent::boxChanged(t_symbol* what, t_jbox* b)
{
    auto* c = getComponentForObject(b);
    if (!c)
        return;
    auto is = [=](auto*... names) { return ((what == names) || ...); };

    if (is(sym::redraw, sym::redrawcontents)) {
        c->redraw(0);
        if (c->containedComponent())
            c->containedComponent()->resized();      // which also shows another part of a patcher
    } else if (is(sym::patching_rect, sym::presentation_rect)) {
        countChange();
        c->updateZoomedBounds();
        if (!patcher->gathered)
            refreshCordsOf(b);
        requestLayout();
    } else if (is(sym::hidden)) {
        c->setVisible(jbox_hiddeninview(view, b) == 0);
        requestLayout();
    } else if (is(sym::presentation)) {
        CanvasEvent event(*this);
        if (view->presentation && !b->presentation)
            selected_boxes.deselect(*c);
        if ((c = getComponentForObject(b)))
            c->presentationChanged();
        requestLayout();
    } else if (is(sym::showcaption)) {
        show_caption(*c);
    } else if (is(sym::hidecaption)) {
        hide_caption();
    } else if (is(sym::background, sym::zorder)) {
        placeBox(*c);
        requestLayout();
    } else if (is(sym::ignoreclick)) {
        c->refreshClicks();
    } else if (is(sym::canhilite)) {
        c->refreshFocus();
    } else if (is(sym::opaque)) {
        c->setOpaque(b->opaque);
    } else if (is(sym::useimagebuffer)) {
        c->refreshBuffering();
    } else if (is(sym::grabfocus)) {
        c->grabFocus();
    } else if (is(sym::inletoutlet)) {
        show_panel(*c);
        c->invalidateFrame();
        c->repaint();
        refreshCordsOf(b);
    } else if (is(sym::textmargins)) {
        if (auto* field = c->textField())
            field->updateZoomedBounds();
        c->repaint();
    } else {
        if (is(sym::annotation, sym::outline))
            c->invalidateFrame();
        if (auto* field = c->textField())
            field->refresh();
        c->repaint();
    }
}

// ---- cords ----------------------------------------------------------------------------------------------------------

void PatcherComponent::addCord(t_object* cord)
{
    if (m_cords.contains(cord) || m_is_closed)
        return;
    AssumeShowing assumed;
    countChange();
    auto& c = *(m_cords[cord] = std::make_unique<PatchlineComponent>(*this, static_cast<t_jpatchline*>(cord)));
    m_layers[CORDS].addChildComponent(c);
    c.updateZoomedBounds();
    showCord(c);
    c.updateBadge();
    requestLayout();
}

void PatcherComponent::removeCord(t_object* cord)
{
    CanvasEvent event(*this);
    AssumeShowing assumed;
    auto node = m_cords.extract(cord);
    if (node.empty())
        return;
    forget(*node.mapped());
    retire(std::move(node.mapped()));
}

static bool is_hidden(t_object* cord) { return static_cast<t_jpatchline*>(cord)->hidden; }

void PatcherComponent::showCord(PatchlineComponent& c)
{
    setShown(c, !view->presentation && !(view->is_locked() && is_hidden(c.getObject())));
}

void PatcherComponent::cordChanged(t_symbol* what, t_object* cord)
{
    auto* c = getComponentForPatchline(cord);
    if (!c)
        return;
    if (what == sym::linechanged) {
        countChange();
        c->shapeChanged();
        if (c->isSelected())
            companions->request_cord_handles();
        requestLayout();
    } else if (what == sym::hidden) {
        showCord(*c);
        c->updateBadge();
        requestLayout();
    } else if (what == sym::addwiretap || what == sym::removewiretap) {
        c->updateBadge();
    } else if (what == sym::pulsate) {
        c->showMessageAnimation();
    } else if (what == sym::watchpoint_gotmessage) {
        return c->showWatchpointMessage();
    }
    c->repaint();
}

void PatcherComponent::refreshCordsOf(t_jbox* b)
{
    if (!b->place)
        return;
    for (auto* l : b->place->cords)
        cordChanged(sym::linechanged, l);
}

// ---- the mode -------------------------------------------------------------------------------------------------------

void PatcherComponent::orderLayers()
{
    bool is_locked = view->is_locked();
    m_layers[CORDS].toBehind(&m_layers[is_locked ? BOXES : COMPANIONS]);
    m_layers[BADGES].setVisible(!view->presentation);
    m_layers[PRESENTATION].setVisible(view->presentation);
    updateBackgroundLock();
}

void PatcherComponent::updateBackgroundLock()
{
    m_layers[BACKGROUND_BOXES].setInterceptsMouseClicks(false, view->is_locked() || !patcher->bglocked);
}

// While a change of mode is animated, what comes or goes fades.
void PatcherComponent::setShown(SelectableComponent& c, bool is_shown)
{
    if (is_shown == c.isVisible())
        return;
    if (transform.animation_time <= 0 || !getLocalArea(&c, c.getLocalBounds()).intersects(getLocalBounds()))
        c.setVisible(is_shown);
    else if (is_shown)
        transform.animator.fadeIn(&c, transform.animation_time);
    else
        FadeInOutProxyComponent::startFadeOut(c, transform.animation_time);
}

void PatcherComponent::updateEditMode(bool is_animated)
{
    constexpr int slow_motion = 7;
    CanvasEvent event(*this);
    AssumeShowing assumed;
    auto corner = visibleArea();
    mouse->abandon();
    setHover({});
    transform.animator.cancelAllAnimations(true);
    if (is_animated && view->visible && getPeer())
        transform.animation_time =
            patcher->boxanimatetime * (juce::ModifierKeys::currentModifiers.isShiftDown() ? slow_motion : 1);
    repaint();
    if (hasKeyboardFocus(true))
        content.grabKeyboardFocus();
    pruneSelection();
    orderLayers();
    for (auto* b : patcher->boxes()) {
        if (auto* c = getComponentForObject(b))
            c->lockChanged();
        if (auto* c = getComponentForObject(b)) {
            c->updateZoomedBounds();
            setShown(*c, jbox_hiddeninview(view, b) == 0);
            c->presentationChanged();
        }
    }
    for (auto& [cord, c] : m_cords)
        showCord(*c);
    transform.animation_time = 0;
    companions->mode_changed();
    content.setMouseCursor(juce::MouseCursor::NormalCursor);
    updateLayout();
    scrollToCanvasPoint({ corner.x, corner.y }, false);
}

// A canvas that can't be seen keeps no images.
void PatcherComponent::visibilityChanged()
{
    if (isVisible() || m_is_closed)
        return;
    setHover({});
    m_layers[CORDS].setCachedToImage(false);
    requestLayout();
}

void PatcherComponent::lookAndFeelChanged()
{
    if (view->canvas)
        to_view_owner::updatelookandfeel(view->owner);
}
