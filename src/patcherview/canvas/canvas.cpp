#include "patcherview/canvas/canvas.h"

#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "patcher/cords/patchline.h"
#include "patcherview/canvas/paint_context.h"
#include "patcherview/components/bpatcher_component.h"
#include "patcherview/components/text_field_component.h"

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
    for (auto& layer : m_layers) {
        m_world.addAndMakeVisible(layer);
        layer.setBounds(0, 0, size, size);
    }
    m_layers[CORDS].setInterceptsMouseClicks(false, false);
    orderLayers();
    applyScrollBars();
}

PatcherComponent::~PatcherComponent()
{
    qelem_free(m_layout_request);
    removeAll();
}

void PatcherComponent::removeAll()
{
    auto cords = std::exchange(m_cords, {});
    auto boxes = std::exchange(m_boxes, {});
    auto retired = std::exchange(m_retired, {});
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

void PatcherComponent::addBox(t_jbox* b)
{
    if (m_boxes.contains(b))
        return;
    jbox_firstlayout(b);
    auto& c = *(m_boxes[b] = std::make_unique<BoxComponent>(*this, b));
    if (isbpatcher(b) && is_patcher(object_of(b)))
        c.setContainedComponent(new BpatcherComponent(c));
    placeBox(c);
    c.setVisible(jbox_hiddeninview(view, b) == 0);
    c.updateZoomedBounds();
    juce::Component::SafePointer<PatcherComponent> self(this);
    if (zgetfn(b, sym::newpatcherview))
        object_method(b, sym::newpatcherview, view);
    if (self)
        requestLayout();
}

void PatcherComponent::removeBox(t_jbox* b)
{
    auto node = m_boxes.extract(b);
    if (node.empty())
        return;
    retire(std::move(node.mapped()));
    requestLayout();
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
    auto& layer = m_layers[b->background ? BACKGROUND_BOXES : BOXES];
    if (c.getParentComponent() != &layer)
        layer.addChildComponent(c);
    auto* next = b->place->before;
    while (next && next->background != b->background)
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
        c->updateZoomedBounds();
        refreshCordsOf(b);
        requestLayout();
    } else if (is(sym::hidden)) {
        c->setVisible(jbox_hiddeninview(view, b) == 0);
        requestLayout();
    } else if (is(sym::presentation)) {
        c->presentationChanged();
        requestLayout();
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
        c->repaint();
    }
}

// ---- cords ----------------------------------------------------------------------------------------------------------

void PatcherComponent::addCord(t_object* cord)
{
    if (m_cords.contains(cord))
        return;
    auto& c = *(m_cords[cord] = std::make_unique<PatchlineComponent>(view, transform, cord));
    m_layers[CORDS].addChildComponent(c);
    c.updateZoomedBounds();
    showCord(c);
    requestLayout();
}

void PatcherComponent::removeCord(t_object* cord)
{
    auto node = m_cords.extract(cord);
    if (node.empty())
        return;
    retire(std::move(node.mapped()));
    requestLayout();
}

static bool is_hidden(t_object* cord) { return static_cast<t_jpatchline*>(cord)->hidden; }

void PatcherComponent::showCord(PatchlineComponent& c)
{
    c.setVisible(!view->presentation && !(view->is_locked() && is_hidden(c.getObject())));
}

void PatcherComponent::cordChanged(t_symbol* what, t_object* cord)
{
    auto* c = getComponentForPatchline(cord);
    if (!c)
        return;
    if (what == sym::linechanged) {
        c->updateZoomedBounds();
        requestLayout();
    } else if (what == sym::hidden) {
        showCord(*c);
        requestLayout();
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

void PatcherComponent::updateEditMode()
{
    auto corner = visibleArea();
    orderLayers();
    juce::Component::SafePointer<PatcherComponent> self(this);
    for (auto* b : patcher->boxes()) {
        if (auto* c = getComponentForObject(b)) {
            c->lockChanged();
            if (!self)
                return;
        }
        if (auto* c = getComponentForObject(b)) {
            c->presentationChanged();
            if (!self)
                return;
        }
        if (auto* c = getComponentForObject(b))
            c->updateZoomedBounds();
    }
    for (auto& [cord, c] : m_cords)
        showCord(*c);
    updateLayout();
    scrollToCanvasPoint({ corner.x, corner.y }, false);
    repaint();
}

// ---- the mouse ------------------------------------------------------------------------------------------------------

bool PatcherComponent::handleBoxMouseDown(const juce::MouseEvent& e, BoxComponent& box)
{
    if (!view->is_locked() || box.box()->ignoreclick)
        return false;
    view->unlockedinteraction = 1;
    auto place = componentToCanvasPoint(e.position, *e.eventComponent);
    BoxPart part;
    int32_t index;
    jbox_hittest(box.box(), view, place.x, place.y, &part, &index);
    view->unlockedinteraction = part != BoxPart::NOTHING;
    return view->unlockedinteraction;
}

bool PatcherComponent::handleBoxMouseDrag(const juce::MouseEvent&, BoxComponent&)
{
    return view->unlockedinteraction && !isCurrentlyBlockedByAnotherModalComponent();
}

bool PatcherComponent::handleBoxMouseUp(const juce::MouseEvent&, BoxComponent&)
{
    return std::exchange(view->unlockedinteraction, 0);
}
