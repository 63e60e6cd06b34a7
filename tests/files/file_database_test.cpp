// The database of files, and the other files that are kept for the user.
#include "files/database/database.h"

#include <gtest/gtest.h>
#include <kiv/font.h>
#include <kiv/preferences.h>
#include <kiv/util.h>

#include <filesystem>

#include "core/atoms/atom.h"
#include "core/text/translation.h"
#include "files/database/records.h"
#include "files/hooks.h"
#include "files/io/file_dialogs.h"
#include "files/paths/names.h"
#include "files/preferences/preferences.h"
#include "files/preferences/translations.h"
#include "files/search/dependencies.h"
#include "files/search/search_path.h"
#include "support/file_tree.h"
#include "support/own_process.h"
#include "support/support.h"

namespace {

// Each test has a home folder of its own for the files that the program keeps for the user.
class UserFiles : public testing::Test {
protected:
    UserFiles()
    {
        setenv("HOME", tree.name.c_str(), 1);
        setenv("XDG_CONFIG_HOME", (tree.name + "/config").c_str(), 1);
        unsetenv("XDG_DATA_HOME");
        start_core();
        m_kiv = sym::kiv->thing;
        m_hooks = file_hooks;
    }
    ~UserFiles() override
    {
        sym::kiv->thing = m_kiv;
        file_hooks = m_hooks;
    }

    FileTree tree;

private:
    t_object* m_kiv;
    decltype(file_hooks) m_hooks;
};

TEST_F(UserFiles, AreInADatabase)
{
    if (has_run_in_own_process())      // the database is opened at the start
        return;
    tree.write(
        "docs/zither.kivref.xml", "<vandrelobject name=\"Harp\"><p>A \"zither\"\n &amp; its   strings</p></vandrelobject>");
    tree.write("docs/dial.kivtut.xml", "<t>Twirling</t>");
    tree.write("docs/zither.kivhelp", "{ }");
    tree.write("docs/notes.txt", "zither");
    path_build(tree.path("docs"), true);
    EXPECT_EQ(plain_text_of("<a>x</a>, y<c/>z<b"), "x, y z");

    EXPECT_TRUE(path_fileexists("config/Vandrel/__kiv5db__.db3", tree.path("")));
    pathcache_update();
    auto results = [&](const char* query) {
        auto atoms = atoms_of(gensym((tree.name + "/results.json").c_str()), gensym(query));
        pathcache_dbsearch(nullptr, nullptr, 2, atoms.data());
        auto text = tree.read("results.json");
        std::erase_if(text, [](char c) { return c == '\r' || c == '\n' || c == '\t'; });
        return text;
    };
    std::string page =
        R"("reffile" : [ {"name" : "zither","filename" : "zither.kivref.xml","text" : "A \"zither\" & its strings","title" : "Harp"} ])";
    EXPECT_EQ(results("'its strings'"), R"({"results" : {)" + page + "}}");
    EXPECT_EQ(results("harp"), R"({"results" : {)" + page + "}}");
    EXPECT_EQ(results("zither\""), R"({"results" : {)" + page + "}}");
    EXPECT_EQ(results("'; DROP TABLE docs; --"), R"({"results" : {}})");
    EXPECT_EQ(results("ZITHER"),
        R"({"results" : {)" + page
            + R"(,"helpfile" : [ {"name" : "zither","filename" : "zither.kivhelp","text" : "","title" : "zither"} ]}})");

    t_object *database = nullptr, *result = nullptr;
    ASSERT_EQ(db_open(gensym("__kiv5db__"), nullptr, &database), 0);
    auto count = [&](const char* name) {
        EXPECT_EQ(db_query(database, &result,
                      "SELECT object_id FROM objects WHERE name = '%s' AND role_id_ext IN "
                      "(SELECT role_id FROM roles WHERE rolename = 'reffile')",
                      name),
            0);
        int32_t rows = db_result_numrecords(result);
        object_free(result);
        return rows;
    };
    EXPECT_EQ(count("zither"), 1);
    EXPECT_EQ(count("' OR '1' = '1"), 0);
    EXPECT_EQ(db_query(database, &result, "SELECT filename FROM files WHERE filename LIKE \"%%%s%%\"", "dial"), 0);
    EXPECT_STREQ(reinterpret_cast<const char*>(object_method(result, gensym("valuebyindex"), 0, 0)), "dial.kivtut.xml");
    object_free(result);
    EXPECT_EQ(db_query(database, &result, "SELECT '%s'", std::string(5000, 'x').c_str()), -1);
    EXPECT_NE(db_query(database, &result, "SELECT nothing FROM nowhere"), 0);
    EXPECT_EQ(result, nullptr);

    std::filesystem::remove(tree.name + "/docs/zither.kivref.xml");
    auto tag = atoms_of(gensym("dial"), gensym("tag"), gensym("it's"));
    pathcache_addobjectmetadata(3, tag.data());
    pathcache_exportmetadata(0, nullptr);
    pathcache_update();
    pathcache_wait();
    EXPECT_EQ(results("its strings"), R"({"results" : {}})");
    pathcache_flushorphans();
    EXPECT_EQ(count("zither"), 0);
    EXPECT_NE(tree.read("config/Vandrel/exported-metadata.json").find("\"it's\""), std::string::npos);
    tree.write("results.json", "{ \"mine\" : 1 }");
    posted();
    EXPECT_EQ(results("twirling"), "{ \"mine\" : 1 }");      // a message may name any file
    EXPECT_EQ(posted(), std::vector<std::string> { "error with db.search: results.json - error 17 creating temp file" });
    tree.write("results.json", "");
    EXPECT_NE(results("twirling"), R"({"results" : {}})");
    path_searchlist_remove(tree.path("docs"), true);
    EXPECT_EQ(results("twirling"), R"({"results" : {}})");
    path_build(tree.path("docs"), true);      // a folder that joins the search path is found without a new start
    EXPECT_NE(results("twirling"), R"({"results" : {}})");
    path_searchlist_remove(tree.path("docs"), true);
    object_free(database);
}

