// What boxes hold and no document keeps comes back by Undo, and what they share by a name is left alone.
#include <gtest/gtest.h>
#include <kiv/contents.h>
#include <kiv/loader.h>
#include <kiv/scheduler.h>

#include <algorithm>
#include <filesystem>
#include <functional>

#include "core/text/atom_text.h"
#include "params/hub/hub.h"
#include "patcher/box/box.h"
#include "patcher/cords/patchline.h"
#include "patcher/document/contents.h"
#include "patcherview/editing/clipboard.h"
#include "support/boxes.h"
#include "support/edited_patcher.h"
#include "support/file_tree.h"
#include "support/sound_files.h"
#include "system/desktop/input_state.h"

namespace {

struct Keeper : kiv::Object {
    int32_t number;
    std::vector<int32_t> list;
    std::vector<int32_t> items() const;
    void set_items(const std::vector<int32_t>& items);
    void set_number(int32_t number);
};
template<auto... Members>
concept CanKeep = requires(kiv::Members<Keeper>& c) { kiv::keep_contents<Members...>(c); };
static_assert(CanKeep<&Keeper::number> && CanKeep<&Keeper::items, &Keeper::set_items>);
static_assert(!CanKeep<&Keeper::list>, "another thread may change it in between");
static_assert(!CanKeep<&Keeper::items> && !CanKeep<&Keeper::number, &Keeper::set_number>);
static_assert(!CanKeep<&Keeper::items, &Keeper::set_number> && !CanKeep<&Keeper::set_items, &Keeper::items>);

class Contents : public EditedPatcherTest {
protected:
    t_jbox* object_box(const std::string& text, t_jpatcher* in)
    {
        return static_cast<t_jbox*>(newobject_fromboxtext(text.c_str(), in));
    }
    t_jbox* object_box(const std::string& text) { return object_box(text, patcher); }

    template<class... Atoms> void edit(const char* message, Atoms... words)
    {
        auto atoms = atoms_of(words...);
        object_method_typed(controller, gensym(message), int32_t(atoms.size()), atoms.data(), nullptr);
    }
    void remove(t_jbox* b) { edit("removeobjects", static_cast<t_object*>(b)); }
    void type(t_jbox* b, const char* text) { edit("entertext", static_cast<t_object*>(b), 0, gensym(text)); }

