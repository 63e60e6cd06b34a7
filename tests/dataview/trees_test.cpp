// The dictionary viewer and the data tree.
#include <gtest/gtest.h>
#include <kiv/convenience.h>
#include <kiv/dictobj.h>
#include <kiv/linklist.h>

#include <atomic>
#include <thread>

#include "core/object/object_range.h"
#include "dataview/tree/data_tree.h"
#include "dataview/tree/dictionary_view.h"
#include "graphics/drawing/display.h"
#include "patcher/model/patcher.h"
#include "support/boxes.h"
#include "support/support.h"
#include "system/events/main_queue.h"

namespace {

struct DictView : testing::Test {
    DictView()
    {
        start_core();
        patcher = object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr);
        viewer = static_cast<DictionaryView*>(newobject_sprintf(patcher, "@kivclass dict.view"));
    }
    ~DictView() override { object_free(patcher); }

    std::string shown() const
    {
        std::string text;
        for (auto [row, is_open] : viewer->shown_rows())
            text += std::string(size_t(row->depth), '>') + row->name + (row->is_branch ? "" : ": " + row->value) + '|';
        return text;
    }

    void* patcher;
    DictionaryView* viewer;
};

TEST_F(DictView, ShowsValuesArraysAndBranchesAndLetsGoOfAGivenDictionary)
{
    t_dictionary* d = nullptr;
    dictobj_dictionaryfromstring(&d, R"({"a": [1, 2, 3], "b": [{"c": "x"}, 38]})", 1, nullptr);
    dictionary_appendstring(d, sym::s, "text");
    dictionary_appendobject(d, gensym("odd"), linklist_new());
    auto* ring = dictionary_new();
    dictionary_appenddictionary(d, gensym("ring"), ring);
    dictionary_appendobject_flags(ring, sym::back, d, OBJPTR_KEEP);
    object_method(viewer, sym::setdictionary, d);
    EXPECT_EQ("a: 1 2 3|b (2)|s: text|ring|", shown());
    EXPECT_EQ(std::vector<std::string> { "unknown dictionary element type linklist" }, posted());
    EXPECT_FALSE(dictionary_entryisstring(d, sym::s));
    for (size_t row : { 3, 4, 1, 2 })
        viewer->set_open(row, true);
    EXPECT_EQ("a: 1 2 3|b (2)|>1|>>c: x|>2: 38|s: text|ring|>back|", shown());

    object_free(d);
    sched_servicequeue();
    EXPECT_EQ("", shown());
}

TEST_F(DictView, FollowsANamedDictionaryFromAnyThreadAndKeepsItsBranchesOpen)
{
    Box dict("dict followed");
    dict.send("replace tone::pitch 60");
    object_method_parse(viewer, sym::dictionary, "followed", nullptr);
    viewer->set_open(0, true);
    std::thread([&] { dict.send("replace tone::pitch 61; replace tone::pitch 62"); }).join();
    EXPECT_EQ("tone|>pitch: 60|", shown());
    sched_servicequeue();
    EXPECT_EQ("tone|>pitch: 62|", shown());

    object_method_parse(viewer, sym::dictionary, "unheard", nullptr);
    EXPECT_EQ("tone|>pitch: 62|", shown());
    auto lines = posted();
    ASSERT_EQ(1u, lines.size());
    EXPECT_TRUE(lines[0].ends_with("no dictionary named unheard"));
}

TEST_F(DictView, IsFilledWhileAnotherThreadRemovesWhatItShows)
{
    Box dict("dict changing");
    auto* d = dictobj_findregistered_retain(gensym("changing"));
    std::atomic<bool> is_over = false;
    std::thread other([&] {
        for (int i = 0; i < 10000; ++i)
            dict.send("replace tone::pitch::high 60; remove tone");
        is_over = true;
    });
    while (!is_over)
        for (auto& row : rows_of_dictionary(d))
            EXPECT_EQ(row.name, row.depth == 0 ? "tone" : row.depth == 1 ? "pitch" : "high");
    other.join();
    dictobj_release(d);
}

TEST(DataTree, ItemsGoWithTheirParentAndTheTreeWithoutItsComponent)
{
    start_core();
    display_init();
    auto* tree = kiv::make<t_jdatatree>(static_cast<t_object*>(nullptr));
    auto item = [&](const char* name) { return kiv::make<t_jdatatreeitem>(tree, gensym(name), nullptr); };
    auto *root = item("root"), *child = item("child"), *grandchild = item("grandchild"), *other = item("other");
    root->add(child);
    root->add(other);
    child->add(grandchild);
    tree->set_root(root);
    auto component = tree->make_component();
    object_free(child);
    EXPECT_FALSE(is_object(grandchild));
    EXPECT_EQ(1, component->getRootItem()->getNumSubItems());
    object_free(tree);
    EXPECT_FALSE(is_object(other) || component->getRootItem());
    EXPECT_EQ(std::vector<std::string>(2, "freeing jdatatreeitem (callback from Component)"), posted());
}

}
