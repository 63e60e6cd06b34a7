// What a project does to the disk. Whatever that is, every content is still there afterwards, and nothing outside has changed.
#include <gtest/gtest.h>
#include <kiv/convenience.h>
#include <kiv/loader.h>
#include <kiv/texteditor.h>

#include <sched.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <map>
#include <regex>
#include <set>
#include <string>

#include "app/services/to_shown.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "docs/project_files/consolidation.h"
#include "docs/project_files/document_values.h"
#include "docs/project_fixture.h"
#include "docs/projects/organizing.h"
#include "docs/projects/project.h"
#include "patcher/box/box.h"
#include "patcher/model/unsaved.h"
#include "patcherview/editing/controller.h"
#include "patcherview/view/patcher_text.h"
#include "ui/editor/text_editor.h"

namespace {

namespace fs = std::filesystem;

using Files = std::map<std::string, std::string>;      // contents by name; those of a link are where it leads

class ProjectFolder : public ProjectTest {
protected:
    // All files have one date, as they do out of an archive.
    void write(const Files& files)
    {
        for (auto& [name, contents] : files) {
            if (contents.starts_with("-> ")) {
                fs::create_directories(fs::path(in_tree(name)).parent_path());
                fs::create_symlink(contents.substr(3), in_tree(name));
            } else {
                tree.write(name, contents);
                fs::last_write_time(in_tree(name), m_date);
            }
        }
        m_before = all_files();
    }

    Files all_files()
    {
        Files files;
        std::error_code no_target;
        for (auto& entry : fs::recursive_directory_iterator(tree.name)) {
            auto name = entry.path().lexically_relative(tree.name).string();
            if (entry.is_symlink())
                files[name] = "-> " + fs::canonical(entry, no_target).lexically_relative(tree.name).string();
            else if (!entry.is_directory() && !name.ends_with(".kivproj"))
                files[name] = tree.read(name);
        }
        return files;
    }

    // The files in the project folder, after the check that nothing was lost.
    Files project_files()
    {
        Files inside, outside;
        std::set<std::string> contents;
        for (auto& [name, bytes] : all_files()) {
            contents.insert(bytes);
            if (name.starts_with("Song/"))
                inside[std::regex_replace(name.substr(5), std::regex(R"(\d{4}(-\d\d){2}_\d\d(-\d\d){2})"), "DATE")] = bytes;
            else
                outside[name] = bytes;
        }
        auto outside_before = m_before;
        std::erase_if(outside_before, [](auto& file) { return file.first.starts_with("Song/"); });
        EXPECT_EQ(outside, outside_before);
        for (auto& [name, bytes] : m_before)
            EXPECT_TRUE(contents.contains(bytes)) << name << " is lost";
        return inside;
    }