    FileTree files;
};

TEST_F(Contents, ComeBackWithTheirBoxes)
{
    const struct {
        std::string text, messages, question;
    } cases[] = {
        { "seq", "record; 144; 60; 100; 128; 60; 0; stop", "print" },
        { "coll contents.songs", "store 1 hello world; store two 2", "1; two" },
        { "coll", "store 1 alone", "1" },
        { "dict contents.song", "replace tempo 140; replace a::b 1 2", "get tempo; get a::b[1]" },
        { "slider", "77", "bang" },
        { "flonum", "0.5", "bang" },
    };
    for (auto& [text, messages, question] : cases) {
        auto* outer = object_box("p outer");
        auto* b = object_box(text, static_cast<t_jpatcher*>(outer->object));
        auto nothing = ask(b, question);
        ask(b, messages);
        auto answer = ask(b, question);
        EXPECT_NE(answer, nothing) << text;
        for (int round = 0; round < 2; ++round) {
            remove(patcher->boxes()[0]);
            EXPECT_EQ(controller->undo(), 0);
            auto* again = static_cast<t_jpatcher*>(patcher->boxes()[0]->object)->boxes()[0];
            EXPECT_EQ(ask(again, question), answer) << text;
            EXPECT_EQ(controller->redo(), 0);
            EXPECT_EQ(controller->undo(), 0);
        }
        remove(patcher->boxes()[0]);
    }
}

// A copy has the sound that the name stands for, and what it loads itself is its own.
TEST_F(Contents, OfBuffersAreHeldUntilTheyFillTheMemory)
{
    files.write("a.wav", sound_files::wave(sound_files::counting(441)));
    files.write("b.wav", sound_files::wave(sound_files::counting(882)));
    auto* name = gensym("contents.drums");
    auto frames = [&] { return name->thing ? object_attr_getlong(name->thing, gensym("frames")) : -1; };
    ask(object_box("buffer~ contents.drums 20"), "replace " + files.name + "/a.wav");
    edit("copy", patcher->boxes()[0]->id);      // what another test has cut takes memory, too
    edit("duplicate", patcher->boxes()[0]->id);
    EXPECT_EQ(frames(), 441);
    ask(patcher->boxes()[1], "replace " + files.name + "/b.wav");
    EXPECT_EQ(frames(), 882);
    auto remove_both = [&] {
        remove(patcher->boxes()[1]);
        EXPECT_EQ(frames(), 441);
        remove(patcher->boxes()[0]);
        EXPECT_EQ(frames(), -1);
        EXPECT_EQ(controller->undo(), 0);
    };
    remove_both();
    EXPECT_EQ(frames(), 441);
    EXPECT_EQ(controller->undo(), 0);
    EXPECT_EQ(frames(), 882);

    // What both hold counts once.
    auto most = std::exchange(most_contents, 2000);
    remove_both();
    EXPECT_EQ(posted().size(), 1);
    EXPECT_EQ(controller->undo(), 0);
    EXPECT_EQ(frames(), 441);
    remove(patcher->boxes()[1]);
    edit("duplicate", patcher->boxes()[0]->id);
    remove_both();
    EXPECT_EQ(posted().size(), 0);
    EXPECT_EQ(controller->undo(), 0);
    EXPECT_EQ(frames(), 441);

    // Another patcher's history has older contents.
    most_contents = 4000;
    auto* other = t_jpatcher::create({});
    ask(object_box("buffer~ contents.others", other), "replace " + files.name + "/a.wav");
    t_atom others = as_atom(static_cast<t_object*>(other->boxes()[0]));
    object_method_typed(controller_of(other), gensym("removeobjects"), 1, &others, nullptr);
    EXPECT_EQ(posted().size(), 0);
    ask(patcher->boxes()[0], "replace " + files.name + "/b.wav");
    remove(patcher->boxes()[0]);
    EXPECT_EQ(posted().size(), 1);
    EXPECT_EQ(controller_of(other)->undo(), 0);
    EXPECT_EQ(object_attr_getlong(object_of(other->boxes()[0]), gensym("frames")), 0);
    object_free(other);
    EXPECT_EQ(controller->undo(), 0);
    EXPECT_EQ(frames(), 882);
    most_contents = most;

    object_box("buffer~ contents.drums 10 2");      // as long as its text says
    EXPECT_EQ(frames(), 441);
}

TEST_F(Contents, OfANameAreSharedAndNeverReadAgain)
{
    files.write("song.json", R"({"tempo": 100})");
    auto text = "dict contents.shared " + files.name + "/song.json";
    auto *first = object_box(text), *second = object_box("dict contents.shared");
    EXPECT_EQ(ask(second, "get tempo; set tempo 140"), "[1] tempo 100");
    edit("duplicate", static_cast<t_object*>(first));
    EXPECT_EQ(ask(second, "get tempo"), "[1] tempo 140");
    remove(first);
    EXPECT_EQ(controller->undo(), 0);
    EXPECT_EQ(ask(second, "get tempo"), "[1] tempo 140");

    // The same file isn't given to the name again, and the next song brings its own.
    object_free(object_box(text));
    EXPECT_EQ(ask(second, "get tempo"), "[1] tempo 140");
    files.write("next/song.json", R"({"tempo": 90})");
    object_free(object_box("dict contents.shared " + files.name + "/next/song.json"));
    EXPECT_EQ(ask(second, "get tempo"), "[1] tempo 90");

    // Once all have gone, the name begins anew. What was made of it since stays, too.
    edit("removeobjects", patcher->boxes()[0]->id, patcher->boxes()[1]->id, patcher->boxes()[2]->id);
    auto* other = t_jpatcher::create({});
    auto* anew = object_box(text, other);
    EXPECT_EQ(ask(anew, "get tempo; set tempo 60"), "[1] tempo 100");
    EXPECT_EQ(controller->undo(), 0);
    EXPECT_EQ(posted().size(), 1);
    EXPECT_EQ(ask(anew, "get tempo"), "[1] tempo 60");
    object_free(other);
}

// Whoever comes back brings what the name stood for, unless that has lived on or others have made something else of it.
TEST_F(Contents, OfANameComeBackUnlessOthersHaveIt)
{
    const struct {
        std::string text, fill, fill_anew, clear, question;
    } kinds[] = {
        { "coll contents.name", "store 1 a", "store 1 b", "clear", "1" },
        { "dict contents.name", "replace tempo 140", "replace tempo 60", "clear", "get tempo" },
        { "value contents.name", "5", "6", "0", "bang" },
        { "setclock contents.name", "set 70", "set 80", "set 0", "bang" },
        { "cressel~ contents.name", "appendempty 10 2", "appendempty 10 2; appendempty 20 1", "clear", "getcount" },
    };
    for (auto& [text, fill, fill_anew, clear, question] : kinds) {
        SCOPED_TRACE(text);
        auto* elsewhere = t_jpatcher::create({});
        auto* inner = static_cast<t_jpatcher*>(object_box("p inner")->object);
        auto answer_after = [&](t_jbox* b, const std::string& messages) {
            ask(b, messages);
            return ask(b, question);
        };
        auto* other = object_box(text, inner);
        auto* b = object_box(text, inner);
        auto empty = ask(b, question), filled = answer_after(b, fill);
        ASSERT_NE(filled, empty);

        // Both together.
        remove(patcher->boxes()[0]);
        EXPECT_EQ(controller->undo(), 0);
        inner = static_cast<t_jpatcher*>(patcher->boxes()[0]->object);
        for (auto* each : inner->boxes())
            EXPECT_EQ(ask(each, question), filled);

        // Another song has an empty one meanwhile.
        remove(patcher->boxes()[0]);
        other = object_box(text, elsewhere);
        EXPECT_EQ(ask(other, question), empty);
        EXPECT_EQ(controller->undo(), 0);
        EXPECT_EQ(ask(other, question), filled);

        // That one empties it, and it has lived on.
        remove(patcher->boxes()[0]);
        auto cleared = answer_after(other, clear);
        EXPECT_EQ(controller->undo(), 0);
        EXPECT_EQ(ask(other, question), cleared);

        // That one ends, and another stores the same. Only sounds aren't known again.
        answer_after(other, fill);
        remove(patcher->boxes()[0]);
        object_free(other);
        answer_after(other = object_box(text, elsewhere), fill);
        EXPECT_EQ(controller->undo(), 0);
        EXPECT_EQ(posted().size(), text.starts_with("cressel~"));

        // Another begins anew.
        remove(patcher->boxes()[0]);
        object_free(other);
        auto anew = answer_after(other = object_box(text, elsewhere), fill_anew);
        EXPECT_NE(anew, filled);
        EXPECT_EQ(posted().size(), 0);
        EXPECT_EQ(controller->undo(), 0);
        EXPECT_EQ(posted().size(), 1) << "for both";
        EXPECT_EQ(ask(other, question), anew);

        // What was cut, and pasted there, isn't lost. Who is pasted again is a copy.
        object_free(other);
        edit("cut", static_cast<t_object*>(patcher->boxes()[0]));
        controller_of(elsewhere)->paste(sym::paste, {});
        EXPECT_EQ(controller->undo(), 0);
        ask(static_cast<t_jpatcher*>(elsewhere->boxes()[0]->object)->boxes()[0], fill);
        controller_of(elsewhere)->paste(sym::paste, {});
        object_free(elsewhere);
        remove(patcher->boxes()[0]);
    }
}

// Who brings the same finds what is stored. Who brings something else takes it back with Undo.
TEST_F(Contents, OfANameComeBackWhenAnEditReplacesThem)
{
    auto song = [](const std::string& boxes) { return R"({"patcher": {"boxes": [)" + boxes + "]}}"; };
    auto dict = [](const std::string& text, const std::string& more = "") {
        return R"({"box": {"kivclass": "newobj", "text": "dict )" + text + "\"" + more + "}}";
    };
    auto embedded = [](int tempo) { return R"(, "data": {"tempo": )" + std::to_string(tempo) + "}"; };
    files.write("set.json", R"({"tempo": 100})");
    files.write("other.json", R"({"tempo": 90})");
    files.write("contents.voice.kivpat", song(dict("contents.once set.json")));
    files.write("contents.saved.kivpat", song(dict("contents.once set.json", embedded(80))));
    files.write("elsewhere/set.json", R"({"tempo": 70})");
    path_setdefault(files.path(""));
    auto make = [&](const std::string& text) {
        auto* d = dictionary_sprintf("@kivclass newobj");
        dictionary_appendstring(d, sym::text, text.c_str());
        return jpatchercontroller_createobject(controller, d, 0);
    };
    auto* far = object_box("dict contents.once");      // in the same song, and never edited
    auto* level = object_box("value contents.level");
    const struct {
        std::vector<std::string> texts;      // typed into one box
        std::string tempo;
        std::string level = "12";
    } cases[] = {
        { { "dict contents.once set.json" }, "140" },
        { { "dict contents.once set.json", "dict contents.once set.json @embed 1" }, "140" },
        { { "contents.voice 1", "contents.voice 2" }, "140" },
        { { "dict contents.once " + files.name + "/set.json" }, "140" },
        { { "dict contents.once other.json" }, "90" },
        { { "dict contents.once set.json", "dict contents.once other.json" }, "90" },
        { { "dict contents.once elsewhere/set.json" }, "70" },
        { { "dict contents.once missing.json" }, "140" },
        { { "contents.saved 1" }, "80" },
        { { "contents.saved 1", "contents.saved 2" }, "140" },
        { { "value contents.level 5" }, "140", "5" },
        { { "value contents.level", "value contents.level 5" }, "140", "5" },
    };
    object_box("dict contents.once set.json");
    for (auto& [texts, tempo, number] : cases) {
        SCOPED_TRACE(texts.back());
        auto expect = [&](const std::string& tempo, const std::string& number) {
            EXPECT_EQ(ask(far, "get tempo"), "[1] tempo " + tempo);
            EXPECT_EQ(ask(level, "bang"), "[0] " + number);
        };
        t_jbox* b = nullptr;
        for (auto& text : texts) {
            ask(far, "set tempo 140");
            ask(level, "12");
            b ? type(b, text.c_str()) : void(b = make(text));
        }
        posted();      // that a file is missing
        expect(tempo, number);
        for (int round = 0; round < 2; ++round) {
            EXPECT_EQ(controller->undo(), 0);
            expect("140", "12");
            EXPECT_EQ(controller->redo(), 0);
            expect(tempo, number);
        }
        for (size_t i = 0; i < texts.size(); ++i)
            EXPECT_EQ(controller->undo(), 0);
        expect("140", "12");
    }
    path_setdefault(0);
}

