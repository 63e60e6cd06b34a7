#include "ui/windows/popup_holder.h"

#include <kiv/attrargs.h>

#include "app/services/to_shown.h"
#include "app/services/to_window.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/attribute.h"
#include "core/object/object_range.h"
#include "graphics/drawing/convert.h"
#include "graphics/drawing/display.h"
#include "patcher/model/to_view.h"
#include "ui/input/event_scope.h"
#include "ui/ui.h"
#include "ui/windows/window_shape.h"

static juce::Component* ask_for_component(t_object* view, const kiv::Message<int32_t(juce::Component**)>& question)
{
    juce::Component* component = nullptr;
    question(view, &component);
    return component;
}

// ---- following a window ---------------------------------------------------------------------------------------------------

WindowFollower::WindowFollower(juce::Component& moved, juce::Component& followed, int anchor)
    : m_moved(moved)
    , m_followed(&followed)
    , m_last(followed.getBounds())
    , m_anchor(anchor)
{
    followed.addComponentListener(this);
}

WindowFollower::~WindowFollower()
{
    if (m_followed)
        m_followed->removeComponentListener(this);
}

void WindowFollower::componentMovedOrResized(juce::Component& window, bool, bool)
{
    auto now = window.getBounds();
    int x = m_anchor & LEFT ? now.getX() - m_last.getX() : now.getRight() - m_last.getRight();
    int y = m_anchor & TOP ? now.getY() - m_last.getY() : now.getBottom() - m_last.getBottom();
    m_last = now;
    m_moved.setTopLeftPosition(m_moved.getPosition().translated(x, y));
}

// ---- the component --------------------------------------------------------------------------------------------------------

JPopupHolderComponent::JPopupHolderComponent(t_jpopupholder& holder)
    : m_holder(holder)
    , m_content(ask_for_component(holder.popupview, to_shown::patchercomponent))
    , m_background(ask_for_component(holder.popupview, to_view::patchercontentcomponent))
{
    setWantsKeyboardFocus(false);
    getProperties().set("goesOnClickOutside", true);
    holdContent();
    if (m_background)
        m_background->addMouseListener(this, false);
}

JPopupHolderComponent::~JPopupHolderComponent()
{
    if (m_background)
        m_background->removeMouseListener(this);
    if (m_content && m_content->getParentComponent())
        m_content->getParentComponent()->removeChildComponent(m_content);
}

void JPopupHolderComponent::holdContent()
{
    if (!m_content)
        return;
    if (m_holder.cliptopath && !m_clip)
        m_clip = std::make_unique<ClippedToPathComponent>();
    if (m_clip) {
        m_clip->setPaintingIsUnclipped(true);      // half of the rim lies on the border
        addAndMakeVisible(*m_clip);
        m_clip->setContentComponent(m_content);
    } else {
        addAndMakeVisible(m_content);
    }
    resized();
}

void JPopupHolderComponent::blockClicks()
{
    if (!m_blocker) {
        m_blocker = std::make_unique<Component>();
        addAndMakeVisible(*m_blocker);
        m_blocker->addMouseListener(this, false);
    }
    m_blocker->setInterceptsMouseClicks(true, false);
    resized();
}

void JPopupHolderComponent::resized()
{
    auto inside = getLocalBounds().reduced(juce::roundToInt(m_holder.borderthickness));
    if (m_clip) {
        juce::Path ellipse;
        auto area = juce::Rectangle(3, 3, getWidth() - 7, getHeight() - 7).getIntersection(inside);
        ellipse.addEllipse((area - inside.getPosition()).toFloat());
        m_clip->setPath(ellipse);
        m_clip->setBounds(inside);
        repaint();
    } else if (m_content) {
        m_content->setBounds(inside);
    }
    if (m_blocker)
        m_blocker->setBounds(inside);
    shapeWindow();
}

// Cuts the native window to the ellipse with its rim, or to the rounded body.
void JPopupHolderComponent::shapeWindow()
{
    juce::Path outline;
    if (m_clip) {
        auto ellipse = m_clip->getPath().getBounds() + m_clip->getPosition().toFloat();
        outline.addEllipse(ellipse.expanded(ClippedToPathComponent::rimThickness / 2));
    } else {
        outline.addRoundedRectangle(getLocalBounds(), m_holder.bordercornersize);
    }
    set_window_outline(*this, outline);
}