    const std::string main_patcher = patcher_needing({ "take.wav", "loop.wav", "linked.wav" });
    const std::string long_sound = std::string(5000, 's');
    const Files untidy {
        { "Song/main.kivpat", main_patcher },
        { "Song/openactions.txt", "" },
        { "Song/take.wav", "take one" },
        { "Song/Media/take.wav", "take two" },
        { "Song/old/notes.txt", "new notes" },
        { "Song/old/global.txt", "own version" },
        { "Song/code/.git/HEAD", "head" },
        { "Song/.hg/store.txt", "store" },
        { "Song/library", "-> ../library" },
        { "Song/old/back", "-> .." },
        { "Song/_DeletedItems/old/notes.txt", "old notes" },
        { "Song/_ConsolidateTemp/rest.txt", "rest" },
        { "library/linked.wav", "linked" },
        { "library/unused.wav", "unused" },
        { "shared/loop.wav", long_sound },
        { "shared/global.txt", "global version" },
    };
    const std::string untidy_items = contents_of({ "*main.kivpat", "~global.txt" });

private:
    Files m_before;
    fs::file_time_type m_date = fs::file_time_type::clock::now() - std::chrono::hours(1);
};

TEST_F(ProjectFolder, IsTidied)
{
    write(untidy);
    write({ { "Song/same.png", "same" }, { "Song/Media/same.png", "same" }, { "Song/sounds/take.wav", "take 3.." },
        { "Song/Data/a.js", "script" }, { "Song/other", "-> ../library" }, { "Song/tune.mid", "tune" },
        { "Song/alias.wav", "-> ../library/unused.wav" } });
    auto* x = open(untidy_items);
    EXPECT_TRUE(x->organize(Organizing::ANY_FILE));
    Files tidy {
        { "main.kivpat", main_patcher },
        { "openactions.txt", "" },
        { "take.wav", "take one" },
        { "same.png", "same" },
        { "Media/take.wav", "take two" },
        { "Media/same.png", "same" },
        { "sounds/take.wav", "take 3.." },
        { "Data/notes.txt", "new notes" },
        { "Data/global.txt", "own version" },
        { "code/a.js", "script" },
        { "code/.git/HEAD", "head" },
        { ".hg/store.txt", "store" },
        { "library", "-> library" },
        { "other", "-> library" },
        { "tune.mid", "tune" },
        { "alias.wav", "-> library/unused.wav" },
        { "old/back", "-> Song" },
        { "_DeletedItems/old/notes.txt", "old notes" },
        { "_ConsolidateTemp/rest.txt", "rest" },
    };
    EXPECT_EQ(project_files(), tidy);
    auto lines = posted();
    ASSERT_EQ(lines.size(), 6u);
    EXPECT_TRUE(lines[0].starts_with("project: " + in_tree("Song/tune.mid stays where it is")));
    auto stays = [](const std::string& name, const std::string& folder) {
        return "Multiple files named " + name + " were found in the project folder (this one in " + folder
            + "). Please remove or rename any unused copies.";
    };
    EXPECT_EQ(lines[1], stays("same.png", "Song"));
    EXPECT_EQ(lines[2], stays("take.wav", "Song"));
    EXPECT_EQ(lines[3], stays("take.wav", "sounds"));
    EXPECT_EQ(lines[4], "2 files were moved to " + in_tree("Song/Data"));
    EXPECT_EQ(lines[5], "1 file was moved to " + in_tree("Song/code"));

    EXPECT_FALSE(x->organize(Organizing::ITEMS));
    EXPECT_EQ(posted(), (Lines { lines[2], lines[3] }));
    EXPECT_EQ(project_files(), tidy);
}

// Wherever a name could mean another file afterwards, that one stays, with the patchers beside it.
TEST_F(ProjectFolder, KeepsEachNameWithItsFile)
{
    const std::string reads_set = patcher_needing({}, { "dict set.json" }), reads_both = patcher_needing({}, { "one", "two" });
    struct {
        const char* name;
        Lines items;
        Files files, consolidated;      // without the second, nothing moves in either way
    } const cases[] {
        { "an old backup beside the folder of its category", { "main.kivpat" },
            { { "patchers/main.kivpat", "current" }, { "backup/main.kivpat", "old" } },
            { { "patchers/main.kivpat", "current" }, { "_DeletedItems/backup/main.kivpat", "old" } } },
        { "an old backup beside the current file", { "main.kivpat" },
            { { "main.kivpat", "current" }, { "backup/main.kivpat", "old" } },
            { { "patchers/main.kivpat", "current" }, { "_DeletedItems/backup/main.kivpat", "old" } } },
        { "an inner project", { "main.kivpat" }, { { "main.kivpat", "Eins" }, { "Innen/main.kivpat", "Innen" } } },
        { "a page with a picture of its own", { "cover.png", "index.html" },
            { { "cover.png", "red" }, { "album/index.html", "<img src=cover.png>" }, { "album/cover.png", "blue" } } },
        { "two patchers, each with its own file", { "one.kivpat", "two.kivpat", "set.json" },
            { { "A/one.kivpat", reads_set }, { "A/set.json", "A" }, { "B/two.kivpat", reads_set }, { "B/set.json", "B" } } },
        { "the same in another patcher", { "main.kivpat" },
            { { "patchers/main.kivpat", reads_both }, { "A/one.kivpat", reads_set }, { "A/set.json", "A" },
                { "B/two.kivpat", reads_set }, { "B/set.json", "B" } } },
    };
    for (auto& [name, items, files, consolidated] : cases) {
        SCOPED_TRACE(name);
        Files in_song { { "Song/Innen/Innen.kivproj", "{}" } };
        for (auto& [file, bytes] : files)
            in_song["Song/" + file] = bytes;
        write(in_song);
        auto* x = open(R"("autoorganize": 0, )" + contents_of(items));
        x->organize(Organizing::ANY_FILE);
        EXPECT_EQ(project_files(), files);
        for (int time = 0; time < 2; ++time) {
            x->consolidate(Consolidation::LOCAL);
            EXPECT_EQ(project_files(), consolidated.empty() ? files : consolidated);
        }
        object_free(x);
        fs::remove_all(in_tree("Song"));
    }
}

TEST_F(ProjectFolder, TakesInItemsThatArriveAndDoesNotHearItself)
{
    write({ { "Song/Patchers/b.txt", "b" } });
    auto* x = open(contents_of({ "a.wav", "b.txt" }));
    object_attr_setlong(x, gensym("autoorganize"), 1);
    EXPECT_FALSE(fs::exists(in_tree("Song/Patchers")));
    write({ { "Song/a.wav", "a" }, { "Song/no item.wav", "other" } });
    EXPECT_TRUE(is_noticed([&] { return items(x) == Lines { "media/a.wav", "data/b.txt" }; }));
    EXPECT_EQ(project_files(), (Files { { "media/a.wav", "a" }, { "data/b.txt", "b" }, { "no item.wav", "other" } }));
    take_folder_reports();
    EXPECT_TRUE(x->folder_watchers()[0]);
    for (auto* watcher : x->folder_watchers())
        EXPECT_TRUE(!watcher || watcher->folder->quiet_at == 0);
}

TEST_F(ProjectFolder, IsConsolidatedAndDeconsolidated)
{
    write(untidy);
    auto* x = open(R"("autoorganize": 0, )" + untidy_items);
    Files consolidated {
        { "patchers/main.kivpat", main_patcher },
        { "openactions.txt", "" },
        { "Media/take.wav", "take two" },
        { "Media/loop.wav", long_sound },
        { "Media/linked.wav", "linked" },
        { "data/global.txt", "global version" },
        { "code/.git/HEAD", "head" },
        { ".hg/store.txt", "store" },
        { "_DeletedItems/take.wav", "take one" },
        { "_DeletedItems/old/global.txt", "own version" },
        { "_DeletedItems/old/notes.txt", "old notes" },
        { "_DeletedItems/old/notes 2.txt", "new notes" },
        { "_DeletedItems/old/back", "-> Song" },
        { "_DeletedItems/library", "-> library" },
        { "_DeletedItems/rest.txt", "rest" },
    };
    for (int time = 0; time < 2; ++time) {
        EXPECT_TRUE(x->consolidate(Consolidation::LOCAL));
        settle();
        EXPECT_EQ(project_files(), consolidated);
    }
    EXPECT_EQ(items(x),
        (Lines { "patchers/main.kivpat top", "media/take.wav implicit", "media/loop.wav implicit", "media/linked.wav implicit",
            "data/global.txt" }));
    EXPECT_EQ(
        object_attr_getsym(x->find_item("main.kivpat")->open_patcher, sym::filepath)->name, in_tree("Song/patchers/main.kivpat"));
    EXPECT_FALSE(fs::exists(in_tree("Song/_ConsolidateTemp")) || fs::exists(in_tree("Song/old")));

    // The project's own files don't count as global ones, although the search path holds them.
    path_build(tree.path("Song"), true);
    EXPECT_TRUE(x->consolidate(Consolidation::GLOBAL));
    path_searchlist_remove(tree.path("Song"), true);
    for (std::string name : { "Media/loop.wav", "data/global.txt" }) {
        consolidated["_DeletedItems/" + name] = consolidated[name];
        consolidated.erase(name);
    }
    EXPECT_EQ(project_files(), consolidated);
    EXPECT_EQ(items(x),
        (Lines { "patchers/main.kivpat top", "media/take.wav implicit", "media/loop.wav implicit global",
            "media/linked.wav implicit", "data/global.txt global" }));
    EXPECT_EQ(posted(),
        (Lines { "6 files were moved to " + in_tree("Song/_DeletedItems"), "1 file was moved to " + in_tree("Song/patchers"),
            "2 files were moved to " + in_tree("Song/_DeletedItems") }));
}

TEST_F(ProjectFolder, MayBeRenamedWhileAPatcherIsOpen)
{
    write({ { "Song/main.kivpat", patcher_needing({}) } });
    auto* x = open(contents_of({ "*main.kivpat" }));
    fs::rename(in_tree("Song"), in_tree("Other"));
    t_atom unread;
    for (auto* command : { "consolidate", "reloadproject" })
        object_method_typed(x, gensym(command), 0, nullptr, &unread);
    settle();
    EXPECT_EQ(posted(), (Lines { "unable to locate " + in_tree("Song"), "unable to locate " + in_tree("Song/Song.kivproj") }));
    ASSERT_TRUE(is_object(x));
    EXPECT_TRUE(x->has_open_patcher());
}

// A song may write its recordings there.
TEST_F(ProjectFolder, KeepsItsEmptyFolders)
{
    write({ { "Song/main.kivpat", main_patcher }, { "Song/songs/loop.wav", "loop" }, { "Song/old/unused.txt", "unused" } });
    fs::create_directories(in_tree("Song/takes/today"));
    auto* x = open(R"("autoorganize": 0, )" + contents_of({ "*main.kivpat", "loop.wav" }));
    EXPECT_TRUE(x->consolidate(Consolidation::LOCAL));
    auto is_there = [&](const std::string& folder) { return fs::exists(in_tree("Song/" + folder)); };
    EXPECT_TRUE(is_there("takes/today") && is_there("media/loop.wav"));
    EXPECT_FALSE(is_there("songs") || is_there("old"));
}

TEST_F(ProjectFolder, LeavesAnInnerProjectAlone)
{
    write({ { "Song/main.kivpat", main_patcher }, { "Song/Inner/Inner.kivproj", "{}" }, { "Song/Inner/loop.wav", "loop" },
        { "Song/old/notes.txt", "notes" }, { "Song/old/.hidden", "hidden" } });
    auto* x = open(R"("autoorganize": 0, )" + contents_of({ "*main.kivpat", "loop.wav" }));
    EXPECT_TRUE(x->organize(Organizing::ANY_FILE));
    Files files { { "patchers/main.kivpat", main_patcher }, { "Inner/loop.wav", "loop" }, { "data/notes.txt", "notes" },
        { "old/.hidden", "hidden" } };
    EXPECT_EQ(project_files(), files);

    EXPECT_TRUE(x->consolidate(Consolidation::LOCAL));
    files.erase("data/notes.txt");
    files.erase("old/.hidden");
    files.insert(
        { { "media/loop.wav", "loop" }, { "_DeletedItems/data/notes.txt", "notes" }, { "_DeletedItems/old/.hidden", "hidden" } });
    EXPECT_EQ(project_files(), files);
}

// Its sheets and scripts name files as well, and its links lead to other pages.
TEST_F(ProjectFolder, KeepsAWebPageWhole)
{
    const Files page { { "page.html", "<link href='page.css'><img src='./my%20R&amp;B.png#top'><a href=\"next.html\">" },
        { "page.css", "body { background: url(pictures/back\\ 1.png) }" }, { "my R&B.png", "cover" },
        { "pictures/back 1.png", "back" }, { "next.html", "<script src=code/next.js></script>" },
        { "code/next.js", "front.src='pictures/front.png';" }, { "pictures/front.png", "front" } };
    Files inside { { "plain.html", "<p>Nothing." }, { "deep/outside.html", "<img src=../../shared/far.css>" } }, files, shared;
    for (auto& [name, contents] : page) {
        inside["web/" + name] = contents;
        shared["shared/" + std::regex_replace(name, std::regex("page"), "far")] =
            std::regex_replace(contents, std::regex("page"), "far");
    }
    for (auto& [name, contents] : inside)
        files["Song/" + name] = contents;
    files["Song/web/pictures/other.png"] = "other";
    write(files);
    write(shared);
    auto* x = open(R"("autoorganize": 0, )" + contents_of({ "page.html", "plain.html", "outside.html", "~far.html" }));
    EXPECT_TRUE(x->organize(Organizing::ANY_FILE));
    inside["data/plain.html"] = inside.extract("plain.html").mapped();
    inside["media/other.png"] = "other";
    EXPECT_EQ(project_files(), inside);

    EXPECT_TRUE(x->consolidate(Consolidation::LOCAL));
    inside["_DeletedItems/media/other.png"] = inside.extract("media/other.png").mapped();
    for (auto& [name, contents] : shared)
        inside["data/far/" + name.substr(7)] = contents;
    EXPECT_EQ(project_files(), inside);
}

TEST_F(ProjectFolder, KeepsPicturesHoweverAPageWritesTheirNames)
{
    const Files pages { { "base.html", "<BASE target=_top href='pictures/'><img src=based.png>" },
        { "blank.html", "<base target=_top><base href=\"my pictures/\"><img src=blank.png>" },
        { "bare.html", "<img src=pictures/bare>" }, { "western.html", "<img src='pictures/gr\xfc\xdf.png'>" },
        { "entity.html", "<img src='pictures/K&uuml;che&#32;&#x31;.png'>" },
        { "absolute.html", "<img src='file://" + in_tree("Song/pictures/absolute.png") + "'>" },
        { "apostrophe.html", "<p>It's <img src=\"pictures/Anna's.png\">" }, { "windows.html", "<img src='pictures\\old.png'>" },
        { "set.html", "<img srcset='pictures/a%20(1).png 1x, pictures/b.png 2x'>" },
        { "script.html", "<script>show(`pictures/my script.png`)</script>" },
        { "data.html", "<script>load('list.json')</script>" }, { "list.json", "[\"pictures/listed.png\"]" } };
    Files files = pages;
    for (std::string picture : { "based", "grüß", "Küche 1", "absolute", "Anna's", "old", "a (1)", "b", "my script", "listed" })
        files["pictures/" + picture + ".png"] = picture;
    files["my pictures/blank.png"] = "blank";
    files["pictures/bare"] = "bare";
    for (auto& [name, contents] : files)
        write({ { "Song/" + name, contents } });
    write({ { "Song/other.png", "other" } });
    std::vector<std::string> items;
    for (auto& [name, contents] : pages)
        items.push_back(name);
    auto* x = open(R"("autoorganize": 0, )" + contents_of(items));
    EXPECT_TRUE(x->organize(Organizing::ANY_FILE));
    files["media/other.png"] = "other";
    EXPECT_EQ(project_files(), files);

    EXPECT_TRUE(x->consolidate(Consolidation::LOCAL));
    files["_DeletedItems/media/other.png"] = files.extract("media/other.png").mapped();
    EXPECT_EQ(project_files(), files);
}

TEST_F(ProjectFolder, KeepsPicturesOfAPageThatOnlyItsScriptNamesOrThatLieBehindALink)
{
    Files page { { "album/index.html",
                     "<img src=behind/near.png><script>for (i of [1, 2]) add('picture' + i + '.png')</script>" },
        { "album/picture1.png", "one" }, { "album/more/picture2.png", "two" },
        { "start.html", "<script>for (i of [1, 2]) add(`faces/face${i}.jpg`)</script>" }, { "faces/face1.jpg", "face" },
        { "album/more/next.html", "<a href='../../start.html'><script>play('../../sounds/' + i + '.wav')</script>" },
        { "sounds/1.wav", "sound" } };
    write({ { "Pictures/near.png", "near" }, { "Song/album/behind", "-> ../../Pictures" }, { "Song/other.png", "other" },
        { "Song/patchers/main.kivpat", patcher_needing({}, { "album/index.html", "start.html", "next.html" }) } });
    for (auto& [name, contents] : page)
        write({ { "Song/" + name, contents } });
    auto* x = open(R"("autoorganize": 0, )" + contents_of({ "main.kivpat" }));
    EXPECT_TRUE(x->consolidate(Consolidation::LOCAL));
    auto files = project_files();
    for (auto& [name, contents] : page)
        EXPECT_EQ(files[name], contents) << name;
    EXPECT_EQ(files["album/behind/near.png"], "near");
    EXPECT_EQ(files["_DeletedItems/other.png"], "other");
}

TEST_F(ProjectFolder, GivesEachCopiedPageAllThatItNames)
{
    const Files two { { "two.html", "<img src=both.png>" }, { "both.png", "both" } };
    write({ { "shared/one.html", "<a href=two.html><img src=both.png>" }, { "shared/two.html", two.at("two.html") },
        { "shared/both.png", "both" }, { "Song/main.kivpat", patcher_needing({}, { "line" }) } });
    ASSERT_EQ(mkfifo(in_tree("Song/line.kivpat").c_str(), 0600), 0);      // reading it would wait for ever
    auto* x = open(R"("autoorganize": 0, )" + contents_of({ "main.kivpat", "~one.html", "~two.html", "~both.png" }));
    EXPECT_TRUE(x->consolidate(Consolidation::LOCAL));
    fs::remove(in_tree("Song/line.kivpat"));
    Files files { { "patchers/main.kivpat", patcher_needing({}, { "line" }) }, { "media/both.png", "both" },
        { "data/one/one.html", "<a href=two.html><img src=both.png>" } };
    for (auto& [name, contents] : two)
        files["data/one/" + name] = files["data/two/" + name] = contents;
    EXPECT_EQ(project_files(), files);
}

// What a patcher names without listing it stays, and so does what that names in turn.
TEST_F(ProjectFolder, KeepsWhatItsPatchersName)
{
    Files files { { "main.kivpat", patcher_needing({}, { "Drum 4", "bell", "jweb @url page.html#top", "dict d settings" }) },
        { "parts/drum.kivpat",
            patcher_needing({ "kick.wav" },
                { R"(buffer~ b \"tr\u00f6te.wav\")", "buffer~ c far.wav", "buffer~ d alias.wav", "buffer~ e #1-tom",
                    "sprintf open ride%02d.wav" }) },
        { "parts/settings.json", "{}" }, { "kit/4-tom.wav", "high" }, { "kit/8-tom.wav", "deep" }, { "all/ride01.wav", "ride" },
        { "openactions.txt", "kiv openfile x greeting.kivpat;" }, { "parts/greeting.kivpat", patcher_needing({}) },
        { "parts/bell.kivpat", "kiv 2;\n#N vpatcher 9 9 99 99;\n#P message 0 0 9 9 open high\\ bell.wav;\n" },
        { "kick.wav", "kick" }, { "tröte.wav", "horn" }, { "high bell.wav", "bell" },
        { "web/page.html", "<img src='cover.png'>" }, { "web/cover.png", "cover" }, { "sounds/bell.aif", "another" },
        { "parts/old.kivpat", "{}" }, { "low bell.wav", "low" }, { "all/crash.wav", "crash" } };
    Files in_song;
    for (auto& [name, contents] : files)
        in_song["Song/" + name] = contents;
    in_song["library/far.wav"] = "far";
    in_song["Song/alias.wav"] = "-> ../library/far.wav";
    files["alias.wav"] = "-> library/far.wav";
    in_song["Song/linked"] = "-> ../library";
    files["media/far.wav"] = "far";
    files["_DeletedItems/linked"] = "-> library";
    write(in_song);
    auto* x = open(R"("autoorganize": 0, )" + contents_of({ "*main.kivpat" }));
    EXPECT_TRUE(x->consolidate(Consolidation::LOCAL));
    settle();
    files["patchers/main.kivpat"] = files.extract("main.kivpat").mapped();
    for (std::string unused : { "parts/old.kivpat", "low bell.wav", "all/crash.wav" })
        files["_DeletedItems/" + unused] = files.extract(unused).mapped();
    EXPECT_EQ(project_files(), files);
}

// A song may tell only in a text, in the links of a page or by a folder which sounds it plays, and another project may use them.
TEST_F(ProjectFolder, KeepsTheSoundsThatPatchersLearnOf)
{
    const std::string sound = "kit/kick.wav";
    struct {
        const char* name;
        std::string box;      // of the patcher
        Files needed;
        Files unneeded {};
    } const cases[] {
        { "a dict's JSON", "dict setlist.json",
            { { "setlist.json", R"({"x/kick.wav": 1, "kit": {"file": "tom.wav"}})" }, { "x/kick.wav", "k" },
                { "x/tom.wav", "t" } },
            { { "kit/1.wav", "in a key's folder" } } },
        { "a list without a suffix", "coll cues", { { "cues", "1, open tom;" }, { "x/tom.wav", "t" } } },
        { "a text that a text names", "text one.txt",
            { { "one.txt", "read two.txt" }, { "two.txt", "tom.wav" }, { "x/tom.wav", "t" } } },
        { "a page's links", "jweb pages/list.html",
            { { "pages/list.html", "<a href='kivmessage:append/my%20kick.wav'>" }, { "x/my kick.wav", "k" } } },
        { "a page's script", "jweb pages/list.html",
            { { "pages/list.html", "<script src=../js/play.js>" }, { "js/play.js", "go('kivmessage:append/kick.wav')" },
                { "x/kick.wav", "k" } } },
        { "a folder", "read kit", { { "kit/1.wav", "1" }, { "kit/deep/2.wav", "2" } }, { { "kits/3.wav", "3" } } },
        { "a folder's full name", R"(read \")" + in_tree("Song/my kit/") + R"(\")", { { "my kit/1.wav", "1" } } },
        { "folders by numbers", "sprintf readfolder kits/%02d", { { "kits/01/1.wav", "1" }, { "kits/02/2.wav", "2" } },
            { { "kit/3.wav", "3" } } },
        { "a folder of patchers", "menu scenes",
            { { "scenes/one.kivpat", patcher_needing({}, { "play tom.wav" }) }, { "x/tom.wav", "t" } } },
        { "folders around the project", "read " + tree.name, {}, { { "kit/1.wav", "1" } } },
    };
    for (auto& [name, box, needed, unneeded] : cases) {
        SCOPED_TRACE(name);
        auto main = patcher_needing({}, { box });
        Files files { { "Song/main.kivpat", main } }, expected { { "patchers/main.kivpat", main } };
        for (auto& [file, bytes] : needed)
            files["Song/" + file] = expected[file] = bytes;
        for (auto& [file, bytes] : unneeded)
            files["Song/" + file] = expected["_DeletedItems/" + file] = bytes;
        write(files);
        auto* x = open(R"("autoorganize": 0, )" + contents_of({ "main.kivpat" }));
        EXPECT_TRUE(x->consolidate(Consolidation::LOCAL));
        EXPECT_EQ(project_files(), expected);
        object_free(x);
        fs::remove_all(in_tree("Song"));
    }
}

// A box that reads the whole folder would get others.
TEST_F(ProjectFolder, BringsNothingIntoAFolderThatAPatcherNames)
{
    const auto main = patcher_needing({}, { "readfolder media" });
    const Files files { { "patchers/main.kivpat", main }, { "media/b.wav", "b" }, { "data/notes.txt", "n" } };
    write(
        { { "Song/patchers/main.kivpat", main }, { "Song/media/b.wav", "b" }, { "Song/a.wav", "a" }, { "Song/notes.txt", "n" } });
    auto* x = open(R"("autoorganize": 0, )" + contents_of({ "main.kivpat", "a.wav", "notes.txt" }));
    x->organize(Organizing::ANY_FILE);
    auto expected = files;
    expected["a.wav"] = "a";
    EXPECT_EQ(project_files(), expected);
    x->consolidate(Consolidation::LOCAL);
    EXPECT_EQ(project_files(), expected);
}

// A box that reads "kit" gets the one beside its patcher first, then the project's.
TEST_F(ProjectFolder, LeavesPatchersWhereTheyFindTheirFolders)
{
    const auto main = patcher_needing({}, { "readfolder kit" }), numbered = patcher_needing({}, { "readfolder kits/%02d" });
    struct {
        const char* name;
        std::string patcher;
        Files files;
        bool moves;
    } const cases[] {
        { "songs/main.kivpat", main, { { "songs/kit/a.wav", "a" } }, false },
        { "songs/main.kivpat", numbered, { { "songs/kits/01/a.wav", "a" } }, false },
        { "main.kivpat", main, { { "kit/a.wav", "a" }, { "patchers/kit/b.wav", "b" } }, false },
        { "songs/main.kivpat", patcher_needing({}, { "write takes/new.wav" }), { { "songs/takes/old.wav", "o" } }, false },
        { "main.kivpat", main, { { "kit/a.wav", "a" } }, true },
    };
    for (auto& [name, patcher, files, moves] : cases) {
        SCOPED_TRACE(name + patcher);
        Files all { { "Song/" + std::string(name), patcher } }, expected { { moves ? "patchers/main.kivpat" : name, patcher } };
        for (auto& [file, bytes] : files)
            all["Song/" + file] = expected[file] = bytes;
        write(all);
        auto* x = open(R"("autoorganize": 0, )" + contents_of({ "main.kivpat" }));
        x->organize(Organizing::ANY_FILE);
        EXPECT_EQ(project_files(), expected);
        x->consolidate(Consolidation::LOCAL);
        EXPECT_EQ(project_files(), expected);
        object_free(x);
        fs::remove_all(in_tree("Song"));
    }
}

TEST_F(ProjectFolder, KeepsWhatAnotherProjectOfTheFolderNeeds)
{
    const auto two = patcher_needing({}, { "play tom.wav" });
    write({ { "Song/one.kivpat", patcher_needing({}) }, { "Song/new/two.kivpat", two }, { "Song/kit/tom.wav", "tom" },
        { "Song/old/a.wav", "old a" }, { "Song/new/a.wav", "new a" }, { "Song/unused.wav", "unused" } });
    tree.write("Song/Song v2.kivproj", R"({"contents": {"patchers": {"two.kivpat": {"local": 1}}, "media": {"a.wav": {"local": 1,
        "singleton": {"projectrelativepath": "./old"}}}}})");
    auto* x = open(R"("autoorganize": 0, )" + contents_of({ "one.kivpat" }));
    EXPECT_TRUE(x->consolidate(Consolidation::LOCAL));
    EXPECT_EQ(project_files(),
        (Files { { "patchers/one.kivpat", patcher_needing({}) }, { "new/two.kivpat", two }, { "kit/tom.wav", "tom" },
            { "old/a.wav", "old a" }, { "_DeletedItems/new/a.wav", "new a" }, { "_DeletedItems/unused.wav", "unused" } }));
}

