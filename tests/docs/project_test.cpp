// Projects: their documents, items, dependencies and lookups, and how long they live.
#include <gtest/gtest.h>
#include <kiv/convenience.h>
#include <kiv/memory.h>

#include <array>
#include <atomic>
#include <filesystem>
#include <string>
#include <thread>
#include <utility>

#include "app/loading/loader.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "docs/project_files/consolidation.h"
#include "docs/project_files/document_values.h"
#include "docs/project_files/relative_path.h"
#include "docs/project_fixture.h"
#include "docs/projects/opening.h"
#include "docs/projects/project.h"
#include "files/hooks.h"
#include "files/search/asking.h"
#include "patcher/model/patcher.h"

namespace {

using Project = ProjectTest;
using kiv::file_type;

void send(t_project* x, const char* message, const std::string& arguments = "")
{
    t_atom answer;
    object_method_parse(x, gensym(message), arguments.c_str(), &answer);
}

TEST_F(Project, GivesItsPatchersTheirOwnAbstractions)
{
    tree.write("shared/singer.kivpat", patcher_needing({}, { "inlet", "int 0", "outlet" }));
    for (auto [folder, number] : { std::pair("One", "int 1"), std::pair("Two", "int 2") }) {
        tree.write(folder + std::string("/main.kivpat"), patcher_needing({}, { "loadbang", "singer", "print" }));
        tree.write(folder + std::string("/deep/down/singer.kivpat"), patcher_needing({}, { "inlet", number, "outlet" }));
    }
    tree.write("Two/openactions.txt", "kiv openfile two.by.name main;");
    auto* one = open_project(tree, contents_of({ "*main.kivpat" }), "One");
    tree.write("Two/Song.kivproj", "{" + contents_of({ "*main.kivpat" }) + "}");
    EXPECT_TRUE(open_file_bytype("song.KIVPROJ", tree.path("Two")));
    settle();
    EXPECT_EQ(posted(), (Lines { "1", "2", "2" }));
    EXPECT_EQ(project_open(in_tree("One/Song.kivproj").c_str(), 0), one);
    EXPECT_EQ(found(nullptr, "singer.kivpat"), "shared/singer.kivpat");

    // Later, too, a patcher works for its project, and forgets it when that ends.
    auto* by_name = gensym("two.by.name")->thing;
    auto* two = object_attr_getobj(by_name, sym::project);
    ASSERT_TRUE(is_project(two));
    auto* opened = static_cast<t_project*>(two)->find_item("main.kivpat")->open_patcher;
    EXPECT_EQ(found(static_cast<t_project*>(static_cast<void*>(by_name)), "singer.kivpat"), "Two/deep/down/singer.kivpat");
    object_free(opened);
    settle();
    EXPECT_FALSE(is_object(two));
    EXPECT_EQ(object_attr_getobj(by_name, sym::project), nullptr);
    object_free(by_name);

    send(one, "reloadproject");
    settle();
    EXPECT_EQ(posted(), Lines { "1" });
    object_free(project_open("Song.kivproj", tree.path("One")));
}

TEST_F(Project, SaysWhyItOpensNoPatcherAndIsReadAgain)
{
    tree.write("Other/gone.kivpat", patcher_needing({}));
    open(contents_of({ "*gone.kivpat" }), "Other");
    for (auto [folder, item, reason] : { std::array { "One", "main.kivpat", R"(none of its patchers is marked "toplevel".)" },
             { "Two", "*gone.kivpat", "its patcher gone.kivpat can't be found." } }) {
        tree.write(folder + std::string("/main.kivpat"), patcher_needing({}));
        tree.write(folder + std::string("/Song.kivproj"), "{" + contents_of({ item }) + "}");
        open_file_bytype("Song.kivproj", tree.path(folder));
        settle();
        EXPECT_EQ(posted(), Lines { std::string("The project 'Song' opens no patcher: ") + reason });
    }
    tree.write("Two/gone.kivpat", patcher_needing({}, { "loadbang", "int 5", "print" }));
    open_file_bytype("Song.kivproj", tree.path("Two"));
    settle();
    EXPECT_EQ(posted(), Lines { "5" });
}

TEST_F(Project, LooksAmongItsItemsThenInItsFoldersThenEverywhere)
{
    for (auto* file : { "Song/a/both.txt", "shared/both.txt", "Song/global.txt", "shared/global.txt", "shared/only.txt",
             "Song/pinned.txt", "far/pinned.txt", "Song/duplicates_1/old.txt", "Song/_DeletedItems/old.txt", "Song/take.aif",
             "shared/take.wav", "library/linked.txt", "shared/sub/both.txt", "Song/at 10:30.txt", "last/beside.txt" })
        tree.write(file, "x");
    std::filesystem::create_directory_symlink("../library", in_tree("Song/library"));
    std::filesystem::create_directory_symlink("..", in_tree("Song/a/back"));
    auto* x = open(R"("contents": {"data": {"global.txt": {}, "pinned.txt": {"local": 1, "singleton": {
        "bootpath": "C:/gone/far", "projectrelativepath": "../far"}}}})");
    path_setdefault(tree.path("last"));
    constexpr uint32_t text[] { file_type("TEXT") }, sound[] { file_type("WAVE"), file_type("AIFF") };
    struct {
        const char *name, *file;
        Types types = {};
    } const cases[] {
        { "BOTH.txt", "Song/a/both.txt" },
        { "both", "Song/a/both.txt", text },
        { "both.txt", "", sound },
        { "global.txt", "shared/global.txt" },
        { "only.txt", "shared/only.txt" },
        { "pinned", "far/pinned.txt", text },
        { "old.txt", "" },
        { "take.wav", "Song/take.aif", sound },
        { "linked.txt", "Song/library/linked.txt" },
        { "sub/both.txt", "shared/sub/both.txt" },
        { "nowhere/both.txt", "Song/a/both.txt" },
        { "at 10:30.txt", "Song/at 10:30.txt" },
        { "beside.txt", "" },
    };
    for (auto& c : cases)
        EXPECT_EQ(found(x, c.name, c.types), c.file) << c.name;
    EXPECT_EQ(path_getdefault(), tree.path("last"));
    EXPECT_EQ(project_locatefile_extended(x->files(), "both.txt", {}, ProjectScope::GLOBAL)->path, tree.path("shared"));
    EXPECT_EQ(project_locatefile_extended(x->files(), "global.txt", {}, ProjectScope::LOCAL)->path, tree.path("Song"));
    EXPECT_EQ(project_locatefile_extended(x->files(), "global.txt", sound, ProjectScope::LOCAL, PROJECT_LOOKUP_ITEM_FIRST)->path,
        tree.path("shared"));
    std::filesystem::remove(in_tree("far/pinned.txt"));
    EXPECT_EQ(found(x, "pinned.txt"), "Song/pinned.txt");
}