// Undo and Redo take back what the edit has changed, each entry by itself.
TEST_F(Contents, OfANameThatWereStoredSinceAnEditStay)
{
    files.write("set.json", R"({"tempo": 60, "parts": [{"a": 1}, [1, "b"]], "song": {"name": "new", "length": 3}})");
    files.write("contents.starts.kivpat",
        R"({"patcher": {"boxes": [{"box": {"kivclass": "newobj", "text": "value contents.since 10", "id": "value"}},
        {"box": {"kivclass": "newobj", "text": "loadbang", "id": "start"}}, {"box": {"kivclass": "message", "text": "33", "id": "33"}}],
        "lines": [{"patchline": {"source": ["start", 0], "destination": ["33", 0]}},
        {"patchline": {"source": ["33", 0], "destination": ["value", 0]}}]}})");
    path_setdefault(files.path(""));
    const std::string dict = "dict contents.since", value = "value contents.since", names = "getkeys; get song::name",
                      fill = "replace tempo 95; replace bars 8; replace song::name old";
    const struct {
        std::string text, fill, edited, since, question, undone, redone;
    } cases[] = {
        { dict, fill, dict + " set.json", "replace swing 3", "getkeys; get tempo", "[2] tempo bars song swing; [1] tempo 95",
            "[2] tempo parts song swing; [1] tempo 60" },
        { dict, fill, dict + " set.json", "replace song::length 4", names, "[2] tempo bars song; [1] song::name old",
            "[2] tempo parts song; [1] song::name new" },
        { dict, fill, dict + " set.json", "clear", "getkeys", "[2] bars", "" },
        { value, "40", value + " 10", "bang", "bang", "[0] 40", "[0] 10" },
        { value, "40", value + " 10", "77", "bang", "[0] 77", "[0] 77" },
        { value, "40", "contents.starts", "bang", "bang", "[0] 33", "[0] 33" },
    };
    for (auto& [text, fill, edited, since, question, undone, redone] : cases)
        for (bool is_alone : { false, true }) {      // and the box that gets the other text is the one that is asked
            if (is_alone && !edited.starts_with(text))
                continue;
            SCOPED_TRACE(edited + ", " + since);
            auto* inner = object_box("p inner");
            auto *b = object_box(text), *other = is_alone ? b : object_box(text, static_cast<t_jpatcher*>(inner->object));
            ask(b, fill);
            type(b, edited.c_str());
            auto any = [&] { return is_alone ? patcher->boxes()[0] : other; };
            ask(any(), since);
            for (int round = 0; round < 2; ++round) {
                EXPECT_EQ(controller->undo(), 0);
                EXPECT_EQ(ask(any(), question), undone);
                EXPECT_EQ(controller->redo(), 0);
                EXPECT_EQ(ask(any(), question), redone);
            }
            remove(patcher->boxes()[0]);
            remove(patcher->boxes()[0]);
        }

    // A copy of an empty one brings nothing.
    auto* b = object_box("dict contents.copied @embed 1");
    edit("duplicate", static_cast<t_object*>(b));
    ask(b, "replace tempo 120");
    EXPECT_EQ(controller->undo(), 0);
    EXPECT_EQ(ask(b, "get tempo"), "[1] tempo 120");

    // Another patcher begins the name anew meanwhile, and keeps what it makes of it.
    auto* p = t_jpatcher::create({});
    ask(b, "replace bars 8");
    remove(b);
    auto* other = object_box("dict contents.copied", p);
    ask(other, "replace tempo 60; replace key 5");
    t_atom second = as_atom(static_cast<t_object*>(object_box("dict contents.copied", p)));
    object_method_typed(controller_of(p), gensym("removeobjects"), 1, &second, nullptr);
    EXPECT_EQ(controller->undo(), 0);
    EXPECT_EQ(posted().size(), 1);
    EXPECT_EQ(ask(other, "getkeys; get tempo"), "[2] tempo key; [1] tempo 60");
    ask(other, "remove key");
    EXPECT_EQ(controller_of(p)->undo(), 0);
    EXPECT_EQ(ask(other, "getkeys"), "[2] tempo");

    // What was cut leaves that as it is, too, and comes back whole when the other patcher has gone: by Paste, and by Undo.
    b = object_box("dict contents.cut");
    ask(b, "replace tempo 95; replace bars 8");
    edit("cut", static_cast<t_object*>(b));
    other = object_box("dict contents.cut", p);
    ask(other, "replace tempo 60");
    object_method_typed(controller_of(p), sym::paste, 0, nullptr, nullptr);
    EXPECT_EQ(posted().size(), 1);
    for (int round = 0; round < 2; ++round) {
        EXPECT_EQ(ask(other, "getkeys; get tempo"), "[2] tempo; [1] tempo 60");
        EXPECT_EQ(controller_of(p)->undo(), 0);
        EXPECT_EQ(ask(other, "getkeys"), "[2] tempo");
        EXPECT_EQ(controller_of(p)->redo(), 0);
    }
    object_free(p);
    controller->paste(sym::paste, {});
    EXPECT_EQ(ask(patcher->boxes()[0], "get tempo; get bars"), "[1] tempo 95; [1] bars 8");
    EXPECT_EQ(controller->undo(), 0);
    EXPECT_EQ(controller->undo(), 0);
    EXPECT_EQ(ask(patcher->boxes()[0], "get tempo; get bars"), "[1] tempo 95; [1] bars 8");

    // Where it is pasted it goes its own way, and Undo of Cut brings back what was there then.
    for (std::string name : { "alone", "beside-others" }) {
        p = t_jpatcher::create({});
        b = object_box(("dict contents." + name).c_str());
        ask(b, "replace tempo 95");
        edit("cut", static_cast<t_object*>(b));
        if (name != "alone")
            object_box(("dict contents." + name).c_str(), p);
        object_method_typed(controller_of(p), sym::paste, 0, nullptr, nullptr);
        ask(p->boxes()[0], "replace tempo 60");
        t_atom pasted = as_atom(static_cast<t_object*>(p->boxes()[0]));
        object_method_typed(controller_of(p), gensym("removeobjects"), 1, &pasted, nullptr);
        EXPECT_EQ(controller_of(p)->undo(), 0);
        EXPECT_EQ(ask(p->boxes()[0], "get tempo"), "[1] tempo 60");
        object_free(p);
        EXPECT_EQ(controller->undo(), 0);
        EXPECT_EQ(ask(patcher->boxes()[0], "get tempo"), "[1] tempo 95") << name;
    }
    path_setdefault(0);
}

// Each song means the file beside it.
TEST_F(Contents, OfANameAreGivenByEachSongOnce)
{
    for (std::string folder : { "first", "second" }) {
        files.write(folder + "/song.kivpat",
            R"({"patcher": {"boxes": [{"box": {"kivclass": "newobj", "text": "dict contents.songs set.json"}}]}})");
        files.write(folder + "/set.json", "{\"place\": \"" + folder + "\"}");
    }
    std::vector<t_jpatcher*> songs;
    auto open = [&](const char* folder) {
        songs.push_back(static_cast<t_jpatcher*>(fileload("song.kivpat", files.path(folder))));
        return ask(songs.back()->boxes()[0], "get place");
    };
    EXPECT_EQ(open("first"), "[1] place first");
    ask(songs[0]->boxes()[0], "set place changed");
    EXPECT_EQ(open("first"), "[1] place changed");
    EXPECT_EQ(open("second"), "[1] place second");
    ask(songs[0]->boxes()[0], "set place changed");
    for (auto* song : { songs[0], songs[2] })
        EXPECT_EQ(ask(object_box("dict contents.songs set.json", song), "get place"), "[1] place changed");
    for (auto* song : songs)
        object_free(song);
    path_setdefault(0);
}

