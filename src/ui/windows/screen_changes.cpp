#include "ui/windows/screen_changes.h"

#include <juce_gui_basics/juce_gui_basics.h>

// Xlib's macros would spoil JUCE's headers, so these come last.
#include <X11/Xlib.h>
#include <X11/extensions/Xrandr.h>

namespace {

// One change of the screens comes as a burst of events, while the window manager is still arranging itself.
struct Refresh : juce::Timer {
    void timerCallback() override
    {
        stopTimer();
        const_cast<juce::Displays&>(juce::Desktop::getInstance().getDisplays()).refresh();
    }
};

}

void follow_screen_changes()
{
    static Display* display = XOpenDisplay(nullptr);      // JUCE gives nobody the events of its own connection
    static auto& refresh = *new Refresh;
    int first_event, first_error;
    if (!display || !XRRQueryExtension(display, &first_event, &first_error))
        return;
    XRRSelectInput(display, DefaultRootWindow(display), RRScreenChangeNotifyMask | RRCrtcChangeNotifyMask);
    XFlush(display);
    juce::LinuxEventLoop::registerFdCallback(ConnectionNumber(display), [](int) {
        constexpr int rest = 300;      // milliseconds
        while (XPending(display) > 0) {
            XEvent event;
            XNextEvent(display, &event);
            refresh.startTimer(rest);
        }
    });
}
