// Components on the desktop: fades, bubbles and popups.
#include <gtest/gtest.h>
#include <kiv/box.h>

#include "core/atoms/known_symbols.h"
#include "graphics/drawing/display.h"
#include "support/events.h"
#include "support/support.h"
#include "ui/input/keyboard.h"
#include "ui/widgets/bubble.h"
#include "ui/widgets/fades.h"
#include "ui/widgets/tooltips.h"
#include "ui/windows/desktop_ui.h"

namespace {

struct Painter : kiv::Object {
    static void set_up()
    {
        kiv::Class<Painter>("testpainter", sym::nobox)
            .raw<&Painter::paint>("paint")
            .raw<&Painter::press>("mousedown")
            .raw<&Painter::hit>("hittest");
    }
    void paint(t_jdesktopui* ui)
    {
        auto* g = jdesktopui_get_jgraphics(ui);
        jgraphics_set_source_rgb(g, 1, 0, 0);
        jgraphics_rectangle(g, 0, 0, 10, 10);
        jgraphics_fill(g);
    }
    void press(t_jdesktopui*, double x, double y, int32_t pressed) { place = { x, y }, modifiers = pressed; }
    int32_t hit(t_jdesktopui*, int32_t x, int32_t) { return x < 10; }

    t_pt place;
    int32_t modifiers;
};

class OnTheDesktop : public testing::Test {
protected:
    void SetUp() override
    {
        start_core();
        display_init();
        if (!kiv::class_of<Painter>)
            Painter::set_up();
    }
};

}

TEST_F(OnTheDesktop, AnOwnerDrawsAndIsTold)
{
    auto* owner = kiv::make<Painter>();
    auto* ui = jdesktopui_new(owner, 0, 20.5, 30, 40, 40);
    jdesktopui_setvisible(ui, 1);
    t_rect rect;
    jdesktopui_getrect(ui, &rect);
    EXPECT_EQ(rect.x, 21);
    auto image = ui->createComponentSnapshot(ui->getLocalBounds());
    EXPECT_EQ(image.getPixelAt(5, 5), juce::Colours::red);
    EXPECT_EQ(image.getPixelAt(15, 5).getAlpha(), 0);
    EXPECT_EQ(jdesktopui_get_jgraphics(ui), nullptr);

    auto press = [&](float x, int flags) {
        ui->getPeer()->handleMouseEvent(
            juce::MouseInputSource::InputSourceType::mouse, { x, 7 }, juce::ModifierKeys(0), 0, 0, 1000);
        ui->getPeer()->handleMouseEvent(
            juce::MouseInputSource::InputSourceType::mouse, { x, 7 }, juce::ModifierKeys(flags), 0, 0, 1001);
        ui->getPeer()->handleMouseEvent(
            juce::MouseInputSource::InputSourceType::mouse, { x, 7 }, juce::ModifierKeys(0), 0, 0, 1002);
    };
    press(5, juce::ModifierKeys::rightButtonModifier);
    EXPECT_EQ(owner->place.x, 5);
    EXPECT_EQ(owner->place.y, 7);
    EXPECT_EQ(owner->modifiers, MODIFIER_RIGHT_BUTTON | MODIFIER_POPUP);
    owner->modifiers = 0;
    press(25, juce::ModifierKeys::leftButtonModifier);      // not the owner's
    EXPECT_EQ(owner->modifiers, 0);

    jdesktopui_setfadetimes(ui, 0, 80);
    jdesktopui_setvisible(ui, 0);
    EXPECT_TRUE(ui->isVisible());
    EXPECT_TRUE(comes_about([&] { return !ui->isVisible(); }));
    jdesktopui_setvisible(ui, 1);      // without a fade-in
    EXPECT_EQ(ui->createComponentSnapshot(ui->getLocalBounds()).getPixelAt(5, 5), image.getPixelAt(5, 5));
    jdesktopui_destroy(ui);
    object_free(owner);
}

