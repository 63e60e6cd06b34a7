#include "patcherview/components/box_component.h"

#include <kiv/usergesture.h>

#include <algorithm>

#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/companions/companions.h"
#include "patcherview/components/box_layer.h"
#include "patcherview/components/text_field_component.h"
#include "system/events/event_context.h"
#include "ui/input/pointer.h"

// Tells boxes that care where they are on the screen.
class MyComponentMovementWatcher : public juce::ComponentMovementWatcher {
public:
    MyComponentMovementWatcher(BoxComponent& component, t_patcherview* view)
        : ComponentMovementWatcher(&component)
        , m_box(component.box())
        , m_view(view)
        , m_component(component)
    {
    }
    using ComponentMovementWatcher::componentMovedOrResized;
    using ComponentMovementWatcher::componentVisibilityChanged;
    void componentMovedOrResized(bool, bool) override { send(sym::boxscreenrectchanged); }
    void componentPeerChanged() override { send(sym::boxscreenrectchanged); }
    void componentVisibilityChanged() override { send(sym::boxvisibilitychanged, int32_t(m_component.isShowing())); }

private:
    template<class... Words> void send(t_symbol* selector, Words... words)
    {
        EventContext context(EVENTCONTEXT_UI, m_box, EVENTVARIANT_WINDOW);
        if (is_object(m_box) && zgetfn(m_box, selector))
            object_method(m_box, selector, m_view, words...);
    }

    t_jbox* m_box;
    t_patcherview* m_view;
    juce::Component& m_component;
};

BoxComponent::BoxComponent(PatcherComponent& canvas, t_jbox* box)
    : SelectableComponent(canvas.transform)
    , PointerEntry(this)
    , m_canvas(canvas)
    , m_view(canvas.view)
    , m_box(box)
{
    getProperties().set("BoxComponent", true);
    setOpaque(box->opaque);
    if (box->textfield)
        addAndMakeVisible(m_text_field = new TextfieldComponent(*this, m_transform, m_view));
    if (zgetfn(box, sym::boxscreenrectchanged) || zgetfn(box, sym::boxvisibilitychanged))
        m_movement_watcher = std::make_unique<MyComponentMovementWatcher>(*this, m_view);
    lockChanged();
}

BoxComponent::~BoxComponent()
{
    m_movement_watcher.reset();
    if (m_mouse_is_down) {      // nobody will hear the release
        end_unbounded_drag();
        m_view->unlockedinteraction = 0;
        usergesture_end();
    }
    to_box::freepatcherview(m_box, m_view);
    for (auto* l : m_layers)
        object_free(l);
}

BoxComponent* BoxComponent::findEnclosingBoxComponent(juce::Component* c)
{
    return c ? c->findParentComponentOfClass<BoxComponent>() : nullptr;
}

// ---- state ----------------------------------------------------------------------------------------------------------

t_rect BoxComponent::rect() const { return m_view->presentation ? m_box->presentation_rect : m_box->patching_rect; }

bool BoxComponent::canBeSelected() const { return m_canvas.editingBox() != this; }

void BoxComponent::selectionChanged(bool flag)
{
    SelectableComponent::selectionChanged(flag);
    m_canvas.companions->refresh_sizing_handles(*this);
}

bool BoxComponent::beginEditing(const juce::KeyPress* key)
{
    if (!m_text_field || !(m_view->is_locked() || m_text_field->isEditedWhenUnlocked()))
        return false;
    setWantsKeyboardFocus(false);
    setMouseClickGrabsKeyboardFocus(false);
    if (key && getPeer())
        hide_pointer_until_used();
    m_text_field->beginEditing(key);
    return true;
}

void BoxComponent::endEditing()
{
    if (m_text_field)
        m_text_field->endEditing();
}

void BoxComponent::refreshFocus()
{
    bool takes_focus = !m_view->is_locked() || m_box->canhilite;
    setWantsKeyboardFocus(takes_focus);
    setMouseClickGrabsKeyboardFocus(takes_focus);
}

void BoxComponent::lockChanged()
{
    refreshFocus();
    invalidateFrame();
    juce::Component::SafePointer<BoxComponent> self(this);
    if (zgetfn(m_box, sym::patcherview_notify_locked))
        object_method(m_box, sym::patcherview_notify_locked, m_view);
    if (self)
        refreshClicks();
}

void BoxComponent::presentationChanged()
{
    juce::Component::SafePointer<BoxComponent> self(this);
    if (zgetfn(m_box, sym::patcherview_notify_presentation))
        object_method(m_box, sym::patcherview_notify_presentation, m_view);
    if (!self)
        return;
    setVisible(jbox_hiddeninview(m_view, m_box) == 0);
    invalidateFrame();
    repaint();
}

void BoxComponent::refreshClicks()
{
    bool is_locked = m_view->is_locked(), takes_clicks = !is_locked || !m_box->ignoreclick;
    setInterceptsMouseClicks(takes_clicks, takes_clicks);
    if (m_text_field)
        m_text_field->refreshClicks();
    if (m_contained)
        m_contained->setInterceptsMouseClicks(
            is_locked && m_contained_takes_clicks, is_locked && m_contained_children_take_clicks);
}

// A component that is drawn very large would need a very large image.
void BoxComponent::refreshBuffering()
{
    constexpr double largest_zoom = 4, largest_area = 4096 * 4096;
    bool is_small = m_transform.zoom() <= largest_zoom && double(getWidth()) * getHeight() <= largest_area;
    setBufferedToImage(m_box->useimagebuffer && is_small);
}

void BoxComponent::redraw(double around)
{
    int hidden_margin = std::max(0, inset() - juce::roundToInt(around * m_transform.zoom()));
    m_redraws |= 1;
    repaint(getLocalBounds().reduced(hidden_margin));
}

bool BoxComponent::keepsChanging()
{
    constexpr unsigned last_three = 0b111;
    return (std::exchange(m_redraws, m_redraws << 1) & last_three) == last_three;
}

void BoxComponent::invalidateFrame()
{
    for (auto* name : { sym::bglayer, sym::framelayer })
        if (auto* l = layer(name, false))
            l->invalidate();
}

// The press that makes a box ask may have given it the keyboard already, before it was known to be meant for the object.
void BoxComponent::grabFocus()
{
    if (!hasKeyboardFocus(true))
        (m_contained ? m_contained : this)->grabKeyboardFocus();
    else if (m_view->unlockedinteraction)
        focusOfChildComponentChanged(focusChangedDirectly);
}

void BoxComponent::setContainedComponent(juce::Component* c)
{
    if (c == m_contained)
        return;
    delete std::exchange(m_contained, c);
    if (!c)
        return;
    c->getInterceptsMouseClicks(m_contained_takes_clicks, m_contained_children_take_clicks);
    addAndMakeVisible(c);
    refreshClicks();
    resized();
}

// ---- layers ---------------------------------------------------------------------------------------------------------

t_boxlayer* BoxComponent::layer(t_symbol* name, bool creates)
{
    auto found = std::find_if(m_layers.begin(), m_layers.end(), [=](auto* l) { return l->name == name; });
    if (found != m_layers.end())
        return *found;
    return creates ? m_layers.emplace_back(t_boxlayer::create(name)) : nullptr;
}

void BoxComponent::invalidateLayers()
{
    for (auto* l : m_layers)
        l->invalidate();
}

bool BoxComponent::removeLayer(t_symbol* name)
{
    auto* l = layer(name, false);
    if (!l)
        return false;
    std::erase(m_layers, l);
    object_free(l);
    return true;
}
