// Loading documents: when patchers get their loadbang, what is found beside a document, and what is refused.
#include <gtest/gtest.h>
#include <kiv/binbuf.h>
#include <kiv/convenience.h>
#include <kiv/dictobj.h>
#include <kiv/loader.h>

#include <algorithm>
#include <filesystem>
#include <utility>

#include "app/loading/loader.h"
#include "core/atoms/known_symbols.h"
#include "core/messages/working_for.h"
#include "core/object/object_range.h"
#include "files/paths/places.h"
#include "files/search/object_names.h"
#include "patcher/box/box.h"
#include "patcher/box/typed_text.h"
#include "patcher/model/edit.h"
#include "patcher/model/patcher.h"
#include "support/file_tree.h"
#include "support/support.h"

namespace {

using Texts = std::vector<std::string>;

// A document that prints a word when it has loaded, and holds these boxes besides.
std::string document(const std::string& word, const std::string& boxes = "")
{
    auto box = [](const char* id, const std::string& text) {
        return R"({"box": {"kivclass": "newobj", "id": ")" + std::string(id) + R"(", "text": ")" + text + "\"}}";
    };
    std::string all = box("start", "loadbang") + ", " + box("word", "t " + word) + ", " + box("print", "print");
    for (size_t at = 0, end; at < boxes.size(); at = end + 1) {
        end = std::min(boxes.find(';', at), boxes.size());
        all += ", " + box(("box" + std::to_string(at)).c_str(), boxes.substr(at, end - at));
    }
    return R"({"patcher": {"boxes": [)" + all + R"(], "lines": [
        {"patchline": {"source": ["start", 0], "destination": ["word", 0]}},
        {"patchline": {"source": ["word", 0], "destination": ["print", 0]}}]}})";
}

class Loading : public testing::Test {
protected:
    Loading() { start_core(); }
    ~Loading()
    {
        for (auto* x : m_loaded)
            if (is_object(x))
                object_free(x);
    }
    t_object* open(const char* name)
    {
        m_loaded.push_back(fileload(name, tree.path("")));
        return m_loaded.back();
    }

    FileTree tree;

private:
    std::vector<t_object*> m_loaded;
};

TEST_F(Loading, SendsLoadbangOnceTheOutermostLoadIsOver)
{
    tree.write("inner.kivpat", document("1"));
    tree.write("outer.kivpat", document("2", "inner;inner"));
    ASSERT_TRUE(open("outer.kivpat"));
    EXPECT_EQ(posted(), (Texts { "1", "1", "2" }));
}

TEST_F(Loading, KeepsLoadbangsUntilTheyAreResumed)
{
    tree.write("one.kivpat", document("1"));
    tree.write("two.kivpat", document("2"));
    tree.write("three.kivpat", document("3"));
    loadbang_suspend();
    open("one.kivpat");
    open("two.kivpat");
    EXPECT_EQ(posted(), Texts {});
    loadbang_resume();
    EXPECT_EQ(posted(), (Texts { "1", "2" }));
    loadbang_resume();      // one too many
    open("three.kivpat");
    EXPECT_EQ(posted(), Texts { "3" });

    // Resumed while something loads: what waited before gets its turn after that.
    loadbang_suspend();
    open("one.kivpat");
    {
        ::Loading outermost;
        open("two.kivpat");
        loadbang_resume();
        EXPECT_EQ(posted(), Texts {});
    }
    EXPECT_EQ(posted(), (Texts { "1", "2" }));
}

// A box that changes a file while its patcher is being made.
struct Rewriter : kiv::Object {
    static Rewriter* create() { return kiv::make<Rewriter>(); }
    Rewriter() { s_tree->write("part.kivpat", document("3")); }
    static inline FileTree* s_tree;
};

TEST_F(Loading, ReadsAFileOnceForAllItsBoxes)
{
    tree.write("part.kivpat", document("1"));
    tree.write("whole.kivpat", document("2", "part;rewrite;part"));
    Rewriter::s_tree = &tree;
    kiv::Class<Rewriter>("rewrite");
    open("whole.kivpat");
    EXPECT_EQ(posted(), (Texts { "1", "1", "2" }));
    open("whole.kivpat");
    EXPECT_EQ(posted(), (Texts { "3", "3", "2" }));
}

