// A name means the same file for a patcher whatever else is open or going on: one of its song's, else of the library that it uses, else
// one in the search path.
#include <gtest/gtest.h>
#include <kiv/box.h>
#include <kiv/convenience.h>
#include <kiv/dictionary.h>
#include <kiv/loader.h>
#include <kiv/queue.h>

#include <sched.h>
#include <sys/mount.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <filesystem>
#include <iterator>
#include <map>
#include <random>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "app/lifecycle/waiting.h"
#include "core/atoms/atombuf.h"
#include "core/atoms/known_symbols.h"
#include "core/messages/dispatch.h"
#include "core/messages/working_for.h"
#include "core/object/object_range.h"
#include "docs/projects/project.h"
#include "docs/web/web_box.h"
#include "files/formats/collective.h"
#include "files/hooks.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "files/paths/places.h"
#include "files/search/search_path.h"
#include "patcher/box/box.h"
#include "patcher/box/to_box.h"
#include "patcher/model/patcher.h"
#include "support/collective_bytes.h"
#include "support/file_tree.h"
#include "support/support.h"
#include "system/events/event_context.h"
#include "system/events/main_queue.h"

namespace fs = std::filesystem;

namespace {

std::string written;      // what is written to the next name; empty: it is looked for
std::string answer;       // the folder in which the last one was found

void look_for(void*, t_symbol* name, int32_t, t_atom*)
{
    if (!written.empty()) {
        EXPECT_EQ(write_file(name->name, 0, written), 0);
        return;
    }
    char file[name_size];
    t_pathid path = 0;
    uint32_t type = 0;
    put_name(file, name->name);
    answer = locatefile_extended(file, &path, &type, nullptr, 0) == 0 ? full_name_in(path, "") : "";
}

void tell(t_object* x, const char* message, t_symbol* name)
{
    t_atom atom { .type = ATOM_SYMBOL, .s = name };
    typedmess(x, gensym(message), 1, &atom);
}

// Lies in no patcher, as what several boxes share under a name.
struct Shared : kiv::Object {
    void find(t_symbol* name) { look_for(this, name, 0, nullptr); }
    void find_later(t_symbol* name) { defer_low(this, look_for, name, 0, nullptr); }
    static inline t_object* only;
};

struct Finder : kiv::Object {
    static Finder* create() { return newest = kiv::make<Finder>(); }
    void find_next()      // a bare message, which doesn't say who asks
    {
        eventcontext_begin(EVENTCONTEXT_UNKNOWN, EVENTVARIANT_NONE, 0, this);
        look_for(this, next, 0, nullptr);
        eventcontext_end(0);
    }
    static inline t_symbol* next;
    static inline Finder* newest;
    void find(t_symbol* name) { look_for(this, name, 0, nullptr); }
    void ask(t_symbol* name) { tell(Shared::only, "find", name); }
    void ask_later(t_symbol* name) { tell(Shared::only, "later", name); }
    void set_file(kiv::Atoms atoms) { find(atom_getsym(atoms.data())); }
    t_symbol* m_file = sym::empty;
};

void set_up_classes()
{
    if (Shared::only)
        return;
    kiv::Class<Shared>("shared", sym::nobox).on<&Shared::find>("find").on<&Shared::find_later>("later");
    kiv::Class<Finder>("finder")
        .on<&Finder::find_next>("bang")
        .on<&Finder::find>("find")
        .on<&Finder::ask>("ask")
        .on<&Finder::ask_later>("asklater")
        .attribute<&Finder::m_file, &Finder::set_file>("file");
    Shared::only = kiv::make<Shared>();
}

std::string patcher(const std::vector<std::string>& abstractions = {})
{
    auto box = [](const std::string& text) { return R"({"box": {"kivclass": "newobj", "text": ")" + text + "\"}}"; };
    auto boxes = box("finder");
    for (auto& name : abstractions)
        boxes += ", " + box(name);
    return R"({"patcher": {"boxes": [)" + boxes + "]}}";
}

class WhichFile : public testing::Test {
public:
    WhichFile()
    {
        start_core();
        set_up_classes();
    }
    ~WhichFile() override
    {
        for (auto* p : documents)
            object_free(p);
        free_what_was_kept();      // while a dialog waited
        path_searchlist_remove(tree.path("library"), true);
        path_setdefault(path_application());
    }
    t_jpatcher* open(const std::string& folder)
    {
        documents.push_back(static_cast<t_jpatcher*>(fileload("song.kivpat", tree.path(folder))));
        return documents.back();
    }
    static t_object* object_named(t_jpatcher* p, const char* name)
    {
        for (auto* b : p->boxes())
            if (b->object && object_classname(b->object) == gensym(name))
                return b->object;
        return nullptr;
    }