// A disk may be away. Its sounds come before older takes when it is back.
TEST_F(ProjectFolder, StaysAsItIsWhileALinkLeadsNowhere)
{
    const auto main = patcher_needing({}, { "play take.wav" });
    write({ { "Song/main.kivpat", main }, { "Song/old/take.wav", "old" }, { "Song/unused.txt", "unused" },
        { "Song/disk", "-> ../disk" } });
    auto before = project_files();
    auto* x = open(R"("autoorganize": 0, )" + contents_of({ "main.kivpat", "take.wav" }));
    EXPECT_FALSE(x->organize(Organizing::ANY_FILE));
    EXPECT_FALSE(x->organize(Organizing::ANY_FILE));
    const auto line =
        "The link " + in_tree("Song/disk") + " leads nowhere, so the files of the project 'Song' stay where they are.";
    EXPECT_EQ(posted(), Lines { line });
    EXPECT_FALSE(x->consolidate(Consolidation::LOCAL));
    EXPECT_EQ(posted(), Lines { line });
    EXPECT_EQ(project_files(), before);

    write({ { "disk/take.wav", "new" } });
    EXPECT_TRUE(x->consolidate(Consolidation::LOCAL));
    EXPECT_EQ(tree.read(found(x, "take.wav")), "new");
}

