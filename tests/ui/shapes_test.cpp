// Components and native windows that are no rectangles.
#include <gtest/gtest.h>
#include <kiv/box.h>
#include <kiv/desktopui.h>
#include <kiv/jgraphics.h>

#include "core/atoms/known_symbols.h"
#include "graphics/drawing/display.h"
#include "support/events.h"
#include "support/support.h"
#include "ui/widgets/clipped_component.h"
#include "ui/widgets/tooltips.h"
#include "ui/windows/desktop_ui.h"
#include "ui/windows/window_shape.h"

// Xlib's macros would spoil the other headers, so this comes last.
#include <X11/Xlib.h>

namespace {

struct Filled : juce::Component, juce::SettableTooltipClient {
    explicit Filled(juce::Colour colour)
        : colour(colour)
    {
        setOpaque(true);
    }
    void paint(juce::Graphics& g) override { g.fillAll(colour); }
    juce::Colour colour;
};

juce::Path disc()
{
    juce::Path path;
    path.addEllipse(5, 5, 90, 90);
    return path;
}

// Whether the X server would give the pointer to this window at a point of it.
bool takes_pointer_at(juce::Component& window, int x, int y)
{
    window.getPeer()->isMinimised();      // the server has then seen what JUCE has sent
    auto place = window.localPointToGlobal(juce::Point(x, y));
    Display* display = XOpenDisplay(nullptr);
    Window root = DefaultRootWindow(display), found = 0;
    XTranslateCoordinates(display, root, root, place.x, place.y, &x, &y, &found);
    XCloseDisplay(display);
    return found == reinterpret_cast<Window>(window.getWindowHandle());
}

TEST(ClippedComponent, ShowsAndHitsItsContentOnlyInsideThePath)
{
    start_core();
    display_init();
    Filled behind(juce::Colours::blue), content(juce::Colours::red);
    ClippedToPathComponent clip;
    behind.setSize(100, 100);
    behind.setVisible(true);
    behind.addAndMakeVisible(clip);
    clip.setContentComponent(&content);
    clip.setPath(disc());
    clip.setSize(100, 100);

    for (int scale : { 1, 2 }) {
        auto picture = behind.createComponentSnapshot(behind.getLocalBounds(), true, float(scale));
        EXPECT_EQ(juce::Colours::red, picture.getPixelAt(70 * scale, 70 * scale));
        EXPECT_EQ(juce::Colours::blue, picture.getPixelAt(8 * scale, 8 * scale));
        EXPECT_EQ(juce::Colour(0xff808080), picture.getPixelAt(50 * scale, 5 * scale));
    }
    EXPECT_EQ(&content, behind.getComponentAt(50, 50));
    EXPECT_EQ(&behind, behind.getComponentAt(8, 8));

    clip.setContentComponent(nullptr);
    EXPECT_EQ(nullptr, content.getParentComponent());
    EXPECT_EQ(juce::Colours::blue, behind.createComponentSnapshot(behind.getLocalBounds()).getPixelAt(50, 50));
}

TEST(DisplayedShapes, AShapedWindowTakesThePointerOnlyInsideItsShape)
{
    start_core();
    display_init();
    if (!has_display())
        GTEST_SKIP() << "no display";
    ClippedToPathComponent window;
    window.setPath(disc());
    window.setBounds(200, 200, 100, 100);
    window.addToDesktop(juce::ComponentPeer::windowIsTemporary);
    set_window_outline(window, disc());
    window.setVisible(true);
    EXPECT_TRUE(takes_pointer_at(window, 50, 50));
    EXPECT_FALSE(takes_pointer_at(window, 8, 8));

    set_window_ignores_pointer(window, true);
    EXPECT_FALSE(takes_pointer_at(window, 50, 50));
    set_window_ignores_pointer(window, false);
    EXPECT_TRUE(takes_pointer_at(window, 50, 50));

    cut_window_to_painting(window);      // without content only the rim is painted
    EXPECT_TRUE(takes_pointer_at(window, 50, 5));
    EXPECT_FALSE(takes_pointer_at(window, 50, 50));
}

struct Drawer : kiv::Object {
    void paint(t_jdesktopui* ui)
    {
        auto* g = jdesktopui_get_jgraphics(ui);
        jgraphics_set_source_rgb(g, 1, 0, 0);
        is_round ? jgraphics_ellipse(g, 0, 0, 40, 40) : jgraphics_rectangle(g, 0, 0, 40, 40);
        jgraphics_fill(g);
    }
    bool is_round = true;
};

TEST(DisplayedShapes, WithoutACompositorADrawnWindowIsWhatItsOwnerDraws)
{
    start_core();
    display_init();
    if (!has_display() || has_compositor())
        GTEST_SKIP() << "no display, or one that blends windows";
    kiv::Class<Drawer>("testdrawer", sym::nobox).raw<&Drawer::paint>("paint");
    auto* owner = kiv::make<Drawer>();
    auto* ui = jdesktopui_new(owner, 0, 200, 200, 40, 40);
    jdesktopui_setfadetimes(ui, 300, 0);      // at first it is transparent
    jdesktopui_setvisible(ui, 1);
    EXPECT_TRUE(takes_pointer_at(*ui, 20, 20));
    EXPECT_FALSE(takes_pointer_at(*ui, 1, 1));
    owner->is_round = false;
    jdesktopui_redraw(ui);
    EXPECT_TRUE(comes_about([&] { return takes_pointer_at(*ui, 1, 1); }));
    jdesktopui_destroy(ui);
    object_free(owner);
}

TEST(DisplayedShapes, ATipLetsThePointerThrough)
{
    start_core();
    display_init();
    if (!has_display())
        GTEST_SKIP() << "no display";
    Filled client(juce::Colours::red);
    client.setTooltip("a tip");
    auto& tips = TrackingTooltipWindow::instance();
    tips.showTipFor(client);
    ASSERT_TRUE(tips.isShowing());
    EXPECT_FALSE(takes_pointer_at(tips, 5, 5));
    TrackingTooltipWindow::hideAndStopTracking();
}

}
