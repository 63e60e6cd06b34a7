#include "patcherview/view/magnifier.h"

#include <kiv/translation.h>
#include <kiv/util.h>

#include <numbers>

#include "app/kiv/kiv_messages.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/access.h"
#include "core/object/object_range.h"
#include "core/object/watching.h"
#include "graphics/drawing/convert.h"
#include "graphics/drawing/display.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/patcherview.h"
#include "patcherview/view/to_view_owner.h"
#include "ui/dialogs/modality.h"
#include "ui/input/event_scope.h"
#include "ui/look/look_and_feel.h"
#include "ui/windows/window_shape.h"

namespace {

constexpr float rim = ClippedToPathComponent::rimThickness;

std::array<t_symbol*, 4> shared_attributes()
{
    return { sym::presentation, sym::locked, sym::selectedboxes, sym::selectedlines };
}

bool may_be_magnified(t_patcherview& view)
{
    int32_t is_allowed = !view.owner;
    to_view_owner::allowmagnifier(view.owner, &is_allowed);
    return is_allowed && view.toolbarid != sym::empty;
}

// The outermost canvas at a point of a component.
PatcherComponent* canvas_within(juce::Component& parent, juce::Point<int> point)
{
    if (auto* canvas = dynamic_cast<PatcherComponent*>(&parent))
        return canvas;
    for (int i = parent.getNumChildComponents(); --i >= 0;)
        if (auto& child = *parent.getChildComponent(i); child.isVisible() && child.getBounds().contains(point))
            if (auto* canvas = canvas_within(child, point - child.getPosition()))
                return canvas;
    return nullptr;
}

// The magnifier listens to the views that its two attributes hold.
template<t_object* t_magnifier::*Field> void set_view(t_magnifier* x, kiv::Atoms atoms)
{
    auto* given = atoms.empty() ? nullptr : atom_getobj(&atoms[0]);
    watch(x, x->*Field, is_object(given) ? given : nullptr);
}

}

// ---- the object --------------------------------------------------------------------------------------------------------------

t_magnifier::t_magnifier()
    : component(std::make_unique<PatcherMagnifierComponent>(*this))
{
}

void t_magnifier::closed()
{
    drop_view();
    component.reset();
}

void t_magnifier::magnify(t_object* source)
{
    drop_view();
    auto words = atoms_of(static_cast<t_object*>(as_view(source)->patcher), sym::empty);
    auto* view = as_view(object_new_typed(sym::nobox, sym::patcherview, 2, words.data()));
    if (!view)
        return;
    object_attr_setobj(view, sym::owner, this);      // the patcher gets no "closebang" when such a view goes
    for (auto* name : { sym::enablehscroll, sym::enablevscroll })
        object_attr_setlong(view, name, 0);
    component->showCanvas(view->canvas.get());
    object_attr_setobj(this, sym::patcherview, source);
    object_attr_setobj(this, sym::floatingpatcherview, view);
    for (auto* name : shared_attributes())
        copy_attribute(name, patcherview, floatingpatcherview);
    object_attr_setlong(floatingpatcherview, sym::visible, 1);
}

void t_magnifier::drop_view()
{
    auto* view = floatingpatcherview;
    for (auto* name : { sym::patcherview, sym::floatingpatcherview })
        object_attr_setobj(this, name, nullptr);
    component->showCanvas(nullptr);
    if (is_object(view))
        object_free(view);
}

void t_magnifier::copy_attribute(t_symbol* name, t_object* from, t_object* to)
{
    if (m_is_copying || !is_object(from) || !is_object(to))
        return;
    juce::ScopedValueSetter copying(m_is_copying, true);
    ReceivedAtoms value;
    object_attr_getvalueof(from, name, &value.argc, &value.argv);
    object_attr_setvalueof(to, name, value.argc, value.argv);
}

void t_magnifier::notify(t_symbol*, t_symbol* message, t_object* sender, void* data)
{
    auto* attribute = changed_attribute(message, data);
    forget_freed(message, sender, floatingpatcherview);
    if (message == sym::free || (attribute == sym::visible && sender == patcherview))
        drop_view();
    else if (std::ranges::count(shared_attributes(), attribute))
        copy_attribute(attribute, sender, sender == patcherview ? floatingpatcherview : patcherview);
}

t_magnifier* magnifier_new()
{
    if (!kiv::class_of<t_magnifier>) {
        using M = t_magnifier;
        kiv::Class<M>("magnifier", sym::nobox)
            .attribute<&M::patcherview, set_view<&M::patcherview>>("patcherview")
            .attribute<&M::floatingpatcherview, set_view<&M::floatingpatcherview>>("floatingpatcherview")
            .raw<&M::notify>("notify");
    }
    display_init();
    return kiv::make<t_magnifier>();
}