// A patcher of the search path is found although the folder before its name isn't there.
TEST_F(ProjectFolder, KeepsWhatAPatcherFromElsewhereNames)
{
    const auto main = patcher_needing({}, { "read former/tom.kivpat" });
    write({ { "shared/tom.kivpat", patcher_needing({}, { "read drum.wav" }) }, { "Song/main.kivpat", main },
        { "Song/kit/drum.wav", "drum" }, { "Song/kit/unused.wav", "unused" } });
    auto* x = open(R"("autoorganize": 0, )" + contents_of({ "main.kivpat" }));
    EXPECT_TRUE(x->consolidate(Consolidation::LOCAL));
    EXPECT_EQ(project_files(),
        (Files { { "patchers/main.kivpat", main }, { "kit/drum.wav", "drum" }, { "_DeletedItems/kit/unused.wav", "unused" } }));
}

TEST_F(ProjectFolder, KeepsWhatAMissingPatcherMayName)
{
    write({ { "Song/renamed.kivpat", patcher_needing({}) }, { "Song/a.wav", "a" }, { "Song/b.wav", "b" } });
    auto* x = open(contents_of({ "*main.kivpat", "a.wav", "gone.png" }));
    EXPECT_TRUE(x->consolidate(Consolidation::LOCAL));
    EXPECT_EQ(project_files(), (Files { { "renamed.kivpat", patcher_needing({}) }, { "media/a.wav", "a" }, { "b.wav", "b" } }));
    EXPECT_EQ(posted(),
        (Lines { "The patcher main.kivpat of the project 'Song' can't be found, so files that it may need stay.",
            "The project 'Song' lists files that can't be found: gone.png", "1 file was moved to " + in_tree("Song/media") }));
}

