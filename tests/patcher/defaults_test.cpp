// The user's default values for attributes, and how boxes follow them.
#include <gtest/gtest.h>
#include <kiv/convenience.h>
#include <kiv/preferences.h>
#include <kiv/uibox.h>

#include <cstdlib>
#include <string>
#include <utility>

#include "core/atoms/atom.h"
#include "files/search/search_path.h"
#include "patcher/hooks.h"
#include "patcher/model/patcher.h"
#include "patcher/settings/defaults.h"
#include "support/file_tree.h"
#include "support/support.h"

namespace {

struct Dial : kiv::Box {
    int32_t range;
    double tint[4];
};

class UserDefaults : public testing::Test {
protected:
    static void SetUpTestSuite()
    {
        start_core();
        kiv::BoxClass<Dial>("testdial")
            .attribute<&Dial::range>("range")
            .about({ .label = "Range", .style = "number", .user_default = "128", .marks = "save" })
            .attribute<&Dial::tint>("tint")
            .about({ .label = "Tint", .user_default = "0. 0.5 1. 1.", .marks = "save" });
    }
    void SetUp() override
    {
        defaults = defaults_getobject();
        patcher = new_patcher();
        posted();
    }
    void TearDown() override
    {
        object_free(patcher);
        object_method(defaults, gensym("defaultdefaults"));
    }
    static t_jpatcher* new_patcher() { return static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr)); }
    static Dial* dial(t_jpatcher* p, const char* more = "")
    {
        return static_cast<Dial*>(static_cast<t_jbox*>(newobject_sprintf(p, "@kivclass testdial %s", more)));
    }
    void set(const char* name, const char* value)
    {
        ReceivedAtoms atoms([&](int32_t* argc, t_atom** argv) { atom_setparse(argc, argv, value); });
        EXPECT_EQ(object_attr_setvalueof(defaults, gensym(name), atoms.argc, atoms.argv), 0) << name;
    }

    t_object* defaults;
    t_jpatcher* patcher;
};

TEST_F(UserDefaults, AreFollowedByWhatHasNoValueOfItsOwn)
{
    auto *plain = dial(patcher), *own = dial(patcher, "@range 10");
    EXPECT_EQ(plain->range, 128);
    EXPECT_EQ(plain->tint[1], 0.5);
    EXPECT_TRUE(defaults_isdefault(plain, gensym("range")));
    EXPECT_FALSE(defaults_isdefault(own, gensym("range")));

    set("testdial_range", "200");
    set("testdial_tint", "1. 0. 0. 0.25");
    EXPECT_EQ(plain->range, 200);
    EXPECT_EQ(plain->tint[3], 0.25);
    EXPECT_EQ(own->range, 10);
    auto* later = dial(patcher);
    EXPECT_EQ(later->range, 200);
    EXPECT_EQ(later->tint[0], 1);

    // A document has only what differs.
    auto has_range = [](Dial* b) {
        auto* d = dictionary_new();
        object_method(b, gensym("appendtodictionary"), d);
        bool has = dictionary_hasentry(d, gensym("range"));
        object_free(d);
        return has;
    };
    EXPECT_FALSE(has_range(later));
    EXPECT_TRUE(has_range(own));

    object_method(defaults, gensym("defaultdefaults"));
    EXPECT_EQ(plain->range, 128);
}

TEST_F(UserDefaults, OfAPatcherGoFirst)
{
    auto* holder = static_cast<t_object*>(object_new_typed(sym::nobox, sym::defaults, 0, nullptr));
    object_obex_store(patcher, sym::defaults, holder);
    object_method(holder, gensym("initnameddefault"), gensym("testdial_range"));
    object_attr_setlong(holder, gensym("testdial_range"), 7);
    auto* b = dial(patcher);
    EXPECT_EQ(b->range, 7);
    EXPECT_EQ(b->tint[1], 0.5);
    set("testdial_range", "200");
    EXPECT_EQ(b->range, 7);
    EXPECT_TRUE(defaults_isdefault(b, gensym("range")));

    // The box's own holder lacks it: then the program's counts, not the patcher's.
    object_obex_store(b, sym::defaults, object_new_typed(sym::nobox, sym::defaults, 0, nullptr));
    int32_t count;
    t_atom* atoms;
    char is_copied;
    ASSERT_EQ(defaults_lookup(b, gensym("range"), &count, &atoms, &is_copied), 0);
    EXPECT_EQ(atom_getlong(atoms), 200);
    EXPECT_EQ(defaults_lookup(b, gensym("nothing"), &count, &atoms, &is_copied), -1);
}

