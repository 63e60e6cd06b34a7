// Finding and loading plug-ins.
#include <gtest/gtest.h>

#include <kiv/dictionary.h>
#include <kiv/object.h>
#include <kiv/path.h>

#include <filesystem>

#include "core/atoms/known_symbols.h"
#include "core/plugins/plugin.h"
#include "files/search/search_path.h"
#include "support/file_tree.h"
#include "support/own_process.h"
#include "support/support.h"

using Texts = std::vector<std::string>;

static std::string plugin_path(const char* name)
{
    return std::filesystem::read_symlink("/proc/self/exe").parent_path() / "test-plugins" / name;
}

static bool load(const char* name) { return load_plugin(plugin_path(name).c_str(), gensym(name), 1); }

TEST(Plugins, ServeTheirClasses)
{
    if (has_run_in_own_process())      // a class keeps the folder from which it was first loaded
        return;
    start_core();
    ASSERT_TRUE(load("tally.kve"));
    t_atom two { ATOM_LONG, { 2 } };
    void* x = object_new_typed(sym::box, gensym("tally"), 1, &two);
    ASSERT_TRUE(x);
    typedmess(x, sym::bang, 0, nullptr);
    EXPECT_EQ(posted(), Texts { "3" });
    EXPECT_EQ(class_getpath(object_class(x)), 1);
    object_free(x);

    ASSERT_TRUE(load("plain.kve"));
    x = object_new_typed(sym::box, gensym("plain"), 0, nullptr);
    typedmess(x, sym::int_, 1, &two);
    EXPECT_EQ(posted(), Texts { "111111" });
    object_free(x);
}

TEST(Plugins, GoOnWhenTheirFileIsOverwritten)
{
    if (has_run_in_own_process())      // the other tests load the class from its own file
        return;
    start_core();
    FileTree tree;
    auto file = tree.name + "/tally.kve";
    std::filesystem::copy(plugin_path("tally.kve"), file);
    ASSERT_TRUE(load_plugin(file.c_str(), gensym("tally"), 1));
    std::filesystem::resize_file(file, 0);      // as "cp" does first
    t_atom two { ATOM_LONG, { 2 } };
    void* x = object_new_typed(sym::box, gensym("tally"), 1, &two);
    typedmess(x, sym::bang, 0, nullptr);
    EXPECT_EQ(posted(), Texts { "3" });
    object_free(x);
}

// As libraries for calculating do, whose threads wait for work from then on.
TEST(Plugins, MayStartThreadsWhileTheyAreOpened)
{
    start_core();
    ASSERT_TRUE(load("counting.kve"));
    EXPECT_EQ(posted(), Texts { "whole" });
}

TEST(Plugins, MakeTheirClassOnceForAllNamespaces)
{
    if (has_run_in_own_process())      // the other tests load the class without the program's search
        return;
    start_core();
    auto* slider = class_findbyname(sym::box, gensym("slider"));
    ASSERT_TRUE(slider);
    EXPECT_FALSE(class_findbyname(gensym("elsewhere"), gensym("slider")));
    auto* patcher = static_cast<t_object*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr));
    EXPECT_EQ(slider, object_class(static_cast<t_object*>(newobject_sprintf(patcher, "@kivclass slider"))));
    object_free(patcher);
}

TEST(Plugins, SetUpTheirClassesOnceWhenTheyServeOthers)
{
    start_core();
    FileTree tree;
    std::filesystem::copy(plugin_path("tally.kve"), tree.name + "/tally under another name.kve");
    path_build(tree.path(""), false);
    for (auto* name : { "tally under another name", "tally under another name", "Tally Under Another Name" })
        EXPECT_FALSE(class_findbyname(sym::box, gensym(name)));
    auto lines = posted();
    ASSERT_EQ(lines.size(), 3u) << "each load tells in two lines that the plug-in is old";
    EXPECT_EQ(lines[2], "tally under another name.kve has no class tally under another name");
    path_searchlist_remove(tree.path(""), false);
}

// The library was linked without a name of its own, so that the system's loader would know it only by its full name.
TEST(Plugins, FindTheirLibrariesInFoldersForThem)
{
    start_core();
    EXPECT_FALSE(load("borrower.kve"));
    posted();
    look_for_libraries_in(plugin_path("support"));
    EXPECT_TRUE(load("borrower.kve"));
    EXPECT_EQ(posted(), Texts { "borrowed 5" });
}

TEST(Plugins, AreRefusedWithAReason)
{
    start_core();
    struct {
        const char* name;
        Texts texts;
    } table[] = {
        { "nowhere.kve", { "Error 2 loading external nowhere.kve", "nowhere.kve: cannot open shared object file" } },
        { "unfinished.kve", { "Error 8 loading external unfinished.kve", "undefined symbol: nobody_wrote_this" } },
        { "mainless.kve", { "invalid external mainless.kve, undefined main", "mainless.kve has no function kiv_main" } },
        { "throwing.kve", { "external throwing.kve crashed while it was loaded", "nothing works" } },
    };
    for (auto& [name, texts] : table) {
        SCOPED_TRACE(name);
        EXPECT_FALSE(load(name));
        auto lines = posted();
        ASSERT_EQ(lines.size(), texts.size());
        for (size_t i = 0; i < texts.size(); ++i)
            EXPECT_NE(lines[i].find(texts[i]), std::string::npos) << lines[i];
    }
}