TEST_F(Project, AnswersForItsOwnFolderAndOtherPatchersBringTheirFiles)
{
    for (auto* file : { "Song/data/kit.txt", "Song/patchers/kit.txt", "library/kit.txt" })
        tree.write(file, "x");
    auto* x = open(contents_of({}));
    auto expect_files = [&](const char* folder, const char* known, const char* made) {
        auto* p = patcher_in(x, folder);
        EXPECT_EQ(found(p, "kit.txt"), known + std::string("/kit.txt"));
        EventContext context(EVENTCONTEXT_UNKNOWN, p);
        EXPECT_EQ(folder_for("kit.txt"), tree.path(known)) << "What is written must be read again";
        EXPECT_EQ(folder_for("new.txt"), tree.path(made));
        object_free(p);
    };
    expect_files("Song/patchers", "Song/data", "Song/patchers");
    expect_files("library", "library", "library");
}

TEST_F(Project, AnswersThePatchersInItsFolderAlsoWhenItIsntOpen)
{
    for (auto* file : { "Song/data/sorted.txt", "Song/other/presets/one.txt", "Song/a/both.txt", "Song/b/both.txt",
             "far/entry.txt", "far/pinned.txt", "Song/a/pinned.txt", "Song/a/global.txt", "shared/global.txt",
             "home/Documents/a/both.txt", "home/Documents/b/both.txt", "home/Documents/Stray.kivproj" })
        tree.write(file, "{}");
    auto document =
        R"("contents": {"data": {"global.txt": {}, "pinned.txt": {"local": 1, "singleton": {"projectrelativepath": "../far"}}}},
        "searchpath": {"0": {"projectrelativepath": "../far", "enabled": 1}})";
    tree.write("Song/Song.kivproj", std::string("{") + document + "}");
    auto* p = patcher_in(nullptr, "Song/b");
    auto expect_files = [&] {
        EXPECT_EQ(found(p, "sorted.txt"), "Song/data/sorted.txt");
        EXPECT_EQ(found(p, "both.txt"), "Song/b/both.txt") << "It lies beside the patcher";
        EXPECT_EQ(found(p, "entry.txt"), "far/entry.txt");
        EXPECT_EQ(found(p, "pinned.txt"), "far/pinned.txt");
        EXPECT_EQ(found(p, "global.txt"), "shared/global.txt");
        EXPECT_EQ(found(p, "other/presets/one.txt"), "Song/other/presets/one.txt");
        EventContext context(EVENTCONTEXT_UNKNOWN, p);
        EXPECT_EQ(folder_for("other/presets/one.txt"), tree.path("Song"));
        EXPECT_EQ(folder_for("entry.txt"), tree.path("Song/b")) << "Nothing is written outside of the project's folder";
    };
    expect_files();
    auto* x = open(document);
    expect_files();
    object_free(x);
    tree.write("Song/Song.kivproj", "{}");
    EXPECT_EQ(found(p, "pinned.txt"), "Song/a/pinned.txt") << "The document has changed";
    std::filesystem::remove(in_tree("Song/Song.kivproj"));
    EXPECT_EQ(found(p, "sorted.txt"), "") << "There is no project any more";
    object_free(p);

    p = patcher_in(nullptr, "home/Documents/b");
    EXPECT_EQ(found(p, "both.txt"), "home/Documents/b/both.txt");
    std::filesystem::remove(in_tree("home/Documents/b/both.txt"));
    EXPECT_EQ(found(p, "both.txt"), "") << "A document among the user's others makes no project of them";
    object_free(p);
}

