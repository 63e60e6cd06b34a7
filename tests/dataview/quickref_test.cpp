// What the menu at an inlet lists, and the boxes that its choices make.
#include <gtest/gtest.h>
#include <kiv/convenience.h>

#include <string>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "dataview/inspector/quickref.h"
#include "graphics/drawing/display.h"
#include "patcher/box/box.h"
#include "patcher/cords/patchline.h"
#include "patcherview/view/view.h"
#include "support/support.h"

namespace {

struct Lamp : kiv::Object {
    static Lamp* create() { return kiv::make<Lamp>(); }
    static void set_up()
    {
        kiv::Class<Lamp> c("test.lamp");
        c.on<&Lamp::dim>("in1");
        c.on<&Lamp::fade>("fade").on<&Lamp::reset>("reset").on<&Lamp::reset>("bang");
        c.attribute<&Lamp::is_on>("on").about({ .style = "onoff" });
        c.attribute<&Lamp::mode>("mode").about({ .style = "enumindex", .choices = "dim bright" });
        c.attribute<&Lamp::tint>("tint").attribute<&Lamp::mode>("hours", ATTR_FLAG_USER_NOSET);
    }
    Lamp() { intin(this, 1); }
    void fade(int32_t, double) { }
    void reset() { }
    void dim(int32_t) { }
    char is_on = 0;
    int32_t mode = 1;
    double tint[2] { 0.5, 1 };
};

class Quickref : public testing::Test {
protected:
    Quickref()
    {
        start_core();
        display_init();
        if (!kiv::class_of<Lamp>)
            Lamp::set_up();
        patcher = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr));
        patcher->locked = 0;
        auto words = atoms_of(static_cast<t_object*>(patcher), sym::empty);
        view = static_cast<t_object*>(object_new_typed(sym::nobox, sym::patcherview, 2, words.data()));
        box = static_cast<t_jbox*>(newobject_sprintf(patcher, "@kivclass newobj @text test.lamp @patching_rect 100 200 90 22"));
    }
    ~Quickref() override { object_free(patcher); }

    std::string listed(int32_t flags)
    {
        std::string text;
        for (auto& item : quickref_items_for_box(box, flags))
            text += item.text + "\n";
        return text;
    }
    Lamp& lamp() { return *static_cast<Lamp*>(box->object); }

    t_jpatcher* patcher;
    t_object* view;
    t_jbox* box;
};

TEST_F(Quickref, ListsAttributesWithValuesAndMessagesWithTypes)
{
    EXPECT_EQ(listed(0),
        "Attributes:\n    mode [int] (val = 1: bright)\n    on [int] (val = 0)\n    tint [float array[2]] (val = 0.5 1.)\n"
        "Messages:\n    bang \n    fade [int, float]\n    in1 [int]\n    reset \n");
    lamp().mode = -1;
    auto all = listed(QUICKREF_WITH_BOX | QUICKREF_WITH_READ_ONLY);
    EXPECT_TRUE(all.starts_with("Box Attributes:\n"));
    for (auto* line : { "    hidden [int] (val = 0)\n", "    mode [int] (val = -1)\n", "    hours [int] (val = -1) (get)\n" })
        EXPECT_NE(all.find(line), all.npos) << line;
    for (auto& item : jbox_quickref_listitems(box->object, QUICKREF_ATTRIBUTES | QUICKREF_ICONS))
        EXPECT_EQ(item.icon != nullptr, item.name == gensym("on")) << item.text;

    QuickrefItem fade { QuickrefItem::MESSAGE, "", gensym("fade"), box->object };
    EXPECT_TRUE(quickref_fits_inlet(box, 0, fade));
    EXPECT_FALSE(quickref_fits_inlet(box, 1, fade));

    auto* inner = static_cast<t_jbox*>(newobject_sprintf(patcher, "@kivclass newobj @text \"p inside\""));
    QuickrefItem color { QuickrefItem::ATTRIBUTE, "", gensym("bgcolor"), jbox_get_object(inner) };
    EXPECT_FALSE(quickref_fits_inlet(inner, 0, color)) << "it would only reach what is inside";
}

TEST_F(Quickref, AChoiceMakesAConnectedBoxAbove)
{
    const struct {
        const char *name, *kind, *text;
    } cases[] = { { "bang", "button", "" }, { "reset", "message", "reset" }, { "fade", "message", "fade $1 $2" },
        { "unknown", "message", "unknown $1" }, { "mode", "attrui", "" } };
    for (auto& c : cases) {
        auto* made = jbox_quickref_makebox(box, view, 0, gensym(c.name));
        ASSERT_TRUE(made) << c.name;
        EXPECT_STREQ(object_classname(made)->name, c.kind);
        EXPECT_EQ(*c.text ? box_text(made) : "", c.text);
        EXPECT_EQ(made->patching_rect.x, 100);
        EXPECT_EQ(made->patching_rect.y, 170);
        ASSERT_EQ(patcher->lines().size(), 1u);
        EXPECT_EQ(patcher->lines()[0]->box1, made);
        object_free(made);
    }
}

TEST_F(Quickref, AnAttributeBoxEditsTheObjectOrItsBox)
{
    auto press = [&](t_jbox* b) { object_method(b, sym::mousedown, view, t_pt { 150, 10 }, 0); };
    auto* lit = jbox_quickref_makebox(box, view, 0, gensym("on"));
    press(lit);
    EXPECT_EQ(lamp().is_on, 1);
    press(jbox_quickref_makebox(box, view, 0, sym::hidden));
    EXPECT_EQ(box->hidden, 1);

    auto* tint = jbox_quickref_makebox(box, view, 0, gensym("tint"));
    press(tint);
    for (char c : std::string("2 3\r"))
        object_method(tint, sym::key, view, c, 0, c);
    EXPECT_EQ(lamp().tint[1], 3);

    press(tint);
    for (char c : std::string("2 red\r"))      // a word changes nothing
        object_method(tint, sym::key, view, c, 0, c);
    EXPECT_EQ(lamp().tint[1], 3);

    auto* toggle = static_cast<t_jbox*>(newobject_sprintf(patcher, "@kivclass toggle @patching_rect 100 400 20 20"));
    press(jbox_quickref_makebox(toggle, view, 0, sym::hidden));
    EXPECT_EQ(toggle->hidden, 1);

    object_free(box);
    press(lit);
    EXPECT_EQ(posted(), std::vector<std::string>());
}

}