    FileTree tree;
    std::vector<t_jpatcher*> documents;
};

// Whoever looks for files in the random test: a document, its own instrument, or the library's.
struct Seeker {
    t_object* finder;
    std::string document;              // its folder
    std::vector<std::string> own;      // the folders of the song, in the order in which they are asked
    std::vector<std::string> others;
};

class RandomSongs : public WhichFile {
public:
    const std::vector<std::string> names { "a.txt", "b.txt", "c.txt", "d.txt" },
        songs { "one", "two", "set/patchers", "album/patchers" };

    RandomSongs()
    {
        for (auto& song : songs) {      // each has an instrument of its own, and one from the library
            tree.write(song + "/song.kivpat", patcher({ "inner/instrument", "common" }));
            tree.write(song + "/inner/instrument.kivpat", patcher());
            m_folders.insert(m_folders.end(), { song, song + "/inner" });
        }
        tree.write("library/common/common.kivpat", patcher());
        tree.write("library/common/Common.kivproj", "{}");      // sorts its files, too
        for (std::string project : { "set", "album" }) {
            tree.write(project + "/Songs.kivproj", R"({"autoorganize": 0})");
            m_folders.insert(m_folders.end(), { project, project + "/data", project + "/zoo" });
        }
        for (auto& folder : m_folders)
            for (auto& name : names)
                if (below(2))
                    write(folder, name, folder);
        path_build(tree.path("library"), true);
    }
    ~RandomSongs() override
    {
        for (auto& [folder, project] : m_projects)
            object_free(project);
    }

    size_t below(size_t limit) { return m_random() % limit; }

    void write(const std::string& folder, const std::string& name, const std::string& text)
    {
        tree.write(folder + "/" + name, text);
        m_files[folder + "/" + name] = text;
    }

    void open_or_close()
    {
        if (documents.size() > 4 || (!documents.empty() && below(3) == 0)) {
            size_t place = below(documents.size());
            object_free(documents[place]);
            documents.erase(documents.begin() + ptrdiff_t(place));
        }
        if (documents.empty() || below(2)) {
            open(songs[below(songs.size())]);
        } else if (below(2)) {
            auto text = patcher({ "common" });
            documents.push_back(static_cast<t_jpatcher*>(lowload_jpatcher_frombuffer(text.data(), int32_t(text.size()))));
        } else if (auto& project = m_projects[below(2) ? "set" : "album"]; project) {
            object_free(std::exchange(project, nullptr));
        } else {
            project = project_open("Songs.kivproj", tree.path(&project == &m_projects["set"] ? "set" : "album"));
            project->window().show();
        }
    }

    Seeker any_seeker()
    {
        auto* p = documents[below(documents.size())];
        bool has_file = p->vol != 0;
        auto document = full_name_in(has_file ? t_pathid(p->vol) : path_getdefault(), "").substr(tree.name.size() + 1);
        Seeker seeker { nullptr, document, { document } };
        if (auto project = document.substr(0, document.find('/')); has_file && project != document)
            seeker.own = { project + "/data", document, project, document + "/inner", project + "/zoo" };
        size_t kind = below(3);
        for (auto* b : p->boxes()) {
            auto* inner = as_patcher(b->object);
            if (kind == 1 && inner && inner->filename == gensym("instrument.kivpat")) {
                p = inner;
                seeker.own.insert(seeker.own.begin(), document + "/inner");
                break;
            }
            if (kind == 2 && inner && inner->filename == gensym("common.kivpat")) {
                p = inner;
                seeker.others = { "library/common/data", "library/common" };
                if (!has_file)
                    seeker.own.clear();
                break;
            }
        }
        seeker.others.insert(seeker.others.end(), { "library", "library/common", "library/common/data" });
        if (!has_file)
            seeker.others.push_back(document);
        seeker.finder = object_named(p, "finder");
        return seeker;
    }

    std::string first_with(const std::vector<std::string>& folders, const std::string& name)
    {
        auto found = std::ranges::find_if(folders, [&](auto& folder) { return m_files.contains(folder + "/" + name); });
        return found == folders.end() ? "" : *found;
    }

