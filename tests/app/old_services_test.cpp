// What older plug-ins and start-up texts expect of the program.
#include <gtest/gtest.h>
#include <kiv/attribute.h>
#include <kiv/convenience.h>
#include <kiv/hashtab.h>
#include <kiv/jpatcher.h>
#include <kiv/loader.h>

#include <dlfcn.h>

#include <algorithm>
#include <cstring>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "files/io/obfile.h"
#include "files/preferences/languages.h"
#include "files/preferences/shortcuts.h"
#include "patcher/box/box.h"
#include "patcher/model/patcher.h"
#include "support/file_tree.h"
#include "support/support.h"
#include "system/desktop/font_info.h"

namespace {

struct OldServices : testing::Test {
    OldServices() { start_core(); }
    static void send(void* x, const char* selector, const char* words)
    {
        object_method_parse(x, gensym(selector), words, nullptr);
    }
    static constexpr const char* document = R"({"patcher": {"boxes": [{"box": {"kivclass": "newobj", "text": "+ 1"}}]}})";
};

}

TEST_F(OldServices, AreFoundByPlugIns)
{
    for (auto* name : { "compression_compressjson", "compression_decompressjson", "compression_iscompressedjson",
             "finder_addclass", "assist_lookup", "loader_setpath", "lowload_jpatcher_frombuffer_withobexprototype" })
        EXPECT_TRUE(dlsym(RTLD_DEFAULT, name)) << name;
    EXPECT_TRUE(class_findbyname(sym::nobox, gensym("msg_stack_stats")));
    EXPECT_TRUE(class_findbyname(sym::nobox, gensym("obfile")));
    EXPECT_EQ(obfile_symbol('a'), gensym("a"));

    auto** newest = reinterpret_cast<t_object**>(sym::g_kiv_newest->thing);
    ASSERT_TRUE(newest);
    auto* made = reinterpret_cast<t_object*>(typedmess(sym::hash_N->thing, gensym("+"), 0, nullptr));
    EXPECT_TRUE(made && *newest == made);
    object_free(made);
}

TEST_F(OldServices, ALoadGivesItsObjectsThePrototypesEntries)
{
    auto* prototype = hashtab_new(0);
    auto *key = gensym("colour"), *red = gensym("red");
    hashtab_storeflags(prototype, key, red, OBJPTR_DATA);
    auto colour_in = [&](t_object* patcher) {
        void* found = nullptr;
        object_obex_lookup(object_of(static_cast<t_jpatcher*>(patcher)->boxes().at(0)), key, &found);
        object_free(patcher);
        return found;
    };
    auto length = int32_t(std::strlen(document));
    EXPECT_EQ(colour_in(lowload_jpatcher_frombuffer_withobexprototype(document, length, prototype)), red);
    object_free(prototype);
    EXPECT_EQ(colour_in(lowload_jpatcher_frombuffer(document, length)), nullptr);
}

TEST_F(OldServices, APatcherMakesASubpatcherAndAStandalonesWindowStays)
{
    auto* p = static_cast<t_jpatcher*>(lowload_jpatcher_frombuffer(document, int32_t(std::strlen(document))));
    send(p, "patcher", "20 60 80 12 inner");
    EXPECT_EQ(std::ranges::count_if(p->boxes(), [](auto* b) { return is_patcher(object_of(b)); }), 1);
    object_attr_setchar(p, sym::dirty, 1);
    send(p, "clean", "");
    EXPECT_FALSE(object_attr_getchar(p, sym::dirty));

    object_method(p, gensym("frontcoll"), 1);
    auto* window = reinterpret_cast<t_object*>(object_method(jpatcher_get_firstview(p), sym::getwind));
    EXPECT_TRUE(object_attr_getchar(window, sym::visible));
    EXPECT_FALSE(object_method(window, gensym("canclose")));
    object_free(p);
}

TEST_F(OldServices, KivKeepsShortcutsAndFontsToSave)
{
    send(sym::kiv->thing, "shortcut", "7 old");
    send(sym::kiv->thing, "shortcut", "7 metro 100");
    send(sym::kiv->thing, "shortcut", "7");
    EXPECT_EQ(shortcut_message(as_atom(7)), "metro 100");
    send(sym::kiv->thing, "genericsavefontmap", "Arial sans");
    ASSERT_FALSE(fontmap_savemappings().empty());
    EXPECT_EQ(fontmap_savemappings().back().mapped, gensym("sans"));
    EXPECT_TRUE(fontmap_savemappings().back().is_generic);
}

TEST_F(OldServices, ATranslationHasAVersion)
{
    FileTree files;
    EXPECT_EQ(translation_version(files.path("")), 0);
    translation_version(files.path(""), 12);
    EXPECT_EQ(translation_version(files.path("")), 12);
    files.write("versioninfo.json", R"({"other": 1})");
    EXPECT_EQ(translation_version(files.path("")), 0);
}
