// A name means the same file for a patcher whatever else is open or going on: the one beside it, else beside a patcher around it, else
// in the search path.
#include <gtest/gtest.h>
#include <kiv/box.h>
#include <kiv/convenience.h>
#include <kiv/dictionary.h>
#include <kiv/loader.h>
#include <kiv/queue.h>

#include <algorithm>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "app/lifecycle/waiting.h"
#include "core/atoms/known_symbols.h"
#include "core/messages/dispatch.h"
#include "core/object/object_range.h"
#include "files/hooks.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "files/paths/places.h"
#include "files/search/search_path.h"
#include "patcher/box/box.h"
#include "patcher/model/loadbang_queue.h"
#include "patcher/model/patcher.h"
#include "support/file_tree.h"
#include "support/support.h"
#include "system/events/event_context.h"
#include "system/events/main_queue.h"

namespace {

std::string answer;      // the folder in which the last name was found

void look_for(void*, t_symbol* name, int32_t, t_atom*)
{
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
    static Finder* create() { return kiv::make<Finder>(); }
    void find(t_symbol* name) { look_for(this, name, 0, nullptr); }
    void ask(t_symbol* name) { tell(Shared::only, "find", name); }
    void ask_later(t_symbol* name) { tell(Shared::only, "later", name); }
};

void set_up_classes()
{
    if (Shared::only)
        return;
    kiv::Class<Shared>("shared", sym::nobox).on<&Shared::find>("find").on<&Shared::find_later>("later");
    kiv::Class<Finder>("finder").on<&Finder::find>("find").on<&Finder::ask>("ask").on<&Finder::ask_later>("asklater");
    Shared::only = kiv::make<Shared>();
}

std::string patcher(const std::string& abstraction)
{
    auto box = [](const std::string& text) { return R"({"box": {"kivclass": "newobj", "text": ")" + text + "\"}}"; };
    return R"({"patcher": {"boxes": [)" + box("finder") + (abstraction.empty() ? "" : ", " + box(abstraction)) + "]}}";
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

TEST_F(WhichFile, IsTheSameWhateverElseIsOpen)
{
    const std::string names[] = { "a.txt", "b.txt", "c.txt", "d.txt" }, songs[] = { "one", "two", "three" };
    std::mt19937 random(1);
    auto below = [&](size_t limit) { return random() % limit; };
    for (auto& song : songs) {      // each song brings an instrument, and the library has one for all
        tree.write(song + "/song.kivpat", patcher(song == "three" ? "common" : "inner/instrument"));
        tree.write(song + "/inner/instrument.kivpat", patcher(""));
    }
    tree.write("library/common/common.kivpat", patcher(""));
    std::vector<std::string> folders { "library", "library/common" };
    for (auto& song : songs)
        folders.insert(folders.end(), { song, song + "/inner" });
    for (auto& folder : folders)
        for (auto& name : names)
            if (below(2))
                tree.write(folder + "/" + name, folder);
    path_build(tree.path("library"), true);

    auto expected = [&](std::vector<std::string> places, const std::string& name) {
        places.insert(places.end(), { "library", "library/common" });
        auto found = std::ranges::find_if(places, [&](auto& folder) { return !tree.read(folder + "/" + name).empty(); });
        return found == places.end() ? "" : tree.name + "/" + *found;
    };
    for (int step = 0; step < 2000; ++step) {
        if (documents.empty() || below(20) == 0)
            open(songs[below(3)]);
        if (documents.size() > 4) {
            object_free(documents[below(2)]);
            std::erase_if(documents, [](auto* p) { return !is_object(p); });
        }
        auto* p = documents[below(documents.size())];
        auto folder = full_name_in(t_pathid(p->vol), "").substr(tree.name.size() + 1);
        std::vector places { folder };
        if (below(2)) {
            p = static_cast<t_jpatcher*>(object_named(p, "jpatcher"));
            ASSERT_TRUE(p);
            places.insert(places.begin(), folder == "three" ? "library/common" : folder + "/inner");
        }
        auto* x = object_named(p, "finder");
        auto& name = names[below(4)];
        const char* message = std::array { "find", "ask", "asklater" }[below(3)];
        auto send = [&] {
            EventContext from_another(EVENTCONTEXT_UI, documents[below(documents.size())]);
            tell(x, message, gensym(name.c_str()));
        };
        if (below(4) == 0)
            std::thread(send).join();
        else
            send();
        sched_servicequeue();
        ASSERT_EQ(answer, expected(places, name)) << message << ' ' << name << " in " << places[0] << ", step " << step;
    }
}

TEST_F(WhichFile, IsSavedSoThatItMovesWithItsDocument)
{
    tree.write("one/pages/page 1.html", "");
    tree.write("two/page.html", "");
    tree.write("one/song.kivpat", patcher(""));
    auto* p = open("one");
    auto saved = [&](const std::string& address) {
        auto* b = newobject_sprintf(p, "@kivclass jweb");
        object_attr_setsym(b, sym::url, gensym(address.c_str()));
        auto* d = dictionary_new();
        jbox_appendtodictionary(static_cast<t_jbox*>(b), d);
        t_symbol* url = nullptr;
        dictionary_getsym(d, sym::url, &url);
        object_free(d);
        object_free(b);
        return std::string(url ? url->name : "");
    };
    EXPECT_EQ(saved("file://" + tree.name + "/one/pages/page 1.html#end"), "pages/page 1.html#end");
    EXPECT_EQ(saved("file://" + tree.name + "/two/page.html"), "file://" + tree.name + "/two/page.html");
    EXPECT_EQ(saved("http://here/one/song.kivpat"), "http://here/one/song.kivpat");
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
        tree.write(song + "/song.kivpat", patcher(""));
        tree.write(song + "/a.txt", song);
    }
    tree.write("two/song.kivpat", patcher("part"));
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
