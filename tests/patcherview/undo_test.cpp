// Edits of patchers, taken back and made again.
#include <gtest/gtest.h>
#include <kiv/convenience.h>
#include <kiv/editing.h>
#include <kiv/jgraphics.h>
#include <kiv/patcherview.h>
#include <kiv/string.h>
#include <kiv/uibox.h>

#include <algorithm>
#include <array>
#include <functional>
#include <string>

#include "core/atoms/atom.h"
#include "core/containers/dictionary.h"
#include "core/object/object_range.h"
#include "files/markup/json.h"
#include "graphics/drawing/display.h"
#include "patcher/box/box.h"
#include "patcher/cords/patchline.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/editing/clipboard.h"
#include "patcherview/editing/controller.h"
#include "support/file_tree.h"
#include "support/patcher_text.h"
#include "support/support.h"
#include "system/events/main_queue.h"

namespace {

// A box with two inlets and two outlets.
struct Plug : kiv::Box {
    static constexpr int32_t box_flags = JBOX_FIRSTIN | JBOX_GROWBOTH;
    void build(t_dictionary*)
    {
        outlet_new(this, nullptr);
        outlet_new(this, nullptr);
        inlet_new(this, nullptr);
    }
};

class Undo : public testing::Test {
protected:
    static void SetUpTestSuite()
    {
        start_core();
        display_init();
        kiv::BoxClass<Plug>("undo.plug");
    }
    void SetUp() override
    {
        posted();
        patcher = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr));
        patcher->locked = 0;
        controller = controller_of(patcher);
        ASSERT_TRUE(controller);
    }
    void TearDown() override
    {
        object_free(patcher);
        EXPECT_EQ(posted(), std::vector<std::string> {});
    }

    t_jbox* plug(int x, int y)
    {
        auto text = "@kivclass undo.plug @patching_rect " + std::to_string(x) + ' ' + std::to_string(y) + " 50 20";
        return static_cast<t_jbox*>(newobject_sprintf(patcher, "%s", text.c_str()));
    }
    t_jbox* object_box(const char* text) { return static_cast<t_jbox*>(newobject_fromboxtext(text, patcher)); }

    template<class... Values> t_word send(const char* selector, Values... values)
    {
        auto atoms = atoms_of(as_atom(values)...);
        return send_atoms(selector, atoms);
    }
    t_word send_atoms(const char* selector, kiv::Atoms atoms)
    {
        auto* s = gensym(selector);
        return object_method(controller, s, s, int32_t(atoms.size()), atoms.data());
    }
    static t_object* o(t_jbox* b) { return b; }
    static t_symbol* s(const char* text) { return gensym(text); }

    std::string document() { return contents_as_text(patcher); }

    void show()
    {
        auto arguments = atoms_of(static_cast<t_object*>(patcher), sym::empty);
        ASSERT_TRUE(object_new_typed(sym::nobox, sym::patcherview, 2, arguments.data()));
    }
    void type(t_jbox* b, const char* text) { send("entertext", o(b), 0, s(text)); }
    void expect_one_step_from(const std::string& before)
    {
        auto after = document();
        EXPECT_NE(after, before);
        for (int round = 0; round < 2; ++round) {
            EXPECT_EQ(controller->undo(), 0);
            EXPECT_EQ(document(), before);
            EXPECT_EQ(controller->redo(), 0);
            EXPECT_EQ(document(), after);
        }
    }

    t_jpatcher* patcher;
    t_jpatchercontroller* controller;
};

TEST_F(Undo, RestoresWhatEachMessageChanged)
{
    auto *a = plug(10, 10), *b = plug(200, 100), *c = plug(100, 300);
    auto* typed = object_box("pack 0 0 0");
    ASSERT_EQ(jpatcher_connectboxes(a, patcher, 0, b, 1, -1, 0), 0);
    ASSERT_EQ(jpatcher_connectboxes(a, patcher, 1, c, 0, -1, 0), 0);
    ASSERT_EQ(jpatcher_connectboxes(b, patcher, 1, typed, 2, -1, 0), 0);
    object_attr_setchar(b, sym::presentation, 1);
    double place[] { 5, 6, 70, 80 };
    object_attr_setdouble_array(b, sym::presentation_rect, 4, place);
    auto cord = [&] { return as_atom(static_cast<t_object*>(patcher->first_line())); };
    auto* rect = sym::patching_rect;
    auto box = [&](int index) { return o(patcher->boxes()[index]); };

    struct Edit {
        const char* name;
        std::function<void()> make;
    };
    const Edit edits[] {
        { "moveboxes", [&] { send("moveboxes", rect, 10.5, -3.25, box(0), box(1)); } },
        { "sizeboxes", [&] { send("sizeboxes", rect, 11.0, 7.0, box(0)); } },
        { "setboxrect", [&] { send("setboxrect", rect, 1, box(2), 1.0, 2.0, 33.0, 44.0); } },
        { "removeobjects", [&] { send("removeobjects", box(1), box(2)); } },
        { "removelines", [&] { send("removelines", cord()); } },
        { "setattr", [&] { send("setattr", s("fontsize"), 1, 24.0, box(0), box(1), box(2), box(3)); } },
        { "color", [&] { send("setattr", s("color"), 4, 0.5, 0.25, 1.0, 1.0, cord()); } },
        { "hide", [&] { send("hide", box(0), box(2)); } },
        { "ignoreclick", [&] { send("ignoreclick", box(0)); } },
        { "addtopresentation", [&] { send("addtopresentation", box(0), box(1), box(2), box(3)); } },
        { "removefrompresentation", [&] { send("removefrompresentation", box(0), box(1), box(2), box(3)); } },
        { "fixwidth", [&] { send("fixwidth", rect, box(0), box(1), box(2), box(3)); } },
        { "route", [&] { send("route", cord()); } },
        { "bringtofront", [&] { send("bringtofront", box(0), box(1)); } },
        { "sendtoback", [&] { send("sendtoback", box(3), box(2)); } },
        { "bringforward", [&] { send("bringforward", box(0)); } },
        { "includebg", [&] { send("includebg", box(2), box(3)); } },
        { "setzorder", [&] { send("setzorder", box(0), sym::empty); } },
        { "duplicate", [&] { send("duplicate", box(0), box(1), box(2)); } },
        { "alignboxes", [&] { send("alignboxes", rect, box(0), box(1), box(2)); } },
    };
    for (auto& edit : edits) {
        SCOPED_TRACE(edit.name);
        auto before = document();
        edit.make();
        auto after = document();
        EXPECT_NE(after, before);
        ASSERT_TRUE(controller->can_undo());
        int32_t serial = controller->serial_number();
        for (int round = 0; round < 2; ++round) {
            EXPECT_EQ(controller->undo(), 0);
            EXPECT_EQ(document(), before);
            EXPECT_EQ(controller->redo(), 0);
            EXPECT_EQ(document(), after);
            EXPECT_EQ(controller->serial_number(), serial);
        }
        EXPECT_EQ(controller->undo(), 0);
        EXPECT_FALSE(controller->can_undo());
    }
}