t_magnifier& the_magnifier()
{
    static t_magnifier* magnifier;
    if (!magnifier) {
        magnifier = magnifier_new();
        quittask_install([](void*) { object_free(std::exchange(magnifier, nullptr)); }, nullptr);
    }
    return *magnifier;
}

static void toggle_magnifier(t_symbol*, kiv::Atoms) { the_magnifier().component->toggleShown(); }

void magnifier_init()
{
    static constexpr KivMessage messages[] = { on_main_thread<toggle_magnifier>("magnifier") };
    kiv_addmessages(messages);
}

// ---- the window --------------------------------------------------------------------------------------------------------------

PatcherMagnifierComponent::PatcherMagnifierComponent(t_magnifier& magnifier)
    : Component("Magnifier")
    , m_magnifier(magnifier)
{
    m_clip.setInterceptsMouseClicks(false, false);
    addAndMakeVisible(m_clip);
    addAndMakeVisible(m_settings);
    setAlwaysOnTop(true);
    for (auto* c : std::initializer_list<Component*> { this, &m_settings })
        c->setMouseClickGrabsKeyboardFocus(false);
    setBounds(100, 100, 200, 200);
}

PatcherMagnifierComponent::~PatcherMagnifierComponent()
{
    juce::Desktop::getInstance().removeGlobalMouseListener(&m_pointer);
    juce::Desktop::getInstance().removeFocusChangeListener(this);
}

void PatcherMagnifierComponent::toggleShown()
{
    auto& desktop = juce::Desktop::getInstance();
    if (isOnDesktop()) {
        desktop.removeGlobalMouseListener(&m_pointer);
        desktop.removeFocusChangeListener(this);
        removeFromDesktop();
        setVisible(false);
        return m_magnifier.drop_view();
    }
    placeBesidePointer();
    addToDesktop(juce::ComponentPeer::windowIsTemporary | juce::ComponentPeer::windowIgnoresKeyPresses);
    cut_window_to_painting(*this);
    setVisible(true);
    desktop.addGlobalMouseListener(&m_pointer);
    desktop.addFocusChangeListener(this);
    magnifyAt(currentPoint());
}

// The lens lies above all windows and can't be dragged while a dialog is open, so it would hide the dialog's buttons.
void PatcherMagnifierComponent::globalFocusChanged(juce::Component*) { setVisible(!is_dialog_open()); }

// Without a display the pointer rests in the screen's corner.
static juce::Point<int> pointer_place() { return has_display() ? juce::Desktop::getMousePosition() : juce::Point<int>(); }

void PatcherMagnifierComponent::placeBesidePointer()
{
    constexpr int most_overhang = 25;
    auto pointer = pointer_place();
    setCentrePosition(pointer);
    if (m_mode == UNDER_MAGNIFIER)
        return;
    int left = pointer.x + getWidth(), edge = juce::Desktop::getInstance().getDisplays().getPrimaryDisplay()->userArea.getRight();
    setTopLeftPosition(left > edge + most_overhang ? edge - 3 * getWidth() : left, getY());
}

juce::Point<int> PatcherMagnifierComponent::currentPoint() const
{
    return m_mode == UNDER_MAGNIFIER ? getBounds().getCentre() : pointer_place();
}

PatcherComponent* PatcherMagnifierComponent::canvasAt(juce::Point<int> screen_point) const
{
    auto& desktop = juce::Desktop::getInstance();
    for (int i = desktop.getNumComponents(); --i >= 0;) {
        auto& window = *desktop.getComponent(i);
        auto point = window.getLocalPoint(nullptr, screen_point);
        if (&window != this && window.getLocalBounds().contains(point) && window.hitTest(point.x, point.y) && window.isShowing())
            return canvas_within(window, point);
    }
    return nullptr;
}

