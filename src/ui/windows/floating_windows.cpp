#define JUCE_GUI_BASICS_INCLUDE_XHEADERS 1
#include "ui/windows/floating_windows.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <utility>

namespace {

void set_always_on_top(Display* display, Window window, bool is_on)
{
    constexpr long from_program = 1;
    XEvent event {};
    event.xclient.type = ClientMessage;
    event.xclient.window = window;
    event.xclient.message_type = XInternAtom(display, "_NET_WM_STATE", False);
    event.xclient.format = 32;
    event.xclient.data.l[0] = is_on;
    event.xclient.data.l[1] = long(XInternAtom(display, "_NET_WM_STATE_ABOVE", False));
    event.xclient.data.l[3] = from_program;
    XSendEvent(display, DefaultRootWindow(display), False, SubstructureRedirectMask | SubstructureNotifyMask, &event);
}

// Some window managers leave a window where it lies when it is no longer always on top.
void uncover_window_in_use(Display* display, Window window)
{
    Window in_use = None;
    int revert_to;
    XGetInputFocus(display, &in_use, &revert_to);
    if (in_use == None || in_use == PointerRoot || in_use == DefaultRootWindow(display))
        return;
    XWindowChanges changes {};
    changes.sibling = in_use;
    changes.stack_mode = BottomIf;      // only when it covers the other one
    XReconfigureWMWindow(display, window, DefaultScreen(display), CWSibling | CWStackMode, &changes);
}

void keep_floating_windows_above(bool is_program_in_use)
{
    auto* display = juce::XWindowSystem::getInstance()->getDisplay();
    for (int i = 0; display && i < juce::ComponentPeer::getNumPeers(); ++i) {
        auto& peer = *juce::ComponentPeer::getPeer(i);
        auto& c = peer.getComponent();
        bool is_managed = !(peer.getStyleFlags() & juce::ComponentPeer::windowIsTemporary);
        if (!is_managed || !c.isAlwaysOnTop() || c.getProperties()["isTopmost"])
            continue;
        auto window = reinterpret_cast<Window>(peer.getNativeHandle());
        set_always_on_top(display, window, is_program_in_use);
        if (!is_program_in_use)
            uncover_window_in_use(display, window);
    }
    if (display)
        XFlush(display);
}

struct Watcher : juce::FocusChangeListener {
    void globalFocusChanged(juce::Component*) override
    {
        bool was_in_use = std::exchange(is_in_use, has_keyboard());
        if (was_in_use != is_in_use)
            keep_floating_windows_above(is_in_use);
    }
    bool is_in_use = true;
};

}

bool has_keyboard()
{
    for (int i = 0; i < juce::ComponentPeer::getNumPeers(); ++i)
        if (juce::ComponentPeer::getPeer(i)->isFocused())
            return true;
    return false;
}

void watch_floating_windows()
{
    static auto& watcher = *new Watcher;
    juce::Desktop::getInstance().addFocusChangeListener(&watcher);
}