// Whoever saves the first song then saves what the second one has brought.
TEST_F(Contents, EmbeddedInOneSongAreNotReplacedByAnotherWithoutAWarning)
{
    auto song = [&](const char* name, const char* tempo) {
        files.write(name,
            R"({"patcher": {"boxes": [{"box": {"kivclass": "newobj", "text": "dict contents.versions @embed 1", )"
            R"("data": {"tempo": )"
                + std::string(tempo) + "}}}]}}");
    };
    song("first.kivpat", "100");
    song("second.kivpat", "90");
    std::vector<void*> songs;
    for (auto& [name, warnings] : { std::pair("first.kivpat", 0), { "first.kivpat", 0 }, { "second.kivpat", 1 } }) {
        posted();
        songs.push_back(fileload(name, files.path("")));
        EXPECT_EQ(posted().size(), warnings) << name;
    }

    // A box that gets another text replaces its own.
    files.write("100.json", R"({"tempo": 100})");
    files.write("90.json", R"({"tempo": 90})");
    auto text = "dict contents.alone " + files.name;
    auto* alone = object_box(text + "/100.json @embed 1");
    type(alone, (text + "/90.json @embed 1").c_str());
    EXPECT_EQ(ask(alone, "get tempo"), "[1] tempo 90");
    EXPECT_EQ(posted(), std::vector<std::string> {});
    for (auto* song : songs)
        object_free(song);
    path_setdefault(0);
}

// Its loadbang fills the menu, and sets the level, the coll and whatever hears the abstraction.
TEST_F(Contents, OutliveTheStartOfAnAbstraction)
{
    auto object = [](const char* id, const std::string& text, int x, const char* name = "newobj") {
        return R"({"box": {"kivclass": ")" + std::string(name) + R"(", "id": ")" + id + R"(", "text": ")" + text
            + R"(", "patching_rect": [)" + std::to_string(x) + ", 0, 50, 20]}}";
    };
    auto cord = [](const char* from, const char* to) {
        return std::string(R"({"patchline": {"source": [")") + from + R"(", 0], "destination": [")" + to + R"(", 0]}})";
    };
    files.write("voice.kivpat",
        R"({"patcher": {"boxes": [)" + object("start", "loadbang", 0) + "," + object("number", "64", 0, "message") + ","
            + object("items", "items a b", 0, "message") + "," + object("forget", "clear", 0, "message") + ","
            + object("menu", "", 0, "umenu") + "," + object("level", "int", 0) + "," + object("notes", "coll contents.voice", 0)
            + "," + object("talks", "s #0-bus", 0) + "," + object("hears", "r #0-bus", 0) + "," + object("heard", "int", 0) + ","
            + object("out", "", 0, "outlet") + R"(], "lines": [)" + cord("start", "number") + "," + cord("start", "items") + ","
            + cord("start", "forget") + "," + cord("number", "level") + "," + cord("number", "out") + "," + cord("items", "menu")
            + "," + cord("forget", "notes") + "," + cord("hears", "heard") + "]}}");
    path_setdefault(files.path(""));
    auto *outside = object_box("int"), *notes = object_box("coll contents.voice"), *voice = object_box("voice");
    jpatcher_connectboxes(voice, patcher, 0, outside, 0, -1, 0);
    auto inside = [&](const char* id) {
        for (auto* b : patcher->boxes())
            if (is_patcher(b->object))
                return static_cast<t_jpatcher*>(b->object)->box_by_id(gensym(id));
        return static_cast<t_jbox*>(nullptr);
    };
    auto state = [&] {
        std::string text;
        for (auto* id : { "level", "menu", "heard" })
            text += ask(inside(id), "bang") + "; ";
        return text + ask(outside, "bang") + "; " + ask(notes, "1") + "; " + ask(inside("notes"), "1");
    };
    ask(inside("menu"), "items a b; 1");
    ask(inside("level"), "99");
    ask(outside, "50");
    ask(notes, "store 1 hello");
    ask(inside("talks"), "7");
    auto before = state();
    EXPECT_EQ(before, "[0] 99; [1] b; [0] 1; [0] 7; [0] 50; [0] hello; [0] hello");
    auto no_keys =
        std::exchange(input_hooks.state, [] { return InputState { .ctrl = true, .shift = true }; });      // as for Redo
    for (bool is_mended : { false, true }) {
        if (is_mended) {
            type(voice, "vvoice");
            type(voice, "voice");
            posted();
        } else {
            remove(voice);
            EXPECT_EQ(controller->undo(), 0);
        }
        EXPECT_EQ(state(), before);
        ask(inside("talks"), "8");      // both have the name that they had
        EXPECT_EQ(ask(inside("heard"), "bang"), "[0] 8");
        ask(inside("talks"), "7");
        ask(inside("number"), "bang");      // which goes on to the outside
        EXPECT_EQ(ask(outside, "bang"), "[0] 64");
        ask(outside, "50");
        ask(inside("level"), "99");
        for (auto* b : patcher->boxes())
            if (is_patcher(b->object))
                voice = b;
    }
    input_hooks.state = no_keys;
    path_setdefault(0);
}

// Nobody has edited it, and messages have changed how it is set. A file that was changed meanwhile has the last word.
TEST_F(Contents, OfAnUneditedAbstractionAreWhatMessagesMadeOfIt)
{
    auto write = [&](int size) {
        files.write("told.kivpat",
            R"({"patcher": {"boxes": [{"box": {"kivclass": "slider", "id": "level", "hint": "file",
            "patching_rect": [0, 0, 20, )"
                + std::to_string(size) + "]}}]}}");
    };
    write(100);
    path_setdefault(files.path(""));
    object_box("told");
    auto inside = [&] { return static_cast<t_jpatcher*>(patcher->boxes()[0]->object); };
    auto level = [&] { return inside()->boxes()[0]; };
    ask(level(), "hint told");
    for (int round = 0; round < 2; ++round) {
        remove(patcher->boxes()[0]);
        EXPECT_EQ(controller->undo(), 0);
        milf_idle();
        EXPECT_STREQ(object_attr_getsym(level(), sym::hint)->name, "told");
        EXPECT_FALSE(inside()->dirty);
    }
    remove(patcher->boxes()[0]);
    write(150);
    EXPECT_EQ(controller->undo(), 0);
    EXPECT_STREQ(object_attr_getsym(level(), sym::hint)->name, "file");
    EXPECT_EQ(level()->patching_rect.height, 150);
    path_setdefault(0);
}

// Only what is small may be kept without a limit.
TEST_F(Contents, OfRecordingsCountAsMemory)
{
    auto* b = object_box("seq");
    ask(b, "record; 144; 60; 100; 128; 60; 0; stop");
    auto most = std::exchange(most_contents, 1);
    remove(b);
    most_contents = most;
    EXPECT_EQ(posted().size(), 1);
    EXPECT_EQ(controller->undo(), 0);
    EXPECT_EQ(ask(patcher->boxes()[0], "start"), ask(object_box("seq"), "start"));
}

// What a box has made of its file comes back, also when the file has gone.
TEST_F(Contents, NeedNoFile)
{
    const struct {
        std::string text, file, fill, question;
    } cases[] = {
        { "dict contents.file", "song.json", "set tempo 140", "get tempo" },
        { "seq", "notes.txt", "record; 144; 60; 100; 128; 60; 0; stop", "print" },
    };
    for (auto& [text, file, fill, question] : cases) {
        files.write(file, file == "song.json" ? R"({"tempo": 100})" : "0 144 60 100;\n");
        auto* b = object_box(text + ' ' + files.name + '/' + file);
        posted();      // what is read
        ask(b, fill);
        auto filled = ask(b, question);
        remove(b);
        files.write(file, "no such data");
        EXPECT_EQ(controller->undo(), 0);
        EXPECT_EQ(posted(), std::vector<std::string> {}) << text;
        EXPECT_EQ(ask(patcher->boxes()[0], question), filled);
        remove(patcher->boxes()[0]);
    }
}