    // Sends the name on one of many ways, from within any document's event context.
    void send(const Seeker& seeker, const std::string& name)
    {
        const char* message = std::array { "find", "ask", "asklater", "bang" }[below(4)];
        auto* other = documents[below(documents.size())];
        Finder::next = gensym(name.c_str());
        auto send = [&] {
            EventContext from_another(EVENTCONTEXT_UI, other);
            if (message == std::string("bang"))
                typedmess(seeker.finder, sym::bang, 0, nullptr);
            else
                tell(seeker.finder, message, Finder::next);
        };
        if (below(4) == 0)
            std::thread(send).join();
        else
            send();
        sched_servicequeue();
    }

    void expect_right_file(const Seeker& seeker, const std::string& name)
    {
        auto expected = first_with(seeker.own, name);
        if (expected.empty())
            expected = first_with(seeker.others, name);
        answer = "nothing was asked";
        send(seeker, name);
        ASSERT_EQ(answer, expected.empty() ? "" : tree.name + "/" + expected) << name << " for a patcher of " << seeker.document;
    }

    void expect_right_place(const Seeker& seeker, const std::string& name, const std::string& text)
    {
        auto folder = first_with(seeker.own, name);
        if (folder.empty())
            folder = seeker.document;
        m_files[folder + "/" + name] = text;
        written = text;
        send(seeker, name);
        written.clear();
        for (auto& [file, bytes] : m_files)
            ASSERT_EQ(tree.read(file), bytes) << file << " after writing " << name << " for a patcher of " << seeker.document;
    }

    void delete_any()
    {
        auto file = std::next(m_files.begin(), ptrdiff_t(below(m_files.size())));
        fs::remove(tree.name + "/" + file->first);
        m_files.erase(file);
    }

private:
    std::mt19937 m_random { 1 };
    std::vector<std::string> m_folders { "library", "library/common", "library/common/data" };
    std::map<std::string, std::string> m_files;
    std::map<std::string, t_project*> m_projects;
};

// What is written is read again, and nothing else changes.
TEST_F(RandomSongs, FindTheirOwnFilesWhateverElseIsOpen)
{
    for (int step = 0; step < 2000 && !HasFatalFailure(); ++step) {
        SCOPED_TRACE(step);
        if (documents.empty() || below(10) == 0)
            open_or_close();
        if (documents.empty())
            continue;
        auto seeker = any_seeker();
        auto& name = names[below(names.size())];
        if (below(8) == 0) {
            expect_right_place(seeker, name, "step " + std::to_string(step));
            delete_any();
        }
        expect_right_file(seeker, name);
    }
}

TEST_F(WhichFile, IsTheOneInTheCollectiveOfThePatcher)
{
    std::vector<Finder*> finders;
    std::vector<t_collective*> collectives;
    for (std::string song : { "one", "two" }) {
        tree.write(song + "/beside.txt", song);
        tree.write(song + "/song.collective",
            collective_bytes({ { "top.kivpat", "JSON", TOP_PATCHER, patcher() }, { "a.txt", "TEXT", PLAIN_FILE, song } }));
        collectives.push_back(xpcoll_open("song.collective", tree.path(song), 0, true, 0, nullptr));
        finders.push_back(Finder::newest);
        t_object* p = nullptr;
        object_obex_lookup(finders.back(), sym::hash_P, &p);
        documents.push_back(static_cast<t_jpatcher*>(p));
    }
    for (size_t i = 0; auto* song : { "one", "two" }) {
        auto* finder = finders[i++];
        tell(finder, "find", gensym("beside.txt"));
        EXPECT_EQ(answer, tree.name + "/" + song);
        char name[name_size] = "a.txt";
        t_pathid path = 0;
        EventContext context(EVENTCONTEXT_UNKNOWN, finder);
        std::string bytes;
        EXPECT_EQ(locatefile_extended(name, &path, nullptr, nullptr, 0), 0);
        EXPECT_EQ(read_file(name, path, bytes), 0);
        EXPECT_EQ(bytes, song);
    }
    for (auto* x : collectives)
        object_free(x);
}