TEST_F(Undo, CountsAGestureAsOneStep)
{
    auto *a = plug(10, 10), *b = plug(100, 10);
    auto before = document();
    controller->begin("drag");
    send("moveboxes", sym::patching_rect, 5.0, 5.0, o(a));
    send("moveboxes", sym::patching_rect, 5.0, 5.0, o(a));
    send("moveboxes", sym::patching_rect, 5.0, 5.0, o(b));      // joins in later
    EXPECT_EQ(controller->undo(), -1);                          // not before it is over
    controller->end();
    EXPECT_STREQ(controller->undo_name(), "drag");
    EXPECT_EQ(controller->undo(), 0);
    EXPECT_EQ(document(), before);
    EXPECT_STREQ(controller->redo_name(), "drag");

    send("moveboxes", sym::patching_rect, 5.0, 5.0, o(a));      // ends what could be redone
    EXPECT_FALSE(controller->can_redo());
    EXPECT_EQ(controller->serial_number(), 2);
    send("setattr", s("hidden"), 1, 1, s("obj-77"));      // nobody
    EXPECT_EQ(controller->serial_number(), 2);
    EXPECT_EQ(controller->end(), -1);
    EXPECT_EQ(send("setzorder", o(a)), -1);
    EXPECT_EQ(send("setattr", s("hidden"), 5, 1, o(a)), -1);
    EXPECT_EQ(send("setattr", s("hidden"), -1, 1, o(a)), -1);
    send("setzorder", o(a), sym::empty, o(b), sym::empty);      // both can't be in front
}

// Hundreds of boxes that moved together are recorded as one distance, but only where nothing else has changed.
TEST_F(Undo, MovesHundredsOfBoxesBack)
{
    std::vector<t_jbox*> boxes;
    for (int i = 0; i < 150; ++i)
        boxes.push_back(plug(i % 10 * 60, i / 10 * 30));
    for (int i = 1; i < 150; ++i)
        jpatcher_connectboxes(boxes[0], patcher, 0, boxes[size_t(i)], i % 2, -1, 0);
    auto before = document();
    controller->move_by(boxes, sym::patching_rect, 7.5, -3);
    EXPECT_EQ(controller->history->top_undo()->elements.size(), 1u);
    expect_one_step_from(before);

    before = document();
    controller->save_rects(sym::patching_rect, boxes);      // as a gesture does that moves them itself
    {
        Transaction gesture(controller, "gesture");
        controller->record_rects(sym::patching_rect, boxes);
        for (auto* b : boxes)
            jbox_setrect(b, sym::patching_rect, { b->patching_rect.x + (b == boxes[3] ? 5 : 10), 20, 50, 20 });
    }
    expect_one_step_from(before);
}

TEST_F(Undo, BringsBackWhatTypingReplaced)
{
    auto* b = object_box("p inner");
    auto* inner = static_cast<t_jpatcher*>(b->object);
    ASSERT_TRUE(newobject_fromboxtext("inlet", inner) && newobject_fromboxtext("pack 1 2", inner));
    auto* sender = plug(10, 200);
    ASSERT_EQ(jpatcher_connectboxes(sender, patcher, 0, b, 0, -1, 0), 0);
    auto before = document();
    ASSERT_NE(before.find("pack 1 2"), before.npos);
    auto* text = string_new("unpack 0 0");
    send("entertext", o(b), 1, reinterpret_cast<t_object*>(text));
    object_free(text);
    auto after = document();
    EXPECT_EQ(after.find("pack 1 2"), after.npos);
    EXPECT_NE(after.find("unpack 0 0"), after.npos);
    EXPECT_EQ(controller->undo(), 0);
    EXPECT_EQ(document(), before);
    EXPECT_EQ(controller->redo(), 0);
    EXPECT_EQ(document(), after);
}

TEST_F(Undo, KeepsTheLinesOfAText)
{
    show();
    auto* b = static_cast<t_jbox*>(newobject_sprintf(patcher,
        "@kivclass comment @text \"one two three four five six\" @patching_rect 10 10 60 20 @linecount 3 "
        "@presentation 1 @presentation_rect 10 10 90 20 @presentation_linecount 2"));
    ASSERT_EQ(lay_out_text(b, b->patching_rect.width, 0).lines, 3);
    send("duplicate", o(b));
    auto* copy = patcher->boxes().back();
    for (auto* which : { sym::patching_rect, sym::presentation_rect }) {
        EXPECT_EQ(jbox_rect(copy, which)->width, jbox_rect(b, which)->width);
        EXPECT_EQ(jbox_rect(copy, which)->height, jbox_rect(b, which)->height);
    }
    auto before = document();
    send("removeobjects", o(b));
    expect_one_step_from(before);

    auto* unseen = object_box("p unseen");      // its texts have never been laid out
    newobject_sprintf(static_cast<t_jpatcher*>(unseen->object), "@kivclass comment @text \"a b c d\" @linecount 4");
    EXPECT_NE(document().find("\"linecount\" : 4"), std::string::npos);
}

TEST_F(Undo, KeepsASubpatcherThatIsRenamed)
{
    auto* b = object_box("p one");
    auto* inner = static_cast<t_jpatcher*>(b->object);
    newobject_fromboxtext("inlet", inner);
    ASSERT_EQ(jpatcher_connectboxes(plug(10, 200), patcher, 0, b, 0, -1, 0), 0);
    auto before = document();
    type(b, "patcher two");
    ASSERT_EQ(b->object, inner);
    EXPECT_EQ(inner->name, s("two"));
    EXPECT_EQ(patcher->lines().size(), 1u);
    expect_one_step_from(before);
    controller->undo();
    EXPECT_EQ(inner->name, s("one"));
}