// The same id stands for another box there.
TEST_F(Contents, OfAPresetMoveNothingInAnotherPatcher)
{
    auto *slider = box("slider", 10, 10, 20, 100), *preset = box("preset", 50, 10, 100, 40);
    auto say = [](t_jbox* b, const char* message, int32_t number) {
        t_atom atom = as_atom(number);
        object_method_typed(b, gensym(message), 1, &atom, nullptr);
    };
    ask(slider, "5");
    say(preset, "store", 1);
    edit("copy", static_cast<t_object*>(preset));
    auto paste_beside = [](t_jpatcher* p, t_symbol* id) {
        auto* other = static_cast<t_jbox*>(newobject_sprintf(p, "@kivclass slider @id %s", id->name));
        object_method_typed(controller_of(p), gensym("paste"), 0, nullptr, nullptr);
        return std::pair(other, p->boxes()[0] == other ? p->boxes()[1] : p->boxes()[0]);
    };
    auto* p = t_jpatcher::create({});
    auto [stranger, copy] = paste_beside(p, slider->id);
    ask(stranger, "70");
    say(copy, "int", 1);
    EXPECT_EQ(ask(stranger, "bang"), "[0] 70");
    object_free(p);

    // In its own patcher the copy goes on.
    ask(slider, "70");
    edit("paste");
    EXPECT_EQ(patcher->box_count(), 3);
    for (auto* b : patcher->boxes())
        if (b != preset && b != slider)
            say(b, "int", 1);
    EXPECT_EQ(ask(slider, "bang"), "[0] 5");
}

TEST_F(Contents, AreThoseWhenATextIsEntered)
{
    auto* b = object_box("coll");
    controller->begin_text(b);
    ask(b, "store 1 hello");
    type(b, "int 5");
    EXPECT_EQ(controller->undo(), 0);
    EXPECT_EQ(ask(patcher->boxes()[0], "1"), "[0] hello");
}

TEST_F(Contents, OfASubpatcherOutliveATypingError)
{
    auto* b = object_box("p inner");
    auto* notes = object_box("coll", static_cast<t_jpatcher*>(b->object));
    ask(notes, "store 1 hello");
    type(b, "pp inner");
    EXPECT_EQ(posted(), std::vector<std::string> { "pp: No such object" });
    remove(b);
    EXPECT_EQ(controller->undo(), 0);
    posted();
    b = patcher->boxes()[0];
    type(b, "p inner");
    ASSERT_EQ(static_cast<t_jpatcher*>(b->object)->box_count(), 1);
    EXPECT_EQ(ask(static_cast<t_jpatcher*>(b->object)->boxes()[0], "1"), "[0] hello");
}

TEST_F(Contents, OutliveATypingError)
{
    files.write("song.json", R"({"tempo": 100})");
    auto text = "dict contents.typed " + files.name + "/song.json";
    auto* b = object_box("coll");
    auto *d = object_box(text), *other = object_box("dict contents.typed");
    ask(b, "store 1 hello");
    ask(other, "set tempo 140");
    object_attr_setlong(d->object, gensym("embed"), 1);
    for (auto& [box, wrong, right] : { std::tuple(b, std::string("cll"), std::string("coll")), { d, "x" + text, text } }) {
        type(box, wrong.c_str());
        EXPECT_EQ(posted().size(), 1);
        type(box, right.c_str());
    }
    EXPECT_EQ(ask(b, "1"), "[0] hello");
    EXPECT_EQ(ask(other, "get tempo"), "[1] tempo 140");
    EXPECT_EQ(object_attr_getlong(d->object, gensym("embed")), 1);      // all that was set on the box
    type(b, "cll");
    posted();
    type(b, "coll contents.new");      // another one
    EXPECT_EQ(ask(b, "1"), "");
}

// What a constructor is told of its box, also within subpatchers: new, a copy, back with what it held, or back without.
TEST_F(Contents, AreAnnouncedToTheBoxThatComesBack)
{
    static std::string told;
    struct Large {
        size_t bytes() const { return 1000; }
    };
    struct Witness : kiv::Object {
        static Witness* create()
        {
            told += box_comes_back() ? "back " : box_is_copy() ? "copy " : "new ";
            return kiv::make<Witness>();
        }
        std::shared_ptr<Large> sound() { return std::make_shared<Large>(); }
        void set_sound(const std::shared_ptr<Large>&) { told += "full "; }
    };
    {
        kiv::Class<Witness> c("contents.witness");
        kiv::keep_contents<&Witness::sound, &Witness::set_sound>(c);
    }
    auto hear = [&](auto edit) {
        told.clear();
        edit();
        return told;
    };
    auto undo = [&] { controller->undo(); };
    auto redo = [&] { controller->redo(); };
    object_box("contents.witness", static_cast<t_jpatcher*>(object_box("p outer")->object));
    EXPECT_EQ(told, "new ");
    EXPECT_EQ(hear([&] { edit("duplicate", static_cast<t_object*>(patcher->boxes()[0])); }), "copy ");
    EXPECT_EQ(hear(undo), "");
    EXPECT_EQ(hear(redo), "back full ");
    EXPECT_EQ(hear([&] { remove(patcher->boxes()[0]); }), "");
    EXPECT_EQ(hear(undo), "back full ");
    auto most = std::exchange(most_contents, 500);
    remove(patcher->boxes()[0]);
    EXPECT_EQ(posted().size(), 1);
    EXPECT_EQ(hear(undo), "copy ");
    most_contents = most;
    type(patcher->boxes()[0], "pp outer");
    posted();
    EXPECT_EQ(hear([&] { type(patcher->boxes()[0], "p outer"); }), "back full ");
}

TEST_F(Contents, ComeBackWithTheNameThatTheyHad)
{
    auto* d = object_box("dict contents.named");
    ask(d, "set tempo 140");
    edit("setattr", gensym("name"), 1, gensym("contents.renamed"), static_cast<t_object*>(d));
    EXPECT_EQ(ask(d, "get tempo"), "\nindex out of range for key tempo");
    EXPECT_EQ(controller->undo(), 0);
    EXPECT_EQ(ask(patcher->boxes()[0], "get tempo"), "[1] tempo 140");
}

// The hub remembers the settings of a parameter that has gone, and here these are the changed ones.
TEST_F(Contents, ComeBackWithTheRangeThatTheirParameterHad)
{
    auto* slider = box("slider", 10, 10, 20, 100);
    auto range_of = [](t_jbox* b) {
        ReceivedAtoms range;
        object_attr_getvalueof(b, gensym("_parameter_range"), &range.argc, &range.argv);
        return atoms_text({ range.argv, size_t(range.argc) });
    };
    object_attr_setlong(slider, gensym("parameter_enable"), 1);
    milf_idle();
    ask(slider, "77");
    auto before = range_of(slider);
    edit("setattr", gensym("_parameter_range"), 2, 0, 10, static_cast<t_object*>(slider));
    EXPECT_NE(range_of(slider), before);
    EXPECT_EQ(controller->undo(), 0);
    milf_idle();
    slider = patcher->boxes()[0];
    EXPECT_EQ(range_of(slider), before);
    EXPECT_EQ(ask(slider, "bang"), "[0] 77");
}

TEST_F(Contents, OfADocumentOutliveAMissingClass)
{
    auto text = R"({"box": {"kivclass": "newobj", "id": "a", "text": "nosuch 5", "data": {"tempo": 140},
        "saved_object_attributes": {"speed": 3}, "saved_attribute_attributes": {"valueof": {"parameter_longname": "Speed"}}}})";
    auto* d = dictionary_new();
    dictionary_deserializeblob(d, 0, text);
    t_atom atoms[] { as_atom(0), as_atom(static_cast<t_object*>(d)) };
    controller->insert(sym::newobjects, atoms);
    object_free(d);
    remove(patcher->boxes()[0]);
    EXPECT_EQ(controller->undo(), 0);
    posted();
    auto* written = dictionary_new();
    jbox_appendtodictionary(patcher->boxes()[0], written);
    int32_t tempo = 0, speed = 0;
    dictionary_getlong(dictionary_in(written, gensym("data")), gensym("tempo"), &tempo);
    dictionary_getlong(dictionary_in(written, sym::saved_object_attributes), gensym("speed"), &speed);
    EXPECT_EQ(tempo, 140);
    EXPECT_EQ(speed, 3);
    EXPECT_TRUE(dictionary_in(written, sym::saved_attribute_attributes));
    object_free(written);
}

