// Whatever a user does, one step after the other: back to the beginning, and forward again through the same documents. The
// edited patcher is a subpatcher, with cords outside.
#include <gtest/gtest.h>
#include <kiv/convenience.h>

#include <string>
#include <vector>

#include "graphics/drawing/display.h"
#include "support/patcher_check.h"
#include "support/random_editor.h"
#include "support/support.h"

namespace {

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
        RandomEditor::add_iolets(patcher);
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

    t_jpatcher *outer, *patcher;
    t_jpatchercontroller* controller;
};

TEST_P(RandomEdits, AreUndoneAndRedoneExactly)
{
    RandomEditor editor(patcher, unsigned(GetParam()));
    std::vector<std::string> documents { document() }, stories;
    for (int step = 0; step < 40; ++step) {
        int32_t serial = controller->serial_number();
        bool is_gesture = editor.below(4) == 0;
        if (is_gesture)
            controller->begin("gesture");
        for (int i = is_gesture ? editor.below(5) : 1; i > 0; --i)
            editor.edit();
        if (is_gesture)
            editor.below(3) == 0 ? controller->cancel() : controller->end();
        auto story = editor.take_story();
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