TEST_F(ProjectFolder, ShowsWhatGoesMissingAndComesBack)
{
    const Files files { { "Song/takes/one/a.wav", "a" } };
    write(files);
    auto* x = open(R"("autoorganize": 0, )" + contents_of({ "a.wav" }));
    EXPECT_EQ(items(x), Lines { "media/a.wav" });
    fs::remove(in_tree("Song/takes/one/a.wav"));
    EXPECT_TRUE(is_noticed([&] { return items(x) == Lines { "media/a.wav missing" }; }));
    write(files);
    EXPECT_TRUE(is_noticed([&] { return items(x) == Lines { "media/a.wav" }; }));
    for (std::string folder : { "Song/takes/one", "Song/takes", "Song/moved" }) {
        SCOPED_TRACE(folder);
        if (folder == "Song/moved") {
            fs::rename(in_tree("Song/takes"), in_tree(folder));
            EXPECT_TRUE(is_noticed([&] { return full_name_in(x->items().all()[0]->found_in, "") == in_tree("Song/moved/one"); }));
        }
        fs::rename(in_tree(folder), in_tree("gone"));
        EXPECT_TRUE(is_noticed([&] { return items(x) == Lines { "media/a.wav missing" }; }));
        fs::rename(in_tree("gone"), in_tree(folder == "Song/moved" ? "Song/back" : folder));
        EXPECT_TRUE(is_noticed([&] { return items(x) == Lines { "media/a.wav" }; }));
    }
}

