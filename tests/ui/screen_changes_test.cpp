// The screens may change while the program runs, as when a projector is plugged in.
#define JUCE_GUI_BASICS_INCLUDE_XHEADERS 1
#include <gtest/gtest.h>
#include <juce_gui_basics/juce_gui_basics.h>

#include "support/events.h"
#include "support/viewed_patcher.h"

// Switches the only screen to a mode of its own, and back in the end.
class OtherMode {
public:
    OtherMode(unsigned width, unsigned height)
        : m_crtc(m_screen->crtcs[0])
        , m_before(XRRGetCrtcInfo(m_display, m_screen, m_crtc))
    {
        char name[] = "other";
        XRRModeInfo mode { .width = width,
            .height = height,
            .dotClock = 60 * (width + 3) * (height + 3),
            .hSyncStart = width + 1,
            .hSyncEnd = width + 2,
            .hTotal = width + 3,
            .vSyncStart = height + 1,
            .vSyncEnd = height + 2,
            .vTotal = height + 3,
            .name = name,
            .nameLength = sizeof name - 1 };
        m_mode = XRRCreateMode(m_display, m_root, &mode);
        XRRAddOutputMode(m_display, m_screen->outputs[0], m_mode);
        show(m_mode, width, height);
    }
    ~OtherMode()
    {
        show(m_before->mode, m_before->width, m_before->height);
        XRRDeleteOutputMode(m_display, m_screen->outputs[0], m_mode);
        XRRDestroyMode(m_display, m_mode);
        XRRFreeCrtcInfo(m_before);
        XRRFreeScreenResources(m_screen);
        XCloseDisplay(m_display);
    }

private:
    void show(RRMode mode, unsigned width, unsigned height)
    {
        auto set = [&](RRMode mode, int outputs) {
            XRRSetCrtcConfig(m_display, m_screen, m_crtc, CurrentTime, 0, 0, mode, RR_Rotate_0, m_screen->outputs, outputs);
        };
        set(None, 0);
        XRRSetScreenSize(m_display, m_root, int(width), int(height), int(width) / 4, int(height) / 4);
        set(mode, 1);
        XSync(m_display, False);
    }

    Display* m_display = XOpenDisplay(nullptr);
    Window m_root = DefaultRootWindow(m_display);
    XRRScreenResources* m_screen = XRRGetScreenResources(m_display, m_root);
    RRCrtc m_crtc;
    XRRCrtcInfo* m_before;
    RRMode m_mode;
};

using DisplayedScreens = ViewedPatcher;

TEST_F(DisplayedScreens, AreFollowedAndFilledWhenTheyChange)
{
    if (!has_display())
        GTEST_SKIP() << "no display";
    patcher->vis();
    auto* view = as_view(patcher->first_view());
    object_method(view, sym::fullscreen, nullptr, 1);
    auto is_filled = [&](juce::Rectangle<int> area) {
        return comes_about([&] {
            return juce::Desktop::getInstance().getDisplays().getPrimaryDisplay()->totalArea == area
                && view->canvas->getTopLevelComponent()->getBounds() == area;
        });
    };
    auto before = juce::Desktop::getInstance().getDisplays().getPrimaryDisplay()->totalArea;
    EXPECT_TRUE(is_filled(before));
    {
        OtherMode mode(800, 600);
        EXPECT_TRUE(is_filled({ 800, 600 }));
    }
    EXPECT_TRUE(is_filled(before));
}
