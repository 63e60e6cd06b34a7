// The colour selector with its swatches, the gestures of the colour panel, and what the font panel does to its targets.
#include <kiv/convenience.h>
#include <kiv/texteditor.h>

#include <fstream>

#include "files/paths/places.h"
#include "support/events.h"
#include "support/viewed_patcher.h"
#include "ui/editor/text_editor.h"
#include "ui/panels/color_panel.h"
#include "ui/panels/font_dialog.h"
#include "ui/panels/font_panel.h"
#include "ui/panels/swatches.h"
#include "ui/panels/to_font_panel.h"

namespace {

using juce::Colour;
using Colors = ViewedPatcher;
using Fonts = ViewedPatcher;

constexpr t_jrgba red { 1, 0, 0, 1 };

JColourSelector& panel_selector()
{
    auto* view = as_view(colorpanel_getview());
    return dynamic_cast<JColourSelector&>(*view->canvas->getComponentForObject(view->patcher->boxes()[0])->containedComponent());
}

void choose(Colour colour)
{
    panel_selector().setCurrentColour(colour, false);
    panel_selector().dispatchPendingMessages();
}

void close_panel() { object_method(colorpanel_getview(), sym::close); }

struct Client {
    ~Client() { object_free(proxy); }
    std::string heard;
    t_object* proxy = colorproxy_new(
        [](void* client, int32_t kind, const t_jrgba*) { static_cast<Client*>(client)->heard += std::to_string(kind); }, this);
};

TEST_F(Colors, AGreyKeepsTheChosenHueAndSlidersReadTheirFormat)
{
    ColourSelectorWithSwatches selector;
    selector.setHue(1.0f / 3);
    EXPECT_EQ(selector.getCurrentColour(), juce::Colours::white);
    selector.setSV(7, 1);
    EXPECT_EQ(selector.getCurrentColour(), Colour(0xff00ff00));

    auto& slider = dynamic_cast<juce::Slider&>(*selector.getChildComponent(0));
    slider.setValue(51, juce::dontSendNotification);      // stays when something else than a number is typed
    for (auto [mode, typed, shown] :
        { std::tuple(1, "300", "255"), { 1, "64.0", "64" }, { 1, "abc", "51" }, { 3, "a", "A" }, { 3, "-", "33" },
            { 2, "-1", "0.00" }, { 2, "2", "1.00" }, { 2, "0,5", "0.50" }, { 2, "abc", "0.20" }, { 2, "", "0.20" } }) {
        selector.setSliderMode(mode);
        EXPECT_EQ(slider.getTextFromValue(slider.getValueFromText(typed)), shown);
    }
}

TEST_F(Colors, SwatchesComeBackFromTheirFileAndBadEntriesChangeNothing)
{
    ColourSelectorWithSwatches selector;
    auto file = private_folder() + "/some.kivswatches";
    selector.setSwatchColour(55, Colour(0x80123456));
    ASSERT_EQ(colorpanel_writeswatches(file.c_str(), 0), 0);
    selector.setSwatchColour(55, {});
    ASSERT_EQ(colorpanel_readswatches(0, file.c_str()), 0);
    EXPECT_EQ(selector.getSwatchColour(55), Colour(0x80123456));

    auto third = selector.getSwatchColour(2);
    std::ofstream(file) << R"({"swatches": [{"color": [1, 0, 0]}, {"color": ["a", 0, 0, 1]}, 5, {"color": [0, 0, 1, 1]}]})";
    ASSERT_EQ(colorpanel_readswatches(0, file.c_str()), 0);
    for (int i = 0; auto expected : { Colour(0xff000000), Colour(0xffffffff), third, Colour(0xff0000ff) })
        EXPECT_EQ(selector.getSwatchColour(i++), expected);
    std::ofstream(file) << R"({"swatches": []})";
    EXPECT_EQ(colorpanel_readswatches(0, file.c_str()), -1);
}

TEST_F(Colors, EveryGestureThatBeganEnds)
{
    Client first, second;
    colorpanel_settarget(first.proxy, &red);
    choose(juce::Colours::blue);
    choose(juce::Colours::green);
    Client {};      // the end of one that isn't the target leaves the gesture alone
    ASSERT_TRUE(comes_about([&] { return first.heard == "123"; }));
    colorpanel_settarget(first.proxy, &red);
    EXPECT_EQ(panel_selector().getCurrentColour(), juce::Colours::red);
    choose(juce::Colours::blue);
    colorpanel_settarget(second.proxy, &red);
    EXPECT_EQ(first.heard, "123134");
    choose(juce::Colours::blue);
    close_panel();
    EXPECT_EQ(second.heard, "134");
    EXPECT_EQ(colorpanel_getview(), nullptr);

    colorpanel_settarget(second.proxy, &red);
    choose(juce::Colours::blue);
    object_free(std::exchange(second.proxy, nullptr));
    EXPECT_EQ(second.heard, "134134");
    close_panel();
}

TEST_F(Colors, APopupRecoloursBoxesInOneStepAndGoesWithThem)
{
    auto* view = add_view(sym::empty);
    std::vector<t_object*> boxes { add_box("@kivclass comment"), add_box("@kivclass comment") };
    auto atoms = atoms_of(boxes[0], boxes[1]);
    auto blue_of = [](t_object* b) {
        t_jrgba color {};
        object_attr_getcolor(b, sym::textcolor, &color);
        return color.blue;
    };
    for (auto* b : boxes)
        object_attr_setjrgba(b, sym::textcolor, &red);
    object_addattr_parse(boxes[0], "colorattrname", sym::symbol, 0, "textcolor");
    auto* popup = object_new(sym::nobox, gensym("colorpopup"), view, 2, atoms.data());
    choose(juce::Colours::green);
    choose(juce::Colours::blue);
    ASSERT_TRUE(comes_about([&] { return !controller().is_editing(); }));
    EXPECT_EQ(blue_of(boxes[0]) + blue_of(boxes[1]), 2);
    EXPECT_STREQ(controller().undo_name(), "Color Change");
    controller().undo();
    EXPECT_EQ(blue_of(boxes[0]) + blue_of(boxes[1]), 0);
    EXPECT_FALSE(controller().can_undo());
    EXPECT_EQ(panel_selector().getCurrentColour(), juce::Colours::red);

    choose(juce::Colours::blue);
    object_free(boxes[1]);
    EXPECT_FALSE(is_object(popup));
    EXPECT_FALSE(controller().is_editing());
    close_panel();
}

TEST_F(Fonts, ThePanelFollowsTheSelectionAndChangesItInOneStep)
{
    auto* view = add_view(sym::empty);
    auto *a = add_box("@kivclass comment @fontsize 10"), *b = add_box("@kivclass comment @fontsize 11"),
         *c = add_box("@kivclass comment @fontsize 12");
    auto size_of = [](t_jbox* box) { return object_attr_getfloat(box, sym::fontsize); };
    auto set_size = [](float size) { object_attr_setfloat(sym::kiv->thing, sym::fontpanelfontsize, size); };
    to_font_panel::set(fontpanel_get(), 0, nullptr, view);
    select(view, { a, b });
    set_size(14);
    set_size(14);
    set_size(NAN);
    EXPECT_EQ(size_of(a) + size_of(b) + size_of(c), 40);
    EXPECT_STREQ(controller().undo_name(), "Font Change");
    controller().undo();
    EXPECT_EQ(size_of(a) + size_of(b), 21);
    EXPECT_FALSE(controller().can_undo());

    auto targets = atoms_of(static_cast<t_object*>(nullptr), static_cast<t_object*>(b), 5, static_cast<t_object*>(c));
    to_font_panel::set(fontpanel_get(), 4, targets.data(), nullptr);
    object_free(b);
    set_size(1e9f);
    EXPECT_EQ(size_of(c), largest_font_size);
}

TEST_F(Fonts, AnEditorTakesTheFontAndEachNameIsListedOnce)
{
    auto before = editor_font();
    auto* editor = static_cast<t_jed*>(jed_new(nullptr, JED_HIDDEN));
    t_atom target = as_atom(static_cast<t_object*>(editor));
    to_font_panel::set(fontpanel_get(), 1, &target, editor);
    float height = editor->editor().getFont().getHeight();
    object_attr_setfloat(sym::kiv->thing, sym::fontpanelfontsize, float(before.size * 2));
    EXPECT_FLOAT_EQ(editor->editor().getFont().getHeight(), height * 2);
    for (auto* name : { "One", "Two", "One", "" })
        object_attr_setsym(sym::kiv->thing, sym::fontpanelfontname, gensym(name));
    EXPECT_EQ(dictionary_getentrycount(fontpanel_getrecentfonts()), 2);
    object_method_parse(sym::kiv->thing, gensym("favoritefont"), "Three", nullptr);
    EXPECT_TRUE(dictionary_hasentry(fontpanel_getfavoritefonts(), gensym("Three")));
    object_free(editor);
    editor_font() = before;
}

TEST_F(Fonts, AChoiceCountsWhenItDiffersFromTheTargets)
{
    CommonFont common;
    FontDialog dialog([&] { return common; });
    using Case = std::tuple<std::optional<double>, const char*, float>;
    for (auto [size, typed, expected] : { Case { 14, "14.04", 0 }, { 14, "14.06", 14.06f }, { {}, "14", 14 }, { 12, "-3", 0 },
             { 12, "20 pt", 20 }, { 12, "20 px", 0 }, { 12, "big", 0 } }) {
        object_attr_setfloat(sym::kiv->thing, sym::fontpanelfontsize, 0);
        common.size = size;
        dialog.sizes.chosen(typed);
        EXPECT_EQ(object_attr_getfloat(sym::kiv->thing, sym::fontpanelfontsize), expected) << typed;
    }
}

}