// A double click in the file manager opens the song that is being played once more.
TEST_F(Loading, ADocumentThatIsOpenAlreadyReplacesNothingStored)
{
    tree.write("song.json", R"({"tempo": 100})");
    tree.write("song.kivpat", document("one", "dict loading.song song.json"));
    auto* first = static_cast<t_jpatcher*>(open("song.kivpat"));
    first->vis();
    auto* song = dictobj_findregistered_retain(gensym("loading.song"));
    ASSERT_TRUE(song);
    auto tempo = [&] {
        int32_t number = 0;
        dictionary_getlong(song, gensym("tempo"), &number);
        return number;
    };
    EXPECT_EQ(tempo(), 100);
    dictionary_appendlong(song, gensym("tempo"), 140);
    auto* second = open("song.kivpat");
    EXPECT_EQ(tempo(), 140);
    object_free(second);
    posted();
    dictobj_release(song);
}

TEST_F(Loading, MakesAnEmptyPatcherOfAnEmptyFile)
{
    tree.write("new.kivpat", "");
    tree.write("whole.kivpat", document("1", "new"));
    auto* made = static_cast<t_jpatcher*>(open("new.kivpat"));
    ASSERT_TRUE(made);
    EXPECT_EQ(made->box_count(), 0);
    EXPECT_STREQ(made->filename->name, "new.kivpat");
    EXPECT_TRUE(open("whole.kivpat"));
    EXPECT_EQ(posted(), Texts { "1" });
}

// A full disk may have left no more of it.
TEST_F(Loading, TellsWhoeverWaitsForADocumentThatItIsEmpty)
{
    tree.write("new.kivpat", "");
    tree.write("lost.kivpat", std::string(4096, '\0'));
    tree.write("whole.kivpat", document("1", "new"));
    AwaitedDocument awaited;
    for (auto* name : { "new.kivpat", "lost.kivpat" }) {
        EXPECT_FALSE(open(name));
        EXPECT_EQ(posted(), Texts { std::string(name) + " is empty: it holds no patcher" });
    }
    EXPECT_TRUE(open("whole.kivpat"));
    EXPECT_EQ(posted(), Texts { "1" });
}

TEST_F(Loading, FindsClassesUnderOtherNames)
{
    nametab_add(sym::empty, gensym("chosen"), gensym("select"));
    for (auto* name : { "chosen", "SELECT" }) {
        auto* made = newobject_loadbyname(gensym(name), 0, nullptr);
        ASSERT_TRUE(made);
        EXPECT_EQ(object_classname(made), gensym("select"));
        object_free(made);
    }
    EXPECT_EQ(posted(), Texts {});

    tree.write("select.kivpat", document("2"));
    tree.write("Outlet.kivpat", document("3"));
    tree.write("song.kivpat", document("1", "Select;Outlet;Newobj"));
    open("song.kivpat");
    EXPECT_EQ(posted(), (Texts { "Newobj: No such object", "3", "2", "1" }));
}

// A document may mean a file of its own that isn't there now.
TEST_F(Loading, TellsWhenAClassTakesThePlaceOfAFile)
{
    nametab_add(sym::empty, gensym("chosen"), gensym("select"));
    tree.write("song.kivpat", document("1", "Slider 3 drums;Gate 5;T b b;gate 5;t b b;Sprintf %d;chosen;Gone"));
    auto* song = static_cast<t_jpatcher*>(open("song.kivpat"));
    EXPECT_EQ(posted(),
        (Texts { "Slider: No such object", "Gate: no file of that name was found, so this is the class gate",
            "T: no file of that name was found, so this is the class t", "Gone: No such object", "1" }));
    EXPECT_TRUE(std::ranges::any_of(song->boxes(), [](auto* b) { return b->bogus && typed_text(b) == "Slider 3 drums"; }));
}

TEST_F(Loading, TellsFilesOfOneNameApart)
{
    tree.write("parts/song.kivpat", document("1", "again/song"));
    std::filesystem::create_directory_symlink(".", tree.name + "/parts/again");
    tree.write("song.kivpat", document("2", "parts/song"));
    open("song.kivpat");
    auto lines = posted();
    ASSERT_EQ(lines.size(), 5u);
    EXPECT_EQ(lines[0], "patcher attempting to load itself: song.kivpat");
    EXPECT_EQ(Texts(lines.begin() + 2, lines.end()), (Texts { "again/song: No such object", "1", "2" }));
}