TEST_F(Project, AnswersOtherThreadsWhileItChanges)
{
    tree.write("Song/a.txt", "x");
    auto* x = open(contents_of({}));
    std::atomic<bool> is_over = false;
    std::atomic<int> lookups = 0;
    std::thread other([&] {
        for (; !is_over; ++lookups)
            EXPECT_EQ(found(x, "a.txt"), "Song/a.txt");
    });
    for (int i = 0; i < 50 || lookups < 50; ++i) {
        x->add_file("a.txt", tree.path("Song"));
        send(x, "addsearchpath", in_tree("shared"));
        x->remove_item(x->find_item("a.txt"));
    }
    is_over = true;
    other.join();
}

TEST_F(Project, AnswersOtherThreadsWhileItOpensAndCloses)
{
    tree.write("Song/data/a.txt", "x");
    tree.write("Song/Song.kivproj", "{" + contents_of({ "a.txt" }) + "}");
    auto* p = patcher_in(nullptr, "Song/patchers");
    std::atomic<bool> is_over = false;
    std::atomic<int> lookups = 0;
    std::thread other([&] {
        for (; !is_over; ++lookups)
            EXPECT_EQ(found(p, "a.txt"), "Song/data/a.txt");
    });
    for (int i = 0; i < 50 || lookups < 50; ++i)
        object_free(project_open("Song.kivproj", tree.path("Song")));
    is_over = true;
    other.join();
    object_free(p);
}

TEST_F(Project, ReadsWhatItHasWritten)
{
    for (auto* file : { "Song/a.kivpat", "far/Grüße.wav", "shared/g.txt", "lib/inner/l.js" })
        tree.write(file, patcher_needing({}));
    auto* x = open(R"("creationdate": -400000000, "modificationdate": 3894967296, "viewrect": [1, 2, 3, 4], "autolocalize": 0,
        "detailsvisible": 7, "version": 2, "searchpath": {"0": {"bootpath": "/no/such/folder", "enabled": 1},
        "1": {"projectrelativepath": "../lib", "label": "mine", "recursive": 1, "enabled": 1}, "2": {"path": ")"
        + in_tree("far")
        + R"("}}, "contents": {"Code": {"l.js": {}, "gone.png": {"kind": "imagefile", "local": 1}}, "widgets": {}})");
    EXPECT_EQ(
        posted(), (Lines { "project Song created with a newer version of Kiv", "invalid category widgets in project Song" }));
    EXPECT_EQ(systime_datetoseconds(&x->creation_date), 3894967296u);
    EXPECT_EQ(systime_datetoseconds(&x->modification_date), 3894967296u);
    x->add_file("a.kivpat", tree.path("Song"));
    x->add_file("Grüße.wav", tree.path("far"));
    x->add_file("g.txt", tree.path("shared"));
    EXPECT_EQ(items(x),
        (Lines {
            "patchers/a.kivpat top", "media/gone.png missing", "media/Grüße.wav", "code/l.js mismatch", "data/g.txt global" }));

    // The project and its neighbours move to where no full name holds.
    OwnedDictionary written(x->serialize());
    dictionary_write(written.get(), "Song.kivproj", tree.path("Song"));
    object_free(x);
    std::filesystem::create_directory(in_tree("moved"));
    for (std::string folder : { "Song", "far", "lib" })
        std::filesystem::rename(in_tree(folder), in_tree("moved/" + folder));
    x = project_new(gensym("Song"), tree.path("moved/Song"), ProjectUse::COPY);
    EXPECT_EQ(items(x),
        (Lines { "patchers/a.kivpat top", "media/gone.png missing", "media/Grüße.wav", "code/l.js", "data/g.txt global" }));
    EXPECT_EQ(found(x, "Gru\u0308ße.wav"), "moved/far/Grüße.wav");
    EXPECT_EQ(systime_datetoseconds(&x->creation_date), 3894967296u);
    EXPECT_EQ(x->view_rect.height, 4);
    EXPECT_EQ(x->detailsvisible, 1);
    send(x, "listsearchpath");
    EXPECT_EQ(posted(),
        (Lines { "0: " + in_tree("moved/Song (e: 1, r: 1)"), "1: " + in_tree("moved/lib (e: 1, r: 1)"),
            "2: " + in_tree("moved/far (e: 0, r: 0)") }));
    object_free(x);
}

