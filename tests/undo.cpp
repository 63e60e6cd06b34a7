// Edits of patchers, taken back and made again.
#include <gtest/gtest.h>
#include <kiv/convenience.h>
#include <kiv/editing.h>
#include <kiv/jgraphics.h>
#include <kiv/patcherview.h>
#include <kiv/string.h>
#include <kiv/uibox.h>

#include <algorithm>
#include <functional>
#include <random>
#include <string>

#include "core/atom.h"
#include "core/dictionary.h"
#include "core/objectrange.h"
#include "files/json.h"
#include "graphics/display.h"
#include "patcher/patchline.h"
#include "patcherview/clipboard.h"
#include "patcherview/controller.h"
#include "support.h"

namespace {

// A box with two inlets and two outlets, which can be typed into.
struct Plug : kiv::Box {
    static constexpr int32_t box_flags = JBOX_GROWBOTH;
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
        EXPECT_EQ(posted(), std::vector<std::string> { });
    }

    t_jbox* plug(int x, int y)
    {
        auto text = "@kivclass undo.plug @patching_rect " + std::to_string(x) + ' ' + std::to_string(y) + " 50 20";
        return static_cast<t_jbox*>(newobject_sprintf(patcher, "%s", text.c_str()));
    }
    t_jbox* object_box(const char* text) { return static_cast<t_jbox*>(newobject_fromboxtext(text, patcher)); }

    template<class... Values> t_word tell(const char* selector, Values... values)
    {
        auto atoms = atoms_of(as_atom(values)...);
        return tell_atoms(selector, atoms);
    }
    t_word tell_atoms(const char* selector, kiv::Atoms atoms)
    {
        auto* s = gensym(selector);
        return object_method(controller, s, s, int32_t(atoms.size()), atoms.data());
    }
    static t_object* o(t_jbox* b) { return b; }
    static t_symbol* s(const char* text) { return gensym(text); }

