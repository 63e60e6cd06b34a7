#define JUCE_GUI_BASICS_INCLUDE_XHEADERS 1
#include "ui/windows/native_windows.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <algorithm>
#include <span>
#include <utility>

#include "app/keys/latin_keys.h"
#include "app/lifecycle/held_events.h"
#include "core/atoms/known_symbols.h"
#include "graphics/drawing/display.h"
#include "graphics/images/file_icons.h"
#include "ui/dialogs/modality.h"
#include "ui/windows/color_maps.h"
#include "ui/windows/floating_windows.h"
#include "ui/windows/popup_holder.h"
#include "ui/windows/screen_changes.h"
#include "ui/windows/stacking_order.h"
#include "ui/windows/top_level_window.h"
#include "ui/windows/window_object.h"
#include "ui/windows/window_pictures.h"

namespace {

Window window_of(const juce::ComponentPeer& peer) { return reinterpret_cast<Window>(peer.getNativeHandle()); }

juce::ComponentPeer* peer_of(Window window)
{
    for (int i = 0; i < juce::ComponentPeer::getNumPeers(); ++i)
        if (auto* peer = juce::ComponentPeer::getPeer(i); window_of(*peer) == window)
            return peer;
    return nullptr;
}

// Null for menus, bubbles and the like, which bypass the window manager.
juce::ComponentPeer* managed_peer(Window window)
{
    auto* peer = peer_of(window);
    return peer && peer->getStyleFlags() & juce::ComponentPeer::windowIsTemporary ? nullptr : peer;
}

// ---- the keyboard ------------------------------------------------------------------------------------------------------------

bool wants_keyboard(const juce::Component& c)
{
    return c.getWantsKeyboardFocus()
        || std::ranges::any_of(c.getChildren(), [](auto* child) { return child->isVisible() && wants_keyboard(*child); });
}

// JUCE gives the keyboard to any window that is clicked, also to a menu or a bubble. The user's window would become inactive,
// and what is typed next would be lost.
void set_input_focus(Display* display, Window window, int revert_to, Time time)
{
    auto* peer = peer_of(window);
    if (!peer || !(peer->getStyleFlags() & juce::ComponentPeer::windowIgnoresKeyPresses) || wants_keyboard(peer->getComponent()))
        XSetInputFocus(display, window, revert_to, time);
}

// ---- places ------------------------------------------------------------------------------------------------------------------

// JUCE moves a window in two calls: it names the place in the size hints, and then asks for that place less the frame. A new
// window has no frame yet and would land too low. With static gravity the frame doesn't matter: the place that was named is
// asked for as it is.
struct {
    Window window = 0;
    int x = 0, y = 0;
} named_place;

// JUCE counts a patcher's bars as its content, and forgets the scale of the screen.
void limit_size(juce::ComponentPeer& peer, XSizeHints& hints)
{
    auto* window = as_kiv_window(&peer.getComponent());
    if (!window || !(hints.flags & PMinSize) || !window->isResizable())
        return;
    auto [width, height, most_width, most_height] = window->object.contentlimits;
    juce::Rectangle least(width, height), most(most_width, most_height);
    auto& limits = window->limits();
    juce::BorderSize<int> frame;
    if (width > 0) {
        least = window->rectForContent(least);
        most = window->rectForContent(most);
    } else {
        least = { limits.getMinimumWidth(), limits.getMinimumHeight() };
        most = { limits.getMaximumWidth(), limits.getMaximumHeight() };
        frame = window->frame();
    }
    float scale = window->getDesktopScaleFactor() * float(peer.getPlatformScaleFactor());
    auto inside = [=](int size, int edges) { return std::max(1, juce::roundToInt(float(size) * scale) - edges); };
    hints.min_width = inside(least.getWidth(), frame.getLeftAndRight());
    hints.max_width = inside(most.getWidth(), frame.getLeftAndRight());
    hints.min_height = inside(least.getHeight(), frame.getTopAndBottom());
    hints.max_height = inside(most.getHeight(), frame.getTopAndBottom());
}

void set_size_hints(Display* display, Window window, XSizeHints* hints)
{
    if (auto* peer = peer_of(window))
        limit_size(*peer, *hints);
    if (hints->flags & USPosition)
        named_place = { window, hints->x, hints->y };
    hints->flags |= USPosition | PWinGravity;
    hints->win_gravity = StaticGravity;
    XSetWMNormalHints(display, window, hints);
}

// JUCE asks again for the place that it believes a window to have when it first draws it, and when it draws it after a rest of
// some seconds. While the window manager frames a new window that belief is wrong, and the request would make it true. Later
// the window manager's answer would close the menu whose opening made the window draw. So such requests are dropped.
struct KnownPlaces : juce::ComponentListener {
    static bool note(juce::Component& c) { return c.getProperties().set("knownBounds", c.getBounds().toString()); }
    void componentMovedOrResized(juce::Component& c, bool, bool) override { note(c); }
};

bool asks_for_known_place(juce::ComponentPeer& peer)
{
    static auto& places = *new KnownPlaces;
    auto& c = peer.getComponent();
    c.addComponentListener(&places);
    bool is_new_window = c.getProperties().set("placedPeer", int(peer.getUniqueID()));      // true when the value changes
    bool has_moved = KnownPlaces::note(c);
    auto known = c.getBounds().toFloat() * c.getDesktopScaleFactor(), asked = peer.getBounds().toFloat();
    constexpr float rounding = 2;
    return !is_new_window && !has_moved && known.getTopLeft().getDistanceFrom(asked.getTopLeft()) < rounding
        && known.getBottomRight().getDistanceFrom(asked.getBottomRight()) < rounding;
}

void move_and_resize(Display* display, Window window, int x, int y, unsigned width, unsigned height)
{
    if (std::exchange(named_place.window, 0) == window) {
        x = named_place.x;
        y = named_place.y;
    }
    if (auto* peer = managed_peer(window); !peer || !asks_for_known_place(*peer))
        XMoveResizeWindow(display, window, x, y, width, height);
}

// ---- names, icons and dialogs ------------------------------------------------------------------------------------------------

Atom atom(Display* display, const char* name) { return XInternAtom(display, name, False); }

void set_name(Display* display, Window window, XTextProperty* name)      // JUCE gives it in UTF-8
{
    XSetWMName(display, window, name);
    XSetTextProperty(display, window, name, atom(display, "_NET_WM_NAME"));
}

void change_atoms(Display* display, Window window, const char* property, int mode, const char* value)
{
    Atom word = atom(display, value);
    XChangeProperty(display, window, atom(display, property), XA_ATOM, 32, mode, reinterpret_cast<unsigned char*>(&word), 1);
}

void describe(Display* display, juce::ComponentPeer& peer)
{
    Window window = window_of(peer);
    char name[] = "kivrt", class_name[] = "KivRT";
    XClassHint names { name, class_name };
    XSetClassHint(display, window, &names);
    if (auto icon = filekind_nametoicon(sym::patcher, 64); icon.isValid())
        peer.setIcon(icon);
    // A window manager swallows clicks on the parent of a dialog, so a modal window that goes on such a click is none.
    bool is_dialog = peer.getComponent().isCurrentlyModal(false) && !peer.getComponent().getProperties()["goesOnClickOutside"];
    // JUCE calls a window without a shadow the list of a combo box, which some window managers take at its word.
    change_atoms(display, window, "_NET_WM_WINDOW_TYPE", PropModeReplace,
        is_dialog ? "_NET_WM_WINDOW_TYPE_DIALOG" : "_NET_WM_WINDOW_TYPE_NORMAL");
    if (!is_dialog)
        return;
    give_keyboard_to_first_field(peer.getComponent());
    if (auto* parent = parent_of_dialog(&peer.getComponent())) {
        XSetTransientForHint(display, window, window_of(*parent));
        change_atoms(display, window, "_NET_WM_STATE", PropModeAppend, "_NET_WM_STATE_MODAL");
    }
}

// A popup that follows a window lies just above it, below whatever covers it, and leaves it the keyboard.
void tie_to_followed_window(Display* display, juce::ComponentPeer& peer)
{
    auto* popup = dynamic_cast<JPopupHolderComponent*>(&peer.getComponent());
    auto* followed = popup && popup->followed() ? popup->followed()->getPeer() : nullptr;
    if (!followed)
        return;
    Window window = window_of(peer);
    XSetTransientForHint(display, window, window_of(*followed));
    change_atoms(display, window, "_NET_WM_WINDOW_TYPE", PropModeReplace, "_NET_WM_WINDOW_TYPE_UTILITY");
    long never_used = 0;
    XChangeProperty(display, window, atom(display, "_NET_WM_USER_TIME"), XA_CARDINAL, 32, PropModeReplace,
        reinterpret_cast<unsigned char*>(&never_used), 1);
    XWMHints hints {};
    hints.flags = InputHint | StateHint;
    hints.input = False;
    hints.initial_state = NormalState;
    XSetWMHints(display, window, &hints);
}

// A window manager reads the description when the window is mapped. JUCE also maps windows that it only wants to raise.
void map_window(Display* display, Window window)
{
    auto* peer = managed_peer(window);
    if (peer && peer->getComponent().getProperties().set("describedPeer", int(peer->getUniqueID())))      // true when it is new
        describe(display, *peer);
    if (peer)
        tie_to_followed_window(display, *peer);
    XMapWindow(display, window);
}

// ---- the scale ---------------------------------------------------------------------------------------------------------------

// The density of the screen, as desktops tell it to all programs. A settings daemon names it in steps of 1/1024.
double screen_dpi(juce::XWindowSystem& system)
{
    auto* settings = system.getXSettings();
    if (auto dpi = settings ? settings->getSetting("Xft/DPI") : juce::XWindowSystemUtilities::XSetting(); dpi.integerValue > 0)
        return dpi.integerValue / 1024.0;
    return juce::String(XGetDefault(system.getDisplay(), "Xft", "dpi")).getDoubleValue();
}

// JUCE knows only the settings daemon's factor, which is a whole number, and heeds it only under some window managers. GNOME's
// density follows the size that the user chose for texts, so there the factor alone counts.
void follow_screen_dpi(juce::XWindowSystem& system)
{
    auto* settings = system.getXSettings();
    bool has_factor = settings && settings->getSetting(system.getWindowScalingFactorSettingName()).isValid();
    if (has_factor && juce::SystemStats::getEnvironmentVariable("XDG_CURRENT_DESKTOP", {}).contains("GNOME"))
        return;
    constexpr double usual_dpi = 96, greatest_scale = 4;
    double dpi = screen_dpi(system);
    auto& desktop = juce::Desktop::getInstance();
    double guessed = desktop.getDisplays().getPrimaryDisplay()->scale;
    if (double wanted = std::min(dpi / usual_dpi, greatest_scale); wanted > guessed)
        desktop.setGlobalScaleFactor(float(wanted / guessed));
}

}

