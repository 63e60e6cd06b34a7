// The looks of scroll bars, menus and the other controls.
#include <gtest/gtest.h>
#include <kiv/attribute.h>

#include "core/atoms/known_symbols.h"
#include "graphics/drawing/display.h"
#include "graphics/images/surface.h"
#include "support/events.h"
#include "support/support.h"
#include "ui/menus/popup_menu.h"
#include "ui/widgets/scroll_bars.h"
#include "ui/widgets/soft_shadow.h"

namespace {

using juce::Colour;

class Looks : public testing::Test {
protected:
    void SetUp() override
    {
        start_core();
        display_init();
        m_usual_mode = object_attr_getlong(sym::kiv->thing, sym::setscrollbarmode);
        set_scroll_bars(0);
    }
    void TearDown() override { set_scroll_bars(m_usual_mode); }
    void set_scroll_bars(int32_t mode) { object_attr_setlong(sym::kiv->thing, sym::setscrollbarmode, mode); }

    template<class Draw> juce::Image picture(int width, int height, Draw draw)
    {
        juce::Image image(juce::Image::ARGB, width, height, true);
        juce::Graphics g(image);
        draw(g);
        return image;
    }

    KivLookAndFeel& look = KivLookAndFeel::instance();

private:
    int32_t m_usual_mode;
};

}

TEST_F(Looks, ServeEveryComponent) { EXPECT_EQ(&juce::LookAndFeel::getDefaultLookAndFeel(), &look); }

TEST_F(Looks, ResolveTheUsualTypeface)
{
    auto named = look.getTypefaceForFont({ "Sans Serif", 12, juce::Font::plain });
    EXPECT_EQ(named, look.getTypefaceForFont({ juce::Font::getDefaultSansSerifFontName(), 12, juce::Font::plain }));
}

TEST_F(Looks, FollowTheScrollBarMode)
{
    juce::ScrollBar bar(true);
    bar.setRangeLimits(0, 100);
    auto draw = [&](double shown) {
        bar.setCurrentRange(0, shown, juce::dontSendNotification);
        return picture(15, 100, [&](auto& g) { look.drawScrollbar(g, bar, 0, 0, 15, 100, true, 0, 50, false, false); });
    };
    EXPECT_EQ(look.getDefaultScrollbarWidth(), 11);
    EXPECT_EQ(draw(50).getPixelAt(13, 80), Colour());      // no track
    EXPECT_NE(draw(50).getPixelAt(5, 25), Colour());
    for (int32_t mode : { 1, 2 }) {
        set_scroll_bars(mode);
        EXPECT_EQ(look.getDefaultScrollbarWidth(), 15);
        EXPECT_EQ(draw(50).getPixelAt(7, 25), grey(195));
        EXPECT_NE(draw(100).getPixelAt(7, 25), grey(195));      // all is in view
        EXPECT_NE(draw(50).getPixelAt(13, 80), Colour());
    }
}

TEST_F(Looks, SizePopupItems)
{
    int width = 0, height = 0;
    auto size = [&](const char* text, bool is_separator, int standard) {
        look.getIdealPopupMenuItemSize(text, is_separator, standard, width, height);
        return std::pair(width, height);
    };
    EXPECT_EQ(size("", true, 0), std::pair(50, 10));
    EXPECT_EQ(size("", true, 21), std::pair(50, 10));
    EXPECT_EQ(size("", false, 0), std::pair(42, 21));      // 14 * 1.5 high, and space for a tick on both sides
    EXPECT_EQ(size("", false, 30), std::pair(60, 30));
    look.popupMenuItemBorder = 5;
    EXPECT_EQ(size("", false, 0).first, 10);
    look.popupMenuItemBorder = 0;
}

TEST_F(Looks, CastShadowsWithinTheirPicture)
{
    auto faint = juce::Colours::red.withAlpha(0.5f);
    for (auto [width, height, has_shadow] :
        { std::tuple(1, 1, false), { 24, 1, false }, { 24, 2, false }, { 2, 24, false }, { 3, 3, true } }) {
        auto source = picture(width, height, [&](auto& g) { g.fillAll(faint); });
        auto shown = picture(width, height, [&](auto& g) {
            SoftShadow shadow;
            shadow.setShadowProperties({ juce::Colours::black, 3, {} });
            shadow.applyEffect(source, g, 1, 1);
        });
        EXPECT_EQ(shown.getPixelAt(width / 2, height / 2) != source.getPixelAt(0, 0), has_shadow) << width << " x " << height;
    }

    juce::ScrollBar bar(true);      // the address sanitizer watches this one, as it may be in a very small window
    bar.setLookAndFeel(&look);
    bar.setRangeLimits(0, 2);
    bar.setAutoHide(false);
    bar.setSize(2, 1);
    EXPECT_TRUE(bar.createComponentSnapshot(bar.getLocalBounds()).isValid());
    bar.setLookAndFeel(nullptr);
}

TEST_F(Looks, KeepTabsWideEnough)
{
    juce::TabbedButtonBar bar(juce::TabbedButtonBar::TabsAtTop);
    auto width = [&](const char* name) {
        juce::TabBarButton button(name, bar);
        return look.getTabButtonBestWidth(button, 20);
    };
    EXPECT_EQ(width("i"), 60);
    EXPECT_LT(width("?"), 60);
    EXPECT_GT(width("a long name of a patcher"), 100);
}

