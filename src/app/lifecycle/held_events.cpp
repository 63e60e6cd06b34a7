#define JUCE_GUI_BASICS_INCLUDE_XHEADERS 1
#include "app/lifecycle/held_events.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <juce_events/native/juce_linux_EventLoopInternal.h>
#include <sys/timerfd.h>
#include <unistd.h>

#include <chrono>
#include <cstdint>
#include <optional>
#include <utility>

#include <X11/XKBlib.h>

#include "app/keys/input_method.h"
#include "app/lifecycle/event_pump.h"
#include "graphics/drawing/display.h"

namespace {

using namespace std::chrono_literals;

// The alarm rings at most once in a round of the event loop, so after two rings all that was posted before has been delivered.
int alarm_timer = -1;
int rings_to_wait = 0;
int modal_count = 0;      // when the wait began

void set_alarm(std::chrono::nanoseconds delay)
{
    itimerspec once { {}, { 0, delay.count() } };
    timerfd_settime(alarm_timer, 0, &once, nullptr);
}

void hold_events(std::chrono::nanoseconds delay = 1ns)
{
    rings_to_wait = 2;
    modal_count = juce::Component::getNumCurrentlyModalComponents();
    set_alarm(delay);
    request_event_service();      // for what the input defers
}

void hear_alarm(int)
{
    constexpr auto end_of_modal_loop = 21ms;      // JUCE's loop looks every 20 ms whether its menu or dialog has gone
    if (uint64_t rings; read(alarm_timer, &rings, sizeof rings) != sizeof rings)
        return;
    if (juce::Component::getNumCurrentlyModalComponents() < modal_count)
        hold_events(end_of_modal_loop);
    else if (--rings_to_wait > 0)
        set_alarm(1ns);
    else
        serve_held_events();
}

constexpr int key_press = 2;      // JUCE takes back the name that Xlib has for it

// A window that Ctrl+W closes never hears that Ctrl is let go, and JUCE would take the key for held until the pointer moves.
void follow_modifiers(const XKeyEvent& key)
{
    using juce::ModifierKeys;
    int held = (key.state & ShiftMask ? ModifierKeys::shiftModifier : 0)
        | (key.state & ControlMask ? ModifierKeys::ctrlModifier : 0) | (key.state & Mod1Mask ? ModifierKeys::altModifier : 0);
    ModifierKeys::currentModifiers = ModifierKeys::currentModifiers.withOnlyMouseButtons().withFlags(held);
}

constexpr struct {
    unsigned button, mask;
    int flag;
} buttons[] = { { Button1, Button1Mask, juce::ModifierKeys::leftButtonModifier },
    { Button2, Button2Mask, juce::ModifierKeys::middleButtonModifier },
    { Button3, Button3Mask, juce::ModifierKeys::rightButtonModifier } };
constexpr unsigned any_button = Button1Mask | Button2Mask | Button3Mask;

// A window that closes or hides under a button that is down never hears of its release, and JUCE would take the button for held:
// the next click would do nothing. True when JUCE holds one that was up before this event, which then becomes that release.
bool becomes_lost_release(XEvent& event)
{
    if (event.type != ButtonPress && event.type != MotionNotify)      // both tell button, place and state in the same fields
        return false;
    auto held = juce::Desktop::getInstance().getMainMouseSource().getCurrentModifiers();
    for (auto [button, mask, flag] : buttons)
        if (held.testFlags(flag) && !(event.xbutton.state & mask)) {
            event.type = ButtonRelease;
            event.xbutton.button = button;
            return true;
        }
    return false;
}

// JUCE closes an open menu when a window hears of its place, since its title bar may be being dragged. But a window hears of it some
// time after it has appeared, too, and whenever a patcher moves it. Without a button nobody drags: JUCE then only takes the new place.
void tell_from_dragging(XEvent& event)
{
    if (event.type != ConfigureNotify || juce::Component::getNumCurrentlyModalComponents() == 0)
        return;
    Window unused;
    int place[4];
    unsigned state = 0;
    XQueryPointer(event.xany.display, DefaultRootWindow(event.xany.display), &unused, &unused, &place[0], &place[1], &place[2],
        &place[3], &state);
    if (!(state & any_button))
        event.type = GravityNotify;
}

// While JUCE handles an event of the pointer or a key: the buttons that are down then. JUCE asks the server for them, above all after a
// menu. The server already knows of a press whose event is still to come, and so JUCE would press where the pointer only passed, and
// once more when the event comes.
std::optional<unsigned> buttons_at_event;

std::optional<unsigned> buttons_after(const XEvent& event)
{
    unsigned changed = 0;
    switch (event.type) {
    case ButtonPress:
    case ButtonRelease:
        for (auto [button, mask, flag] : buttons)
            changed |= button == event.xbutton.button ? mask : 0;
        return event.type == ButtonPress ? event.xbutton.state | changed : event.xbutton.state & ~changed;
    case key_press:
    case KeyRelease: return event.xkey.state;
    case MotionNotify: return event.xmotion.state;
    case EnterNotify:
    case LeaveNotify: return event.xcrossing.state;
    default: return {};
    }
}

int query_pointer(
    Display* display, Window window, Window* root, Window* child, int* root_x, int* root_y, int* x, int* y, unsigned* state)
{
    int result = XQueryPointer(display, window, root, child, root_x, root_y, x, y, state);
    if (buttons_at_event)
        *state = (*state & ~any_button) | (*buttons_at_event & any_button);
    return result;
}

// Repeats of a key and notches of the wheel come in bursts, which must not pile up behind the drawing.
bool may_act_later(const XEvent& event)
{
    static unsigned held = 0;      // a repeat is a press without a release before it
    switch (event.type) {
    case KeyRelease:
    case FocusOut: held = 0; return false;
    case key_press: return std::exchange(held, event.xkey.keycode) != event.xkey.keycode;
    case ButtonRelease: return event.xbutton.button <= Button3;
    case ClientMessage: return juce::Component::getNumCurrentlyModalComponents() > 0;      // it may close a dialog
    default: return false;
    }
}

int next_event(Display* display, XEvent* event)
{
    int result = XNextEvent(display, event);
    pass_input_method(display, *event);
    static bool is_again = false;      // this event had to wait for a release; that may have gone to a window that isn't JUCE's
    if (XEvent taken = *event; !std::exchange(is_again, false) && becomes_lost_release(*event)) {
        XPutBackEvent(display, &taken);
        is_again = true;
    }
    tell_from_dragging(*event);
    if (event->type == key_press)
        follow_modifiers(event->xkey);
    if (may_act_later(*event))
        hold_events();
    buttons_at_event = buttons_after(*event);
    return result;
}

int count_due_events(Display* display)
{
    buttons_at_event.reset();           // the last event has been handled, or waits for the user in a loop of its own
    int count = XPending(display);      // this also empties the socket and sends the requests that still wait
    return rings_to_wait > 0 ? 0 : count;
}

}

void keep_input_in_order()
{
    alarm_timer = timerfd_create(CLOCK_MONOTONIC, TFD_CLOEXEC | TFD_NONBLOCK);
    if (alarm_timer < 0)
        return;
    juce::LinuxEventLoop::registerFdCallback(alarm_timer, hear_alarm);
    // Else a release comes with each repeat. JUCE knows it by its time, which the server may count a little apart.
    XkbSetDetectableAutoRepeat(juce::XWindowSystem::getInstance()->getDisplay(), true, nullptr);
    juce::X11Symbols::getInstance()->xNextEvent = next_event;
    juce::X11Symbols::getInstance()->xPending = count_due_events;
    juce::X11Symbols::getInstance()->xQueryPointer = query_pointer;
}

bool serve_held_events()
{
    auto* display = has_display() ? juce::XWindowSystem::getInstance()->getDisplay() : nullptr;
    if (!display || count_due_events(display) == 0)
        return false;
    juce::LinuxEventLoopInternal::invokeEventLoopCallbackForFd(XConnectionNumber(display));
    return true;
}
