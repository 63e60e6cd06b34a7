#define JUCE_GUI_BASICS_INCLUDE_XHEADERS 1
#include <gtest/gtest.h>
#include <juce_gui_basics/juce_gui_basics.h>

#include "app/lifecycle/event_pump.h"
#include "graphics/drawing/display.h"
#include "support/support.h"

TEST(DisplayedEventLoop, ServesTheEventsThatXlibHoldsAlready)
{
    start_core();
    display_init();
    if (!has_display())
        GTEST_SKIP();
    juce::Component window;
    window.setBounds(10, 10, 100, 100);
    window.addToDesktop(0);
    auto* display = juce::XWindowSystem::getInstance()->getDisplay();
    XMoveWindow(display, reinterpret_cast<Window>(window.getWindowHandle()), 70, 80);
    XSync(display, False);      // empties the socket
    dispatch_events(0);
    EXPECT_EQ(window.getX(), 70);
}