struct KivObject : kiv::Object { };
struct Other : kiv::Object { };

TEST_F(UserFiles, KeepPreferences)
{
    static int32_t heard = -1;
    static char option = 0;
    kiv::Class<KivObject> c("kiv", sym::nobox);
    kiv::Class<Other>("otherobject", sym::nobox);
    auto* x = kiv::make<KivObject>();
    sym::kiv->thing = x;
    // The database as another run has left it, with something that only a missing plug-in knows.
    tree.write("flat/in/deep.txt", "x");
    tree.write("config/Vandrel/kivpreferences.kivpref",
        R"({ "preferences" : {
        "fixwidthratio" : 1.5, "later" : 3, "foreign" : [ 1, "a b" ],
        "searchpath_3" : [ ")"
            + tree.name + R"(/flat", 0 ] } })");
    preferences_preload();
    path_searchprefs();
    t_pathid searched;
    EXPECT_EQ(nameinpath("in", &searched), 0);
    EXPECT_NE(nameinpath("deep.txt", &searched), 0);
    preferences_definecore(c.get());
    preferences_startup();
    EXPECT_EQ(object_attr_getfloat(x, gensym("fixwidthratio")), 1.5f);
    EXPECT_STREQ(object_attr_getsym(class_attr_get(c.get(), gensym("fixwidthratio")), sym::label)->name, "Fix Width Ratio");
    EXPECT_EQ(preferences_getlong("snaptoobjectsdefault"), 1);
    EXPECT_EQ(preferences_getlong("nosuchthing"), 0);
    for (int is_native : { 1, 0 }) {
        object_attr_setlong(x, gensym("nativetextrendering"), is_native);
        EXPECT_EQ(jgraphics_system_canantialiastexttotransparentbg(), !is_native);
    }
    EXPECT_EQ(object_attr_getfloat(x, gensym("setslop")), 25);
    object_attr_setfloat(x, gensym("setslop"), 12);
    object_attr_setfloat(x, gensym("setslop"), -1);
    EXPECT_EQ(object_attr_getfloat(x, gensym("setslop")), 12);
    object_attr_setfloat(x, gensym("setslop"), 25);
    float interval = object_attr_getfloat(x, gensym("setinterval"));
    object_attr_setfloat(x, gensym("setinterval"), -1);
    EXPECT_EQ(object_attr_getfloat(x, gensym("setinterval")), 1);
    object_attr_setfloat(x, gensym("setinterval"), interval);
    EXPECT_EQ(preferences_getlong("setpollthrottle"), 30);
    for (auto [given, kept] : { std::pair(-1, 30), { 0, 1 }, { 30, 30 } }) {
        object_attr_setlong(x, gensym("setpollthrottle"), given);
        EXPECT_EQ(preferences_getlong("setpollthrottle"), kept);
    }
    preferences_defineoption(
        "later", "Later", "Tests", &option, [](int32_t value) { heard = value; }, 0);
    EXPECT_EQ(option, 3);
    EXPECT_EQ(heard, 3);

    object_attr_setlong(x, gensym("later"), 4);
    path_setprefstring(0, gensym("/some/folder"), true);
    path_setprefstring(1, gensym("/another"), false);
    EXPECT_EQ(preferences_write(), 0);
    t_dictionary *file, *attributes;
    t_pathid folder;
    ASSERT_EQ(preferences_getfolder(nullptr, 0, &folder), 0);
    auto* other = kiv::make<Other>();
    ASSERT_EQ(preferences_readobjectattrs(folder, "kivpreferences.kivpref", other, sym::preferences, &file, &attributes), 0);
    EXPECT_EQ(object_attr_getlong(other, gensym("later")), 4);
    EXPECT_EQ(preferences_writeobjectattrs(0, sym::defaults, other, "others", tree.path("")), 0);
    EXPECT_NE(tree.read("others").find("\"later\" : 4"), std::string::npos);
    object_free(other);
    object_free(file);
    auto text = tree.read("config/Vandrel/kivpreferences.kivpref");
    for (auto* line : { "\"later\" : 4", "\"foreign\" : [ 1, \"a b\" ]", "\"fixwidthratio\" : 1.5",
             "\"searchpath_1\" : \"/some/folder\"", "\"searchpath_2\" : [ \"/another\", 0 ]", "/flat\", 0 ]" })
        EXPECT_NE(text.find(line), std::string::npos) << line << text;
    object_attr_setfloat(x, gensym("setslop"), 25);      // the schedulers' tests go by it
}