void PatcherMagnifierComponent::magnifyAt(juce::Point<int> screen_point)
{
    EventScope scope(EventScope::MOUSE, *this);
    auto* canvas = canvasAt(screen_point);
    t_patcherview* source = canvas ? canvas->view : nullptr;
    if (source && source != m_magnifier.patcherview && may_be_magnified(*source) && is_object(source))
        m_magnifier.magnify(source);
    auto* own = as_view(m_magnifier.floatingpatcherview);
    if (!source || source != m_magnifier.patcherview || !own)
        return;

    // The lens must be able to look beyond the edges. Laying out visits every box, so it is done only when they have moved.
    double width = getWidth(), height = getHeight();
    t_rect whole = canvas->wholeArea();
    const double span[] { whole.x - width / 2, whole.y - height / 2, whole.width + width, whole.height + height };
    if (!std::ranges::equal(span, own->minimumviewspan)) {
        object_attr_setdouble_array(own, sym::minimumviewspan, 4, span);
        own->canvas->updateLayout();
    }
    t_pt centre = canvas->componentToCanvasPoint(canvas->getLocalPoint(nullptr, screen_point).toFloat(), *canvas);
    t_rect seen { centre.x - width / 4, centre.y - height / 4, width / 2, height / 2 };
    object_attr_set_rect(own, sym::visiblecanvasrect, &seen);
    repaint();
}

void PatcherMagnifierComponent::showCanvas(juce::Component* canvas)
{
    m_clip.setContentComponent(canvas);
    repaint();
}

void PatcherMagnifierComponent::resized()
{
    constexpr float pi = std::numbers::pi_v<float>;
    auto inner = getLocalBounds().toFloat().reduced(rim);
    juce::Path lens;
    lens.addEllipse(inner);
    m_clip.setBounds(getLocalBounds());
    m_clip.setPath(lens);
    m_corner.clear();
    m_corner.addArc(inner.getX(), inner.getY(), inner.getWidth(), inner.getHeight(), pi / 2, pi, true);
    m_corner.lineTo(inner.getBottomRight());
    m_corner.closeSubPath();
    double radius = getWidth() / 2.0;
    int outside = juce::roundToInt((std::hypot(radius, getHeight() / 2.0) - radius) / std::numbers::sqrt2);
    m_settings.setBounds(getWidth() - outside, getHeight() - outside, outside / 2, outside / 2);
}

bool PatcherMagnifierComponent::hitTest(int x, int y)
{
    return m_clip.getPath().contains(float(x), float(y)) || m_corner.contains(float(x), float(y));
}

void PatcherMagnifierComponent::paint(juce::Graphics& g)
{
    g.setColour(juce::Colours::white);
    g.fillPath(m_clip.getPath());
    g.setColour(grey(128));
    g.fillPath(m_corner);
    g.strokePath(m_corner, juce::PathStrokeType(rim, juce::PathStrokeType::curved));
}

void PatcherMagnifierComponent::SettingsButtonComponent::paint(juce::Graphics& g)
{
    auto area = getLocalBounds().toFloat();
    g.setGradientFill(juce::ColourGradient::vertical(juce::Colours::white, grey(211), area));
    g.fillRoundedRectangle(area, 3);
    g.setColour(juce::Colours::black);
    g.drawRoundedRectangle(area.reduced(0.5f), 3, 1);
    juce::Path arrow;
    arrow.addTriangle(area.getRelativePoint(0.2f, 0.3f), area.getRelativePoint(0.8f, 0.3f), area.getRelativePoint(0.5f, 0.7f));
    g.fillPath(arrow);
}

void PatcherMagnifierComponent::showSettingsMenu()
{
    juce::PopupMenu menu;
    int mode = UNDER_CURSOR;
    for (auto* text : { "Magnify under cursor", "Magnify under cursor when Alt key is pressed", "Magnify under magnifier" }) {
        menu.addItem(mode, text_of(str_tr(text)), true, mode == m_mode);
        ++mode;
    }
    menu.showMenuAsync(juce::PopupMenu::Options().withTargetComponent(m_settings), [self = SafePointer(this)](int chosen) {
        if (self && self->isOnDesktop() && chosen && std::exchange(self->m_mode, chosen) != chosen)
            self->magnifyAt(self->currentPoint());
    });
}

// ---- the pointer -------------------------------------------------------------------------------------------------------------

void PatcherMagnifierComponent::Pointer::mouseMove(const juce::MouseEvent& e)
{
    if (lens.m_mode == UNDER_CURSOR || (lens.m_mode == UNDER_CURSOR_WITH_ALT && e.mods.isAltDown()))
        lens.magnifyAt(e.getScreenPosition());
}

void PatcherMagnifierComponent::Pointer::mouseDown(const juce::MouseEvent& e)
{
    grip = e.getPosition();
    if (e.eventComponent == &lens.m_settings)
        lens.showSettingsMenu();
}

void PatcherMagnifierComponent::Pointer::mouseDrag(const juce::MouseEvent& e)
{
    if (e.eventComponent != &lens)
        return;
    lens.setTopLeftPosition(pointer_place() - grip);
    if (lens.m_mode == UNDER_MAGNIFIER)
        lens.magnifyAt(lens.currentPoint());
}