    // The document, with its cords in the order of the alphabet: which of them was made first means nothing.
    std::string document() { return document_of(patcher); }
    static std::string document_of(t_jpatcher* p)
    {
        auto* d = dictionary_new();
        p->write_boxes(d, p->boxes());
        auto text = json(d);
        std::vector<std::string> cords;
        for (auto* l : p->lines()) {
            auto* cord = dictionary_new();
            l->write(cord);
            cords.push_back(json(cord));
            object_free(cord);
        }
        std::sort(cords.begin(), cords.end());
        for (auto& cord : cords)
            text += cord;
        jpatcher_appenddependencies(p, d);
        object_free(d);
        return text;
    }
    static std::string json(t_dictionary* d)
    {
        auto* writer = jsonwriter_new();
        jsonwriter_writedictionary(writer, d);
        auto text = writer->text;
        object_free(writer);
        return text;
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
        { "moveboxes", [&] { tell("moveboxes", rect, 10.5, -3.25, box(0), box(1)); } },
        { "sizeboxes", [&] { tell("sizeboxes", rect, 11.0, 7.0, box(0)); } },
        { "setboxrect", [&] { tell("setboxrect", rect, 1, box(2), 1.0, 2.0, 33.0, 44.0); } },
        { "removeobjects", [&] { tell("removeobjects", box(1), box(2)); } },
        { "removelines", [&] { tell("removelines", cord()); } },
        { "setattr", [&] { tell("setattr", s("fontsize"), 1, 24.0, box(0), box(1), box(2), box(3)); } },
        { "color", [&] { tell("setattr", s("color"), 4, 0.5, 0.25, 1.0, 1.0, cord()); } },
        { "hide", [&] { tell("hide", box(0), box(2)); } },
        { "ignoreclick", [&] { tell("ignoreclick", box(0)); } },
        { "addtopresentation", [&] { tell("addtopresentation", box(0), box(1), box(2), box(3)); } },
        { "removefrompresentation", [&] { tell("removefrompresentation", box(0), box(1), box(2), box(3)); } },
        { "fixwidth", [&] { tell("fixwidth", rect, box(0), box(1), box(2), box(3)); } },
        { "route", [&] { tell("route", cord()); } },
        { "bringtofront", [&] { tell("bringtofront", box(0), box(1)); } },
        { "sendtoback", [&] { tell("sendtoback", box(3), box(2)); } },
        { "bringforward", [&] { tell("bringforward", box(0)); } },
        { "includebg", [&] { tell("includebg", box(2), box(3)); } },
        { "setzorder", [&] { tell("setzorder", box(0), sym::empty); } },
        { "duplicate", [&] { tell("duplicate", box(0), box(1), box(2)); } },
        { "alignboxes", [&] { tell("alignboxes", rect, box(0), box(1), box(2)); } },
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

// Whatever a user does, one step after the other: back to the beginning, and forward again through the same documents.
TEST_F(Undo, FollowsAnySequenceOfEdits)
{
    std::mt19937 random(1);
    auto below = [&](int limit) { return int(random() % unsigned(limit)); };
    auto* rect = sym::patching_rect;
    for (int run = 0; run < 40; ++run) {
        std::vector<std::string> documents { document() };
        auto some_boxes = [&] {
            std::vector<t_atom> atoms;
            for (auto* b : patcher->boxes())
                if (below(3) == 0)
                    atoms.push_back(as_atom(o(b)));
            return atoms;
        };
        auto edit = [&](const char* selector, std::vector<t_atom> atoms, const std::vector<t_atom>& boxes) {
            atoms.insert(atoms.end(), boxes.begin(), boxes.end());
            tell_atoms(selector, atoms);
        };
        auto make_one = [&] {
            switch (below(12)) {
            case 0:
            case 1: {
                auto* d = dictionary_sprintf("@kivclass undo.plug @patching_rect %d %d 50 20", below(500), below(500));
                EXPECT_TRUE(jpatchercontroller_createobject(controller, d, below(2)));
                break;
            }
            case 2: edit("moveboxes", { as_atom(rect), as_atom(below(1000) / 7.0), as_atom(below(1000) / 7.0) }, some_boxes()); break;
            case 3: edit("sizeboxes", { as_atom(rect), as_atom(below(30) - 10.0), as_atom(below(20) - 5.0) }, some_boxes()); break;
            case 4:
                if (below(2))
                    edit("removeobjects", {}, some_boxes());
                break;
            case 5: edit(below(2) ? "bringtofront" : "sendtoback", {}, some_boxes()); break;
            case 6: edit(below(2) ? "includebg" : "excludebg", {}, some_boxes()); break;
            case 7: edit(below(2) ? "addtopresentation" : "removefrompresentation", {}, some_boxes()); break;
            case 8: edit("duplicate", {}, some_boxes()); break;
            case 9: edit("setattr", { as_atom(s("hidden")), as_atom(1), as_atom(below(2)) }, some_boxes()); break;
            case 10:
                if (auto* l = patcher->first_line())
                    tell("removelines", l);
                break;
            default:
                auto boxes = patcher->boxes();
                if (boxes.size() < 2)
                    break;
                auto *from = boxes[below(int(boxes.size()))], *to = boxes[below(int(boxes.size()))];
                int outlet = below(2), inlet = below(2);
                if (from == to || patcher->line_from_objects(from, to, outlet, inlet))
                    break;
                auto* cord = dictionary_sprintf("@source %s %d @destination %s %d", from->id->name, outlet, to->id->name, inlet);
                auto* holder = dictionary_new();
                dictionary_appenddictionary(holder, gensym("patchline"), cord);
                tell("newlines", reinterpret_cast<t_object*>(holder));
                object_free(holder);
            }
        };
        for (int step = 0; step < 25; ++step) {
            int32_t serial = controller->serial_number();
            bool is_gesture = below(4) == 0;
            if (is_gesture)
                controller->begin("gesture");
            for (int i = is_gesture ? below(5) : 1; i > 0; --i)
                make_one();
            if (is_gesture && below(3) == 0) {
                controller->cancel();
                EXPECT_EQ(document(), documents.back()) << "cancelled in run " << run;
            } else if (is_gesture) {
                controller->end();
            }
            if (controller->serial_number() != serial)
                documents.push_back(document());
            else
                EXPECT_EQ(document(), documents.back());
        }
        size_t count = documents.size();
        for (size_t i = count - 1; i-- > 0;) {
            ASSERT_EQ(controller->undo(), 0);
            ASSERT_EQ(document(), documents[i]) << "undoing step " << i << " of run " << run;
        }
        for (size_t i = 1; i < count; ++i) {
            ASSERT_EQ(controller->redo(), 0);
            ASSERT_EQ(document(), documents[i]) << "redoing step " << i << " of run " << run;
        }
        while (controller->undo() == 0) { }
        EXPECT_EQ(patcher->box_count(), 0);
    }
}

TEST_F(Undo, CountsAGestureAsOneStep)
{
    auto *a = plug(10, 10), *b = plug(100, 10);
    auto before = document();
    controller->begin("drag");
    tell("moveboxes", sym::patching_rect, 5.0, 5.0, o(a));
    tell("moveboxes", sym::patching_rect, 5.0, 5.0, o(a));
    tell("moveboxes", sym::patching_rect, 5.0, 5.0, o(b));      // joins in later
    EXPECT_EQ(controller->undo(), -1);                          // not before it is over
    controller->end();
    EXPECT_STREQ(controller->undo_name(), "drag");
    EXPECT_EQ(controller->undo(), 0);
    EXPECT_EQ(document(), before);
    EXPECT_STREQ(controller->redo_name(), "drag");

    tell("moveboxes", sym::patching_rect, 5.0, 5.0, o(a));      // ends what could be redone
    EXPECT_FALSE(controller->can_redo());
    EXPECT_EQ(controller->serial_number(), 2);
    tell("setattr", s("hidden"), 1, 1, s("obj-77"));            // nobody
    EXPECT_EQ(controller->serial_number(), 2);
    EXPECT_EQ(controller->end(), -1);
    EXPECT_EQ(tell("setzorder", o(a)), -1);
    EXPECT_EQ(tell("setattr", s("hidden"), 5, 1, o(a)), -1);
    EXPECT_EQ(tell("setattr", s("hidden"), -1, 1, o(a)), -1);
    tell("setzorder", o(a), sym::empty, o(b), sym::empty);      // both can't be in front
}

TEST_F(Undo, BringsBackWhatTypingReplaced)
{
    auto* b = object_box("p inner");
    auto *inner = static_cast<t_jpatcher*>(b->object), *source = static_cast<t_jpatcher*>(nullptr);
    ASSERT_TRUE(newobject_fromboxtext("inlet", inner) && newobject_fromboxtext("pack 1 2", inner));
    auto* sender = plug(10, 200);
    ASSERT_EQ(jpatcher_connectboxes(sender, patcher, 0, b, 0, -1, 0), 0);
    (void)source;
    auto before = document();
    ASSERT_NE(before.find("pack 1 2"), before.npos);
    auto* text = string_new("unpack 0 0");
    tell("entertext", o(b), 1, reinterpret_cast<t_object*>(text));
    object_free(text);
    auto after = document();
    EXPECT_EQ(after.find("pack 1 2"), after.npos);
    EXPECT_NE(after.find("unpack 0 0"), after.npos);
    EXPECT_EQ(controller->undo(), 0);
    EXPECT_EQ(document(), before);
    EXPECT_EQ(controller->redo(), 0);
    EXPECT_EQ(document(), after);
}

TEST_F(Undo, KnowsWhatTheDocumentNeeds)
{
    auto names = [&] {
        std::string all;
        for (auto& d : patcher->dependencies)
            all += std::string(d.name->name) + ':' + std::to_string(d.type) + ' ';
        return all;
    };
    EXPECT_EQ(tell("adddependency", s("a.wav"), 5), 0);
    EXPECT_EQ(tell("adddependency", s("a.wav"), 5), -1);
    EXPECT_EQ(controller->serial_number(), 1);
    EXPECT_EQ(tell("setdependency", s("a.wav"), 0, s("b.wav"), 6), 0);
    EXPECT_EQ(names(), "b.wav:6 ");
    EXPECT_EQ(tell("removedependency", s("b.wav"), 0), 0);
    EXPECT_EQ(tell("removedependency", s("b.wav"), 0), -1);
    EXPECT_EQ(names(), "");
    controller->undo();
    EXPECT_EQ(names(), "b.wav:6 ");
    controller->undo();
    EXPECT_EQ(names(), "a.wav:5 ");
    controller->undo();
    EXPECT_EQ(names(), "");
}

}
