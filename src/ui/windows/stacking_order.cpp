#define JUCE_GUI_BASICS_INCLUDE_XHEADERS 1
#include "ui/windows/stacking_order.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <algorithm>
#include <span>
#include <unordered_map>
#include <utility>
#include <vector>

using Windows = juce::Array<juce::Component*>;

// JUCE lets others only read its list. To bring a window to the front would also raise and activate it.
template<auto List> struct DesktopList {
    friend Windows& list_of(juce::Desktop& desktop) { return desktop.*List; }
};
template struct DesktopList<&juce::Desktop::desktopComponents>;
Windows& list_of(juce::Desktop& desktop);

namespace {

Window window_of(const juce::ComponentPeer& peer) { return reinterpret_cast<Window>(peer.getNativeHandle()); }

Windows& all_windows() { return list_of(juce::Desktop::getInstance()); }

// The places of our windows in the window manager's order. The lowest has the least; those that can't be seen have -1.
auto& places = *new std::unordered_map<Window, int>;

bool is_seen(Display* display, Window window)
{
    XWindowAttributes attributes {};
    return XGetWindowAttributes(display, window, &attributes) && attributes.map_state == IsViewable;
}

void read_places(Display* display)
{
    constexpr long most = 65536;
    juce::XWindowSystemUtilities::GetXProperty property(
        display, DefaultRootWindow(display), XInternAtom(display, "_NET_CLIENT_LIST_STACKING", False), 0, most, false, XA_WINDOW);
    std::span order(reinterpret_cast<const Window*>(property.data), property.success ? property.numItems : 0);
    places.clear();
    for (int i = 0; i < juce::ComponentPeer::getNumPeers(); ++i) {
        auto window = window_of(*juce::ComponentPeer::getPeer(i));
        if (auto found = std::ranges::find(order, window); found != order.end())
            places[window] = is_seen(display, window) ? int(found - order.begin()) : -1;
    }
}

// Menus, bubbles and windows that are only just appearing have no place. They stay where they are among the others.
void arrange_windows()
{
    auto& all = all_windows();
    std::vector<int> slots;
    std::vector<std::pair<int, juce::Component*>> placed;
    for (int i = 0; i < all.size(); ++i) {
        auto* peer = all[i]->getPeer();
        auto found = peer ? places.find(window_of(*peer)) : places.end();
        if (found != places.end()) {
            slots.push_back(i);
            placed.emplace_back(found->second, all[i]);
        }
    }
    auto by_place = [](auto& a, auto& b) { return a.first < b.first; };
    if (std::ranges::is_sorted(placed, by_place))
        return;
    std::ranges::stable_sort(placed, by_place);
    for (size_t i = 0; i < slots.size(); ++i)
        all.set(slots[i], placed[i].second);
}

// ---- where there is no window manager -----------------------------------------------------------------------------------------

bool has_window_manager(Display* display)
{
    XWindowAttributes root {};
    XGetWindowAttributes(display, DefaultRootWindow(display), &root);
    return root.all_event_masks & SubstructureRedirectMask;
}

// Menus and floating windows stay above the others.
void raise(Display* display, Window window)
{
    std::vector<Window> on_top;
    for (auto* c : all_windows())
        if (auto* peer = c->isAlwaysOnTop() ? c->getPeer() : nullptr)
            on_top.push_back(window_of(*peer));
    XRaiseWindow(display, window);
    if (std::ranges::find(on_top, window) == on_top.end())
        for (auto each : on_top)
            XRaiseWindow(display, each);
}

// JUCE brings a window to the front by asking the window manager.
int send_event(Display* display, Window receiver, int propagates, long mask, XEvent* event)
{
    if (event->type == ClientMessage && event->xclient.message_type == XInternAtom(display, "_NET_ACTIVE_WINDOW", False)
        && !has_window_manager(display))
        raise(display, event->xclient.window);
    return XSendEvent(display, receiver, propagates, mask, event);
}

// ---- the list -----------------------------------------------------------------------------------------------------------------

int (*next_event)(Display*, XEvent*);

// The pointer's events go by the list, which JUCE may have changed on its own since.
int next_event_in_order(Display* display, XEvent* event)
{
    int result = next_event(display, event);
    switch (event->type) {
    case PropertyNotify:
        if (event->xproperty.window != DefaultRootWindow(display))
            break;
        read_places(display);
        arrange_windows();
        break;
    case ButtonPress:
    case ButtonRelease:
    case MotionNotify:
    case EnterNotify:
    case LeaveNotify: arrange_windows(); break;
    default: break;
    }
    return result;
}

}

void follow_stacking_order()
{
    auto* display = juce::XWindowSystem::getInstance()->getDisplay();
    auto& hook = juce::X11Symbols::getInstance()->xNextEvent;
    next_event = hook;
    hook = next_event_in_order;
    juce::X11Symbols::getInstance()->xSendEvent = send_event;
    XWindowAttributes root {};
    XGetWindowAttributes(display, DefaultRootWindow(display), &root);
    XSelectInput(display, DefaultRootWindow(display), root.your_event_mask | PropertyChangeMask);
}

// The frames belong to the window manager, so that is asked. JUCE would move them itself.
void put_behind(juce::Component& window, juce::Component& other)
{
    auto* display = juce::XWindowSystem::getInstance()->getDisplay();
    if (display && window.isVisible() && other.isVisible()) {
        XWindowChanges changes {};
        changes.sibling = window_of(*other.getPeer());
        changes.stack_mode = Below;
        XReconfigureWMWindow(display, window_of(*window.getPeer()), DefaultScreen(display), CWSibling | CWStackMode, &changes);
    }
    auto& all = all_windows();
    int from = all.indexOf(&window), to = all.indexOf(&other);
    if (from >= 0 && to >= 0)
        all.move(from, from < to ? to - 1 : to);
}