TEST_F(Loading, TellsTheProgramsPatchersFromOtherTexts)
{
    tree.write("notes.txt", "buy milk;");
    EXPECT_FALSE(open("notes.txt"));
    EXPECT_EQ(posted().size(), 1u);      // the console says that the file is read-only
    EXPECT_FALSE(intload("notes.txt", tree.path(""), 0, 0, nullptr, 0));
    EXPECT_FALSE(open("nowhere.kivpat"));
    tree.write("empty.kivpat", R"({"something": {}})");
    posted();
    EXPECT_FALSE(open("empty.kivpat"));
    EXPECT_EQ(posted(), Texts { "patcher file empty.kivpat missing patcher!" });
}

// Whoever opens a patcher in a folder of downloads gets no class of the program from there.
TEST_F(Loading, LooksBesideDocumentsForBoxesOnly)
{
    tree.write("top.kivpat", document("1"));
    tree.write("damaged.kve", "no library");
    WorkingFor top(open("top.kivpat"));
    posted();
    EXPECT_FALSE(class_findbyname(sym::nobox, gensym("damaged")));
    EXPECT_EQ(posted(), Texts {});
    EXPECT_FALSE(class_findbyname(sym::box, gensym("damaged")));
    EXPECT_EQ(posted().size(), 2u);
}

// A stranger's file may hold a program under any name. What isn't run is shown as a text.
TEST_F(Loading, RunsOnlyWhatItsNameAndFirstWordPromise)
{
    static std::string shown;
    auto show = std::exchange(loader_hooks.edit_text, [](const char* name, t_pathid) { shown = name; });
    auto patcher = document("ran"), messages = std::string("kiv hidesubs; console ran;");
    const struct {
        const char* name;
        std::string text;
        bool is_run;
    } cases[] = {
        { "song.kivpat", patcher, true },
        { "song", patcher, true },
        { "Study 1.2", patcher, true },
        { "Op. 3 No. 1", patcher, true },
        { "song.mp3", patcher, false },
        { "song.mp3 ", patcher, false },
        { "song.mp3.", patcher, false },
        { "song.mp3 (1)", patcher, false },
        { "song.mp3.1", patcher, false },
        { "a. jpg", patcher, false },
        { "Dr. Who", patcher, true },
        { "St. Élan", patcher, true },
        { "J. C. Bach", patcher, true },
        { "第一．第二", patcher, true },
        { "a. webp", patcher, false },
        { "score. Pdf", patcher, false },
        { "image. Heic", patcher, false },
        { "photo\uff0epng", patcher, false },
        { "photo\uff0e Png (2)", patcher, false },
        { "photo. \u00a0png", patcher, false },
        { "photo\u202egnp.kivpat", patcher, false },
        { "demo\u2024mp3", patcher, false },
        { "demo\u2024 mp3", patcher, false },
        { "pic\ua4f8png", patcher, false },
        { "take\U0001d16d\u200b7z", patcher, false },      // a blank without width
        { "notes. Txt", patcher, false },
        { "notes\u2024txt", patcher, false },
        { "notes\u2024\u2007txt", messages, true },
        { "rock\u2019n\u2019roll", patcher, true },
        { "\u0661\u0660 \u0623\u063a\u0627\u0646\u064a", patcher, true },
        { "a.png\u2003.kivpat", patcher, true },
        { "a. MP3", patcher, false },
        { "photo.WEBP", patcher, false },
        { "data.json", patcher, false },
        { "messages.txt", messages, true },
        { "messages", messages, true },
        { "settings.text", "kiv setusedynamicdocs 1; console ran;", true },
        { "messages.mp3", messages, false },
        { "messages.csv", messages, false },
        { "old.txt", "#N vpatcher 0 0 9 9; #P pop; console ran;", true },
        { "ideas", "kiv startup ideas; milk", false },
        { "house.txt", "#N is the number of the house;", false },
        { "songs.txt", "new songs to learn this week", false },
        { "dinner.txt", "table for two", false },
    };
    gensym("console")->thing = static_cast<t_object*>(object_new_parse(sym::box, gensym("print"), ""));
    for (auto& c : cases) {
        shown.clear();
        posted();
        path_setdefault(path_application());
        tree.write(c.name, c.text);
        open(c.name);
        EXPECT_EQ(posted(), c.is_run ? Texts { "ran " } : Texts {}) << c.name;
        EXPECT_EQ(shown, c.is_run ? "" : c.name);
        EXPECT_EQ(path_getdefault(), c.is_run ? tree.path("") : path_application()) << "Where the remote control finds files";
    }
    shown.clear();
    tree.write("one message.txt", "kiv hidesubs");
    open("one message.txt");
    EXPECT_EQ(shown, "") << "The last message needs no semicolon";
    tree.write("song.data", std::string("\2\0\0\0", 4));
    EXPECT_FALSE(open_file_bytype("song.data", tree.path("")));
    tree.write("song.mp3", patcher);      // chosen by the user of a patcher that loads what is chosen
    EXPECT_FALSE(nameload_unique_internal("song.mp3", tree.path(""), kiv::file_type("JSON"), 0, nullptr, 1, 0));
    EXPECT_EQ(posted(), Texts { "song.mp3: the name isn't a patcher's" });
    object_free(std::exchange(gensym("console")->thing, nullptr));
    loader_hooks.edit_text = show;
}