TEST_F(Looks, JoinButtonsWithoutCorners)
{
    juce::TextButton button;
    button.setSize(40, 25);
    auto corner = [&](int connected, int x) {
        button.setConnectedEdges(connected);
        auto image = picture(40, 25, [&](auto& g) { look.drawButtonBackground(g, button, {}, false, false); });
        return image.getPixelAt(x, 2).getAlpha();
    };
    using B = juce::Button;
    auto round = corner(0, 0), square = corner(B::ConnectedOnLeft | B::ConnectedOnRight, 0);
    EXPECT_LT(round, square);
    EXPECT_EQ(corner(B::ConnectedOnRight, 0), round);
    EXPECT_EQ(corner(B::ConnectedOnLeft, 0), square);
}

TEST_F(Looks, CountTheItemsOfOpenSections)
{
    juce::Font font = KivLookAndFeel::systemFont(12, false);
    auto draw = [&](int width, bool is_open, const char* count) {
        return picture(width, 20, [&](auto& g) {
            KivLookAndFeel::drawListSectionHeader(g, width, 20, false, "Title", true, is_open, count, true, font);
        });
    };
    auto differ = [](const juce::Image& a, const juce::Image& b) {
        for (int y = 0; y < a.getHeight(); ++y)
            for (int x = 23; x < a.getWidth(); ++x)      // behind the triangle
                if (a.getPixelAt(x, y) != b.getPixelAt(x, y))
                    return true;
        return false;
    };
    EXPECT_TRUE(differ(draw(200, true, "12 items"), draw(200, true, "")));
    EXPECT_FALSE(differ(draw(200, false, "12 items"), draw(200, false, "")));
    EXPECT_FALSE(differ(draw(70, true, "12 items"), draw(70, true, "")));      // no space
    EXPECT_EQ(draw(200, true, "").getPixelAt(190, 19), grey(153));
}

TEST_F(Looks, ShowDynamicScrollBarsInUse)
{
    juce::Component window;
    juce::Viewport viewport;
    juce::Component content;
    window.setSize(100, 100);
    window.addToDesktop(0);
    window.setVisible(true);
    window.addAndMakeVisible(viewport);
    viewport.setBounds(0, 0, 100, 100);
    content.setSize(100, 80);
    viewport.setViewedComponent(&content, false);
    DynamicScrollBarManager bars(viewport);
    auto shown = [&] { return bars.verticalBar().isVisible(); };
    EXPECT_TRUE(bars.isDynamic());
    EXPECT_FALSE(shown());
    content.setSize(100, 300);      // more than fits: the bar appears
    EXPECT_TRUE(shown());
    EXPECT_EQ(viewport.getMaximumVisibleWidth(), 100);      // the bar takes no space
    EXPECT_TRUE(comes_about([&] { return !shown(); }));
    bars.showVerticalForKey();
    EXPECT_TRUE(shown());
    EXPECT_FALSE(bars.horizontalBar().isVisible());
    viewport.setSize(100, 90);
    EXPECT_FALSE(shown());

    set_scroll_bars(1);
    window.sendLookAndFeelChange();
    EXPECT_FALSE(bars.isDynamic());
    EXPECT_TRUE(viewport.getVerticalScrollBar().isVisible());
}

TEST_F(Looks, LetKeysAndTheWheelScrollUnderDynamicScrollBars)
{
    juce::Component content;
    juce::Viewport viewport;
    content.setSize(100, 300);
    viewport.setSize(100, 100);
    viewport.setViewedComponent(&content, false);
    viewport.addToDesktop(0);
    DynamicScrollBarManager bars(viewport);
    ASSERT_TRUE(bars.isDynamic());
    for (auto [key, place] : { std::pair(juce::KeyPress::pageDownKey, 100), { juce::KeyPress::upKey, 84 } }) {
        EXPECT_TRUE(viewport.getPeer()->handleKeyPress(juce::KeyPress(key)));
        EXPECT_TRUE(comes_about([&] { return viewport.getViewPositionY() == place; })) << place;
    }
    content.setSize(300, 100);
    juce::MouseEvent turn(
        juce::Desktop::getInstance().getMainMouseSource(), {}, {}, 0, 0, 0, 0, 0, &content, &content, {}, {}, {}, 0, false);
    EXPECT_TRUE(viewport.useMouseWheelMoveIfNeeded(turn, { 0, -1, false, false, false }));
    EXPECT_GT(viewport.getViewPositionX(), 0);
}

TEST_F(Looks, OfPopupMenusAreTheirOwn)
{
    auto* menu = jpopupmenu_create();
    EXPECT_EQ(menu->look, nullptr);
    jpopupmenu_setdefaultlook(menu, 24, 0);
    auto* own = menu->look.get();
    EXPECT_FLOAT_EQ(own->getPopupMenuFont().getHeight(), 10.5f);
    EXPECT_TRUE(own->getPopupMenuFont().isBold());
    EXPECT_EQ(own->popupMenuItemBorder, 24);
    constexpr t_jrgba red { 1, 0, 0, 1 }, blue { 0, 0, 1, 1 };
    jpopupmenu_setcolors(menu, red, blue, blue, red);
    EXPECT_EQ(menu->look.get(), own);
    EXPECT_EQ(own->findColour(juce::PopupMenu::textColourId), juce::Colours::red);

    jpopupmenu_additem(menu, 1, "One", &red, 1, 0, nullptr);
    jpopupmenu_additem(menu, 2, "Two", nullptr, 0, 1, nullptr);
    auto* outer = jpopupmenu_create();
    jpopupmenu_addsubmenu(outer, "More", menu, 0);
    EXPECT_EQ(outer->menu.getNumItems(), 1);
    EXPECT_FALSE(has_display());
    EXPECT_EQ(jpopupmenu_popup(outer, 10, 10, 0), 0);
    EXPECT_EQ(jpopupmenu_closeall(), 0);
    jpopupmenu_destroy(outer);
    jpopupmenu_destroy(menu);
    jpopupmenu_destroy(nullptr);
}
