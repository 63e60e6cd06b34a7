// Paths, and finding files in the search path.
#include "files/search/file_index.h"

#include <gtest/gtest.h>
#include <kiv/dictionary.h>
#include <kiv/object.h>

#include <sys/stat.h>

#include <filesystem>
#include <fstream>

#include "files/hooks.h"
#include "files/paths/names.h"
#include "files/search/search_path.h"
#include "support/file_tree.h"
#include "support/own_process.h"
#include "support/support.h"
#include "system/events/event_context.h"
#include "system/os/sysfile.h"

namespace {

class Files : public testing::Test {
protected:
    Files() { start_core(); }

    std::string locate(const std::string& name, std::initializer_list<uint32_t> types = {})
    {
        char found[name_size];
        strcpy(found, name.c_str());
        t_pathid path;
        uint32_t type = 0;
        if (kiv::locate_file(found, &path, &type, types) != 0)
            return "";
        char full_name[name_size];
        EXPECT_EQ(path_topathname(path, found, full_name), 0);
        std::string result = full_name;
        return result.starts_with(tree.name) ? result.substr(tree.name.size() + 1) : result;
    }

    FileTree tree;
};

constexpr uint32_t json = kiv::file_type("JSON"), text = kiv::file_type("TEXT"), sound = kiv::file_type("WAVE");

TEST_F(Files, AreFoundByNameTypeAndFolder)
{
    for (auto name : { "one/Synth.kivpat", "one/data", "one/both.txt", "two/both.kivpat", "two/both.kivhelp", "two/loop.wav",
             "two/inner/deep.txt", "two/Größe.txt", "two/my.filter.kivpat", "two/synth.kivpat", "two/Case.txt", "two/case.txt",
             "two/CASE.txt", "one/inner/other.txt", "one/inner.txt" })
        tree.write(name, "x");
    path_build(tree.path("one"), false);
    path_build(tree.path("two"), true);

    struct {
        const char* name;
        std::initializer_list<uint32_t> types;
        const char* found;
    } cases[] = {
        { "Synth.kivpat", {}, "one/Synth.kivpat" },
        { "SYNTH.KIVPAT", { json }, "one/Synth.kivpat" },
        { "synth", { json, text }, "one/Synth.kivpat" },
        { "both", { json, text }, "two/both.kivpat" },      // the first type, though the other folder comes first
        { "both", { text, json }, "one/both.txt" },
        { "both.kivhelp", { json }, "two/both.kivhelp" },
        { "loop", { json, text }, "" },
        { "loop.wav", { text }, "" },
        { "loop", { sound }, "two/loop.wav" },
        { "deep.txt", {}, "two/inner/deep.txt" },
        { "inner/deep.txt", { text }, "two/inner/deep.txt" },
        { "inner\\deep", { text }, "two/inner/deep.txt" },
        { "inner/other", { text }, "one/inner/other.txt" },
        { "inner", { kiv::file_type("fold") }, "one/inner" },
        { "Case.txt", {}, "two/Case.txt" },
        { "case.txt", {}, "two/case.txt" },
        { "CASE", { text }, "two/CASE.txt" },
        { "gr\xc3\xb6\xc3\x9f"
          "e.txt",
            {}, "two/Größe.txt" },
        { "gro\xcc\x88\xc3\x9f"
          "e.txt",
            {}, "two/Größe.txt" },
        { "my.filter", { json }, "two/my.filter.kivpat" },
        { "data", { text }, "one/data" },
        { "data", { json }, "" },
        { "missing", {}, "" },
        { "", {}, "" },
        { "..", {}, "" },
    };
    for (auto& c : cases)
        EXPECT_EQ(locate(c.name, c.types), c.found) << c.name;
    EXPECT_EQ(locate(tree.name + "/TWO/Loop", { sound }), "two/loop.wav");
    EXPECT_EQ(locate(tree.name + "/two"), "");
    EXPECT_EQ(locate(tree.name + "/two", { kiv::file_type("fold") }), "two");

    t_pathid path;
    EXPECT_EQ(nameinpath("inner", &path), 0);      // not the folder of inner.txt
    EXPECT_EQ(path, tree.path("one/inner"));
    EXPECT_EQ(nameinpath("LOOP.wav", &path), 0);
    EXPECT_EQ(path, tree.path("two"));
    EXPECT_EQ(nameinpath("loop", &path), -1);
}

// A file that a project lacks is not looked for elsewhere; only a name that begins with folders is looked for everywhere first.
TEST_F(Files, AreFoundThroughTheProject)
{
    tree.write("searched/in/a.txt", "x");
    tree.write("searched/b.txt", "x");
    path_build(tree.path("searched"), false);
    static std::string asked;
    auto usual_hooks = file_hooks;
    file_hooks.asker_of = [](t_object* x, uint32_t) { return Asker { .project = x }; };
    file_hooks.locate_for_project = [](t_object*, std::string_view name, Types, FoundFile&) {
        asked += std::string(name) + ' ';
        return false;
    };
    {
        auto* patcher = static_cast<t_object*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr));
        EventContext context(EVENTCONTEXT_UNKNOWN, patcher);
        EXPECT_EQ(locate("b.txt"), "");
        EXPECT_EQ(locate("in/a.txt"), "searched/in/a.txt");
        EXPECT_EQ(locate("in/b.txt"), "");
        object_free(patcher);
    }
    file_hooks = usual_hooks;
    EXPECT_EQ(asked, "b.txt in/b.txt ");
    EXPECT_EQ(locate("b.txt"), "searched/b.txt");
}

