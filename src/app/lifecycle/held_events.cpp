#define JUCE_GUI_BASICS_INCLUDE_XHEADERS 1
#include "app/lifecycle/held_events.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <juce_events/native/juce_linux_EventLoopInternal.h>

#include "graphics/drawing/display.h"

bool serve_held_events()
{
    auto* display = has_display() ? juce::XWindowSystem::getInstance()->getDisplay() : nullptr;
    if (!display || XPending(display) == 0)      // this also sends the requests that still wait
        return false;
    juce::LinuxEventLoopInternal::invokeEventLoopCallbackForFd(XConnectionNumber(display));
    return true;
}