// Its plug-in may be gone when Undo brings the box back.
TEST_F(Contents, OutliveTheClassThatHeldThem)
{
    static bool is_there = true;
    struct Fleeting : kiv::Object {
        static Fleeting* create() { return is_there ? kiv::make<Fleeting>() : nullptr; }
        int32_t number = 5;
    };
    {
        kiv::Class<Fleeting> c("fleeting");
        kiv::keep_contents<&Fleeting::number>(c);
    }
    static_cast<Fleeting*>(object_box("fleeting")->object)->number = 7;
    remove(patcher->boxes()[0]);
    is_there = false;
    EXPECT_EQ(controller->undo(), 0);
    auto* b = patcher->boxes()[0];
    EXPECT_TRUE(b->bogus);
    type(b, "fleetin");
    is_there = true;
    type(b, "fleeting");
    ASSERT_FALSE(b->bogus);
    EXPECT_EQ(static_cast<Fleeting*>(b->object)->number, 7);
    posted();
}

TEST_F(Contents, OfAnAbstractionComeBackWithItsChanges)
{
    files.write("notes.kivpat", R"({"patcher": {"boxes": [{"box": {"kivclass": "newobj", "text": "coll"}}]}})");
    path_setdefault(files.path(""));
    auto* b = object_box("notes");
    auto* p = static_cast<t_jpatcher*>(b->object);
    ask(p->boxes()[0], "store 1 hello");
    remove(b);
    EXPECT_EQ(controller->undo(), 0);
    p = static_cast<t_jpatcher*>(patcher->boxes()[0]->object);
    EXPECT_EQ(p->box_count(), 1);
    EXPECT_EQ(ask(p->boxes()[0], "1"), "[0] hello");

    object_box("int 5", p);
    p->dirty = 1;
    remove(patcher->boxes()[0]);
    EXPECT_EQ(controller->undo(), 0);
    p = static_cast<t_jpatcher*>(patcher->boxes()[0]->object);
    ASSERT_EQ(p->box_count(), 2);
    EXPECT_EQ(ask(p->boxes()[1], "1"), "[0] hello");
    milf_idle();
    EXPECT_TRUE(p->dirty);
    path_setdefault(0);
}

// The cords in a subpatcher are made with it, when the abstraction there needs its new inlets.
TEST_F(Contents, OfAnAbstractionComeBeforeItsCords)
{
    files.write("one.kivpat", R"({"patcher": {"boxes": [{"box": {"kivclass": "inlet"}}]}})");
    path_setdefault(files.path(""));
    auto* inner = static_cast<t_jpatcher*>(object_box("p inner")->object);
    auto *source = object_box("int", inner), *one = object_box("one", inner);
    newobject_sprintf(static_cast<t_jpatcher*>(one->object), "@kivclass inlet");
    static_cast<t_jpatcher*>(one->object)->dirty = 1;
    jpatcher_connectboxes(source, inner, 0, one, 1, -1, 0);
    for (int round = 0; round < 3; ++round) {
        remove(patcher->boxes()[0]);
        EXPECT_EQ(controller->undo(), 0);
        auto lines = static_cast<t_jpatcher*>(patcher->boxes()[0]->object)->lines();
        ASSERT_EQ(lines.size(), 1u);
        EXPECT_EQ(lines[0]->inletnum, 1);
        EXPECT_EQ(jbox_countinlets(as_box(lines[0]->box2)), 2);
    }
    path_setdefault(0);
}

// What is pasted again is a copy: it keeps the edits, and begins anew with the level that the loadbang sets. Undo brings the original back,
// and changes nothing in what was pasted.
TEST_F(Contents, OfWhatWasCutArePasted)
{
    files.write("cut.voice.kivpat",
        R"({"patcher": {"boxes": [{"box": {"kivclass": "newobj", "text": "loadbang", "id": "start"}},
        {"box": {"kivclass": "message", "text": "64", "id": "sixty-four"}}, {"box": {"kivclass": "slider", "id": "level"}},
        {"box": {"kivclass": "newobj", "text": "coll #0-notes", "id": "notes"}}, {"box": {"kivclass": "inlet", "id": "in"}}],
        "lines": [{"patchline": {"source": ["start", 0], "destination": ["sixty-four", 0]}},
        {"patchline": {"source": ["sixty-four", 0], "destination": ["level", 0]}}]}})");
    path_setdefault(files.path(""));
    auto in = [](t_jbox* b) { return static_cast<t_jpatcher*>(b->object); };
    auto inside = [&](t_jpatcher* p, const char* id) { return p->box_by_id(gensym(id)); };
    auto voices_in = [&](t_jpatcher* p) {
        std::vector<t_jpatcher*> found;
        for (auto* b : p->boxes())
            if (is_patcher(b->object))
                found.push_back(in(b));
        return found;
    };
    auto state = [&](t_jpatcher* voice) {
        std::string cords;
        for (auto* l : voice->parent()->lines())
            if (as_box(l->box2)->object == voice)
                cords += " " + std::to_string(l->inletnum);
        return ask(inside(voice, "level"), "bang") + ", " + ask(inside(voice, "notes"), "1") + ", "
            + std::to_string(jbox_countinlets(as_box(voice->box))) + " inlets, cords to" + cords
            + (voice->dirty ? ", edited" : "");
    };
    auto number = [](t_jpatcher* voice) { return atom_getlong(&voice->arguments[0]); };
    for (std::string what : { "newobj @text \"cut.voice 1\"", "bpatcher @name cut.voice.kivpat" })
        for (std::string where : { "here", "within", "elsewhere" }) {
            SCOPED_TRACE(what + ' ' + where);
            auto* song = t_jpatcher::create({});
            auto* holder = object_box("p holder", song);
            auto* place = where == "here" ? in(holder) : in(object_box("p inner", where == "within" ? in(holder) : patcher));
            auto* b = static_cast<t_jbox*>(newobject_sprintf(in(holder), "@kivclass %s", what.c_str()));
            auto* source = object_box("int", in(holder));
            newobject_sprintf(in(b), "@kivclass inlet @patching_rect 100 10 20 20");
            jpatcher_connectboxes(source, in(holder), 0, b, 1, -1, 0);
            ask(inside(in(b), "level"), "77");
            ask(inside(in(b), "notes"), "store 1 hello");
            milf_idle();
            in(b)->dirty = 1;
            const auto before = state(in(b));
            EXPECT_EQ(before, "[0] 77, [0] hello, 2 inlets, cords to 1, edited");
            const std::string copied = "[0] 64, , 2 inlets, cords to 1, edited";
            const auto its_number = number(in(b));

            auto* c = controller_of(in(holder));
            auto both = atoms_of(static_cast<t_object*>(b), static_cast<t_object*>(source));
            object_method_typed(c, gensym("cut"), 2, both.data(), nullptr);
            auto paste = [&] {
                controller_of(place)->paste(sym::paste, {});
                milf_idle();
                return voices_in(place).front();
            };
            auto* pasted = paste();
            EXPECT_EQ(state(pasted), before);
            EXPECT_EQ(number(pasted), its_number);
            EXPECT_EQ(controller_of(place)->undo(), 0);
            EXPECT_EQ(controller_of(place)->redo(), 0);
            milf_idle();
            EXPECT_EQ(state(pasted = voices_in(place).front()), before);
            auto* second = paste();
            EXPECT_EQ(state(second), copied);
            EXPECT_NE(number(second), its_number);
            EXPECT_EQ(state(pasted), before);
            EXPECT_EQ(controller_of(place)->undo(), 0);
            if (where != "here") {
                EXPECT_EQ(c->undo(), 0);
                milf_idle();
                auto* original = voices_in(in(holder)).front();
                EXPECT_EQ(state(original), before);
                EXPECT_NE(number(original), its_number);
                EXPECT_EQ(voices_in(place).front(), pasted);
                ask(inside(pasted, "notes"), "store 1 since");
                EXPECT_EQ(state(original), before);
                for (auto* voice : { original, pasted }) {
                    auto notes = as_atom(static_cast<t_object*>(inside(voice, "notes")));
                    controller_of(voice)->remove_boxes(sym::removeobjects, { &notes, 1 });
                }
                EXPECT_EQ(controller_of(original)->undo(), 0);
                EXPECT_EQ(controller_of(pasted)->undo(), 0);
                EXPECT_EQ(state(original), before);
                EXPECT_EQ(ask(inside(pasted, "notes"), "1"), "[0] since");
            }
            object_free(song);
        }
    path_setdefault(0);
}