TEST_F(Loading, ReadsNoTextAsLargeAsADisk)
{
    for (auto& [name, beginning] : { std::pair<const char*, std::string> { "notes.txt", "a note" },
             { "messages.txt", "kiv hidesubs;" }, { "page.xml", "<page/>" }, { "song", { "\2\0\0\0", 4 } } }) {
        tree.write(name, beginning);
        std::filesystem::resize_file(tree.name + '/' + name, 3'000'000'000);
        path_setdefault(path_application());
        EXPECT_FALSE(open(name));
        EXPECT_EQ(posted(), Texts { name + std::string(": can't open, it is too large") });
        EXPECT_EQ(path_getdefault(), path_application());
    }
}

TEST_F(Loading, ShowsTheFrameThatMakesCopiedTextAPatcher)
{
    std::string copied = R"({ "boxes": [{"box": {"kivclass": "newobj", "id": "a", "text": "t 5"}}] })";
    tree.write("mine.kivpat", copied);
    EXPECT_FALSE(open("mine.kivpat"));
    auto lines = posted();
    ASSERT_EQ(lines.size(), 2u);
    EXPECT_EQ(lines[0], "patcher file mine.kivpat missing patcher!");

    // Whoever does what the second line says has a patcher.
    auto frame = lines[1].substr(lines[1].find('{'));
    frame.resize(frame.find("\"boxes\""));
    tree.write("mine.kivpat", frame + copied.substr(1) + "}");
    auto* made = static_cast<t_jpatcher*>(open("mine.kivpat"));
    ASSERT_TRUE(made);
    EXPECT_EQ(made->box_count(), 1);
    EXPECT_EQ(made->locked, 0);
}

TEST_F(Loading, OpensBinaryPatchers)
{
    auto* text = binbuf_new();
    std::string lines = "#N vpatcher 0 0 9 9; #P newex 1 2 50 9 pack 7; #P inlet 5 5 15 0; #P pop;";
    binbuf_parsetext(text, lines.c_str(), int32_t(lines.size()), 1);
    EXPECT_EQ(binbuf_write(text, "old", tree.path(""), 1), 0);
    object_free(text);
    auto* opened = static_cast<t_jpatcher*>(open("old"));
    ASSERT_TRUE(opened && object_classname(opened) == sym::jpatcher);
    EXPECT_EQ(opened->box_count(), 2);
    tree.write("user.kivpat", document("1", "old"));
    auto* user = static_cast<t_jpatcher*>(open("user.kivpat"));
    ASSERT_TRUE(user);
    for (auto* b : user->boxes())
        EXPECT_EQ(b->bogus, 0) << box_text(b);
}

TEST_F(Loading, PadsArguments)
{
    t_atom given[12], padded[10], next[10];
    for (int i = 0; i < 12; ++i)
        atom_setlong(&given[i], i + 1);
    int32_t count;
    argpad(12, given, &count, padded);
    argpad(0, nullptr, &count, next);
    EXPECT_EQ(count, 10);
    EXPECT_EQ(next[0].l, padded[0].l + 1);
    EXPECT_EQ(padded[9].l, 9);
    EXPECT_TRUE(std::all_of(next + 1, next + 10, [](auto& a) { return a.type == ATOM_LONG && a.l == 0; }));
    EXPECT_EQ(crosshatch(padded), padded + 10);
    EXPECT_STREQ(padded[9].s->name, "#9");
}

}
