// Whatever a user does, one step after the other: back to the beginning, and forward again through the same documents. The
// edited patcher is a subpatcher, with cords outside.
#include <gtest/gtest.h>
#include <kiv/convenience.h>
#include <kiv/editing.h>

#include <random>
#include <string>
#include <vector>

#include "core/atoms/atom.h"
#include "core/containers/dictionary.h"
#include "graphics/drawing/display.h"
#include "patcher/box/box.h"
#include "patcher/cords/patchline.h"
#include "patcherview/editing/controller.h"
#include "support/patcher_check.h"
#include "support/patcher_text.h"
#include "support/support.h"

namespace {

constexpr const char* kinds[] { "toggle", "number", "inlet", "outlet", "newobj @text \"pack 0 0 0\"", "newobj @text \"p sub\"",
    "message @text \"one two three four\" @linecount 2", "comment @text \"some words that take three lines\" @linecount 3",
    "comment @text short" };
constexpr const char* texts[] { "p other", "pack 1", "unpack 0 0 0 0 0 0 0 0 0 0 0 0", "toggle", "print", "" };

class RandomEdits : public testing::TestWithParam<int> {      // the seed
protected:
    static void SetUpTestSuite()
    {
        start_core();
        display_init();
    }
    void SetUp() override
    {
        posted();
        outer = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr));
        auto* holder = static_cast<t_jbox*>(newobject_fromboxtext("p edited", outer));
        auto* outside = static_cast<t_jbox*>(newobject_fromboxtext("pack", outer));
        patcher = static_cast<t_jpatcher*>(holder->object);
        patcher->locked = 0;
        controller = controller_of(patcher);
        add_iolets(patcher);
        ASSERT_EQ(jpatcher_connectboxes(outside, outer, 0, holder, 0, -1, 0), 0);
        ASSERT_EQ(jpatcher_connectboxes(holder, outer, 0, outside, 1, -1, 0), 0);
        if (GetParam() % 4 == 0)      // some runs go without a view
            return;
        auto arguments = atoms_of(static_cast<t_object*>(patcher), sym::empty);
        controller->view = static_cast<t_object*>(object_new_typed(sym::nobox, sym::patcherview, 2, arguments.data()));
        object_attr_setchar(controller->view, sym::presentation, GetParam() % 4 == 3);
    }
    void TearDown() override
    {
        object_free(outer);
        EXPECT_EQ(posted(), std::vector<std::string> {});
    }

    static void add_iolets(t_jpatcher* p)
    {
        for (auto* kind : { "inlet", "outlet" })
            newobject_sprintf(p, "@kivclass %s @patching_rect 250.3 10 25 25", kind);
    }

    int below(size_t limit) { return int(m_random() % limit); }
    t_jbox* any_box() { return patcher->box_count() ? patcher->boxes()[below(patcher->box_count())] : nullptr; }

    template<class... Values> void send(const char* selector, const std::vector<t_jbox*>& boxes, Values... values)
    {
        std::vector<t_atom> atoms { as_atom(values)... };
        for (auto* b : boxes)
            atoms.push_back(as_atom(static_cast<t_object*>(b)));
        auto* s = gensym(selector);
        m_story += std::string(selector) + ' ';
        object_method(controller, s, s, int32_t(atoms.size()), atoms.data());
    }
    template<class... Values> void edit_some(const char* selector, Values... values)
    {
        auto boxes = patcher->boxes();
        std::erase_if(boxes, [&](auto*) { return below(3) != 0; });
        send(selector, boxes, values...);
    }

    void create()
    {
        auto text = std::string("@kivclass ") + kinds[below(std::size(kinds))];
        text += " @patching_rect " + std::to_string(below(500));
        text += ' ' + std::to_string(below(500)) + " 60 22";
        auto* b = jpatchercontroller_createobject(controller, dictionary_sprintf("%s", text.c_str()), below(2));
        ASSERT_TRUE(b);
        if (is_patcher(b->object))
            add_iolets(static_cast<t_jpatcher*>(b->object));
    }
    void connect()
    {
        auto *from = any_box(), *to = any_box();
        int inlet = below(2);
        if (!jbox_canconnect(to, from, 0, inlet))
            return;
        auto* cord = dictionary_sprintf("@source %s 0 @destination %s %d @midpoints 5 7", from->id->name, to->id->name, inlet);
        auto* holder = dictionary_new();
        dictionary_appenddictionary(holder, sym::patchline, cord);
        send("newlines", {}, static_cast<t_object*>(holder));
        object_free(holder);
    }
    void retype()
    {
        if (auto* b = any_box(); b && b->textfield)
            send("entertext", {}, static_cast<t_object*>(b), m_random() % 2 ? 1 : 0, gensym(texts[below(std::size(texts))]));
    }
    void replace()
    {
        auto* model = any_box();
        if (!model)
            return;
        auto* d = dictionary_of(patcher, { &model, 1 });
        edit_some("replace", int32_t(SELECT), static_cast<t_object*>(d));
        object_free(d);
    }

    void edit()
    {
        auto* rect = sym::patching_rect;
        double first = below(1000) / 7.0, second = below(1000) / 7.0;
        switch (below(20)) {
        case 0: return edit_some("moveboxes", rect, first, second);
        case 1: return edit_some("sizeboxes", rect, first / 4 - 10, second / 8 - 5);
        case 2: return edit_some("removeobjects");
        case 3: return edit_some(below(2) ? "bringtofront" : "sendtoback");
        case 4: return edit_some(below(2) ? "includebg" : "excludebg");
        case 5: return edit_some(below(2) ? "addtopresentation" : "removefrompresentation");
        case 6: return edit_some("duplicate");
        case 7: return edit_some("setattr", first < 70 ? sym::hidden : sym::background, 1, below(2));
        case 8: return edit_some("setattr", sym::fontsize, 1, 9.0 + below(12));
        case 9: return edit_some("fixwidth", rect);
        case 10: return patcher->first_line() ? send("removelines", {}, patcher->first_line()) : connect();
        case 11: return replace();
        case 12:
        case 13: return retype();
        case 14:
        case 15:
        case 16: return connect();
        default: return create();
        }
    }

    std::string document()
    {
        EXPECT_EQ(check(*outer), "");
        return contents_as_text(patcher) + cords_outside();
    }
    std::string cords_outside()
    {
        int into = 0, out_of = 0;
        for (auto* l : outer->lines())
            ++(l->box2 == patcher->box ? into : out_of);
        return std::to_string(into) + " in, " + std::to_string(out_of) + " out";
    }
    std::string take_story() { return std::exchange(m_story, {}); }      // the messages that were sent

    t_jpatcher *outer, *patcher;
    t_jpatchercontroller* controller;