TEST_F(ProjectFolder, TakesItsOpenTextsAlong)
{
    write({ { "Song/old/a.txt", "a" }, { "far/b.txt", "b" }, { "shared/c.txt", "global c" }, { "Song/old/c.txt", "own c" },
        { "far/a.txt", "no item" } });
    auto* x = open(R"("autoorganize": 0, "contents": {"data": {"a.txt": {"local": 1}, "c.txt": {"local": 1},)"
                   R"("b.txt": {"local": 1, "singleton": {"projectrelativepath": "../far"}}}})");
    for (auto& [name, folder] : Files { { "a.txt", "Song/old" }, { "b.txt", "far" }, { "c.txt", "Song/old" } })
        jed_openfile(name.c_str(), tree.path(folder));
    jed_openfile("a.txt", tree.path("far"));
    auto texts = [&] {
        Files places;
        for (auto* window : all_windows())
            if (object_classname_compare(window->owner, sym::jed)) {
                auto* text = static_cast<t_jed*>(window->owner);
                places[object_attr_getsym(text, sym::filepath)->name + tree.name.size() + 1] =
                    text->record().text().toStdString();
            }
        return places;
    };
    EXPECT_TRUE(x->consolidate(Consolidation::LOCAL));
    settle();
    EXPECT_EQ(texts(),
        (Files { { "Song/data/a.txt", "a" }, { "Song/data/b.txt", "b" }, { "Song/data/c.txt", "own c" },
            { "far/a.txt", "no item" } }));
    EXPECT_TRUE(x->consolidate(Consolidation::GLOBAL));
    settle();
    EXPECT_EQ(texts(),
        (Files { { "Song/data/a.txt", "a" }, { "Song/data/b.txt", "b" }, { "Song/data/c.txt", "own c" },
            { "far/a.txt", "no item" } }));

    // One that has just been saved into the project folder and added is in the middle of its work.
    tree.write("Song/new.txt", "new");
    jed_openfile("new.txt", tree.path("Song"));
    auto* text = static_cast<t_jed*>(all_windows()[0]->owner);
    x->add_file("new.txt", tree.path("Song"));
    object_method(text, sym::inserttext, "re", sym::utf_8);
    EXPECT_TRUE(x->organize(Organizing::ITEMS));
    EXPECT_EQ(text->wind->save(), 0);
    EXPECT_FALSE(fs::exists(in_tree("Song/new.txt")));
    EXPECT_EQ(tree.read("Song/data/new.txt").size(), 5u);
}

// Else the work would be saved where the project no longer looks.
TEST_F(ProjectFolder, TakesAlongItsPatchersAndTheirTexts)
{
    for (std::string folder : { "Tidied", "Consolidated" }) {
        SCOPED_TRACE(folder);
        const std::string name = "mein Stück.kivpat", place = in_tree(folder + "/patchers/" + name);
        write({ { folder + '/' + name, patcher_needing({}, { "voice" }) }, { folder + "/voice.kivpat", patcher_needing({}) } });
        auto* x = open(R"("autoorganize": 0, )" + contents_of({ '*' + name, "voice.kivpat" }), folder);
        auto patcher = [&] { return static_cast<t_jpatcher*>(x->find_item(name)->open_patcher); };
        ASSERT_TRUE(patcher());
        show_patcher_text(patcher());
        auto* saved = all_texts()[0];
        EXPECT_EQ(saved->saveto(name.c_str(), tree.path(folder), 0), 0);
        EXPECT_EQ(patcher()->savefilepath->name, in_tree(folder + '/' + name));
        show_patcher_text(patcher());
        auto* unsaved = all_texts()[0];
        write({ { folder + '/' + name, patcher_needing({}, { "voice", "voice" }) } });      // by another program

        if (folder == "Tidied") {
            EXPECT_TRUE(x->organize(Organizing::ITEMS));
            EXPECT_EQ(patcher()->savefilepath->name, place);
            EXPECT_TRUE(has_changed_file(patcher())) << "nobody would hear of it";
        } else {
            EXPECT_TRUE(x->consolidate(Consolidation::LOCAL));
            settle();
        }
        EXPECT_EQ(patcher()->filepath->name, place);
        auto* voice = static_cast<t_jpatcher*>(object_of(patcher()->boxes()[0]));
        EXPECT_EQ(voice->filepath->name, in_tree(folder + "/patchers/voice.kivpat"));
        EXPECT_EQ(saved->full_name()->name, place);
        char proposed[name_size] = "";
        t_pathid proposed_folder = 0;
        to_shown::getfolderpath(unsaved, proposed, &proposed_folder);
        EXPECT_EQ(full_name_in(proposed_folder, proposed), place);
    }
}