TEST_F(Project, MovesNothingForABadDocument)
{
    auto refused = [](std::string name) { return "project: error adding dataspec for " + name + " (invalid data type)"; };
    struct {
        const char* keys;
        Lines lines, items;
    } const cases[] {
        { R"("autoorganize": 1, "name": "Other")",
            { "wrong name", "Song.kivproj names its project 'Other'. Give the file that name, or write its own into it." }, {} },
        { R"("autoorganize": 1, "contents": {)", { "project: can't read Song.kivproj" }, {} },
        { R"("autoorganize": {}, "searchpath": [1], "viewrect": "x", "contents": {"data": 3, "media": {"a.wav": 4}})", {},
            { "media/a.wav mismatch" } },
        { R"("contents": {"data": {"../x.txt": {}, "..": {}, "": {}, "c.kvf": {"kind": "collective"}, "p.kivpat": {}}})",
            { refused("../x.txt"), refused(".."), refused(""), refused("c.kvf"), refused("../../y.txt") },
            { "patchers/p.kivpat mismatch" } },
    };
    auto* nothing_listed = "The project 'Song' lists no file that can be found, so its folder stays as it is.";
    tree.write("Song/a.wav", "x");
    tree.write("Song/p.kivpat", patcher_needing({ "../../y.txt" }));
    for (auto& c : cases) {
        auto* x = open(c.keys);
        EXPECT_EQ(posted(), c.lines);
        EXPECT_EQ(items(x), c.items);
        EXPECT_TRUE(!c.items.empty() || !x->consolidate(Consolidation::LOCAL));
        EXPECT_EQ(posted(), c.items.empty() ? Lines { nothing_listed } : Lines());
        EXPECT_EQ(tree.read("Song/a.wav"), "x");
        object_free(x);
    }
}

TEST_F(Project, KnowsTheWayFromOneFolderToAnother)
{
    tree.write("proj/media/a.wav", "");
    tree.write("project/a.wav", "");
    for (auto [target, way] : { std::pair("proj", "."), { "proj/media", "./media" }, { "proj/media/a.wav", "./media/a.wav" },
             { "project", "../project" }, { "", ".." } }) {
        char result[name_size], name[name_size];
        t_pathid path = 0;
        EXPECT_EQ(project_relativepath(in_tree("proj").c_str(), in_tree(target).c_str(), result), 0);
        EXPECT_STREQ(result, way);
        EXPECT_EQ(project_resolverelativepath(way, tree.path("proj"), name, &path), 0);
        EXPECT_EQ(path, tree.path(target)) << way;
    }
    char result[name_size];
    EXPECT_EQ(project_relativepath("C:/a/", "D:\\b", result), -1);
    EXPECT_STREQ(result, "D:/b");
}