TEST_F(Files, AreFoundAsSoonAsTheyAreThere)
{
    tree.write("now/a.txt", "x");
    path_build(tree.path("now"), true);
    EXPECT_EQ(locate("later.txt"), "");
    tree.write("now/later.txt", "x");
    EXPECT_EQ(locate("later.txt"), "now/later.txt");
    tree.write("now/new/inner/even.later.txt", "x");
    EXPECT_EQ(locate("even.later"), "now/new/inner/even.later.txt");
    std::filesystem::rename(tree.name + "/now/later.txt", tree.name + "/now/after.txt");
    EXPECT_EQ(locate("later.txt"), "");
    EXPECT_EQ(locate("after"), "now/after.txt");
    std::filesystem::remove_all(tree.name + "/now/new");
    EXPECT_EQ(locate("even.later.txt"), "");
    tree.write("now/new/again.txt", "x");
    EXPECT_EQ(locate("again.txt"), "now/new/again.txt");
    tree.write("now/new/inner/deep.txt", "x");
    EXPECT_EQ(locate("deep.txt"), "now/new/inner/deep.txt");
    std::filesystem::rename(tree.name + "/now/new", tree.name + "/now/moved");
    EXPECT_EQ(locate("deep.txt"), "now/moved/inner/deep.txt");
    std::filesystem::rename(tree.name + "/now", tree.name + "/away");
    EXPECT_EQ(locate("deep.txt"), "");
    std::filesystem::rename(tree.name + "/away", tree.name + "/now");
    EXPECT_EQ(locate("deep.txt"), "now/moved/inner/deep.txt");

    std::filesystem::rename(tree.name + "/now", tree.name + "/away");
    EXPECT_EQ(locate("deep.txt"), "");
    tree.write("now/another.txt", "x");      // in a new folder of the old name
    EXPECT_EQ(locate("another"), "now/another.txt");
    tree.write("now/last.txt", "x");
    EXPECT_EQ(locate("last"), "now/last.txt");
    path_searchlist_remove(tree.path("now"), true);
    EXPECT_EQ(locate("last.txt"), "");
}

// The folder of the document comes before the search path, and only it.
TEST_F(Files, BesideTheDocumentComeFirst)
{
    tree.write("searched/same.txt", "x");
    tree.write("document/same.txt", "x");
    tree.write("document/sub/other.txt", "x");
    tree.write("searched/sub/same.txt", "x");
    path_build(tree.path("searched"), false);
    EXPECT_EQ(locate("same.txt"), "searched/same.txt");
    path_setdefault(tree.path("document"));
    EXPECT_EQ(locate("same.txt"), "document/same.txt");
    EXPECT_EQ(locate("other.txt"), "");
    EXPECT_EQ(locate("sub/other.txt"), "document/sub/other.txt");
    EXPECT_EQ(locate("sub", { kiv::file_type("fold") }), "document/sub");
    EXPECT_EQ(path_getdefault(), tree.path("document"));
}

TEST_F(Files, HaveNamesInManyForms)
{
    struct {
        const char* name;
        const char* folder;
        const char* file;
        const char* last;
        char separator;
    } cases[] = {
        { "/a/b.txt", "/a", "b.txt", "b.txt", '/' },
        { "/a/b/", "/a", "b", "b", '/' },
        { "C:\\a\\b", "C:\\a", "b", "b", '\\' },
        { "disk:folder:file", "disk:folder", "file", "file", ':' },
        { "C:/a", "C:", "a", "a", '/' },
        { "plain", "plain", "", "plain", 0 },
    };
    for (auto& c : cases) {
        char folder[name_size], file[name_size], last[name_size];
        path_splitnames(c.name, folder, file);
        path_lastcomponent(c.name, last);
        EXPECT_STREQ(folder, c.folder);
        EXPECT_STREQ(file, c.file);
        EXPECT_STREQ(last, c.last);
        EXPECT_EQ(path_getseparator(c.name), c.separator) << c.name;
    }
}