TEST_F(ProjectFolder, TakesAlongAnInstrumentThatComesBackByUndo)
{
    write({ { "Song/main.kivpat", patcher_needing({}, { "voice" }) }, { "Song/voice.kivpat", patcher_needing({}) } });
    auto* x = open(R"("autoorganize": 0, )" + contents_of({ "*main.kivpat", "voice.kivpat" }));
    auto* main = static_cast<t_jpatcher*>(x->find_item("main.kivpat")->open_patcher);
    auto voice = [&] { return static_cast<t_jpatcher*>(object_of(main->boxes()[0])); };
    text_saved_as(voice(), voice()->filepath);
    t_atom id = as_atom(main->boxes()[0]->id);
    object_method_typed(controller_of(main), gensym("removeobjects"), 1, &id, nullptr);
    ASSERT_TRUE(main->boxes().empty());
    EXPECT_TRUE(x->organize(Organizing::ITEMS));
    controller_of(main)->undo();
    settle();
    EXPECT_EQ(voice()->savefilepath->name, in_tree("Song/patchers/voice.kivpat"));
}

TEST_F(ProjectFolder, GoesOnInAnItemsLocalCopyAndOthersDoNot)
{
    write({ { "shared/stimme.kivpat", patcher_needing({}) },
        { "Song/main.kivpat", patcher_needing({}, { "stimme", "stimme", "stimme" }) },
        { "Other/main.kivpat", patcher_needing({}, { "stimme" }) } });
    auto* x = open(R"("autoorganize": 0, )" + contents_of({ "*main.kivpat", "~stimme.kivpat" }));
    auto* other = static_cast<t_jpatcher*>(onecopy_fileload("main.kivpat", tree.path("Other")));
    auto stimme_in = [](t_object* p, size_t i = 0) {
        return static_cast<t_jpatcher*>(object_of(static_cast<t_jpatcher*>(p)->boxes()[i]));
    };
    auto stimme = [&](size_t i) { return stimme_in(x->find_item("main.kivpat")->open_patcher, i); };
    auto* elsewhere = gensym(in_tree("Other/main.kivpat").c_str());
    text_saved_as(stimme(0), stimme(0)->filepath);
    text_saved_as(stimme(1), stimme(1)->filepath, false);
    text_saved_as(stimme(2), elsewhere);
    jed_openfile("stimme.kivpat", tree.path("shared"));
    posted();
    x->make_local_copy(x->find_item("stimme.kivpat"));
    EXPECT_EQ(posted(),
        Lines {
            R"(project: when it is opened again, the copy of stimme.kivpat counts only if Song.kivproj lists it with "local": 1)" });
    EXPECT_EQ(all_texts()[0]->full_name()->name, in_tree("Song/patchers/stimme.kivpat"));
    auto* own = gensym(in_tree("Song/patchers/stimme.kivpat").c_str());
    for (size_t i : { 0, 1, 2 }) {
        EXPECT_EQ(stimme(i)->filepath, own);
        EXPECT_EQ(stimme(i)->savefilepath, i == 2 ? elsewhere : own);
        EXPECT_EQ(has_changed_file(stimme(i)), i == 1) << "the copy has what was typed, too";
    }
    EXPECT_EQ(stimme_in(other)->filepath->name, in_tree("shared/stimme.kivpat"));
}

TEST_F(ProjectFolder, KeepsWhatCannotBeCopiedOrMoved)
{
    write({ { "shared/loop.wav", long_sound }, { "Song/media/loop.wav", "own loop" }, { "library/big.wav", long_sound + 'b' },
        { "Song/library", "-> ../library" }, { "Song/unused.txt", "unused" }, { "Song/_DeletedItems", "-> ../library" } });
    auto* x = open(contents_of({ "~loop.wav", "big.wav" }));
    auto before = project_files();
    rlimit usual;
    getrlimit(RLIMIT_FSIZE, &usual);
    rlimit small { 4096, usual.rlim_max };
    auto usual_handler = std::signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    bool is_done = x->consolidate(Consolidation::LOCAL);
    x->make_local_copy(x->find_item("loop.wav"));
    setrlimit(RLIMIT_FSIZE, &usual);
    std::signal(SIGXFSZ, usual_handler);

    EXPECT_FALSE(is_done);
    EXPECT_EQ(project_files(), before);
    EXPECT_EQ(items(x), (Lines { "media/loop.wav global", "media/big.wav" }));
    EXPECT_EQ(posted(),
        (Lines { "project: "
                + in_tree("shared/loop.wav stays where it is, as it can't be copied to the folder media (File too large)"),
            "project: "
                + in_tree("library/big.wav stays where it is, as it can't be copied to the folder media (File too large)"),
            "project: loop.wav can't be copied to the folder media of the project Song (File too large)" }));

    // Now there is room, but not for what would be set aside.
    EXPECT_FALSE(x->consolidate(Consolidation::LOCAL));
    before["media/big.wav"] = long_sound + 'b';
    EXPECT_EQ(project_files(), before);
    auto lines = posted();
    EXPECT_TRUE(std::ranges::count(
        lines, "project: " + in_tree("Song/unused.txt stays where it is, as it can't be moved to _DeletedItems (File exists)")));
}

TEST_F(ProjectFolder, GetsFilesOfItsOwnInPlaceOfLinks)
{
    write({ { "Song/media", "-> ../library" }, { "library/a.wav", "a" }, { "Song/data/b.txt", "-> ../../library/real.txt" },
        { "library/real.txt", "b" } });
    EXPECT_TRUE(open(contents_of({ "a.wav", "b.txt" }))->consolidate(Consolidation::LOCAL));
    EXPECT_EQ(project_files(),
        (Files { { "media/a.wav", "a" }, { "data/b.txt", "b" }, { "_DeletedItems/media", "-> library" },
            { "_DeletedItems/data/b.txt", "-> library/real.txt" } }));
}

TEST_F(ProjectFolder, LeavesAloneWhatIsMountedInIt)
{
    if (unshare(CLONE_NEWNS) != 0 || mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0)
        GTEST_SKIP() << "mounting is not permitted";
    write({ { "Song/media/only.wav", "only" }, { "Song/media/both.wav", "both" }, { "library/both.wav", "both" },
        { "library/needed.wav", "needed" }, { "Song/texts/a.txt", "a" } });
    const Files mounted { { "Song/sounds", "Song/media" }, { "Song/library", "library" }, { "Song/data", "Song/texts" } };
    for (auto& [place, source] : mounted) {
        fs::create_directory(in_tree(place));
        EXPECT_EQ(mount(in_tree(source).c_str(), in_tree(place).c_str(), nullptr, MS_BIND, nullptr), 0);
    }
    auto* x = open(contents_of({ "only.wav", "both.wav", "needed.wav" }));
    EXPECT_FALSE(x->organize(Organizing::ANY_FILE));
    EXPECT_TRUE(x->consolidate(Consolidation::LOCAL));
    for (auto& [place, source] : mounted)
        umount2(in_tree(place).c_str(), MNT_DETACH);
    EXPECT_EQ(project_files(),
        (Files { { "media/only.wav", "only" }, { "media/both.wav", "both" }, { "media/needed.wav", "needed" },
            { "_DeletedItems/texts/a.txt", "a" } }));
    EXPECT_EQ(posted(), Lines { "1 file was moved to " + in_tree("Song/_DeletedItems") });
}