// Also once the panel is embedded, and its file has gone.
TEST_F(Undo, AndCopiesKeepWhatIsInPanelsAndSubpatchers)
{
    FileTree tree;
    tree.write("knob.kivpat", R"({"patcher": {"boxes": [{"box": {"kivclass": "newobj", "text": "pack #1 #2"}}]}})");
    path_setdefault(tree.path(""));
    newobject_sprintf(patcher, "@kivclass bpatcher @name knob.kivpat @args 5 six @offset 5 6");
    auto* inner = object_box("p inner")->object;
    newobject_fromboxtext("pack 7", inner);
    object_attr_setlong(inner, s("noedit"), 1);
    object_attr_setfloat(inner, s("inletinset"), 9);
    auto seen = [&] {
        std::vector<std::string> all;
        for (auto* b : patcher->boxes()) {
            auto* p = as_patcher(b->object);
            all.push_back((p && p->first_box() ? box_text(p->first_box()) : "nothing") + " in " + object_classname(b)->name);
            all.back() += p && p->noedit && p->inletinset == 9 ? ", as set" : "";
            if (float offset[2] {}; object_attr_getfloat_array(b, s("offset"), 2, offset) == 2 && offset[1] == 6)
                all.back() += ", moved";
        }
        std::ranges::sort(all);
        return all;
    };
    const std::vector<std::string> once { "pack 5 six in bpatcher, moved", "pack 7 in newobj, as set" };
    const std::vector<std::string> twice { once[0], once[0], once[1], once[1] };
    for (bool is_embedded : { false, true }) {
        ASSERT_EQ(seen(), once);
        auto both = [&] { return std::array { patcher->boxes()[0], patcher->boxes()[1] }; };
        send("removeobjects", o(both()[0]), o(both()[1]));
        controller->undo();
        EXPECT_EQ(seen(), once);
        send("duplicate", o(both()[0]), o(both()[1]));
        EXPECT_EQ(seen(), twice);
        controller->undo();
        send("cut", o(both()[0]), o(both()[1]));
        EXPECT_EQ(send("paste", 1), 0);
        EXPECT_EQ(seen(), once);
        if (is_embedded)
            break;
        for (auto* b : both())
            if (object_classname(b) == s("bpatcher"))
                object_attr_setlong(b, s("embed"), 1);
        path_deletefile("knob.kivpat", tree.path(""));
    }
    path_setdefault(0);
}

TEST_F(Undo, TypingMakesBoxesWithALookOfTheirOwn)
{
    show();
    auto* b = object_box("pack 0 0");
    jbox_set_varname(b, s("switch"));
    ASSERT_EQ(jpatcher_connectboxes(plug(10, 200), patcher, 0, b, 0, -1, 0), 0);
    auto before = document();
    type(b, "toggle");
    auto* made = patcher->box_by_name(s("switch"));
    ASSERT_EQ(object_classname(made), s("toggle"));
    EXPECT_GT(made->patching_rect.width, 0);
    EXPECT_EQ(made->patching_rect.width, made->patching_rect.height);
    EXPECT_EQ(patcher->box_count(), 2);
    EXPECT_EQ(patcher->lines().size(), 1u);
    expect_one_step_from(before);
}

// A panel can be made and changed by typing and with the inspector. All that it held comes back.
TEST_F(Undo, KnowsWhatPanelsShow)
{
    FileTree tree;
    for (const char* name : { "knob", "fader" })
        tree.write(std::string(name) + ".kivpat",
            R"({"patcher": {"boxes": [{"box": {"kivclass": "inlet"}}, {"box": {"kivclass": "newobj", "text": "pack )"
                + std::string(name) + R"( #1"}}]}})");
    path_setdefault(tree.path(""));
    auto* typed = object_box("pack");
    ASSERT_EQ(jpatcher_connectboxes(plug(10, 200), patcher, 0, typed, 0, -1, 0), 0);
    type(typed, "bpatcher knob 5 @offset 3 4");
    auto panel = [&] {
        auto boxes = patcher->boxes();
        return *std::ranges::find_if(boxes, [](auto* b) { return isbpatcher(b) != 0; });
    };
    auto shown = [&] { return box_text(static_cast<t_jpatcher*>(panel()->object)->boxes().front()); };
    ASSERT_TRUE(is_patcher(panel()->object));
    EXPECT_EQ(shown(), "pack knob 5");
    EXPECT_GT(panel()->patching_rect.width, 50);
    EXPECT_EQ(patcher->lines().size(), 1u);

    auto set = [&](const char* name, t_atom value) { send("setattr", s(name), 1, value, o(panel())); };
    set("name", as_atom(s("nosuch")));
    EXPECT_EQ(posted(), std::vector<std::string> { "nosuch: No such object" });
    EXPECT_EQ(object_attr_getsym(panel(), sym::name), s("knob"));
    set("embed", as_atom(1));
    newobject_fromboxtext("unpack changed", static_cast<t_jpatcher*>(panel()->object));
    EXPECT_EQ(shown(), "unpack changed");
    for (auto [name, value] : { std::pair("name", as_atom(s("fader"))), { "embed", as_atom(0) } }) {
        auto before = document();
        set(name, value);
        EXPECT_EQ(posted(), std::vector<std::string> {});
        EXPECT_EQ(shown(), name == std::string("name") ? "pack fader 5" : "pack knob 5");
        EXPECT_EQ(patcher->lines().size(), 1u);
        expect_one_step_from(before);
        controller->undo();
        EXPECT_EQ(shown(), "unpack changed");
    }
    path_deletefile("knob.kivpat", tree.path(""));
    set("embed", as_atom(0));
    EXPECT_EQ(posted().size(), 1u);
    EXPECT_EQ(object_attr_getlong(panel(), s("embed")), 1) << "the file has gone, so what is there is all that is left";
    EXPECT_EQ(shown(), "unpack changed");
    path_setdefault(0);
}