// Where all sorts of files meet, there may be projects that the user never opened. A memory stick may be a project as a whole.
TEST_F(WhichFile, IsNoneOfAProjectThatAStrangerPutAmongTheUsersFiles)
{
    std::string usual_home = std::getenv("HOME");
    setenv("HOME", (tree.name + "/home").c_str(), 1);
    tree.write("library/a.txt", "");
    path_build(tree.path("library"), true);
    struct Case {
        std::string place, song;
        mode_t mode;
        bool has_project;
    };
    std::vector<Case> cases { { "home/Desktop", "Songs/New", 0755, false }, { "home/Desktop", "patchers", 0755, false },
        { "home/Downloads", "Song", 0755, false }, { "everybodys", "mine", 01777, false },
        { "everybodys", "patchers", 01777, false }, { "group", "Song", 0777, true } };
    fs::create_directory(tree.name + "/stick");
    bool may_mount = unshare(CLONE_NEWNS) == 0 && mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0
        && mount("tmpfs", (tree.name + "/stick").c_str(), "tmpfs", 0, nullptr) == 0;
    if (may_mount) {
        cases.push_back({ "stick", "Other", 0755, false });
        cases.push_back({ "stick", "patchers", 0755, true });
    }
    for (auto& c : cases) {
        tree.write(c.place + "/gift.kivproj", "");
        tree.write(c.place + "/a.txt", "");
        tree.write(c.place + "/" + c.song + "/song.kivpat", patcher());
        fs::permissions(tree.name + "/" + c.place, fs::perms(c.mode));
        tell(object_named(open(c.place + "/" + c.song), "finder"), "find", gensym("a.txt"));
        EXPECT_EQ(answer, tree.name + "/" + (c.has_project ? c.place : "library")) << c.place << " " << c.song;
    }
    if (may_mount)
        umount2((tree.name + "/stick").c_str(), MNT_DETACH);
    setenv("HOME", usual_home.c_str(), 1);
}

// So recordings go on when the patchers of a project were tidied into a folder of their own.
TEST_F(WhichFile, IsNewInTheSongsOwnFolderThatItsNameSays)
{
    tree.write("song/Song.kivproj", "{}");
    tree.write("song/patchers/song.kivpat", patcher({ "common" }));
    tree.write("song/takes/old.txt", "");
    tree.write("library/common.kivpat", patcher());
    path_build(tree.path("library"), true);
    auto* p = open("song/patchers");
    auto write = [&](t_object* finder, const char* name) {
        written = name;
        tell(finder, "find", gensym(name));
        written.clear();
    };
    write(object_named(p, "finder"), "takes/new.txt");
    EXPECT_EQ(tree.read("song/takes/new.txt"), "takes/new.txt");
    tree.write("song/patchers/takes/old.txt", "");
    write(Finder::newest, "takes/newer.txt");      // of the library's patcher
    EXPECT_EQ(tree.read("song/patchers/takes/newer.txt"), "takes/newer.txt");
}

// The inspector, a preset or a script sets it for the document around, or for another one.
TEST_F(WhichFile, IsTheOneBesideTheBoxWhoseAttributeNamesIt)
{
    for (std::string song : { "one", "two" }) {
        tree.write(song + "/song.kivpat", patcher({ "inner/instrument" }));
        tree.write(song + "/inner/instrument.kivpat", patcher());
        for (std::string folder : { song, song + "/inner" })
            tree.write(folder + "/a.txt", "");
    }
    auto* one = open("one");
    auto* inner = Finder::newest;
    auto* two = open("two");
    for (auto* document : { one, two }) {
        EventContext context(EVENTCONTEXT_UI, document);
        object_attr_setsym(inner, gensym("file"), gensym("a.txt"));
        EXPECT_EQ(answer, tree.name + "/one/inner");
    }
}

// A page that was named from the patcher's folder moves with its document. One that was given by its whole address stays that one,
// also in a copy that is pasted into another song.
// A box of another song may have set the message off.
TEST_F(WhichFile, IsTheOneBesideTheMessageThatNamesIt)
{
    for (auto* folder : { "one", "two" }) {
        tree.write(std::string(folder) + "/song.kivpat", patcher());
        tree.write(std::string(folder) + "/part.txt", "");
    }
    auto *here = object_named(open("one"), "finder"), *elsewhere = object_named(open("two"), "finder");
    Binding shared(gensym("shared"), Shared::only);
    t_atombuf* message = nullptr;
    atombuf_parsetext(&message, "; shared find part.txt", 0);
    WorkingFor other_song(elsewhere);
    atombuf_eval(message, 0, nullptr, outlet_new(here, nullptr));
    EXPECT_EQ(answer, full_name_in(tree.path("one"), ""));
    atombuf_free(message);
}