bool is_maximized(const juce::ComponentPeer& peer)
{
    constexpr long most_states = 64;
    auto* display = juce::XWindowSystem::getInstance()->getDisplay();
    juce::XWindowSystemUtilities::GetXProperty property(
        display, window_of(peer), atom(display, "_NET_WM_STATE"), 0, most_states, false, XA_ATOM);
    std::span states(reinterpret_cast<const Atom*>(property.data), property.success ? property.numItems : 0);
    auto has = [&](const char* state) { return std::ranges::count(states, atom(display, state)) > 0; };
    return has("_NET_WM_STATE_MAXIMIZED_HORZ") && has("_NET_WM_STATE_MAXIMIZED_VERT");
}

void set_maximized(const juce::ComponentPeer& peer, bool is_on)
{
    juce::XWindowSystem::getInstance()->setMaximised(window_of(peer), is_on);
}

void tell_limits(const juce::ComponentPeer& peer)
{
    if (has_display())
        juce::XWindowSystem::getInstance()->updateConstraints(window_of(peer));
}

void native_windows_init()
{
    if (!has_display())
        return;
    auto* xlib = juce::X11Symbols::getInstance();
    xlib->xSetWMNormalHints = set_size_hints;
    xlib->xMoveResizeWindow = move_and_resize;
    xlib->xSetWMName = set_name;
    xlib->xMapWindow = map_window;
    xlib->xSetInputFocus = set_input_focus;
    color_maps_init();
    window_pictures_init();
    keep_input_in_order();
    follow_stacking_order();
    look_keys_up_for_juce();
    follow_screen_dpi(*juce::XWindowSystem::getInstance());
    follow_screen_changes();
    watch_floating_windows();
}