struct Listener : kiv::Object {
    void set(int32_t a, t_symbol* b) { heard += std::to_string(a) + b->name; }
    std::string heard;
};

TEST_F(UserFiles, KeepLinesOfMessages)
{
    kiv::Class<Listener>("textlistener", sym::nobox).on<&Listener::set>("set");
    auto* x = kiv::make<Listener>();
    gensym("#TL")->thing = sym::kiv->thing = x;
    t_pathid folder;
    ASSERT_EQ(preferences_getfolder(nullptr, 1, &folder), 0);
    auto* text = textpreferences_open();
    textpreferences_add(text, "sls", gensym("set"), 1, gensym("a; b"));
    textpreferences_addraw(text, "ssls", gensym("#TL"), gensym("set"), -2, gensym("c"));
    EXPECT_EQ(textpreferences_close(text, "lines.txt", folder), 0);
    EXPECT_EQ(textpreferences_read("lines.txt", 0, 0), 0);
    EXPECT_EQ(x->heard, "1a; b-2c");
    EXPECT_NE(textpreferences_read("none.txt", 0, 0), 0);
    gensym("#TL")->thing = nullptr;
    object_free(x);
}

TEST_F(UserFiles, AreChosenInDialogs)
{
    char name[name_size] = "new.txt";
    t_pathid path = 0;
    uint32_t type = 0;
    constexpr uint32_t types[] = { kiv::file_type("TEXT"), kiv::file_type("JSON") };
    EXPECT_EQ(open_dialog(name, &path, &type, types, 2), 1);      // nothing can be shown
    EXPECT_EQ(getfolder(&path), -1);

    static std::vector<std::string> asked;
    static std::string choice;
    file_hooks.ask_for_file = [](const FileQuestion& q, std::string& chosen) {
        asked.push_back(q.prompt + "|" + q.folder + "|" + q.name);
        chosen = choice;
        return !choice.empty();
    };
    tree.write("evening/song.kivpat", "");
    choice = tree.name + "/evening/song.kivpat";
    dialog_setkey(kiv::file_type("msav"));
    EXPECT_EQ(saveasdialog_extended(name, &path, &type, types, 2), 0);
    asked.clear();

    // The first dialog of its kind begins where a document was saved last, and then each kind keeps its own folder.
    choice = tree.name + "/written.json";
    path = 0;
    saveas_promptset("Save it");
    dialog_setkey(kiv::file_type("mine"));
    EXPECT_EQ(saveasdialog_extended(name, &path, &type, types, 2), 0);
    EXPECT_STREQ(name, "written.json");
    EXPECT_EQ(type, types[1]);
    choice = "";
    dialog_setkey(kiv::file_type("mine"));
    EXPECT_EQ(open_dialog(name, &path, &type, types, 2), 1);
    suppresses_dialogs = 1;
    EXPECT_EQ(open_dialog(name, &path, &type, types, 2), 1);
    suppresses_dialogs = 0;
    EXPECT_EQ(asked, (std::vector<std::string> { "Save it|" + tree.name + "/evening|song.kivpat", "|" + tree.name + "|" }));

    tree.write("chosen/x", "");
    choice = tree.name + "/chosen";
    EXPECT_EQ(getfolder(&path), 0);
    choice += "/x";
    EXPECT_EQ(open_dialog(name, &path, &type, nullptr, 0), 0);
    fileutils_write();      // the next start knows each folder by its key
    auto kept = tree.read("config/Vandrel/kivdialogpaths.txt");
    for (auto* key : { "fold", "file", "mine" })
        EXPECT_NE(kept.find(std::string(" ") + key + ";"), kept.npos) << kept;
}