TEST_F(OnTheDesktop, ComponentsFade)
{
    juce::Component window, child;
    window.setSize(50, 50);
    window.addToDesktop(0);
    window.setVisible(true);
    window.addAndMakeVisible(child);
    child.setBounds(10, 10, 20, 20);

    FadeInOutProxyComponent::startFadeOut(child, 60'000);
    auto* proxy = FadeInOutProxyComponent::of(child);
    ASSERT_NE(proxy, nullptr);
    EXPECT_FALSE(child.isVisible());
    EXPECT_TRUE(comes_about([&] { return proxy->alpha() < 1; }));
    float reached = proxy->alpha();
    FadeInOutProxyComponent::startFadeIn(child, 100);      // turns the same one round
    EXPECT_EQ(FadeInOutProxyComponent::of(child), proxy);
    EXPECT_EQ(proxy->alpha(), reached);
    EXPECT_TRUE(comes_about([&] { return !FadeInOutProxyComponent::of(child); }));
    EXPECT_TRUE(child.isVisible());

    FadeInOutProxyComponent::startFadeOut(child, 0);
    EXPECT_FALSE(child.isVisible());
    FadeInOutProxyComponent::startFadeOut(child, 200);      // there is nothing to see
    EXPECT_EQ(FadeInOutProxyComponent::of(child), nullptr);
    FadeInOutProxyComponent::startFadeIn(child, 0);
    EXPECT_TRUE(child.isVisible());
}

TEST_F(OnTheDesktop, BubblesPointAtTheirTarget)
{
    juce::Component window, target;
    window.setBounds(100, 100, 900, 600);
    window.addToDesktop(0);
    window.setVisible(true);
    window.addAndMakeVisible(target);
    target.setBounds(600, 300, 50, 20);
    juce::Component::SafePointer<PopupComponent> bubble = new PopupComponent(target);
    bubble->show("A sound");
    EXPECT_TRUE(bubble->isVisible());
    EXPECT_NEAR(bubble->getRight(), 700, 6);      // there is most space on the left
    EXPECT_NEAR(bubble->getBounds().getCentreY(), 410, 2);
    target.setTopLeftPosition(20, 300);
    EXPECT_GT(bubble->getX(), 160);
    target.setTopLeftPosition(890, 590);
    bubble->show("Half outside");
    EXPECT_FALSE(bubble->isVisible());
    bubble->fadeOutAndDelete();
    EXPECT_EQ(bubble, nullptr);
}

TEST_F(OnTheDesktop, TipsAreFoundBelowSilentComponents)
{
    struct Tipped : juce::Component, juce::SettableTooltipClient { };
    juce::Component window;
    Tipped outer, inner;
    window.setBounds(-100, -100, 200, 200);      // the mouse is in the corner of the screen
    window.addToDesktop(0);
    window.setVisible(true);
    window.addAndMakeVisible(outer);
    outer.addAndMakeVisible(inner);
    outer.setBounds(0, 0, 200, 200);
    inner.setBounds(0, 0, 200, 200);
    outer.setTooltip("outer");
    auto& tips = TrackingTooltipWindow::instance();
    window.toFront(false);
    EXPECT_EQ(tips.getComponentUnderMouse(), &outer);
    inner.setTooltip("inner");
    EXPECT_EQ(tips.getComponentUnderMouse(), &inner);
    TrackingTooltipWindow::hideAndStartTracking();
    EXPECT_FALSE(tips.hidesTipOnMouseButtons());
    tips.showTipFor(inner);
    EXPECT_EQ(tips.tip(), "inner");
    TrackingTooltipWindow::hideAndStopTracking();
    EXPECT_EQ(tips.tip(), "");
}

TEST_F(OnTheDesktop, KeysHaveCodesOfTheirOwn)
{
    using juce::KeyPress;
    for (int32_t code = KEY_SPACE; code >= KEY_REWIND; --code)
        EXPECT_EQ(jkeyboard_keycode_fromjuce(jkeyboard_keycode_tojuce(code)), code == KEY_PAD_DELETE ? int(KEY_DELETE) : code);
    EXPECT_EQ(jkeyboard_keycode_tojuce('a'), 'a');
    EXPECT_EQ(jkeyboard_keycode_fromjuce('A'), 'a');
    EXPECT_EQ(jkeyboard_keycode_fromjuce('7'), '7');
    struct {
        KeyPress key;
        int32_t code;
    } keys[] = {
        { { KeyPress::pageUpKey, {}, 0 }, 11 },
        { { KeyPress::deleteKey, {}, 0 }, 127 },
        { { KeyPress::F12Key, {}, 0 }, 16 },
        { { KeyPress::tabKey, juce::ModifierKeys::shiftModifier, 0 }, 9 },
        { { 'a', {}, 'a' }, 'a' },
        { { 'a', juce::ModifierKeys::ctrlModifier, 'a' }, 1 },
        { { 'A', juce::ModifierKeys::ctrlModifier, 'a' }, 1 },
        { { '1', juce::ModifierKeys::ctrlModifier, '1' }, '1' },
    };
    for (auto& k : keys)
        EXPECT_EQ(jkeyboard_keypress_tokeycode(k.key), k.code);
}

TEST_F(OnTheDesktop, DisplaysAreMeasured)
{
    t_rect rect, all;
    jmonitor_getdisplayrect(0, 0, &rect);
    jmonitor_getdisplayrect_foralldisplays(0, &all);
    EXPECT_EQ(jmonitor_getnumdisplays(), 1);
    EXPECT_EQ(rect.width, 1280);
    EXPECT_EQ(all.height, 800);
    jmonitor_getdisplayrect(1, 5, &rect);
    EXPECT_EQ(rect.width, 0);
}

namespace {

// As much of a patcher's view as a popup needs.
struct Held : kiv::Object {
    void component(juce::Component** c) { *c = &*shown; }
    std::unique_ptr<juce::Component> shown = std::make_unique<juce::Component>();
    double rect[4] { 100, 100, 200, 100 };
    char visible = 1;
};

}

TEST_F(OnTheDesktop, PopupsHoldViews)
{
    kiv::Class<Held>("testheld", sym::nobox)
        .raw<&Held::component>("patchercomponent")
        .attribute<&Held::rect>("rect")
        .attribute<&Held::visible>("visible");
    auto* view = kiv::make<Held>();
    t_atom argument {};
    EXPECT_EQ(object_new_typed(sym::nobox, gensym("jpopupholder"), 1, &argument), nullptr);
    argument = { ATOM_OBJECT, { .o = view } };
    auto* holder = static_cast<t_object*>(object_new_typed(sym::nobox, gensym("jpopupholder"), 1, &argument));
    object_method(holder, sym::vis);
    EXPECT_EQ(view->shown->getScreenBounds(), juce::Rectangle<int>(100, 100, 200, 100));
    t_rect rect;
    object_method(holder, sym::getrect, &rect);
    EXPECT_EQ(rect.x, 100);
    EXPECT_EQ(view->shown->getParentComponent()->getX(), 97);      // the border

    object_attr_setfloat(holder, gensym("borderthickness"), 0);
    EXPECT_EQ(view->shown->getWidth(), 206);
    rect = { 2000, 100, 200, 100 };
    object_method(holder, sym::setrect, &rect);
    object_method(holder, sym::vis);
    EXPECT_EQ(view->shown->getScreenBounds().getRight(), 1280);      // back on the display
    object_method(holder, sym::invis);
    EXPECT_FALSE(view->shown->isShowing());
    EXPECT_EQ(view->visible, 0);
    object_free(holder);
    object_free(view);
}