TEST_F(Undo, IsNotNeededForTheCordsOfATypingError)
{
    auto *above = plug(10, 10), *b = object_box("pack 0 0 0"), *below = plug(10, 200);
    ASSERT_EQ(jpatcher_connectboxes(above, patcher, 0, b, 2, -1, 0), 0);
    ASSERT_EQ(jpatcher_connectboxes(b, patcher, 0, below, 1, -1, 0), 0);
    auto before = document();
    type(b, "pakc 0 0 0");
    EXPECT_EQ(posted().size(), 1u);
    EXPECT_EQ(patcher->lines().size(), 2u);
    expect_one_step_from(before);
    posted();
    type(patcher->box_by_id(s("obj-2")), "pack 0 0 0");
    EXPECT_EQ(document(), before);
}

// What was set on the box stays, and what wasn't is as usual for the new one.
TEST_F(Undo, RetypedBoxesKeepTheirSettings)
{
    show();
    auto* b = static_cast<t_jbox*>(newobject_sprintf(
        patcher, "@kivclass newobj @text pack @fontsize 20 @fontface 1 @textcolor 1 0 0 1 @ignoreclick 1 @varname it @hint Why"));
    type(b, "comment to do @fontface 2");
    b = patcher->box_by_name(s("it"));
    ASSERT_EQ(object_classname(b), s("comment"));
    EXPECT_EQ(b->fontsize, 20);
    EXPECT_EQ(b->fontface, 2);
    EXPECT_EQ(b->ignoreclick, 1);
    EXPECT_EQ(object_attr_getsym(b, sym::hint), s("Why"));
    t_jrgba color {};
    object_attr_getjrgba(b, sym::textcolor, &color);
    EXPECT_EQ(color.red, 1);
    EXPECT_EQ(color.green, 0);

    type(object_box("pack @varname plain"), "TextButton");
    auto untouched = patcher->boxes().front();
    ASSERT_EQ(object_classname(untouched), s("textbutton"));
    object_attr_getjrgba(untouched, sym::textcolor, &color);
    EXPECT_GT(color.blue, 0.1);
}

TEST_F(Undo, TakesBackTheNameThatAParameterGot)
{
    auto* b = static_cast<t_jbox*>(newobject_sprintf(patcher, "@kivclass slider"));
    auto before = document();
    send("setattr", s("parameter_enable"), 1, 1, o(b));
    EXPECT_NE(b->varname, sym::empty);
    expect_one_step_from(before);
}

TEST_F(Undo, BringsBackTheCordsOutsideASubpatcher)
{
    auto *holder = object_box("p inner"), *sender = plug(10, 10), *receiver = plug(10, 200);
    auto* inner = static_cast<t_jpatcher*>(holder->object);
    auto iolet = [&](const char* kind, int x) {
        return static_cast<t_jbox*>(newobject_sprintf(inner, "@kivclass %s @patching_rect %d 10 25 25", kind, x));
    };
    auto *left = iolet("inlet", 10), *out = iolet("outlet", 10);
    iolet("inlet", 100);
    for (int i : { 0, 1 })
        ASSERT_EQ(jpatcher_connectboxes(sender, patcher, i, holder, i, -1, 0), 0);
    ASSERT_EQ(jpatcher_connectboxes(holder, patcher, 0, receiver, 0, -1, 1), 0);
    auto before = document();
    controller = controller_of(inner);
    send("removeobjects", o(left), o(out));
    EXPECT_EQ(patcher->lines().size(), 1u);
    expect_one_step_from(before);

    object_free(receiver);      // a cord to a box that has gone stays away, without a complaint
    controller->undo();
    EXPECT_EQ(patcher->lines().size(), 2u);
}

TEST_F(Undo, RestoresAnAttributeOfTheObjectInABox)
{
    auto* b = object_box("print");
    send("setattr", s("popup"), 1, 1, o(b));
    EXPECT_EQ(object_attr_getlong(b->object, s("popup")), 1);
    EXPECT_EQ(controller->undo(), 0);
    EXPECT_EQ(object_attr_getlong(b->object, s("popup")), 0);
    EXPECT_EQ(controller->redo(), 0);
    EXPECT_EQ(object_attr_getlong(b->object, s("popup")), 1);
}

// An instance attribute keeps the very object that it is given.
TEST_F(Undo, RestoresAnAttributeThatHoldsADictionary)
{
    auto* b = plug(0, 0);
    object_addattr(b, attribute_new("data", sym::atom, 0, nullptr, nullptr));
    auto holding = [](int32_t level) {
        auto* d = dictionary_new();
        dictionary_appendlong(d, s("level"), level);
        return static_cast<t_object*>(d);
    };
    auto level = [&] {
        int32_t found = -1;
        if (auto* d = object_attr_getobj(b, s("data")); is_object(d))
            dictionary_getlong(static_cast<t_dictionary*>(d), s("level"), &found);
        return found;
    };
    auto *first = holding(1), *second = holding(2);
    object_attr_setobj(b, s("data"), first);
    send("setattr", s("data"), 1, second, o(b));
    object_free(first);
    EXPECT_EQ(level(), 2);
    EXPECT_EQ(controller->undo(), 0);
    object_free(second);
    EXPECT_EQ(level(), 1);
    EXPECT_EQ(controller->redo(), 0);
    EXPECT_EQ(level(), 2);
}

TEST_F(Undo, FixWidthInAPresentationLeavesThePatchingSize)
{
    auto* b = static_cast<t_jbox*>(newobject_sprintf(patcher, "@kivclass inlet @patching_rect 0 0 60 60 @presentation 1"));
    show();
    object_attr_setchar(patcher->first_view(), sym::presentation, 1);
    send("fixwidth", patcher->first_view(), o(b));
    EXPECT_EQ(b->presentation_rect.width, 25);
    EXPECT_EQ(b->patching_rect.width, 60);
}

