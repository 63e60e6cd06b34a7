// How windows lie above each other where there is no window manager.
#define JUCE_GUI_BASICS_INCLUDE_XHEADERS 1
#include "ui/windows/stacking_order.h"

#include <gtest/gtest.h>
#include <juce_gui_basics/juce_gui_basics.h>

#include <algorithm>

#include "graphics/drawing/display.h"
#include "support/support.h"

TEST(DisplayedWindows, FollowTheProgramWhereThereIsNoWindowManager)
{
    start_core();
    display_init();
    if (!has_display())
        GTEST_SKIP() << "no display";
    juce::Component a, b, c, floating;
    juce::Component* all[] = { &a, &b, &c, &floating };
    floating.setAlwaysOnTop(true);
    for (auto* each : all) {
        each->setBounds(50, 50, 40, 40);
        each->addToDesktop(0);
        each->setVisible(true);
    }
    auto order = [&] {      // from front to back
        auto* display = juce::XWindowSystem::getInstance()->getDisplay();
        Window root, parent, *children = nullptr;
        unsigned count = 0;
        XQueryTree(display, DefaultRootWindow(display), &root, &parent, &children, &count);
        std::string names;
        for (unsigned i = count; i-- > 0;)
            for (int j = 0; j < 4; ++j)
                if (children[i] == reinterpret_cast<Window>(all[j]->getWindowHandle()))
                    names += "abcf"[j];
        XFree(children);
        return names;
    };
    EXPECT_EQ(order(), "fcba");
    a.toFront(false);
    EXPECT_EQ(order(), "facb");
    put_behind(a, b);
    EXPECT_EQ(order(), "fcba");
    put_behind(c, b);
    EXPECT_EQ(order(), "fbca");
    floating.toFront(false);
    b.toFront(true);
    EXPECT_EQ(order(), "fbca");
}