TEST_F(UserDefaults, LastUntilTheNextStart)
{
    FileTree tree;
    setenv("XDG_CONFIG_HOME", (tree.name + "/config").c_str(), 1);
    t_pathid folder;
    ASSERT_EQ(preferences_getfolder(nullptr, 1, &folder), 0);
    auto written = [&] {
        t_dictionary* d = nullptr;
        dictionary_read("defaults.kivdefaults", folder, &d);
        return d;
    };
    defaults_startup();
    defaults_save();
    EXPECT_FALSE(path_fileexists("defaults.kivdefaults", folder));

    set("testdial_range", "50");
    defaults_save();
    auto *file = written(), *values = file;
    ASSERT_TRUE(file);
    ASSERT_EQ(dictionary_getdictionary(file, sym::defaults, &values), 0);
    EXPECT_EQ(dictionary_getentrycount(values), 1);
    EXPECT_TRUE(dictionary_hasentry(values, gensym("testdial_range")));

    // The class comes later than the file.
    dictionary_appendlong(values, gensym("testknob_range"), 33);
    dictionary_write(file, "defaults.kivdefaults", folder);
    object_free(file);
    object_method(defaults, gensym("defaultdefaults"));
    defaults_startup();
    EXPECT_EQ(dial(patcher)->range, 50);
    struct Knob : Dial { };
    kiv::BoxClass<Knob>("testknob").attribute<&Knob::range>("range").about({ .label = "Range", .user_default = "1" });
    auto* knob = static_cast<Knob*>(static_cast<t_jbox*>(newobject_sprintf(patcher, "@kivclass testknob")));
    EXPECT_EQ(knob->range, 33);
    auto* about = object_attr_get(defaults, gensym("testknob_range"));
    EXPECT_EQ(object_attr_getsym(about, sym::label), gensym("Range (testknob)"));
    EXPECT_EQ(object_attr_getsym(about, sym::category), gensym("testknob"));
}

TEST_F(UserDefaults, NeedAKnownClass)
{
    auto say = [&](const char* message, const char* word) {
        t_atom atom = as_atom(gensym(word));
        object_method_typed(defaults, gensym(message), 1, &atom, nullptr);
        return posted();
    };
    EXPECT_EQ(say("dumpclass", "nosuchclass"), std::vector<std::string> { "defaults dump: unknown class nosuchclass" });
    EXPECT_EQ(say("loadskin", "../secret"), std::vector<std::string> {});
}

TEST_F(UserDefaults, AreDefinedAndKeptInFiles)
{
    FileTree tree;
    tree.write("default-definitions/a.json",
        R"({"definitions": [{"class": "testlamp", "attr": "glow", "default": [1, 2.5], "label": "Glow"}, {"class": "x"}, 7]})");
    tree.write("default-settings/dark.kivdefaults", R"({"defaults": {"testdial_range": 12}})");
    path_build(tree.path(""), true);
    auto say = [&](const char* message, const char* word) {
        t_atom atom = as_atom(gensym(word));
        object_method_typed(defaults, gensym(message), 1, &atom, nullptr);
    };
    defaults_startup();
    float glow[2] {};
    EXPECT_EQ(object_attr_getfloat_array(defaults, gensym("testlamp_glow"), 2, glow), 2);
    EXPECT_EQ(glow[1], 2.5f);

    say("dumpclass", "testdial");
    auto text = tree.read("default-definitions/testdial.kivdefines");
    for (auto* part : { "\"definitions\"", "\"range\"", "\"tint\"", "128", "\"Tint\"" })
        EXPECT_NE(text.find(part), text.npos) << part;

    auto* b = dial(patcher);
    say("loadskin", "dark");
    EXPECT_EQ(b->range, 12);
    EXPECT_EQ(posted(), std::vector<std::string> {});
    path_searchlist_remove(tree.path(""), true);
}

TEST_F(UserDefaults, ASetIsSavedWithThePreferencesWhereNoFolderIsInstalled)
{
    FileTree tree;
    std::string settings = std::getenv("XDG_CONFIG_HOME");
    setenv("XDG_CONFIG_HOME", tree.name.c_str(), 1);
    auto ask = std::exchange(patcher_hooks.ask_for_text, [](const char*, std::string&) { return true; });
    auto* b = dial(patcher);
    set("testdial_range", "12");
    object_method(defaults, gensym("saveskin"));
    set("testdial_range", "7");
    object_method_parse(defaults, gensym("loadskin"), "untitled", nullptr);
    EXPECT_EQ(b->range, 12);
    patcher_hooks.ask_for_text = ask;
    setenv("XDG_CONFIG_HOME", settings.c_str(), 1);
}

TEST_F(UserDefaults, PlugInsKeepValuesForPatchers)
{
    auto* key = gensym("testkey");
    auto* everywhere = reinterpret_cast<t_object*>(t_word(-1));
    auto* holder = static_cast<t_jbox*>(newobject_fromboxtext("p inner", patcher));
    auto* inner = jbox_get_object(holder);
    ASSERT_TRUE(is_patcher(inner));
    t_atom atoms[2];
    int32_t count = 0;
    auto get = [&](t_object* p) { return patcher_getdefault(p, key, &count, atoms) == 0 ? atom_getlong(atoms) : -1; };
    EXPECT_EQ(get(patcher), -1);
    auto values = atoms_of(1, 2);
    patcher_setdefault(everywhere, key, 1, &values[0]);
    EXPECT_EQ(get(patcher), 1);
    patcher_setdefault(patcher, key, 1, &values[1]);
    EXPECT_EQ(get(patcher), 2);
    EXPECT_EQ(get(inner), 2);
    EXPECT_EQ(get(nullptr), 1);

    patcher_setdefault(patcher, key, -3, nullptr);
    EXPECT_EQ(patcher_getdefault(patcher, key, &count, atoms), 0);
    EXPECT_EQ(count, 0);
    EXPECT_EQ(patcher_removedefault(patcher, key), 0);
    EXPECT_EQ(patcher_removedefault(patcher, key), -1);
    EXPECT_EQ(get(patcher), 1);
    patcher_removedefault(everywhere, key);
}

}