void JPopupHolderComponent::paint(juce::Graphics& g)
{
    if (m_clip)
        return;
    auto area = getLocalBounds().toFloat();
    t_jrgba color { 0, 0, 0, 0.5 };
    auto* patcher = is_object(m_holder.popupview) ? object_attr_getobj(m_holder.popupview, sym::patcher) : nullptr;
    if (patcher && object_attr_get(patcher, sym::bgcolor))
        object_attr_getjrgba(patcher, sym::bgcolor, &color);
    g.setColour(color_of(color));
    g.fillRoundedRectangle(area, m_holder.bordercornersize);
    if (float t = m_holder.borderthickness; t > 0) {
        auto& c = m_holder.bordercolor;
        g.setColour(color_of({ c[0], c[1], c[2], c[3] }));
        g.drawRoundedRectangle(area.reduced(t / 2), m_holder.bordercornersize, t);
    }
}

bool JPopupHolderComponent::hitTest(int x, int y)
{
    return Component::hitTest(x, y) && (!m_clip || m_clip->hitTest(x - m_clip->getX(), y - m_clip->getY()));
}

void JPopupHolderComponent::mouseDown(const juce::MouseEvent&)
{
    if (m_follower && m_follower->followed())
        m_follower->followed()->toFront(true);
    m_drag_start = getPosition();
}

void JPopupHolderComponent::mouseDrag(const juce::MouseEvent& e)
{
    if (m_holder.candragbackground)      // the mouse is measured on the screen, since what it is over moves
        setTopLeftPosition(m_drag_start + e.getScreenPosition() - e.getMouseDownScreenPosition());
}

// ---- showing and hiding ---------------------------------------------------------------------------------------------------

void JPopupHolderComponent::follow(juce::Component& window)
{
    m_follower = std::make_unique<WindowFollower>(*this, window, WindowFollower::LEFT);
}

void JPopupHolderComponent::placeOnDisplay(juce::Rectangle<int> button)
{
    auto screen = juce::Desktop::getInstance().getDisplays().getDisplayForPoint(getBounds().getCentre())->userArea;
    if (getBounds().reduced(20).intersects(screen))
        return;
    setTopLeftPosition(std::max(screen.getX(), std::min(getX(), screen.getRight() - getWidth())),
        std::max(screen.getY(), std::min(getY(), screen.getBottom() - getHeight())));
    if (!getBounds().intersects(button))
        return;
    bool has_space = button.getRight() + 5 + getWidth() < screen.getRight();
    setTopLeftPosition(has_space ? button.getRight() + 5 : button.getX() - 5 - getWidth(), getY());
}

void JPopupHolderComponent::show(juce::Rectangle<int> button)
{
    placeOnDisplay(button);
    // The window manager stacks a popup with the window that it follows. Any other bypasses it, and lies above all windows.
    using juce::ComponentPeer;
    addToDesktop(ComponentPeer::windowIgnoresKeyPresses | (followed() ? 0 : ComponentPeer::windowIsTemporary));
    shapeWindow();
    setVisible(true);
    if (m_holder.autodismiss)
        enterModalState(true);
}

void JPopupHolderComponent::hide()
{
    if (!isOnDesktop())      // not isVisible: it is also hidden with the window that it follows
        return;
    EventScope scope(EventScope::WINDOW, *this);
    if (isCurrentlyModal())
        exitModalState(0);
    setVisible(false);
    removeFromDesktop();
    if (is_object(m_holder.popupview))
        object_attr_setchar(m_holder.popupview, sym::visible, 0);
}

// ---- the object -----------------------------------------------------------------------------------------------------------

t_jpopupholder* t_jpopupholder::create(kiv::Atoms atoms)
{
    auto* view = !atoms.empty() && atoms[0].type == ATOM_OBJECT ? atoms[0].o : nullptr;
    if (!is_object(view))
        return nullptr;
    display_init();
    auto* x = kiv::make<t_jpopupholder>(view);
    if (!x)
        return nullptr;
    x->component = std::make_unique<JPopupHolderComponent>(*x);
    double rect[4] {};
    if (object_attr_getdouble_array(view, sym::rect, 4, rect) == 4) {
        t_rect place { rect[0], rect[1], rect[2], rect[3] };
        x->set_rect(&place);
    }
    if (auto* options = atoms.size() > 1 ? object_dictionaryarg(1, &atoms[1]) : nullptr)
        attr_dictionary_process(x, options);
    return x;
}

