// What the canvas knows about the user's work: the selection, what the pointer is over, and the box that is typed into.
#include <utility>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/messages/message_stack.h"
#include "graphics/drawing/convert.h"
#include "patcher/box/sets.h"
#include "patcherview/canvas/canvas_event.h"
#include "patcherview/companions/companions.h"
#include "patcherview/components/box_clue.h"
#include "patcherview/components/text_field_component.h"
#include "patcherview/gestures/box_gesture.h"
#include "patcherview/gestures/mouse.h"

// ---- the selection --------------------------------------------------------------------------------------------------

SelectedComponentSet& PatcherComponent::selectionFor(const SelectableComponent& c)
{
    return c.getObjectType() == sym::box ? selected_boxes : selected_cords;
}

std::vector<t_jbox*> PatcherComponent::selectedBoxes() const
{
    std::vector<t_jbox*> boxes;
    for (auto* c : selected_boxes)
        boxes.push_back(as_box(c->getObject()));
    return boxes;
}

void PatcherComponent::deselectAll()
{
    CanvasEvent event(*this);
    selected_boxes.deselect_all();
    selected_cords.deselect_all();
}

void PatcherComponent::selectOnly(SelectableComponent& c)
{
    if (c.isSelected() && selected_boxes.size() + selected_cords.size() == 1)
        return;
    CanvasEvent event(*this);
    SelectedComponentSet::Batch boxes(selected_boxes), cords(selected_cords);
    deselectAll();
    selectionFor(c).select(c);
}

void PatcherComponent::selectionChanged(t_symbol* attribute)
{
    box_gesture->forget_last_duplicate();
    mouse->noteSelectionChange();
    companions->remove_scaling_tool();
    if (attribute == sym::selectedlines)
        companions->request_cord_handles();
    if (!m_is_closed)
        object_attr_touch(view, attribute);
}

// Deselects what the view's mode doesn't show.
void PatcherComponent::pruneSelection()
{
    object_notify(view, sym::startdrag, nullptr);
    {
        SelectedComponentSet::Batch boxes(selected_boxes), cords(selected_cords);
        if (view->presentation)
            selected_cords.deselect_all();
        for (auto* c : std::vector(selected_boxes.begin(), selected_boxes.end()))
            if (jbox_hiddeninview(view, as_box(c->getObject())))
                selected_boxes.deselect(*c);
    }
    object_notify(view, sym::enddrag, nullptr);
}

juce::Colour PatcherComponent::selectionColour(bool is_active) const
{
    t_jrgba color {};
    object_attr_getjrgba(sym::kiv->thing, is_active ? sym::box_activeselectioncolor : sym::box_inactiveselectioncolor, &color);
    return color_of(color);
}

// ---- the pointer ----------------------------------------------------------------------------------------------------

void PatcherComponent::setHover(Hover hover)
{
    using Listener = PatcherComponentListener;
    using Operation = void (Listener::*)(PatcherComponent&);
    static constexpr struct {
        Operation enter, exit;
    } by_part[] = {
        {},
        { &Listener::boxEntered, &Listener::boxExited },
        { &Listener::inletEntered, &Listener::inletExited },
        { &Listener::outletEntered, &Listener::outletExited },
        {},
        { &Listener::patchlineEntered, &Listener::patchlineExited },
        { &Listener::lockedPatchlineEntered, &Listener::lockedPatchlineExited },
    };
    if (hover.part == CanvasPart::NOTHING)
        hover = {};
    if (hover == m_hover)
        return;
    CanvasEvent event(*this);
    SafePointer<SelectableComponent> next(hover.component);
    if (auto exit = by_part[int(m_hover.part)].exit)
        notifyListeners(exit);
    m_hover = next && !next->is_leaving ? hover : Hover();
    if (m_hover.part == CanvasPart::BOX)
        show_hint_as_clue(m_hover.box()->box());
    if (auto enter = by_part[int(m_hover.part)].enter)
        notifyListeners(enter);
}

void PatcherComponent::setInteractingBox(BoxComponent* c)
{
    for (auto* changed : { m_interacting_box.getComponent(), c })
        if (changed)
            changed->repaint();
    m_interacting_box = c;
}

// ---- typing ---------------------------------------------------------------------------------------------------------

PatcherComponent& PatcherComponent::outermost()
{
    auto* around = findParentComponentOfClass<PatcherComponent>();
    return around ? around->outermost() : *this;
}

void PatcherComponent::setEditingBox(BoxComponent* c)
{
    if (c == m_editing_box)
        return;
    CanvasEvent event(*this);
    SafePointer<BoxComponent> next(c);
    if (auto* other = outermost().m_editing_canvas.getComponent(); c && other && other != this)
        other->endEditingBox();
    if (auto previous = std::exchange(m_editing_box, nullptr)) {
        previous->repaint();
        if (c)
            previous->endEditing();
    }
    m_editing_box = next;
    if (next) {
        next->repaint();
        outermost().m_editing_canvas = this;
    }
    if (!m_is_closed)
        object_attr_touch(view, sym::editbox);
}

BoxComponent* PatcherComponent::endEditingBox()
{
    if (!m_editing_box)
        return nullptr;
    CanvasEvent event(*this);
    auto* id = m_editing_box->box()->id;
    m_editing_box->endEditing();
    setEditingBox(nullptr);
    return m_is_closed ? nullptr : getComponentForObject(patcher->box_by_id(id));
}

void PatcherComponent::endEditingAnywhere()
{
    if (auto* holder = outermost().m_editing_canvas.getComponent())
        holder->endEditingBox();
}

void PatcherComponent::beginEditingWithKey(t_jbox* b, const char* text)
{
    if (msg_stack_isactive())
        return;
    CanvasEvent event(*this);
    deselectAll();
    SafePointer<BoxComponent> c(getComponentForObject(b));
    if (c && c->beginEditing(nullptr) && c && text)
        c->textField()->setEditText(text);
}