TEST_F(Undo, KnowsWhatTheDocumentNeeds)
{
    auto names = [&] {
        std::string all;
        for (auto& d : patcher->dependencies)
            all += std::string(d.name->name) + ':' + std::to_string(d.type) + ' ';
        return all;
    };
    EXPECT_EQ(send("adddependency", s("a.wav"), 5), 0);
    EXPECT_EQ(send("adddependency", s("a.wav"), 5), -1);
    EXPECT_EQ(controller->serial_number(), 1);
    EXPECT_EQ(send("setdependency", s("a.wav"), 0, s("b.wav"), 6), 0);
    EXPECT_EQ(names(), "b.wav:6 ");
    EXPECT_EQ(send("adddependency", s("c.wav"), 5), 0);
    EXPECT_EQ(send("removedependency", s("b.wav"), 0), 0);
    EXPECT_EQ(send("removedependency", s("b.wav"), 0), -1);
    EXPECT_EQ(names(), "c.wav:5 ");
    controller->undo();
    EXPECT_EQ(names(), "b.wav:6 c.wav:5 ");
    controller->redo();
    EXPECT_EQ(names(), "c.wav:5 ");
    controller->undo();
    controller->undo();
    controller->undo();
    EXPECT_EQ(names(), "a.wav:5 ");
    controller->undo();
    EXPECT_EQ(names(), "");
}

// ---- copies ---------------------------------------------------------------------------------------------------------

TEST_F(Undo, PastesEachCopyFurtherAway)
{
    auto *a = plug(100, 100), *b = plug(200, 150), *c = plug(400, 400);
    jpatcher_connectboxes(a, patcher, 1, b, 1, -1, 0);
    jpatcher_connectboxes(b, patcher, 0, c, 0, -1, 0);      // leaves what is copied
    for (const char* how : { "copy", "copycompressed" }) {
        EXPECT_EQ(send(how, o(b), o(a)), 0);
        for (int copy = 1; copy <= 3; ++copy) {
            auto before = document();
            auto lines = patcher->lines().size();
            EXPECT_EQ(send("paste", 1), 0);
            auto boxes = patcher->boxes();
            auto *top = boxes.back(), *below = boxes[boxes.size() - 2];      // new boxes stand at the back: b under a
            EXPECT_EQ(top->patching_rect.x, 100 + 15 * copy);
            EXPECT_EQ(below->patching_rect.y, 150 + 15 * copy);
            EXPECT_EQ(patcher->lines().size(), lines + 1);
            EXPECT_TRUE(patcher->line_from_objects(top, below, 1, 1));
            auto after = document();
            controller->undo();
            EXPECT_EQ(document(), before);
            controller->redo();
            EXPECT_EQ(document(), after);
        }
    }
    EXPECT_EQ(controller->paste_at({ 33, 44 }), 0);
    EXPECT_EQ(patcher->boxes().back()->patching_rect.x, 33);
    EXPECT_EQ(patcher->boxes().back()->patching_rect.y, 44);

    auto before = document();
    send("cut", o(a), o(b));
    EXPECT_EQ(send("pastereplace", o(c)), 0);
    controller->undo();
    controller->undo();
    EXPECT_EQ(document(), before);

    clipboard_settext("  #P newex 30 50 80 0 pack 7 8;\r#P newex 30 90 80 0 print;\r#P connect 1 0 0 0;\r");
    auto count = patcher->box_count();
    EXPECT_EQ(send("paste", 1), 0);
    EXPECT_EQ(patcher->box_count(), count + 2);
    EXPECT_NE(document().find("pack 7 8"), std::string::npos);

    before = document();
    auto* font = patcher->default_fontname;
    for (bool is_whole : { false, true }) {      // a text names, connects and changes nothing but its own boxes
        std::string text = "#P window setfont Courier 20;\r#P objectname stranger;\r#P connect 1 0 0 0;\r"
                           "#P newex 30 50 80 0 pack;\r#P connect 0 0 2 1;\r#P hidden connect 0 0 2 1;\r#P locked 1;\r";
        clipboard_settext(is_whole ? "kiv v2;\r#N vpatcher 0 0 9 9;\r" + text + "#P pop;\r#P objectname stranger;\r" : text);
        EXPECT_EQ(send("paste", 1), 0);
        EXPECT_EQ(posted().size(), 3u);
        EXPECT_EQ(patcher->boxes().back()->fontname, gensym("Courier"));
        EXPECT_EQ(patcher->default_fontname, font);
        EXPECT_EQ(patcher->locked, 0);
        controller->undo();
        EXPECT_EQ(document(), before);
    }

    clipboard_settext("just words");
    EXPECT_EQ(send("paste", 1), -1);
    clipboard_settext("{ \"boxes\" : [ broken");
    EXPECT_EQ(send("paste", 1), -1);
    EXPECT_EQ(posted().size(), 2u);
    EXPECT_EQ(document(), before);
}

TEST_F(Undo, BoxesThatMoveTogetherKeepTheirOrder)
{
    for (int i = 0; i < 4; ++i)
        plug(10, 10);
    auto first = patcher->boxes();
    auto order = [&] {
        std::string places;
        for (auto* b : patcher->boxes())
            places += std::to_string(std::ranges::find(first, b) - first.begin()) + (b->background ? "*" : "");
        return places;
    };
    struct {
        const char *message, *after;
    } const moves[] { { "bringtofront", "1302" }, { "sendtoback", "0213" }, { "bringforward", "1032" },
        { "includebg", "0*2*13" } };
    for (auto& [message, after] : moves)
        for (auto [one, other] : { std::pair(0, 2), std::pair(2, 0) }) {
            SCOPED_TRACE(message);
            send(message, o(first[size_t(one)]), o(first[size_t(other)]));
            EXPECT_EQ(order(), after);
            controller->undo();
            EXPECT_EQ(order(), "0123");
        }
    send("setattr", s("background"), 1, 1, o(first[2]), o(first[0]));
    EXPECT_EQ(order(), "0*2*13");
}