t_jpopupholder::t_jpopupholder(t_object* view)
    : popupview(view)
{
}

void t_jpopupholder::vis(int32_t)
{
    juce::Rectangle<int> button;
    if (is_object(ownerview) && toolbarcmd) {
        t_rect rect {};
        to_view::gettoolbaritemscreenbounds(ownerview, toolbarcmd, &rect);
        button = rounded(rect);
    }
    if (!std::exchange(was_shown, true)) {
        if (!button.isEmpty())
            component->setTopLeftPosition(button.getX() + button.getWidth() / 2 - component->getWidth() / 2, button.getBottom());
        if (auto* owner = followownerview ? ask_for_component(ownerview, to_shown::getcomponent) : nullptr)
            component->follow(*owner->getTopLevelComponent());
        component->holdContent();
    }
    component->show(button);
}

void t_jpopupholder::invis(int32_t)
{
    if (auto* patcher = is_object(popupview) ? object_attr_getobj(popupview, sym::patcher) : nullptr) {
        auto area = component->getBounds();
        auto rect = atoms_of(float(area.getX()), float(area.getY()), float(area.getWidth()), float(area.getHeight()));
        object_attr_setvalueof(patcher, sym::defrect, 4, rect.data());
    }
    component->hide();
}

int32_t t_jpopupholder::get_rect(t_rect* rect)
{
    auto inside = component->getBounds().toDouble().reduced(borderthickness);
    *rect = { inside.getX(), inside.getY(), inside.getWidth(), inside.getHeight() };
    return -1;
}

int32_t t_jpopupholder::set_rect(const t_rect* r)
{
    double t = borderthickness;
    component->setBounds(rounded({ r->x - t, r->y - t, r->width + 2 * t, r->height + 2 * t }));
    return -1;
}

// The setter of the attributes that change the popup's face or layout.
static int32_t set_and_lay_out(t_jpopupholder* x, t_attribute* a, int32_t argc, t_atom* argv)
{
    if (argc < 1 || !argv)
        return -1;
    int32_t result = a->kind->set(x, a, argc, argv);
    if (!x->component)
        return result;
    if (x->clickscreenshouldblockmouse)
        x->component->blockClicks();
    x->component->resized();
    x->component->repaint();
    return result;
}

static void set_color(t_jpopupholder* x, kiv::Atoms atoms)
{
    auto channel = [&](size_t i, float otherwise) { return i < atoms.size() ? atom_getfloat(&atoms[i]) : otherwise; };
    float color[] { channel(0, 0), channel(1, 0), channel(2, 0), channel(3, 1) };
    std::copy(std::begin(color), std::end(color), x->bordercolor);
    if (x->component)
        x->component->repaint();
}

void t_jpopupholder::set_up()
{
    using X = t_jpopupholder;
    kiv::Class<X>("jpopupholder", sym::nobox)
        .attribute<&X::ownerview>("ownerview")
        .attribute<&X::toolbarcmd>("toolbarcmd")
        .attribute<&X::autodismiss>("autodismiss")
        .attribute<&X::followownerview>("followownerview")
        .attribute<&X::cliptopath>("cliptopath")
        .attribute<&X::candragbackground>("candragbackground")
        .attribute<&X::clickscreenshouldblockmouse, set_and_lay_out>("clickscreenshouldblockmouse")
        .attribute<&X::borderthickness, set_and_lay_out>("borderthickness")
        .attribute<&X::bordercornersize, set_and_lay_out>("bordercornersize")
        .attribute<&X::bordercolor, set_color>("bordercolor")
        .on<&X::vis>(to_window::vis)
        .on<&X::invis>(to_window::invis)
        .on<&X::get_rect>(to_window::getrect)
        .on<&X::set_rect>(to_window::setrect)
        .on<&X::get_focus_component>(to_window::getdefaultfocuscomponent)
        .on<&X::get_peer>(to_window::getcomponentpeer)
        .raw<method_true>("paintsbackground")
        .raw<method_false>("notify")
        .raw<&X::help_ok>("helpok");
}

void jpopupholder_initclass() { t_jpopupholder::set_up(); }