// Those in its document have heard it start, and keep their levels. In another one it tells them anew.
TEST_F(Contents, OfWhatWasCutAreToldToAnotherDocument)
{
    files.write("cut.tells.kivpat",
        R"({"patcher": {"boxes": [{"box": {"kivclass": "newobj", "text": "loadbang", "id": "start"}},
        {"box": {"kivclass": "message", "text": "64", "id": "64"}}, {"box": {"kivclass": "newobj", "text": "s cut.level", "id": "to"}}],
        "lines": [{"patchline": {"source": ["start", 0], "destination": ["64", 0]}},
        {"patchline": {"source": ["64", 0], "destination": ["to", 0]}}]}})");
    path_setdefault(files.path(""));
    auto* song = t_jpatcher::create({});
    auto *from = object_box("r cut.level", song), *level = object_box("int", song);
    jpatcher_connectboxes(from, song, 0, level, 0, -1, 0);
    auto* inner = static_cast<t_jpatcher*>(object_box("p inner")->object);
    object_box("cut.tells");
    for (auto [place, expected] : { std::pair(patcher, "[0] 5"), { inner, "[0] 5" }, { song, "[0] 64" } }) {
        auto* where = patcher->box_count() > 1 ? patcher : inner;
        ask(level, "5");
        t_atom box = as_atom(static_cast<t_object*>(where->boxes()[0]));
        controller_of(where)->cut(sym::cut, { &box, 1 });
        controller_of(place)->paste(sym::paste, {});
        EXPECT_EQ(ask(level, "bang"), expected);
    }
    object_free(song);
    path_setdefault(0);
}

TEST_F(Contents, OfWhatWasCutAreInWhateverIsMadeOfTheClipboard)
{
    files.write("held.kivpat", R"({"patcher": {"boxes": []}})");
    path_setdefault(files.path(""));
    auto replace = [&] {
        auto* former = object_box("int");
        edit("pastereplace", static_cast<t_object*>(former));
        return patcher;
    };
    auto open = [] {
        auto* clipboard = object_new(sym::nobox, sym::clipboard);
        object_method(clipboard, gensym("newfrom"));
        object_free(clipboard);
        return shown_patchers.back();
    };
    auto paste = [&] {
        edit("paste");
        return patcher;
    };
    auto change_and_paste = [&] {      // as another program does
        clipboard_settext(clipboard_composed_text() + "\n");
        return paste();
    };
    const struct {
        const char* name;
        std::function<t_jpatcher*()> way;
        int boxes;
    } cases[] = { { "Paste", paste, 1 }, { "Paste Replace", replace, 1 }, { "New From Clipboard", open, 1 },
        { "changed by another program", change_and_paste, 0 } };
    for (auto& [name, way, boxes] : cases) {
        SCOPED_TRACE(name);
        auto* held = object_box("held");
        object_box("int 5", static_cast<t_jpatcher*>(held->object));
        static_cast<t_jpatcher*>(held->object)->dirty = 1;
        edit("cut", static_cast<t_object*>(held));
        auto* p = way();
        ASSERT_EQ(p->box_count(), 1);
        EXPECT_EQ(static_cast<t_jpatcher*>(p->boxes()[0]->object)->box_count(), boxes);
        p == patcher ? object_free(p->boxes()[0]) : object_free(p);
    }
    path_setdefault(0);
}

// Its dict finds its file in that song, and its loadbang sets the level there.
TEST_F(Contents, OfWhatWasCutStayBehindWhereTheNameMeansAnotherFile)
{
    std::vector<t_jpatcher*> songs;
    for (std::string folder : { "first", "second" }) {
        files.write(folder + "/song.kivpat",
            R"({"patcher": {"boxes": [{"box": {"kivclass": "newobj", "text": "p inner", "patcher": {"boxes": []}}}]}})");
        files.write(folder + "/set.json", "{\"place\": \"" + folder + "\"}");
        files.write(folder + "/carried.kivpat",
            R"({"patcher": {"boxes": [{"box": {"kivclass": "newobj", "text": "loadbang", "id": "start"}},
            {"box": {"kivclass": "message", "text": "64", "id": "sixty-four"}}, {"box": {"kivclass": "slider", "id": "level"}},
            {"box": {"kivclass": "newobj", "text": "dict #0-set set.json", "id": "set"}}],
            "lines": [{"patchline": {"source": ["start", 0], "destination": ["sixty-four", 0]}},
            {"patchline": {"source": ["sixty-four", 0], "destination": ["level", 0]}}]}})");
        songs.push_back(static_cast<t_jpatcher*>(fileload("song.kivpat", files.path(folder))));
    }
    auto inside = [](t_jpatcher* p, int box) { return static_cast<t_jpatcher*>(p->boxes()[size_t(box)]->object); };
    auto in_subpatcher = [&](t_jpatcher* song) { return inside(inside(song, 0), 0); };
    auto state = [&](t_jpatcher* p) {
        milf_idle();
        return ask(p->box_by_id(gensym("level")), "bang") + ' ' + ask(p->box_by_id(gensym("set")), "get place") + ' '
            + std::to_string(p->box_count()) + (p->dirty ? " edited" : "");
    };
    auto cut = [](t_jpatcher* from) {
        t_atom box = as_atom(static_cast<t_object*>(from->boxes()[0]));
        controller_of(from)->cut(sym::cut, { &box, 1 });
    };
    object_box("carried 1", inside(songs[0], 0));
    auto* edited = in_subpatcher(songs[0]);
    ask(edited->box_by_id(gensym("level")), "77");
    object_box("int 5", edited);
    edited->dirty = 1;
    EXPECT_EQ(state(edited), "[0] 77 [1] place first 5 edited");
    cut(songs[0]);
    posted();
    controller_of(songs[1])->paste(sym::paste, {});
    auto said = posted();
    EXPECT_EQ(std::ranges::count_if(said, [](auto& line) { return line.ends_with("stayed behind"); }), 1)
        << testing::PrintToString(said);
    EXPECT_EQ(state(in_subpatcher(songs[1])), "[0] 64 [1] place second 4");
    controller_of(songs[0])->paste(sym::paste, {});
    EXPECT_EQ(posted(), std::vector<std::string> {});
    EXPECT_EQ(state(in_subpatcher(songs[0])), "[0] 77 [1] place first 5 edited");
    for (auto* song : songs)
        object_free(song);
    path_setdefault(0);
}