TEST_F(Undo, ReplacesABoxInItsLayerAndPlace)
{
    auto *copied = plug(300, 300), *ground = plug(0, 0);
    for (bool is_old_behind : { false, true }) {
        send(is_old_behind ? "excludebg" : "includebg", o(copied));
        send("copy", o(copied));
        auto* old = plug(10, 20);
        send("includebg", o(is_old_behind ? old : ground));
        send("addtopresentation", o(old));
        send("setboxrect", sym::presentation_rect, 0, o(old), 70.0, 80.0, 9.0, 9.0);
        size_t place = 0;
        for (auto* b = old; (b = b->place->behind);)
            ++place;
        auto before = document();
        send("pastereplace", o(old));
        auto* made = patcher->boxes()[place];
        EXPECT_EQ(made->background, is_old_behind);
        EXPECT_EQ(made->patching_rect.y, 20);
        EXPECT_EQ(made->presentation_rect.y, 80);
        EXPECT_EQ(made->presentation_rect.width, 50);
        expect_one_step_from(before);
    }

    clipboard_settext("{ \"boxes\" : [ ] }");      // nothing takes the place, so there is nothing to undo
    auto serial = controller->serial_number();
    EXPECT_EQ(send("pastereplace", o(ground)), -1);
    EXPECT_EQ(controller->serial_number(), serial);
    EXPECT_EQ(posted().size(), 1u);
}

TEST_F(Undo, MovesTheCornersOfCopiedCords)
{
    auto *a = plug(100, 100), *b = plug(200, 200);
    jpatcher_connectboxes(a, patcher, 0, b, 0, -1, 0);
    patcher->last_line()->midpoints = { { 110, 150 } };
    send("copy", o(a), o(b));
    const std::function<void()> copies[] {
        [&] { send("duplicate", o(a), o(b)); },
        [&] { send("paste", 1); },
        [&] {
            controller->paste_at({ 400, 30 });
        },
        [&] { send("paste", int32_t(AVOID_OVERLAP)); },
    };
    for (auto& copy : copies) {
        auto before = document();
        copy();
        auto* l = patcher->last_line();
        ASSERT_EQ(l->midpoints.size(), 1u);
        EXPECT_EQ(l->midpoints[0].x, as_box(l->box1)->patching_rect.x + 10);
        EXPECT_EQ(l->midpoints[0].y, as_box(l->box1)->patching_rect.y + 50);
        expect_one_step_from(before);
    }
}

TEST_F(Undo, KeepsNewBoxesApart)
{
    plug(100, 100);
    plug(155, 105);
    auto create = [&](int x) {
        return jpatchercontroller_createobject(
            controller, dictionary_sprintf("@kivclass undo.plug @patching_rect %d 100 50 20", x), AVOID_OVERLAP);
    };
    EXPECT_EQ(create(90)->patching_rect.x, 90 + 205 - 87);      // right of both, with a margin of 3
    for (int x = 260; x < 900; x += 40)
        plug(x, 100);
    EXPECT_EQ(create(110)->patching_rect.x, 110);      // too far
}

TEST_F(Undo, ArrangesBoxes)
{
    struct Case {
        const char *message, *how;
        std::array<int, 6> before, after;      // x and y of boxes that are 50, 80 and 50 wide
    };
    const Case cases[] {
        { "alignboxes_specific", "align_right", { 150, 0, 180, 9, 0, 30 }, { 210, 0, 180, 9, 210, 30 } },
        { "alignboxes_specific", "align_left", { 150, 0, 180, 9, 7, 30 }, { 7, 0, 7, 9, 7, 30 } },
        { "alignboxes_specific", "align_center", { 0, 0, 20, 9, 50, 30 }, { 25, 0, 10, 9, 25, 30 } },
        { "alignboxes_specific", "align_bottom", { 0, 0, 20, 9, 50, 30 }, { 0, 30, 20, 30, 50, 30 } },
        { "distribute", "distribute_horizontally", { 400, 1, 100, 2, 0, 3 }, { 400, 1, 185, 2, 0, 3 } },
        { "distribute", "distribute_horizontally", { 0, 1, 10, 2, 20, 3 }, { 0, 1, 50, 2, 130, 3 } },
        { "distribute", "distribute_vertically", { 0, 0, 1, 30, 2, 200 }, { 0, 0, 1, 100, 2, 200 } },
        { "alignboxes", nullptr, { 0, 5, 100, 6, 200, 7 }, { 0, 5, 100, 5, 200, 5 } },
        { "alignboxes", nullptr, { 5, 0, 6, 10, 15, 5 }, { 5, 0, 5, 10, 5, 5 } },
    };
    t_jbox* boxes[] { plug(0, 0), plug(0, 0), plug(0, 0) };
    for (auto& c : cases) {
        for (int i = 0; i < 3; ++i) {
            double rect[] { double(c.before[2 * i]), double(c.before[2 * i + 1]), i == 1 ? 80.0 : 50.0, 20 };
            object_attr_setdouble_array(boxes[i], sym::patching_rect, 4, rect);
        }
        auto before = document();
        if (c.how)
            send(c.message, sym::patching_rect, s(c.how), o(boxes[0]), o(boxes[1]), o(boxes[2]));
        else
            send(c.message, sym::patching_rect, o(boxes[0]), o(boxes[1]), o(boxes[2]));
        for (int i = 0; i < 3; ++i) {
            EXPECT_EQ(boxes[i]->patching_rect.x, c.after[2 * i]) << c.message << ' ' << (c.how ? c.how : "") << ' ' << i;
            EXPECT_EQ(boxes[i]->patching_rect.y, c.after[2 * i + 1]) << c.message << ' ' << (c.how ? c.how : "") << ' ' << i;
        }
        controller->undo();
        EXPECT_EQ(document(), before);
    }
}

// ---- the clipboard --------------------------------------------------------------------------------------------------