private:
    std::mt19937 m_random { unsigned(GetParam()) };
    std::string m_story;
};

TEST_P(RandomEdits, AreUndoneAndRedoneExactly)
{
    std::vector<std::string> documents { document() }, stories;
    for (int step = 0; step < 40; ++step) {
        int32_t serial = controller->serial_number();
        bool is_gesture = below(4) == 0;
        if (is_gesture)
            controller->begin("gesture");
        for (int i = is_gesture ? below(5) : 1; i > 0; --i)
            edit();
        if (is_gesture)
            below(3) == 0 ? controller->cancel() : controller->end();
        auto story = take_story();
        if (controller->serial_number() != serial) {
            documents.push_back(document());
            stories.push_back(story);
        } else {
            ASSERT_EQ(document(), documents.back()) << "cancelled or unrecorded: " << story;
        }
    }
    for (int round = 0; round < 2; ++round) {
        for (size_t i = stories.size(); i-- > 0;) {
            ASSERT_EQ(controller->undo(), 0);
            ASSERT_EQ(document(), documents[i]) << "undoing " << stories[i];
        }
        for (size_t i = 0; i < stories.size(); ++i) {
            ASSERT_EQ(controller->redo(), 0);
            ASSERT_EQ(document(), documents[i + 1]) << "redoing " << stories[i];
        }
    }
}

INSTANTIATE_TEST_SUITE_P(Seeds, RandomEdits, testing::Range(0, 24));

}
