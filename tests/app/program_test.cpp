// The program's options, and what it reads from plug-in files.
#include <gtest/gtest.h>
#include <kiv/box.h>
#include <kiv/loader.h>
#include <kiv/usergesture.h>

#include <filesystem>
#include <fstream>

#include "app/kiv/kiv_object.h"
#include "core/atoms/known_symbols.h"
#include "files/formats/plugin_properties.h"
#include "files/hooks.h"
#include "files/search/object_names.h"
#include "files/search/search_path.h"
#include "patcher/settings/user_history.h"
#include "support/file_tree.h"
#include "support/own_process.h"
#include "support/support.h"

using Texts = std::vector<std::string>;

static void send_to_kiv(std::initializer_list<const char*> words, int32_t value)
{
    std::vector<t_atom> atoms;
    for (auto* word : words)
        atoms.push_back({ ATOM_SYMBOL, { .s = gensym(word) } });
    atoms.push_back({ ATOM_LONG, { .l = value } });
    typedmess(sym::kiv->thing, atoms[0].s, int32_t(atoms.size()) - 1, atoms.data() + 1);
}

static int32_t refuse_to_close(void*) { return -1; }

TEST(Program, GoesOnWhenAWindowStays)
{
    if (has_run_in_own_process())      // the refusal can't be taken back
        return;
    start_core();
    kiv::Members<t_object>(class_findbyname(sym::nobox, sym::jwind)).raw<refuse_to_close>("closeall");
    for (int i = 0; i < 2; ++i)
        kiv_requestquit();
    EXPECT_FALSE(is_quit_requested);
    EXPECT_EQ(object_attr_getlong(sym::kiv->thing, sym::quitting), 0);
}

TEST(Program, TakesOptions)
{
    start_core();
    send_to_kiv({ "setoption", "noloadbangdisable" }, 3);
    EXPECT_EQ(noloadbangdisable_get(), 3);
    send_to_kiv({ "setoption", "searchformissingfiles" }, 0);
    EXPECT_FALSE(searches_for_missing);
    send_to_kiv({ "setoption", "cantclosetoplevelpatchers" }, 1);
    EXPECT_TRUE(file_hooks.keeps_top_patchers_open);
    send_to_kiv({ "setoption", "nonsense" }, 1);
    EXPECT_EQ(posted(), Texts {});
}

TEST(Program, KnowsThePluginsThatItCameWith)
{
    start_core();
    FileTree tree;
    auto plugins = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "test-plugins";
    std::filesystem::copy(plugins / "tally.kve", tree.name + "/tally.kve");
    auto path = tree.path("");
    EXPECT_EQ(versioninfo_getvalue(gensym("tally.kve"), path, gensym("author")), gensym("nobody"));
    EXPECT_EQ(versioninfo_getvalue(gensym("tally.kve"), path, gensym("version")), nullptr);
    EXPECT_EQ(loader_loadexternal("tally.kve", path, gensym("tally")), 0);
    EXPECT_EQ(posted(),
        (Texts { "You are using an older version of 'tally' (6.1.2) than was shipped with Kiv 6.1.3.",
            "Please verify your installation and your search paths." }));

    auto file = tree.read("tally.kve");
    for (size_t size = 0; size < file.size(); size += 97)      // what is cut off must not be missed
        elf_section(std::string_view(file).substr(0, size), "VANDRELOBJECTPROPERTIES");
    EXPECT_EQ(elf_section(file, "kiv.nothing"), "");
}

TEST(Gestures, EndOnceForEachSubscriber)
{
    static Texts ended;
    auto end = [](void* name) { ended.push_back(static_cast<const char*>(name)); };
    char a[] = "a", b[] = "b";
    EXPECT_EQ(usergesture_add_live_undo_subscriber(end, a), 0);
    usergesture_begin(1);
    EXPECT_EQ(usergesture_add_live_undo_subscriber(end, a), 1);
    EXPECT_EQ(usergesture_add_live_undo_subscriber(end, b), 1);
    EXPECT_EQ(usergesture_add_live_undo_subscriber(end, a), 0);
    usergesture_end();
    usergesture_end();
    EXPECT_EQ(ended, (Texts { "a", "b" }));
}

TEST(UserHistory, IsKeptWithTheNewestFirst)
{
    if (has_run_in_own_process())      // it is read once
        return;
    FileTree tree;
    setenv("XDG_CONFIG_HOME", tree.name.c_str(), 1);
    tree.write("Vandrel/userhistory.kivpref",
        R"({ "newobj" : [ { "kind" : "object", "date" : -5, "text" : "metro 500" }, { "kind" : "object", "text" : "print" } ] })");
    start_core();
    auto* newobj = gensym("newobj");
    for (auto* text : { "message", "metro 500" })
        userhistory_addentry(newobj, gensym(text), gensym("object"), sym::empty);
    std::string found;
    for (auto& match : userhistory_getmatches(newobj, "me"))
        found += std::string(match.text->name) + ';';
    EXPECT_EQ(found, "metro 500;message;");
    userhistory_write();
    auto file = tree.read("Vandrel/userhistory.kivpref");
    EXPECT_NE(file.find("\"print\""), file.npos);
    EXPECT_EQ(file.find("othertext"), file.npos);
}
