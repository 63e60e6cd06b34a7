// Each window has a color map in the X server, which must not outlive it.
#define JUCE_GUI_BASICS_INCLUDE_XHEADERS 1
#include <gtest/gtest.h>
#include <juce_gui_basics/juce_gui_basics.h>

#include "graphics/drawing/display.h"
#include "support/support.h"

static bool has_failed;

static bool is_known(Display* display, Colormap map)
{
    has_failed = false;
    auto* before = XSetErrorHandler([](Display*, XErrorEvent*) { return has_failed = true, 0; });
    XColor color {};
    XQueryColor(display, map, &color);
    XSync(display, False);
    XSetErrorHandler(before);
    return !has_failed;
}

TEST(DisplayedWindows, GiveTheirColorMapsBack)
{
    start_core();
    display_init();
    if (!has_display())
        GTEST_SKIP() << "no display";
    auto* display = juce::XWindowSystem::getInstance()->getDisplay();
    auto sheet = std::make_unique<juce::Component>();
    sheet->setBounds(50, 50, 40, 40);
    sheet->addToDesktop(juce::ComponentPeer::windowIsTemporary);
    XWindowAttributes attributes {};
    XGetWindowAttributes(display, reinterpret_cast<Window>(sheet->getWindowHandle()), &attributes);
    EXPECT_TRUE(is_known(display, attributes.colormap));
    sheet.reset();
    EXPECT_FALSE(is_known(display, attributes.colormap));
}