// The songs lie in folders of their own, and the last has no such files.
TEST_F(Contents, OfWhatWasCutGiveWayToAnotherFileOfTheName)
{
    const struct {
        std::string text, file, edit, question;
    } cases[] = {
        { "dict contents.moved set.json", "set.json", "set tempo 140", "get tempo" },
        { "seq tune.txt", "tune.txt", "record; 144; 60; 100; 128; 60; 0; stop", "print" },
    };
    std::vector<t_jpatcher*> songs;
    for (std::string folder : { "first", "second", "third" }) {
        files.write(folder + "/song.kivpat", R"({"patcher": {"boxes": []}})");
        if (folder != "third") {
            files.write(folder + "/set.json", "{\"tempo\": \"" + folder + "\"}");
            files.write(folder + "/tune.txt", folder == "first" ? "0 144 61 100;\n" : "0 144 62 100;\n");
        }
        songs.push_back(static_cast<t_jpatcher*>(fileload("song.kivpat", files.path(folder))));
    }
    auto move = [](t_jpatcher* from, t_jpatcher* to) {
        t_atom box = as_atom(static_cast<t_object*>(from->boxes()[0]));
        controller_of(from)->cut(sym::cut, { &box, 1 });
        posted();
        controller_of(to)->paste(sym::paste, {});
        return std::ranges::count_if(posted(), [](auto& line) { return line.find(" here") != line.npos; });
    };
    for (auto& [text, file, edit, question] : cases) {
        SCOPED_TRACE(text);
        auto held = [&, &question = question](t_jpatcher* p) {
            posted();
            return ask(p->boxes()[0], question);
        };
        auto* b = object_box(text, songs[1]);
        auto other = held(songs[1]);
        object_free(b);
        ask(object_box(text, songs[2]), edit);
        auto edited = held(songs[2]);
        files.write("third/" + file, files.read("first/" + file));      // as by "write"
        EXPECT_EQ(move(songs[2], songs[2]), 0);
        EXPECT_EQ(held(songs[2]), edited);
        std::filesystem::remove(files.name + "/third/" + file);
        object_free(songs[2]->boxes()[0]);

        ask(object_box(text, songs[0]), edit);
        EXPECT_NE(edited, other);
        EXPECT_EQ(move(songs[0], songs[0]), 0);
        EXPECT_EQ(held(songs[0]), edited);
        EXPECT_EQ(move(songs[0], songs[2]), 1);
        EXPECT_EQ(held(songs[2]), edited);
        EXPECT_EQ(move(songs[2], songs[0]), 0);
        EXPECT_EQ(held(songs[0]), edited);
        EXPECT_EQ(move(songs[0], songs[1]), 1);
        EXPECT_EQ(held(songs[1]), other);
        ask(songs[1]->boxes()[0], edit);
        EXPECT_EQ(controller_of(songs[1])->undo(), 0);
        EXPECT_EQ(controller_of(songs[1])->redo(), 0);
        EXPECT_EQ(held(songs[1]), edited);
        object_free(songs[1]->boxes()[0]);
    }
    for (auto* song : songs)
        object_free(song);
    path_setdefault(0);
}

// The instrument of the other song gives the name a value before the box that was cut with it comes, or is not there at all.
TEST_F(Contents, OfWhatWasCutComeBackWholeAfterItWasPastedElsewhere)
{
    std::vector<t_jpatcher*> songs;
    for (std::string folder : { "one", "two", "three" }) {
        files.write(folder + "/song.kivpat", R"({"patcher": {"boxes": []}})");
        if (folder != "three")
            files.write(folder + "/inst.kivpat",
                R"({"patcher": {"boxes": [{"box": {"kivclass": "newobj", "text": "value contents.all 3"}},
                {"box": {"kivclass": "slider"}}]}})");
        songs.push_back(static_cast<t_jpatcher*>(fileload("song.kivpat", files.path(folder))));
    }
    for (std::string instrument : { "newobj @text inst", "bpatcher @name inst.kivpat" })
        for (auto* other : { songs[1], songs[2] }) {
            newobject_sprintf(songs[0], "@kivclass %s", instrument.c_str());
            auto* all = object_box("value contents.all", songs[0]);
            ask(all, "47");
            AtomList boxes;
            controller_of(songs[0])->cut(sym::cut, boxes << songs[0]->boxes());
            controller_of(other)->paste(sym::paste, {});
            milf_idle();
            posted();
            EXPECT_EQ(controller_of(other)->undo(), 0);
            EXPECT_EQ(controller_of(other)->redo(), 0);
            EXPECT_EQ(controller_of(other)->undo(), 0);
            EXPECT_EQ(other->box_count(), 0);
            for (auto& line : posted())
                EXPECT_TRUE(line.ends_with(": No such object")) << line;
            EXPECT_EQ(controller_of(songs[0])->undo(), 0);
            EXPECT_EQ(ask(songs[0]->boxes().front(), "bang"), "[0] 47") << instrument;
            for (auto* b : songs[0]->boxes())
                object_free(b);
        }
    for (auto* song : songs)
        object_free(song);
    path_setdefault(0);
}

// Another box of the same id and class was there meanwhile.
TEST_F(Contents, OfAParameterIncludeItsName)
{
    auto make = [&] { return box("number @parameter_enable 1", 10, 10, 50, 22); };
    auto name = [&] {
        milf_idle();
        return std::string(parameter_of(patcher->boxes()[0])->longname.load()->name);
    };
    auto* first = make();
    EXPECT_EQ(name(), "number");
    edit("cut", static_cast<t_object*>(first));
    jpatchercontroller_createobject(controller, dictionary_sprintf("@kivclass number @parameter_enable 1"), 0);
    EXPECT_EQ(name(), "number");
    edit("paste");
    milf_idle();
    for (int step = 0; step < 3; ++step) {
        EXPECT_EQ(controller->undo(), 0);
        milf_idle();
    }
    EXPECT_EQ(name(), "number");
}

// Its initial value is for a parameter that has none yet.
TEST_F(Contents, OfAParameterOutliveItsInitialValue)
{
    auto* d = dictionary_sprintf("@kivclass slider @parameter_enable 1");
    auto* valueof = dictionary_sprintf("@parameter_initial_enable 1 @parameter_initial 20");
    auto* settings = dictionary_new();
    dictionary_appenddictionary(settings, gensym("valueof"), valueof);
    dictionary_appenddictionary(d, gensym("saved_attribute_attributes"), settings);
    auto* slider = jpatchercontroller_createobject(controller, d, 0);
    auto value = [&] {
        milf_idle();
        return ask(patcher->boxes().back(), "bang");
    };
    EXPECT_EQ(value(), "[0] 20");
    ask(slider, "set 77");
    edit("setattr", gensym("_parameter_longname"), 1, gensym("volume"), static_cast<t_object*>(slider));
    EXPECT_EQ(value(), "[0] 77");
    EXPECT_EQ(controller->undo(), 0);
    EXPECT_EQ(value(), "[0] 77");
    edit("setattr", gensym("_parameter_initial_enable"), 1, 0, static_cast<t_object*>(slider));
    EXPECT_EQ(controller->undo(), 0);
    remove(patcher->boxes()[0]);
    EXPECT_EQ(controller->undo(), 0);
    EXPECT_EQ(value(), "[0] 77");
    edit("duplicate", static_cast<t_object*>(patcher->boxes()[0]));
    EXPECT_EQ(value(), "[0] 20");
}

// Its outlets go before it, which its view must not take for a new panel.
TEST_F(Contents, OfAPanelGoWithItsView)
{
    files.write("panel.kivpat", R"({"patcher": {"boxes": [{"box": {"kivclass": "outlet"}}]}})");
    path_setdefault(files.path(""));
    remove(box("bpatcher @name panel.kivpat", 10, 10, 100, 100));
    EXPECT_EQ(posted(), std::vector<std::string> {});
    path_setdefault(0);
}

}