TEST_F(UserFiles, TranslateTheProgram)
{
    Translation words;
    translation_parsecsv("Open,Öffnen\r\n\"Yes, \"\"now\"\"\",\"Ja,\nsofort\"\nalone\nempty,\nNo,Nein,more\nend,Ende", words);
    translation_parsestrings("/* menu */ \"Close\" = \"Schließen\";\n\"a \\\"b\\\"\" = \"c\\nd\"; \"half\"", words);
    std::pair<const char*, const char*> cases[] = { { "Open", "Öffnen" }, { "Yes, \"now\"", "Ja,\nsofort" }, { "No", "Nein" },
        { "end", "Ende" }, { "Close", "Schließen" }, { "a \"b\"", "c\nd" } };
    EXPECT_EQ(words.size(), std::size(cases));
    for (auto& [english, translated] : cases)
        EXPECT_EQ(words[gensym(english)], gensym(translated)) << english;
}

TEST_F(UserFiles, AreRecordedOnceAsDependencies)
{
    tree.write("needed/Part.kivpat", "{}");
    path_build(tree.path("needed"), false);
    auto* list = dependencylist_new();
    dependencylist_addfile(list, 0, gensym("part"), 0);
    dependencylist_addfile(list, 0, gensym("Part.kivpat"), tree.path("needed"));
    dependencylist_addfile(list, DEPENDENCY_IGNORED, gensym("other"), 0);
    dependencylist_addfile(list, 0, gensym("missing"), 0);
    ASSERT_EQ(list->dependencies.size(), 2u);
    EXPECT_EQ(list->dependencies[0]->name, gensym("Part.kivpat"));
    EXPECT_EQ(list->dependencies[0]->type, kiv::file_type("JSON"));
    EXPECT_NE(list->dependencies[0]->time, 0);
    EXPECT_EQ(list->dependencies[1]->time, 0);
    constexpr uint32_t folder[] = { kiv::file_type("fold") };
    tree.write("needed/media/a", "x");
    EXPECT_NE(dependencylist_adddependency(list, gensym("media"), 0, folder, 1, 0, nullptr)->time, 0);
    object_free(list);
}

}
