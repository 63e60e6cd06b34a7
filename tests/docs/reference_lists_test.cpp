// The reference bar, the query kinds and their list, the rolodex and the help overlay, without a window.
#include <kiv/convenience.h>
#include <kiv/dictobj.h>
#include <kiv/memory.h>

#include "docs/reference/entry_list.h"
#include "docs/reference/query_kinds.h"
#include "files/search/search_path.h"
#include "support/file_tree.h"
#include "support/own_process.h"
#include "support/viewed_patcher.h"

namespace {

class ReferenceLists : public ViewedPatcher {
protected:
    ReferenceLists()
    {
        for (auto* name : { "tone", "keys", "plain" })
            tree.write(std::string("own/zz-") + name + ".kivpat", "{}");
        tree.write("own/zz-tour.kivvig.xml", R"(<vignette name="A short tour"/>)");
        path_build(tree.path("own"), true);
        pathcache_update();
        DatabaseRows unread;
        pathcache_read(unread, "SELECT 1");      // these tests have the database in memory, which the first reading fills
    }
    static void tag(const char* name, const char* word)
    {
        pathcache_addobjectmetadata(3, atoms_of(gensym(name), gensym("tag"), gensym(word)).data());
    }
    static t_dictionary* dictionary_of(const char* json)
    {
        t_dictionary* d = nullptr;
        dictobj_dictionaryfromstring(&d, json, 1, nullptr);
        return d;
    }
    // What the filter has left, as "name:kind:description" for each entry.
    static std::string shown(t_jbox* list)
    {
        std::string text;
        for (auto& section : static_cast<EntryListBox*>(list)->contents.sections)
            for (size_t index : section.passed) {
                auto& entry = section.entries[index];
                text += std::string(entry.name->name) + ':' + entry.kind->name + ':' + name_of(entry.description) + ' ';
            }
        return text;
    }
    static void filter(t_jbox* list, const char* how, const std::string& text)
    {
        object_method_sym(list, gensym((std::string("perform_filter_") + how).c_str()), gensym(text.c_str()), nullptr);
    }

    FileTree tree;
};

TEST_F(ReferenceLists, EntriesHaveTheKindOfTheirCategoryAndAreFiltered)
{
    auto* list = add_box("@kivclass refbar");
    auto* d = dictionary_of(R"({"math": {"abs": {"digest": "TEXT HERE"}, "tab": {}, "mix": {"digest": "a table"}}, "empty": 3,
        "methods": {"int": {}}, "objargs": {"OBJARG_NAME": {}}, "seealsos": {"zz-tour": {}, "chapter9": {}, "gate": {}}})");
    object_method(list, gensym("dictionary_categories"), d);
    object_free(d);
    auto* first = add_view(sym::empty);
    add_view(sym::empty);
    EXPECT_EQ(
        "abs:object: tab:object: mix:object:a table int:message: zz-tour:vignette:A short tour chapter9:tutorial: gate:object: ",
        shown(list));
    object_free(first);
    filter(list, "startswith", "ab");
    EXPECT_EQ("abs:object: ", shown(list));
    filter(list, "contains", std::string(500, 'a'));
    EXPECT_EQ("", shown(list));
    filter(list, "contains", "ab");
    EXPECT_EQ("abs:object: tab:object: mix:object:a table ", shown(list));

    static_cast<EntryListBox*>(list)->contents.views.each([](EntryListComponent& view) { view.list.selectRow(3); });
    t_symbol* selected[2] {};
    object_attr_getsym_array(list, gensym("selecteditem"), 2, selected);
    EXPECT_TRUE(selected[0] == gensym("math") && selected[1] == gensym("mix"));
}