TEST_F(Project, ListsDependenciesWhileSomethingLeadsToThem)
{
    tree.write("Song/main.kivpat", patcher_needing({ "b.kivpat", "main.kivpat", "b.kivpat", "gone.wav" }));
    tree.write("Song/b.kivpat", patcher_needing({ "c" }));
    tree.write("shared/c.kivpat", patcher_needing({ "b" }));
    tree.write("Song/second.kivpat", patcher_needing({ "c.kivpat" }));
    auto* x = open(contents_of({ "main.kivpat", "second.kivpat" }));
    Lines all { "patchers/main.kivpat", "patchers/b.kivpat implicit", "patchers/c.kivpat implicit global",
        "patchers/second.kivpat", "other/gone.wav implicit missing" };
    EXPECT_EQ(items(x), all);
    x->update_dependencies(x->find_item("main.kivpat"));
    EXPECT_EQ(items(x), all);
    EXPECT_EQ(x->find_item("b.kivpat")->parents.size(), 2u);

    object_attr_setlong(x, gensym("showdependencies"), 0);
    EXPECT_EQ(items(x), (Lines { "patchers/main.kivpat", "patchers/second.kivpat" }));
    object_attr_setlong(x, gensym("showdependencies"), 1);
    auto& window = ProjectViewWindow::of(x);
    window.keep_selection(x->find_item("b.kivpat"));
    x->remove_item(x->find_item("main.kivpat"));
    EXPECT_EQ(items(x), (Lines { "patchers/second.kivpat", "patchers/b.kivpat implicit", "patchers/c.kivpat implicit global" }));

    tree.write("Song/second.kivpat", patcher_needing({}));
    EXPECT_TRUE(is_noticed([&] { return items(x) == Lines { "patchers/second.kivpat" }; }));
    EXPECT_FALSE(window.keeps_selection());
}

TEST_F(Project, FollowsALongChainOfPatchers)
{
    constexpr size_t length = 3000;
    for (size_t i = 0; i < length; ++i)
        tree.write("Song/" + std::to_string(i) + ".kivpat", patcher_needing({ std::to_string((i + 1) % length) + ".kivpat" }));
    auto* x = open(contents_of({ "0.kivpat" }));
    EXPECT_EQ(x->items().all().size(), length);
    x->remove_item(x->find_item("0.kivpat"));
    EXPECT_EQ(items(x), Lines {});
}

TEST_F(Project, AddsEachNameOnce)
{
    for (auto* file :
        { "far/a.kivpat", "far/inner/A.KIVPAT", "far/inner/b.kivpat", "far/c.kvf", "far/song.mid", "later/late.wav" })
        tree.write(file, patcher_needing({}));
    std::filesystem::create_directory_symlink("..", in_tree("far/inner/back"));
    std::filesystem::create_directory_symlink("/", in_tree("far/inner/all"));
    auto* x = open(contents_of({ "late.wav" }));
    EXPECT_EQ(object_method(x, gensym("addfolder"), tree.path("far")), 0);
    EXPECT_EQ(int32_t(object_method(x, gensym("add"), "nothing.wav", tree.path("far"))), -1);
    for (auto* flag : { "autolocalize", "autoorganize" })
        object_attr_setlong(x, gensym(flag), 1);
    EXPECT_EQ(object_method(x, gensym("add"), "late.wav", tree.path("later")), 0);
    EXPECT_EQ(items(x), (Lines { "patchers/a.kivpat top", "patchers/b.kivpat", "media/late.wav", "other/song.mid" }));
    EXPECT_EQ(found(x, "late.wav"), "Song/media/late.wav");
    EXPECT_EQ(found(x, "b.kivpat"), "far/inner/b.kivpat");

    auto usual_hooks = file_hooks;
    file_hooks.ask_for_file = [](const FileQuestion& question, std::string& choice) {
        choice = question.folder + '/' + question.name.substr(0, question.name.rfind('.'));
        return true;
    };
    send(x, "addnewfile");
    file_hooks = usual_hooks;
    auto* made = x->find_item("New File.kivpat");
    ASSERT_TRUE(made && made->open_patcher);
    EXPECT_EQ(object_attr_getsym(made->open_patcher, sym::filepath)->name, in_tree("Song/patchers/New File.kivpat"));
    EXPECT_FALSE(object_attr_getchar(made->open_patcher, sym::locked)) << "nobody could fill it";
    EXPECT_TRUE(x->close_item(made));
    EXPECT_EQ(posted(), Lines { "1 file was moved to " + in_tree("Song/patchers") });
}

struct Listener : kiv::Object {
    void notify(t_symbol*, t_symbol* message, void*, t_projectitemdescription* item)
    {
        if (message == gensym("add") || message == gensym("delete") || message == gensym("modified"))
            heard.push_back(std::string(message->name) + ' ' + (item->path ? full_name_in(item->path, item->name) : item->name));
    }
    Lines heard;
};