TEST_F(Files, AreTakenApartAndPutTogether)
{
    tree.write("Folder/File.txt", "x");
    t_pathid path, parent, again;
    char name[name_size], full_name[name_size];
    ASSERT_EQ(path_frompathname((tree.name + "/folder/../FOLDER/file.TXT").c_str(), &path, name), 0);
    EXPECT_STREQ(name, "File.txt");
    EXPECT_EQ(path, tree.path("Folder"));
    EXPECT_EQ(path_frompathname((tree.name + "/Folder/").c_str(), &again, name), 0);
    EXPECT_STREQ(name, "");
    EXPECT_EQ(again, path);
    setenv("HOME", tree.name.c_str(), 1);
    EXPECT_EQ(path_frompathname("~/folder/file.txt", &again, name), 0);
    EXPECT_EQ(again, path);
    EXPECT_EQ(path_frompathname((tree.name + "/none/file").c_str(), &again, name), -1);
    EXPECT_EQ(path_getname(path, name, &parent), 0);
    EXPECT_STREQ(name, "Folder");
    EXPECT_EQ(parent, tree.path(""));

    EXPECT_EQ(path_topathname(path, "none", full_name), -1);
    EXPECT_EQ(path_topotentialname(path, "none", full_name, 1), 0);
    EXPECT_EQ(full_name, tree.name + "/Folder/none");
    EXPECT_EQ(path_topotentialname(-32768, "a", full_name, 1), -1);
    EXPECT_EQ(path_tofileurl((tree.name + "/Folder/File.txt#part").c_str(), full_name), 0);
    EXPECT_EQ(full_name, "file://" + tree.name + "/Folder/File.txt#part");
}

TEST_F(Files, CanBeChosenAfterASearchOverTooManyFolders)
{
    if (has_run_in_own_process())      // no folder's id is ever free again
        return;
    tree.write("searched/1/note.txt", "");
    tree.write("chosen/note.txt", "");
    for (int i = 0; path_newid("/nowhere/" + std::to_string(i), FolderUse::SEARCHED) != 0; ++i)
        ASSERT_LT(i, 32768);
    FileIndex search;
    EXPECT_TRUE(search.add(tree.path("searched"), true));
    EXPECT_EQ(search.folders().size(), 1u);
    t_pathid path;
    char name[name_size];
    EXPECT_EQ(path_frompathname((tree.name + "/chosen/note.txt").c_str(), &path, name), 0);
}

TEST_F(Files, OfFoldersWithoutEndAreNotAllTaken)
{
    for (auto* name : { "a/one.txt", "b/two.txt", "b/inner/three.txt", "c/four.txt" })
        tree.write(name, "");
    ASSERT_EQ(mkfifo((tree.name + "/b/pipe.txt").c_str(), 0600), 0);      // whoever opens it would wait
    FileIndex search(nullptr, 2);
    ASSERT_TRUE(search.add(tree.path("."), true));
    EXPECT_TRUE(search.has_left_out(tree.path(".")));
    EXPECT_EQ(search.folders().size(), 3u);
    FoundFile found;
    EXPECT_TRUE(search.find("two.txt", {}, found));
    EXPECT_FALSE(search.find("pipe.txt", {}, found));
    EXPECT_FALSE(search.find("four.txt", {}, found));
    tree.write("b/another/five.txt", "");
    search.read_again();
    EXPECT_EQ(search.folders().size(), 3u);
}

TEST_F(Files, AreCopiedMovedAndDeleted)
{
    tree.write("a/one.txt", "one");
    tree.write("a/in/two.txt", "two");
    t_pathid a = tree.path("a"), root = tree.path(""), made;
    EXPECT_EQ(path_copyfile(a, "ONE.txt", root, "copy.txt"), 0);
    EXPECT_EQ(tree.read("copy.txt"), "one");
    EXPECT_EQ(path_copyfile(a, "one.txt", a, "one.txt"), 0);
    EXPECT_EQ(tree.read("a/one.txt"), "one");
    EXPECT_EQ(path_movefile(root, "copy.txt", "moved.txt", a), 0);
    EXPECT_FALSE(path_fileexists("copy.txt", root));

    EXPECT_EQ(path_copyfolderex(a, root, "b", 1, &made, 0), 0);
    EXPECT_EQ(tree.read("b/in/two.txt"), "two");
    EXPECT_EQ(path_copyfolderex(a, root, "b", 1, &made, 0), -1);
    std::filesystem::create_directory_symlink(tree.name + "/a", tree.name + "/link");
    for (auto folder : { a, tree.path("link") })
        EXPECT_EQ(path_copyfolderex(a, folder, "itself", 1, &made, 0), -1);
    uint32_t date, copied = 0;
    std::filesystem::last_write_time(tree.name + "/a/one.txt", {});
    EXPECT_EQ(path_copyfolderex(a, root, "flat", 0, &made, 0), 0);
    EXPECT_EQ(tree.read("flat/one.txt"), "one");
    EXPECT_FALSE(path_fileexists("in", made));
    path_getfilemoddate("one.txt", a, &date);
    path_getfilemoddate("one.txt", made, &copied);
    EXPECT_EQ(date, copied);

    EXPECT_EQ(path_deletefile("moved.txt", a), 0);
    EXPECT_EQ(path_deletefile("in", a), -1);
    EXPECT_EQ(path_deletefolder(root, "b"), 0);
    EXPECT_FALSE(path_fileexists("b", root));
}

