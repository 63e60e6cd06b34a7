// A patcher view as a child of a host's X window.
#define JUCE_GUI_BASICS_INCLUDE_XHEADERS 1
#include "docs/web/device_window.h"

#include <juce_gui_basics/juce_gui_basics.h>
#include <kiv/box.h>
#include <kiv/geometry.h>

#include <memory>
#include <utility>
#include <vector>

#include "app/services/to_shown.h"
#include "app/services/to_window.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/attribute.h"
#include "core/classes/class.h"
#include "core/object/extra.h"
#include "core/object/object_range.h"
#include "core/object/watching.h"
#include "graphics/drawing/convert.h"
#include "graphics/drawing/display.h"
#include "patcherview/view/view.h"
#include "ui/input/event_scope.h"

namespace {

// Holds the view's component, which it only borrows.
class OstrinDeviceComponent : public juce::Component, juce::FocusChangeListener {
public:
    explicit OstrinDeviceComponent(t_object* view)
        : view(view)
    {
        setOpaque(true);
        addMouseListener(this, true);
        juce::Desktop::getInstance().addFocusChangeListener(this);
    }
    ~OstrinDeviceComponent() override { juce::Desktop::getInstance().removeFocusChangeListener(this); }

    void embed(void* window)
    {
        m_hostWindow = has_display() ? reinterpret_cast<::Window>(window) : 0;
        addToDesktop(0, reinterpret_cast<void*>(m_hostWindow));
    }

    // JUCE isn't notified when the host's window moves. Asking the X server for the bounds renews what JUCE knows.
    void findScreenPosition()
    {
        if (m_hostWindow && isOnDesktop())
            juce::XWindowSystem::getInstance()->getWindowBounds(reinterpret_cast<::Window>(getWindowHandle()), m_hostWindow);
    }

    void giveFocusToHost()
    {
        if (!m_hostWindow || !hasKeyboardFocus(true))
            return;
        juce::XWindowSystemUtilities::ScopedXLock lock;
        auto* display = juce::XWindowSystem::getInstance()->getDisplay();
        juce::X11Symbols::getInstance()->xSetInputFocus(display, m_hostWindow, RevertToParent, CurrentTime);
    }

    void paint(juce::Graphics& g) override
    {
        t_jrgba color { 1, 1, 1, 1 };
        object_attr_getjrgba(view, sym::bgcolor, &color);
        g.fillAll(juce::Colour::fromFloatRGBA(float(color.red), float(color.green), float(color.blue), 1));
    }

    void focusOfChildComponentChanged(FocusChangeType cause) override
    {
        EventScope scope(EventScope::WINDOW, *this);
        m_clicked = cause == focusChangedByMouseClick && hasKeyboardFocus(true) ? getCurrentlyFocusedComponent() : nullptr;
        to_shown::activate(view, hasKeyboardFocus(true) ? -1 : 0);
    }

    void mouseEnter(const juce::MouseEvent&) override { findScreenPosition(); }      // so that menus open at their boxes

    t_object* view;
    SafePointer<Component> child;

private:
    // A press may have moved the keyboard on, such as to a text that it opened.
    void mouseDown(const juce::MouseEvent&) override
    {
        if (m_clicked && hasKeyboardFocus(true))
            m_clicked = getCurrentlyFocusedComponent();
    }

    // The X server's focus comes only after the click that asked for it. Then JUCE gives the keyboard to the component that had it
    // when the focus went, and not to the one that was clicked.
    void globalFocusChanged(juce::Component* focused) override
    {
        auto* peer = getPeer();
        if (!m_clicked || !peer || !focused || focused == m_clicked || focused != peer->getLastFocusedSubcomponent())
            return;
        EventScope scope(EventScope::WINDOW, *this);
        std::exchange(m_clicked, nullptr)->grabKeyboardFocus();
    }

    ::Window m_hostWindow = 0;
    SafePointer<Component> m_clicked;      // what a click gave the keyboard to, when nothing here had it before
};

struct t_ostrinwind;
std::vector<t_ostrinwind*> device_windows;

struct t_ostrinwind : kiv::Object {
    using Visit = t_word (*)(t_object* view, void* argument, t_object* window);
    static constexpr int32_t rect_values = 8;

    static t_ostrinwind* create(kiv::Atoms atoms)
    {
        auto* view = atoms.empty() ? nullptr : atom_getobj(&atoms[0]);
        return is_object(view) ? kiv::make<t_ostrinwind>(view) : nullptr;
    }

    explicit t_ostrinwind(t_object* view)
        : assoc(view)
    {
        display_init();
        object_register(sym::nobox, symbol_unique(), this);
        object_attach_byptr_register(this, view, sym::nobox);
        set_extra_flags(this, Extra::ATTACHED_TO_ITSELF);
        component = std::make_unique<OstrinDeviceComponent>(view);
        t_rect rect {};
        object_attr_get_rect(view, sym::windowrect, &rect);
        component->setBounds(rounded(rect));
        device_windows.push_back(this);
    }