TEST_F(Project, NotifiesItsListenersOfEachItem)
{
    kiv::Class<Listener>("project.listener", sym::nobox).raw<&Listener::notify>("notify");
    tree.write("Song/a.kivpat", patcher_needing({ "gone.wav" }));
    auto* x = open(contents_of({}));
    auto* listener = kiv::make<Listener>();
    object_attach_byptr(listener, x);
    x->add_file("a.kivpat", tree.path("Song"));
    object_method(x, sym::filechanged, "A.kivpat");
    object_free(x);
    auto a = in_tree("Song/a.kivpat");
    EXPECT_EQ(listener->heard, (Lines { "add " + a, "add gone.wav", "modified " + a, "delete " + a, "delete gone.wav" }));
    object_free(listener);
}

TEST_F(Project, FindsItsItemsAgainWhenItsSearchFoldersChange)
{
    tree.write("lib/inner/a.wav", "x");
    tree.write("other/b.txt", "x");
    auto* x = open(contents_of({ "a.wav" }));
    const Lines missing { "other/a.wav missing" }, lost { "media/a.wav missing" }, there { "media/a.wav" };
    struct {
        const char* message;
        std::string arguments;
        const Lines& items;
    } const steps[] {
        { "addsearchpath", in_tree("other/b.txt"), missing },
        { "addsearchpath", in_tree("lib 0 0"), missing },
        { "recursivesearchpath", "1 1", there },
        { "enablesearchpath", "1 0", lost },
        { "enablesearchpath", "1 1", there },
        { "removesearchpath", "0", there },
        { "removesearchpath", "1", lost },
    };
    for (auto& step : steps) {
        send(x, step.message, step.arguments);
        EXPECT_EQ(items(x), step.items) << step.message << ' ' << step.arguments;
    }

    // The window's edits count when it closes.
    send(x, "projectsearchpaths");
    auto folder = [this](const char* name) { return gensym(in_tree(name).c_str()); };
    object_method(x, gensym("pathslot_addslot"), 2, folder("other"), 1, sym::empty);
    object_method(x, gensym("pathslot_addslot"), 3, folder("shared"), 0, sym::empty);
    object_method(x, gensym("pathslot_setpath"), 2, folder("lib"));
    object_method(x, gensym("pathslot_setpath"), 2, folder("no such folder"));
    object_method(x, gensym("pathslot_removeslot"), 1);
    auto text = reinterpret_cast<t_handle>(object_method(x, gensym("pathslot_listpaths")));
    EXPECT_EQ(text->data, in_tree("Song\n") + in_tree("lib\n") + in_tree("lib/inner\n") + in_tree("shared\n"));
    sysmem_freehandle(text);
    EXPECT_EQ(items(x), lost);
    object_free(shown_patchers.back());
    EXPECT_EQ(items(x), there);
}

TEST_F(Project, KeepsItsDefaultFolderOnlyWhenSomethingLiesThere)
{
    auto set = [this](const char* name) {
        object_attr_setsym(sym::kiv->thing, gensym("defaultprojectsfolder"), gensym(in_tree(name).c_str()));
        return object_attr_getsym(sym::kiv->thing, gensym("defaultprojectsfolder"))->name + tree.name.size();
    };
    EXPECT_STREQ(set("shared/Kiv 6 Projects"), "/home/Documents/Kiv/Projects");
    EXPECT_STREQ(set("no/such/folder"), "/home/Documents/Kiv/Projects");
    EXPECT_FALSE(is_folder(in_tree("home/Documents/Kiv")));
    t_pathid made = project_defaultfolder(DefaultFolder::PROJECTS);
    EXPECT_EQ(full_name_in(made, ""), in_tree("home/Documents/Kiv/Projects"));
    EXPECT_STREQ(set("shared/anything"), "/shared/Projects");
    EXPECT_FALSE(is_folder(in_tree("home/Documents/Kiv/Projects")));

    // A document that lies right in it has no project folder.
    tree.write("shared/Projects/a.wav", "x");
    EXPECT_EQ(items(open(R"("autoorganize": 1, )" + contents_of({ "a.wav" }), "shared/Projects")), Lines {});
    EXPECT_EQ(tree.read("shared/Projects/a.wav"), "x");

    tree.write("home/Projects/.hidden", "x");
    EXPECT_STREQ(set("home/Projects"), "/home/Projects");
    project_shutdown();
    EXPECT_EQ(tree.read("home/Projects/.hidden"), "x");
}

}