TEST_F(ProjectFolder, IsTheOneOfItsDocumentAndNotOfALinkToThat)
{
    tree.write("Song/Song.kivproj", "{}");
    write({ { "Song/a.wav", "a" }, { "Music/Album/b.wav", "b" }, { "Music/Song.kivproj", "-> ../Song/Song.kivproj" } });
    auto* x = project_open("Song.kivproj", tree.path("Music"));
    EXPECT_TRUE(x->organize(Organizing::ANY_FILE));
    EXPECT_EQ(project_files(), (Files { { "media/a.wav", "a" } }));
    EXPECT_EQ(project_open("Song.kivproj", tree.path("Song")), x);
}

TEST_F(ProjectFolder, KeepsTheVersionsThatAreReplaced)
{
    write({ { "shared/a.txt", "global a" }, { "far/b.txt", "far b" }, { "Song/data/b.txt", "own b" } });
    auto* x =
        open(R"("contents": {"data": {"a.txt": {}, "b.txt": {"local": 1, "singleton": {"projectrelativepath": "../far"}}}})");
    auto* a = x->find_item("a.txt");
    x->switch_scope(a);
    EXPECT_EQ(found(x, "a.txt"), "Song/data/a.txt");
    tree.write("Song/data/a.txt", "edited a");
    x->switch_scope(a);
    EXPECT_EQ(found(x, "a.txt"), "shared/a.txt");
    x->switch_scope(a);
    EXPECT_EQ(tree.read(found(x, "a.txt")), "edited a");
    x->switch_scope(a);
    x->make_local_copy(a);
    x->make_local_copy(x->find_item("b.txt"));
    EXPECT_EQ(project_files(),
        (Files { { "data/a.txt", "global a" }, { "data/b.txt", "far b" }, { "_DeletedItems/data/a.txt", "edited a" },
            { "_DeletedItems/data/b.txt", "own b" } }));
    EXPECT_EQ(items(x), (Lines { "data/a.txt", "data/b.txt" }));
}

TEST_F(ProjectFolder, TakesCopiesFromADependencyList)
{
    write({ { "shared/new.wav", "new" }, { "shared/old.txt", "global" }, { "shared/ignored.js", "js" },
        { "Song/data/OLD.txt", "own" } });
    auto* x = open(contents_of(Lines {}));
    auto shared = std::to_string(tree.path("shared"));
    for (auto& [message, arguments] :
        Files { { "addfilename", "0 new" }, { "addfile", "0 old.txt " + shared }, { "addfiletype", "1 ignored.js " + shared } })
        object_method_parse(x, gensym(message.c_str()), arguments.c_str(), nullptr);
    object_method_parse(x, gensym("addfile"), ("0 ../shared/new.wav " + shared).c_str(), nullptr);
    EXPECT_EQ(project_files(), (Files { { "media/new.wav", "new" }, { "data/OLD.txt", "own" } }));
    EXPECT_EQ(posted(), Lines { "project: error adding dataspec for ../shared/new.wav (invalid data type)" });
}

TEST_F(ProjectFolder, IsLeftAloneWhenItHoldsTheUsersOtherFiles)
{
    tree.write("config/user-dirs.dirs",
        "XDG_DESKTOP_DIR=\"$HOME/Tisch\"\nXDG_DOWNLOAD_DIR=\"$HOME/Geholt\"\nXDG_MUSIC_DIR=\"$HOME/Musik\"\n"
        "XDG_TEMPLATES_DIR=\"$HOME/\"\n");
    std::string usual_settings = std::getenv("XDG_CONFIG_HOME");
    setenv("XDG_CONFIG_HOME", in_tree("config").c_str(), 1);
    fs::create_directory_symlink("home/Documents", in_tree("papers"));
    struct {
        std::string folder;
        bool opens;
    } const cases[] { { "home", false }, { "far/Desktop", false }, { "home/Tisch", false }, { "home/Geholt", true },
        { "home/Documents", true }, { "home/Musik", true }, { "home/Pictures", true }, { "papers", true }, { ".", true } };
    for (auto& [folder, opens] : cases) {
        write({ { folder + "/inner/a.wav", "a" } });
        auto* x = open(R"("autoorganize": 1, )" + contents_of({ "a.wav" }), folder);
        ASSERT_EQ(x != nullptr, opens) << folder;
        EXPECT_EQ(posted().size(), opens ? 1u : 2u) << folder;
        if (x) {
            EXPECT_FALSE(x->consolidate(Consolidation::LOCAL));
            EXPECT_EQ(posted().size(), 1u);
            object_free(x);
        }
        project_files();
    }
    setenv("XDG_CONFIG_HOME", usual_settings.c_str(), 1);
}

// Whoever sent it knows what the user's files are called.
TEST_F(ProjectFolder, IsNotTidiedByADocumentThatLiesAmongOtherFiles)
{
    struct {
        std::string projects, folder;
        bool is_projects;
    } const cases[] { { "home/Documents", "home/Documents/Projects/Song", true },
        { "home/Documents", "home/Documents/Song", false }, { "home/Documents", "home/Pictures/2024", false },
        { "home/Pictures", "home/Pictures/Projects/2024", false } };
    for (auto& [projects, folder, is_projects] : cases) {
        SCOPED_TRACE(folder);
        project_getdevicesfolder(in_tree(projects).c_str(), DefaultFolder::PROJECTS);
        write({ { folder + "/cover.png", "c" }, { folder + "/day 1/cover.png", "c" }, { folder + "/day 1/sea.png", "s" } });
        auto* x = open(R"("autoorganize": 1, )" + contents_of({ "cover.png", "sea.png" }), folder);
        ASSERT_TRUE(x);
        EXPECT_EQ(fs::exists(in_tree(folder + "/media/sea.png")), is_projects);
        EXPECT_TRUE(fs::exists(in_tree(folder + "/day 1/cover.png")));
        auto lines = posted();
        EXPECT_EQ(
            std::ranges::count_if(lines, [](auto& line) { return line.find("Keep Project Folder Organized") != line.npos; }),
            !is_projects);
        auto* document = x->serialize();
        EXPECT_EQ(number_in(document, gensym("autoorganize")), 1);
        object_free(document);
        object_attr_setlong(x, gensym("autoorganize"), 1);      // by the user
        EXPECT_TRUE(fs::exists(in_tree(folder + "/media/sea.png")));
        object_free(x);
    }
}

}