TEST_F(Undo, KnowsWhatIsOnTheClipboard)
{
    auto* clipboard = object_new(sym::nobox, sym::clipboard);
    struct Case {
        const char* text;
        int32_t kinds, boxes;
    };
    for (auto& c : { Case { "", 0, 0 }, { "words", CLIPBOARD_TEXT, 0 },
             { "  #N vpatcher", CLIPBOARD_TEXT | CLIPBOARD_OLD_PATCHER, 0 }, { "\xc3\xa9#N vpatcher", CLIPBOARD_TEXT, 0 },
             { "#P newex 1;\r#P connect 1;\r", CLIPBOARD_TEXT | CLIPBOARD_OLD_PATCHER, 1 },
             { "#P newex 1;\r#P newex 1;\r#P button;\r", CLIPBOARD_TEXT | CLIPBOARD_OLD_PATCHER, 2 },
             { " {\"attributes\": 1, \"boxes\": [{\"box\": {}}]}", CLIPBOARD_TEXT | CLIPBOARD_PATCHER, 1 },
             { "{\"boxes\": [{\"box\": {}}, {\"box\": {}}, {\"box\": {}}]}", CLIPBOARD_TEXT | CLIPBOARD_PATCHER, 2 },
             { "{\"attributes\": 1}", CLIPBOARD_TEXT | CLIPBOARD_ATTRIBUTES, 0 } }) {
        clipboard_settext(c.text);
        EXPECT_EQ(clipboard_getdatatypes(), c.kinds) << c.text;
        EXPECT_EQ(object_method(clipboard, gensym("objectcount")), c.boxes) << c.text;
    }

    // Two lines of three pixels, the lower one first.
    std::vector<char> bitmap(40 + 24);
    bitmap[0] = 40;
    bitmap[4] = 3;
    bitmap[8] = 2;
    bitmap[12] = 1;
    bitmap[14] = 24;
    bitmap[40 + 12] = char(255);      // blue, in the upper left corner
    EXPECT_EQ(object_method(clipboard, gensym("setdata"), int32_t(bitmap.size()), CLIPBOARD_IMAGE, bitmap.data()), 0);
    EXPECT_EQ(clipboard_getdatatypes(), CLIPBOARD_IMAGE);
    t_jsurface* picture = nullptr;
    ASSERT_EQ(object_method(clipboard, gensym("getimage"), &picture), 0);
    t_jrgba color;
    jgraphics_image_surface_get_pixel(picture, 0, 0, &color);
    EXPECT_EQ(color.blue, 1);
    jgraphics_image_surface_get_pixel(picture, 0, 1, &color);
    EXPECT_EQ(color.blue, 0);
    jgraphics_surface_destroy(picture);
    bitmap[8] = 100;      // more lines than there are
    EXPECT_EQ(object_method(clipboard, gensym("setdata"), int32_t(bitmap.size()), CLIPBOARD_IMAGE, bitmap.data()), -1);
    object_free(clipboard);
}

// An object that hears what it is told. Only the second kind writes messages for its copies.
struct Listener : kiv::Object {
    static Listener* create() { return kiv::make<Listener>(); }
    void hear(t_symbol* s, kiv::Atoms) { heard += std::string(s->name) + ' '; }
    static inline std::string heard;
};
struct SavingListener : Listener {
    static SavingListener* create()
    {
        auto* x = kiv::make<SavingListener>();
        sym::hash_X->thing = x;
        return x;
    }
    void save(t_binbuf*) { }
};