    void closed()
    {
        std::erase(device_windows, this);
        component->view = nullptr;
        component.reset();
    }

    void notify(t_symbol*, t_symbol* message, void* sender, t_attribute* attribute)
    {
        if (forget_freed(message, sender, assoc)) {
            component->view = nullptr;
            hide();
        } else if (sender == this && message == sym::attr_modified && attribute->name == sym::devicerects) {
            lay_out();
        }
    }

    // ---- showing and hiding -----------------------------------------------------------------------------------------

    void vis(int32_t)
    {
        if (!assoc)
            return;
        hide();
        juce::Component* child = nullptr;
        to_shown::getcomponent(assoc, &child);
        component->child = child;
        if (child) {
            child->setBounds(component->getLocalBounds());
            component->addAndMakeVisible(child);
        }
        lay_out();
        component->embed(windowhandle);
        component->setVisible(windowhandle != nullptr);
        if (auto* shown = as_view(assoc))
            shown->record_window_in_peer();
    }

    void hide()
    {
        component->setVisible(false);
        component->removeFromDesktop();
        component->removeAllChildren();
        component->child = nullptr;
    }
    void invis(int32_t) { hide(); }

    // The values are the device's place in the host's window, the size of the whole view, how far it is scrolled, and the size of
    // the part that is seen.
    void lay_out()
    {
        if (devicerect_count != rect_values)
            return;
        auto [x, y, whole_width, whole_height, scroll_x, scroll_y, width, height] = devicerects;
        component->setBounds(x + scroll_x, y + scroll_y, width, height);
        if (component->child)
            component->child->setBounds(-scroll_x, -scroll_y, whole_width, whole_height);
    }

    // ---- what every window answers ----------------------------------------------------------------------------------

    int32_t get_rect(t_rect* rect)
    {
        auto bounds = component->getBounds().toDouble();
        if (rect)
            *rect = { bounds.getX(), bounds.getY(), bounds.getWidth(), bounds.getHeight() };
        return rect ? -1 : 0;
    }

    int32_t set_rect(const t_rect* rect)
    {
        if (rect)
            component->setBounds(rounded(*rect));
        return rect ? -1 : 0;
    }

    void screen_to_canvas(int32_t x, int32_t y, double* canvas_x, double* canvas_y)
    {
        component->findScreenPosition();
        auto point = component->getLocalPoint(nullptr, juce::Point<int>(x, y));
        *canvas_x = point.x;
        *canvas_y = point.y;
    }

    void canvas_to_screen(double x, double y, int32_t* screen_x, int32_t* screen_y)
    {
        component->findScreenPosition();
        auto point = component->localPointToGlobal(juce::Point<double>(x, y).roundToInt());
        *screen_x = point.x;
        *screen_y = point.y;
    }

    t_word iterate(Visit visit, void* argument)
    {
        for (auto* window : std::vector(device_windows))
            if (is_object(window) && window->assoc && visit(window->assoc, argument, window) != 0)
                return 1;
        return 0;
    }

    void get_peer(juce::ComponentPeer** peer)
    {
        if (peer)
            *peer = component->getPeer();
    }

    void repaint() { component->repaint(); }
    void scroll_to(t_pt point, int32_t is_animated) { to_shown::scrollto(assoc, point, is_animated); }
    void close(t_symbol*, kiv::Atoms) { to_shown::close(assoc); }
    void unselect() { component->giveFocusToHost(); }
    t_object* view() { return assoc; }
    t_object* itself() { return this; }
    void* native_handle() { return component->getWindowHandle(); }

    std::unique_ptr<OstrinDeviceComponent> component;
    t_object* assoc;
    t_object* windowhandle = nullptr;      // an X window's id, never an object
    int32_t devicerects[rect_values] {};
    int32_t devicerect_count = 0;
};

}

void ostrinwind_initclass()
{
    using W = t_ostrinwind;
    if (kiv::class_of<W>)
        return;
    kiv::Class<W> c("ostrinwind", sym::nobox);
    c.on<&W::vis>(to_window::vis)
        .on<&W::invis>(to_window::invis)
        .on<&W::get_rect>(to_window::getrect)
        .on<&W::set_rect>(to_window::setrect)
        .raw<&W::repaint>("repaint")
        .raw<&W::screen_to_canvas>("screentocanvas")
        .raw<&W::canvas_to_screen>("canvastoscreen")
        .on<&W::scroll_to>(to_shown::scrollto)
        .on<&W::close>("close")
        .raw<&W::iterate>("iterate")
        .on<&W::view>(to_window::getassoc)
        .on<&W::itself>(to_shown::getwind)
        .on<&W::native_handle>(to_window::getsyswind)
        .on<&W::get_peer>(to_window::getcomponentpeer)
        .raw<&W::unselect>("unselectdevice")
        .raw<&W::notify>("notify")
        .attribute<&W::assoc>("assoc", ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOSET)
        .attribute<&W::windowhandle>("windowhandle")
        .counted_attribute<&W::devicerects, &W::devicerect_count>("devicerects");
    real(c.get())->is_kept_for_senders = true;      // "close" frees it
}