TEST_F(ReferenceLists, TagsDecideWhatAKindFindsAndListsShareTheirFilter)
{
    if (has_run_in_own_process())      // the first list reads the database for all
        return;
    tag("zz-tone", "abstraction");
    tag("zz-tone", "poly");
    tag("zz-keys", "abstraction");
    tag("zz-keys", "MIDI");
    tag("zz-plain", "midi");
    t_linklist* kinds = nullptr;
    querylist_initkinds(&kinds);
    std::string found;
    for (int32_t i = 1; i < linklist_getsize(kinds); ++i) {
        int32_t count = -1;
        t_symbol **names = nullptr, *label = nullptr;
        object_method(linklist_getindex(kinds, i), sym::execute, &count, &names, nullptr);
        object_method(linklist_getindex(kinds, i), sym::getlabel, &label);
        for (int32_t j = 0; j < count; ++j)
            found += std::string(label->name) + '/' + names[j]->name + ' ';
        sysmem_freeptr(names);
    }
    object_free(kinds);
    EXPECT_EQ("Abstractions/zz-keys Abstractions/zz-tone poly~ Abstractions/zz-tone MIDI Abstractions/zz-keys ", found);

    auto no_result = +[](t_object*, t_object**) -> int32_t { return -1; };
    auto* own =
        static_cast<t_object*>(object_new(sym::nobox, gensym("querykind"), gensym("mine"), gensym("Mine"), no_result, nullptr));
    ASSERT_TRUE(own);
    t_symbol *label = nullptr, **names = nullptr;
    int32_t count = -1;
    object_method(own, sym::getlabel, &label);
    object_method(own, sym::execute, &count, &names, nullptr);
    EXPECT_TRUE(label == gensym("Mine") && count == 0);
    object_free(own);

    auto *one = add_box("@kivclass querylist"), *other = add_box("@kivclass querylist");
    add_view(sym::empty);
    filter(one, "contains", "z-to");
    EXPECT_EQ("zz-tone:patcher: zz-tone:poly_patcher: zz-tone:patcher: ", shown(other));

    DatabaseRows before, after;
    querylist_rolequery(before, "patcher", false);
    path_searchlist_remove(tree.path("own"), true);
    querylist_rolequery(after, "patcher", false);
    EXPECT_EQ(before.size() - 3, after.size());
}

TEST_F(ReferenceLists, TheBarBrowsesOnlyANamespaceWithOperators)
{
    auto* view = add_view(sym::empty);
    auto boxes_of = [](void* bar) { return as_view(object_attr_getobj(bar, gensym("view")))->patcher->boxes(); };
    void* bar = object_new(sym::nobox, sym::refbarwindow, sym::empty, sym::empty, view);
    EXPECT_TRUE(boxes_of(bar).empty());
    object_free(bar);

    auto* name_space = gensym("listedoperators");
    name_space->thing = dictionary_of(R"({"math": {"abs": {}, "floor": {}}})");
    object_attr_setsym(patcher, gensym("classnamespace"), name_space);
    bar = object_new(sym::nobox, sym::refbarwindow, sym::empty, sym::empty, view);
    auto box = [&](const char* name) {
        auto all = boxes_of(bar);
        return *std::ranges::find(all, gensym(name), object_classname);
    };
    ASSERT_EQ(6u, boxes_of(bar).size());
    object_notify(box("searchentry"), sym::searchtext, gensym("lo"));
    EXPECT_EQ("floor:object: ", shown(box("refbar")));

    auto history = [&] {
        return std::pair(object_commandenabled(bar, gensym("refbar_back")), object_commandenabled(bar, gensym("refbar_fwd")));
    };
    t_atom word = as_atom(gensym("operators"));
    EXPECT_EQ(std::pair(0, 0), history());
    object_method(bar, gensym("linkshowoperators"), 1, &word);
    EXPECT_EQ("abs:object: floor:object: ", shown(box("refbar")));
    EXPECT_EQ(std::pair(1, 0), history());
    object_method_typed(bar, gensym("refbar_back"), 0, nullptr, &word);
    EXPECT_EQ(std::pair(0, 1), history());

    object_free(view);
    object_method_typed(bar, gensym("refbar_fwd"), 0, nullptr, &word);
    object_free(bar);
    object_free(std::exchange(name_space->thing, nullptr));
    EXPECT_EQ(std::vector<std::string>(), posted());
}

TEST_F(ReferenceLists, TheRolodexSelectsOnlyWhileItIsShown)
{
    auto* rolodex = add_box("@kivclass rolodex");
    auto select = [&](int32_t tab) {
        object_method_long(rolodex, sym::int_, tab, nullptr);
        return object_attr_getlong(rolodex, gensym("selectedtab"));
    };
    EXPECT_EQ(0, select(5));
    auto *first = add_view(sym::empty), *second = add_view(sym::empty);
    object_free(second);
    EXPECT_EQ(5, select(5));
    object_free(first);
    EXPECT_EQ(5, select(6));
}

TEST_F(ReferenceLists, TheOverlayGivesWayToAHelpPatcherAndEndsWithItsBox)
{
    tree.write("help/dsp-lte.kivhelp", R"({"patcher": {"boxes": []}})");
    path_build(tree.path("help"), true);
    auto* view = add_view(sym::empty);
    auto* box = add_box("@kivclass comment");
    auto explain = [&](const char* name) {
        return object_new(sym::nobox, gensym("helpover"), view, gensym("dsp"), box, gensym(name), "1 < \"2\" & </desc>");
    };
    void* help = explain("<=");
    EXPECT_EQ(sym::jpatcher, object_classname(help));
    object_free(help);

    void* overlay = explain("<");
    EXPECT_EQ(gensym("helpover"), object_classname(overlay));
    object_free(box);
    EXPECT_FALSE(is_object(overlay));
    EXPECT_EQ(std::vector<std::string>(), posted());
}

}