// A web page can put a text on the clipboard unseen.
TEST_F(Undo, PastedTextsSpeakOnlyToWhatTheyMake)
{
    kiv::Class<Listener>("undo.deaf").on<&Listener::hear>("anything");
    kiv::Class<SavingListener>("undo.saving").on<&Listener::hear>("anything").raw<&SavingListener::save>("save");
    auto* stranger = Listener::create();
    auto* name = s("undo.stranger");
    auto with_save = [](const char* text, const std::string& save) {
        return R"({"boxes": [{"box": {"kivclass": "newobj", "id": "a", "text": ")" + std::string(text) + R"(", "save": [)" + save
            + "]}}]}";
    };
    struct Case {
        std::string text;
        int32_t boxes;
        std::string heard;
    };
    const std::string other_words = "undo.stranger one; kiv quit; #P dispose; #P locked 1; #P write x; #Q dispose; #X two;";
    const Case cases[] {
        { "#P newex 20 20 100 9 pack; " + other_words, 1, "" },
        { "#P newex 20 20 100 9 thispatcher; #Q dispose; #Q locked 1; #Q window getsize; #Q end;", 1, "" },
        { "#P newex 20 20 100 9 pack, dispose; #P newex 20 20 100 9 pack; #P newex 20 20 100 9 r #X; #X bang;", 3, "" },
        { "#N undo.deaf; #X one; #N undo.saving; #X two 2, three; #P newex 20 20 100 9 undo.saving;", 1, "two " },
        { "#N vpatcher 0 0 90 90; #P window size 1 2 3 4; #P dispose; #P inlet 1 1 15 0; #P pop; #P newobj 1 2 50 9 p;", 1, "" },
        { with_save("undo.deaf", R"("#X", "one", ";", "undo.stranger", "two", ";")"), 1, "" },
        { with_save("undo.saving",
              R"("#N", "undo.saving", ";", "#X", "one", 1, ";", "#P", "dispose", ";", "#X", "two", ",", "three", ";",
            "undo.stranger", "four", ";")"),
            1, "one two " },
        { with_save("thispatcher",
              R"("#N", "thispatcher", ";", "#Q", "savewindow", 1, ";", "#Q", "dispose", ";", "#X", "locked", 1, ";")"),
            1, "" },
    };
    auto* clipboard = object_new(sym::nobox, sym::clipboard);
    for (auto& c : cases) {
        SCOPED_TRACE(c.text);
        name->thing = stranger;
        clipboard_settext(c.text);
        EXPECT_EQ(send("paste", 1), 0);
        sched_servicequeue();
        ASSERT_TRUE(is_object(patcher));
        EXPECT_EQ(patcher->locked, 0);
        EXPECT_EQ(patcher->box_count(), c.boxes);
        EXPECT_EQ(std::exchange(Listener::heard, {}), c.heard);
        controller->undo();
        EXPECT_EQ(patcher->box_count(), 0);

        auto shown = shown_patchers.size();
        object_method(clipboard, gensym("newfrom"));
        sched_servicequeue();
        ASSERT_EQ(shown_patchers.size(), shown + 1);
        EXPECT_EQ(shown_patchers.back()->box_count(), c.boxes);
        EXPECT_EQ(std::exchange(Listener::heard, {}), c.heard);
        object_free(shown_patchers.back());
        name->thing = nullptr;
    }
    object_free(stranger);
    object_free(clipboard);
}

// Every document counts its boxes from 1, so a cord to one that wasn't copied would find another here.
TEST_F(Undo, PastedCordsJoinOnlyWhatWasPasted)
{
    auto *one = object_box("pack 0 0"), *two = object_box("unpack 0 0");
    auto cord = [](const char* from, const char* to) {
        return R"({"patchline": {"source": [")" + std::string(from) + R"(", 0], "destination": [")" + to + R"(", 0]}})";
    };
    auto box = [](const char* id, const char* text) {
        return R"({"box": {"kivclass": "newobj", "id": ")" + std::string(id) + R"(", "text": ")" + text + R"("}})";
    };
    const char *first = one->id->name, *second = two->id->name;
    clipboard_settext(R"({"boxes": [)" + box("new", "pack") + ", " + box(first, "unpack") + R"(], "lines": [)"
        + cord("new", first) + ", " + cord("new", second) + ", " + cord(first, second) + ", " + cord(second, "new") + "]}");
    send("paste", 1);
    EXPECT_EQ(posted().size(), 3u) << "Each of the others is reported";
    EXPECT_EQ(patcher->box_count(), 4);
    ASSERT_EQ(patcher->lines().size(), 1u);
    auto* l = patcher->lines()[0];
    EXPECT_EQ(as_box(l->box1)->id, gensym("new"));
    EXPECT_NE(l->box2, one);
    EXPECT_NE(l->box2, two);
}

// What another program has copied since may name boxes that are here.
TEST_F(Undo, KnowsItsOwnCopies)
{
    auto record = std::string("[ 5, \"") + object_box("pack 0 0")->id->name + "\", \"pack\", \"list\", 7 ]";
    auto box = R"({"kivclass": "preset", "preset_data": [{"number": 1, "data": )" + record + "}]}";
    auto* d = dictionary_new();
    ASSERT_EQ(dictionary_deserializeblob(d, int32_t(box.size()), box.c_str()), 0);
    auto* preset = patcher->make_box(d);
    object_free(d);
    auto presets_of_the_pack = [&] {
        size_t count = 0;
        auto text = document();
        for (size_t place = 0; (place = text.find(record, place)) != text.npos; ++place)
            ++count;
        return count;
    };
    EXPECT_EQ(presets_of_the_pack(), 1u);
    send("copy", o(preset));
    send("paste", 1);
    EXPECT_EQ(presets_of_the_pack(), 2u);
    clipboard_settext(clipboard_composed_text() + ' ');
    send("paste", 1);
    EXPECT_EQ(presets_of_the_pack(), 2u);
    EXPECT_EQ(patcher->box_count(), 4);
}

TEST_F(Undo, MakesPatchersFromTheClipboard)
{
    auto* clipboard = object_new(sym::nobox, sym::clipboard);
    send("copy", o(plug(10, 10)), o(plug(20, 20)));
    auto json_text = clipboard_composed_text();
    std::vector<int> numbers;
    for (auto& text : { json_text, json_text, std::string("#P newex 30 50 80 0 pack;\r#P newex 30 90 80 0 unpack;\r") }) {
        clipboard_settext(text);
        auto shown = shown_patchers.size();
        object_method(clipboard, gensym("newfrom"));
        ASSERT_EQ(shown_patchers.size(), shown + 1);
        auto* made = shown_patchers.back();
        EXPECT_EQ(made->box_count(), 2);
        EXPECT_EQ(made->locked, 0);
        EXPECT_EQ(made->dirty, 1);
        ASSERT_EQ(std::string(made->name->name).substr(0, 8), "Untitled");
        numbers.push_back(std::atoi(made->name->name + 8));
        object_free(made);
    }
    EXPECT_EQ(numbers[1], numbers[0] + 1);
    EXPECT_EQ(numbers[2], numbers[0] + 2);
    clipboard_settext("");
    object_method(clipboard, gensym("newfrom"));
    object_free(clipboard);
}

// ---- in a view ------------------------------------------------------------------------------------------------------

TEST_F(Undo, WorksOnTheSelectionOfAView)
{
    auto *a = plug(100, 100), *b = plug(200, 150);
    jpatcher_connectboxes(a, patcher, 1, b, 1, -1, 0);
    auto arguments = atoms_of(static_cast<t_object*>(patcher), sym::empty);
    auto* view = static_cast<t_object*>(object_new_typed(sym::nobox, sym::patcherview, 2, arguments.data()));
    ASSERT_TRUE(view);
    auto choose = [&](const char* command) {
        int32_t state = 0;
        bool is_enabled = object_method(view, gensym("updatecommand"), gensym(command), &state) != 0;
        t_atom result;
        object_method_typed(view, gensym(command), 0, nullptr, &result);
        return is_enabled;
    };
    auto selected = [&] {
        ReceivedAtoms atoms;
        object_attr_getvalueof(view, sym::selectedboxes, &atoms.argc, &atoms.argv);
        return atoms.argc;
    };
    auto before = document();
    for (auto* command : { "undo", "redo", "cut", "copy", "clr", "dup" })
        EXPECT_FALSE(choose(command)) << command;
    auto color = [&] {
        auto& canvas = *as_view(view)->canvas;
        auto p = canvas.canvasToComponentPoint({ 125, 110 }, canvas);
        return canvas.createComponentSnapshot(canvas.getLocalBounds()).getPixelAt(p.x, p.y);
    };
    EXPECT_EQ(color(), juce::Colours::white);
    EXPECT_TRUE(choose("selectall"));
    EXPECT_EQ(selected(), 2);
    EXPECT_NE(color(), juce::Colours::white);
    EXPECT_TRUE(choose("cut"));
    EXPECT_EQ(patcher->box_count(), 0);
    EXPECT_TRUE(choose("undo"));
    EXPECT_EQ(document(), before);
    EXPECT_EQ(selected(), 2);      // what came back
    EXPECT_TRUE(choose("dup"));
    EXPECT_EQ(patcher->box_count(), 4);
    EXPECT_EQ(selected(), 2);
    EXPECT_TRUE(choose("clr"));
    EXPECT_EQ(document(), before);
    object_attr_setchar(view, sym::presentation, 1);
    EXPECT_TRUE(choose("paste"));
    EXPECT_EQ(patcher->boxes().back()->presentation, 1);
    EXPECT_TRUE(choose("undo"));
    EXPECT_EQ(document(), before);
    EXPECT_TRUE(choose("redo"));
    EXPECT_EQ(patcher->boxes().back()->presentation, 1);
    object_free(view);
}

}