// One failed look-up must not cost the user his files.
TEST_F(Files, OfTheUserAreNotDeletedByMistake)
{
    tree.write("home/keep", "x");
    tree.write("searched/in/keep", "x");
    std::filesystem::create_directory_symlink(tree.name + "/home", tree.name + "/own");
    setenv("HOME", (tree.name + "/own").c_str(), 1);
    path_build(tree.path("searched/in"), false);
    path_setdefault(tree.path("home"));
    t_pathid root = tree.path("");
    EXPECT_EQ(path_deletefolder(0, nullptr), -1);
    EXPECT_EQ(path_deletefolder(10, nullptr), -1);
    EXPECT_EQ(path_deletefolder(root, nullptr), -1);
    EXPECT_EQ(path_deletefolder(root, ""), -1);
    EXPECT_EQ(path_deletefolder(root, "home"), -1);
    EXPECT_EQ(path_deletefolder(root, "home/../home"), -1);
    EXPECT_EQ(path_deletefolder(root, "searched"), -1);
    EXPECT_TRUE(path_fileexists("home/keep", root));
    EXPECT_TRUE(path_fileexists("searched/in/keep", root));
}

// An archive of a few bytes can hold a file that is as large as a disk.
TEST_F(Files, AreReadWholeOrRefusedAtOnce)
{
    const std::string zeros(5000, '\0');
    struct Case {
        std::string beginning;
        uintmax_t size;
        int64_t largest;
        int32_t result;
    };
    const Case cases[] = { { "", 3'000'000'000, UINT32_MAX, EILSEQ }, { "\x89PNG", 3'000'000'000, 1 << 30, EFBIG },
        { "text" + zeros + "more", 0, UINT32_MAX, 0 }, { zeros + "a sound", 0, UINT32_MAX, 0 }, { "", 0, UINT32_MAX, 0 },
        { "12345", 0, 5, 0 }, { "123456", 0, 5, EFBIG } };
    for (auto& c : cases) {
        tree.write("file", c.beginning);
        if (c.size != 0)
            std::filesystem::resize_file(tree.name + "/file", c.size);
        std::string bytes;
        EXPECT_EQ(read_file("file", tree.path(""), bytes, c.largest), c.result) << c.beginning.size() << ' ' << c.size;
        EXPECT_EQ(bytes == c.beginning, c.result == 0);
    }
}

TEST_F(Files, AreFoundWhereALinkLeadsNow)
{
    namespace fs = std::filesystem;
    for (auto* name : { "one/inner/1.txt", "two/inner/2.txt" })
        tree.write(name, "");
    fs::path link = tree.name + "/version";
    fs::create_directory_symlink("one", link);
    FileIndex search;
    ASSERT_TRUE(search.add(tree.path("version"), true));
    auto finds = [&](const std::string& name) {
        FoundFile found;
        return search.find(name, {}, found);
    };
    EXPECT_TRUE(finds("1.txt"));
    fs::remove(link);
    fs::create_directory_symlink("two", link);
    EXPECT_TRUE(finds("2.txt") && !finds("1.txt"));
    fs::remove(link);
    tree.write("version/inner/3.txt", "");
    EXPECT_TRUE(finds("3.txt") && !finds("2.txt"));
    fs::remove(link / "inner/3.txt");
    EXPECT_FALSE(finds("3.txt"));
}

TEST_F(Files, KeepDictionaries)
{
    auto* d = dictionary_new();
    dictionary_appendlong(d, gensym("x"), 7);
    t_pathid root = tree.path("");
    EXPECT_EQ(dictionary_write(d, "d.json", root), 0);
    object_free(d);
    ASSERT_EQ(dictionary_read("D.json", root, &d), 0);
    int32_t value = 0;
    dictionary_getlong(d, gensym("x"), &value);
    EXPECT_EQ(value, 7);
    object_free(d);
    tree.write("bad.json", "{ \"a\" : ");
    tree.write("list.json", "[ 1 ]");
    for (auto name : { "bad.json", "list.json", "none.json" }) {
        EXPECT_NE(dictionary_read(name, root, &d), 0);
        EXPECT_EQ(d, nullptr);
    }
}

}