TEST_F(WhichFile, IsSavedAsItWasNamed)
{
    for (auto* page :
        { "one/pages/page 1.html", "one/pages/next.html", "library/help.html", "one/start 1.html", "elsewhere/start 1.html" })
        tree.write(page, "");
    tree.write("one/song.kivpat", patcher());
    path_build(tree.path("library"), true);
    auto* b = static_cast<t_jweb*>(newobject_sprintf(open("one"), "@kivclass jweb"));
    auto file = [&](const std::string& name) { return "file://" + tree.name + "/" + name; };
    auto expect_saved = [&](const std::string& loaded, const std::string& expected) {
        b->page_loaded(loaded, false);
        auto* d = dictionary_new();
        jbox_appendtodictionary(b, d);
        t_symbol* url = nullptr;
        dictionary_getsym(d, sym::url, &url);
        object_free(d);
        EXPECT_STREQ(url ? url->name : "", expected.c_str());
    };
    object_attr_setsym(b, sym::url, gensym("pages/page 1.html#end"));
    expect_saved(file("one/pages/page%201.html#end"), "pages/page 1.html#end");
    expect_saved(file("one/pages/next.html"), "pages/next.html");
    expect_saved(file("library/help.html"), file("library/help.html"));
    expect_saved("http://here/pages/next.html", "http://here/pages/next.html");
    object_attr_setsym(b, sym::url, gensym("help.html"));
    expect_saved(file("library/help.html"), "help.html");
    object_attr_setsym(b, sym::url, gensym(file("one/pages/next.html").c_str()));
    expect_saved(file("one/pages/next.html"), file("one/pages/next.html"));

    // One that is chosen has the shortest name that leads to it, and is a change of the document.
    auto is_change = [&](auto act) {
        jpatcher_set_dirty(b->patcher, 0);
        act();
        return b->patcher->dirty != 0;
    };
    static std::string chosen;
    auto usual = std::exchange(file_hooks.ask_for_file, [](const FileQuestion&, std::string& choice) {
        choice = chosen;
        return true;
    });
    for (auto [name, saved] : { std::pair("one/start 1.html", std::string("start 1.html")),
             { "one/pages/next.html", "pages/next.html" }, { "elsewhere/start 1.html", file("elsewhere/start 1.html") } }) {
        chosen = tree.name + "/" + name;
        EXPECT_TRUE(is_change([&] { tell(b, "readfile", sym::empty); }));
        expect_saved(file(name), saved);
        t_atom dropped { .type = ATOM_SYMBOL, .s = gensym(chosen.c_str()) };
        object_attr_setsym(b, sym::url, sym::empty);
        EXPECT_TRUE(is_change([&] { to_box::dropfiles(b, nullptr, t_pt {}, 1, &dropped); }));
        expect_saved(file(name), saved);
    }
    EXPECT_FALSE(is_change([&] { tell(b, "readfile", gensym("start 1.html")); }));
    b->patcher->ishelpfile = 1;      // it is there to be tried
    EXPECT_FALSE(is_change([&] { tell(b, "readfile", sym::empty); }));
    file_hooks.ask_for_file = usual;
}

// A box that asks the user for a file while it is made keeps its patcher's edit open, and events are served meanwhile.
TEST_F(WhichFile, IsItsOwnForADocumentThatOpensBehindADialog)
{
    for (std::string song : { "one", "two" }) {
        tree.write(song + "/part.kivpat",
            R"({"patcher": {"boxes": [{"box": {"kivclass": "newobj", "id": "a", "text": "loadbang"}},
            {"box": {"kivclass": "newobj", "id": "b", "text": "t )"
                + song + R"("}}, {"box": {"kivclass": "newobj", "id": "c",
            "text": "print"}}], "lines": [{"patchline": {"source": ["a", 0], "destination": ["b", 0]}},
            {"patchline": {"source": ["b", 0], "destination": ["c", 0]}}]}})");
        tree.write(song + "/song.kivpat", patcher());
        tree.write(song + "/a.txt", song);
    }
    tree.write("two/song.kivpat", patcher({ "part" }));
    static WhichFile* test;
    test = this;
    auto usual = std::exchange(file_hooks.ask_for_file, [](const FileQuestion&, std::string&) {
        wait_until([] {
            auto* finder = object_named(test->open("two"), "finder");
            EXPECT_EQ(posted(), std::vector<std::string> { "two " });
            tell(finder, "ask", gensym("a.txt"));
            EXPECT_EQ(answer, test->tree.name + "/two");
            return true;
        });
        return false;
    });
    auto* first = open("one");
    newobject_sprintf(first, "@kivclass newobj @text \"dict which.file 5\"");
    file_hooks.ask_for_file = usual;
    EXPECT_EQ(documents.size(), 2u);
    newobject_sprintf(first, "@kivclass newobj @text part");
    EXPECT_EQ(posted(), std::vector<std::string> { "one " });
}

}
