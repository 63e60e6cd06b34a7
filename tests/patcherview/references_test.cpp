// Within an abstraction that was opened from its box, "#1" stays what was typed, whatever is edited there. Elsewhere it becomes what it
// stood for.
#include <gtest/gtest.h>
#include <kiv/attrargs.h>
#include <kiv/box.h>
#include <kiv/loader.h>
#include <kiv/scheduler.h>

#include "core/attributes/access.h"
#include "graphics/drawing/display.h"
#include "patcher/box/box.h"
#include "patcher/box/typed_text.h"
#include "patcher/document/references.h"
#include "patcherview/editing/clipboard.h"
#include "patcherview/editing/controller.h"
#include "support/boxes.h"
#include "support/file_tree.h"
#include "support/patcher_text.h"
#include "support/support.h"

namespace {

class References : public testing::Test {
protected:
    References()
    {
        start_core();
        display_init();
        posted();
        files.write("voice.kivpat", R"({"patcher": {"fileversion": 1, "locked": 0, "boxes": [
            {"box": {"kivclass": "message", "id": "words", "text": "freq #1", "patching_rect": [10, 10, 80, 22]}},
            {"box": {"kivclass": "newobj", "id": "out", "text": "send #0-bus", "patching_rect": [10, 40, 80, 22]}},
            {"box": {"kivclass": "slider", "id": "level", "hint": "#2", "patching_rect": ["#1", 40, 20, "#3"],
                "parameter_enable": 1, "saved_attribute_attributes": {"valueof": {
                    "parameter_longname": "#2-level", "parameter_mmax": "#3"}}}},
            {"box": {"kivclass": "newobj", "id": "deep", "text": "p deep", "patching_rect": [10, 70, 80, 22], "patcher": {
                "fileversion": 1, "boxes": [{"box": {"kivclass": "message", "id": "inner", "text": "level #2"}}], "lines": []}}}],
            "lines": []}})");
        files.write("song.kivpat", R"({"patcher": {"fileversion": 1, "locked": 0, "boxes": [
            {"box": {"kivclass": "newobj", "id": "a", "text": "voice 220 word 90"}},
            {"box": {"kivclass": "newobj", "id": "b", "text": "voice 55 other 70"}},
            {"box": {"kivclass": "bpatcher", "id": "panel", "name": "voice.kivpat", "args": [33, "shown", 50], "embed": 0}}],
            "lines": []}})");
        song = open("song.kivpat");
    }
    ~References()
    {
        object_free(song);
        path_setdefault(0);
        EXPECT_EQ(posted(), std::vector<std::string> {});
    }

    t_jpatcher* open(const char* name) { return static_cast<t_jpatcher*>(fileload(name, files.path(""))); }
    static t_jbox* box(t_jpatcher* p, const char* id) { return p->box_by_id(gensym(id)); }
    t_jpatcher* inside(const char* id) { return static_cast<t_jpatcher*>(box(song, id)->object); }
    static t_jpatcher* deep(t_jpatcher* p) { return static_cast<t_jpatcher*>(box(p, "deep")->object); }

    template<class... Atoms> static void edit(t_jpatcher* p, const char* message, Atoms... words)
    {
        auto atoms = atoms_of(words...);
        object_method_typed(controller_of(p), gensym(message), int32_t(atoms.size()), atoms.data(), nullptr);
    }
    static void undo(t_jpatcher* p) { EXPECT_EQ(controller_of(p)->undo(), 0); }
    static std::string as_file(t_jpatcher* p)
    {
        WritingForEditor writing;
        return contents_as_text(p);
    }
    static bool has(const std::string& text, const char* part) { return text.find(part) != text.npos; }

    FileTree files;
    t_jpatcher* song;
};

TEST_F(References, StayAsTheyWereTyped)
{
    auto* voice = inside("a");
    auto before = as_file(voice);
    for (auto* typed : { "freq #1", "send #0-bus", "\"#2\"", "level #2", "\"#3\"", "#2-level" })
        EXPECT_TRUE(has(before, typed)) << typed;
    for (auto* id : { "words", "out", "level", "deep" }) {
        SCOPED_TRACE(id);
        auto* name = gensym(id);
        edit(voice, "removeobjects", name);
        undo(voice);
        EXPECT_EQ(as_file(voice), before);
        edit(voice, "duplicate", name);
        undo(voice);
        EXPECT_EQ(as_file(voice), before);
        edit(voice, "setattr", gensym("hint"), 1, gensym("another"), name);
        EXPECT_NE(as_file(voice), before);
        undo(voice);
        EXPECT_EQ(as_file(voice), before);
    }
    // Who edits a text sees "freq 220" there.
    const std::pair<const char*, const char*> typed[] { { "freq 220", "freq #1" }, { "freq 220 220", "freq #1 220" },
        { "pitch 220", "pitch #1" }, { "freq 5", "freq 5" }, { "220", "#1" }, { "", "" } };
    for (auto& [text, kept] : typed) {
        edit(voice, "entertext", gensym("words"), 0, gensym(text));
        EXPECT_EQ(typed_text(box(voice, "words")), kept);
        undo(voice);
        EXPECT_EQ(as_file(voice), before);
    }

    // The whole abstraction, once it differs from its file.
    edit(voice, "removeobjects", gensym("out"));
    before = as_file(voice);
    edit(song, "removeobjects", gensym("a"));
    undo(song);
    EXPECT_EQ(as_file(inside("a")), before);
    EXPECT_EQ(box_text(box(deep(inside("a")), "inner")), "level word");
}

TEST_F(References, GiveWayToWhatHasChangedSince)
{
    auto* voice = inside("a");
    Box words(box(voice, "words"));
    words.send("set hello 5");
    words.x = nullptr;
    edit(voice, "moveboxes", gensym("patching_rect"), 7, 0, gensym("level"));
    auto before = as_file(voice);
    EXPECT_TRUE(has(before, "hello 5") && has(before, "227") && has(before, "\"#3\""));
    edit(voice, "removeobjects", gensym("words"), gensym("level"));
    undo(voice);
    EXPECT_EQ(as_file(voice), before);

    // What the user freezes there is written as it was then.
    auto* level = box(voice, "level");
    object_attr_freeze(level, sym::hint, 1);
    object_attr_setsym(level, sym::hint, gensym("later"));
    EXPECT_TRUE(has(as_file(voice), "\"word\"") && !has(as_file(voice), "later"));
    object_attr_freeze(level, sym::hint, 0);
    EXPECT_TRUE(has(as_file(voice), "later"));

    // A copy stands beside the box, and comes back there.
    edit(voice, "duplicate", gensym("level"));
    auto with_copy = as_file(voice);
    EXPECT_TRUE(has(with_copy, "242"));
    undo(voice);
    EXPECT_EQ(controller_of(voice)->redo(), 0);
    EXPECT_EQ(as_file(voice), with_copy);
}

TEST_F(References, BecomeWhatTheyStoodForElsewhere)
{
    auto* voice = inside("a");
    edit(voice, "copy", gensym("words"), gensym("out"), gensym("level"), gensym("deep"));
    EXPECT_TRUE(has(clipboard_composed_text(), "freq #1") && has(clipboard_composed_text(), "level #2"));

    // But another instrument may get the number for "#0" the next day.
    auto* other = open("song.kivpat");
    auto expect_resolved = [&](t_jpatcher* p) {
        auto pasted = as_file(p);
        for (auto* part : { "freq 220", "send #0-bus", "level word", "\"word\"" })
            EXPECT_TRUE(has(pasted, part)) << part;
        for (auto* typed : { "#1", "#2", "#3" })
            EXPECT_FALSE(has(pasted, typed)) << typed;
        EXPECT_FALSE(has_arguments(p) || has_arguments(deep(p)));
    };
    edit(other, "removeobjects", gensym("a"), gensym("b"), gensym("panel"));
    edit(other, "paste");
    expect_resolved(other);
    edit(other, "pastereplace", gensym("words"));
    expect_resolved(other);
    object_free(other);
    auto* clipboard = static_cast<t_object*>(object_new(sym::nobox, gensym("clipboard")));
    object_method(clipboard, gensym("newfrom"));
    object_free(clipboard);
    expect_resolved(shown_patchers.back());
    object_free(shown_patchers.back());

    auto* itself = open("voice.kivpat");
    auto in_file = as_file(itself);
    for (auto* id : { "words", "out", "level", "deep" }) {      // what stands there refers to arguments that the file has not
        edit(itself, "removeobjects", gensym(id));
        undo(itself);
    }
    EXPECT_EQ(as_file(itself), in_file);
    EXPECT_TRUE(has(in_file, "\"#2\"") && has(in_file, "\"#3\""));
    edit(itself, "removeobjects", gensym("words"), gensym("out"), gensym("level"), gensym("deep"));
    edit(itself, "paste");
    EXPECT_TRUE(has(as_file(itself), "freq #1") && has(as_file(itself), "level #2"));
    object_free(itself);
    posted();      // "#1" is no number there

    auto* sister = inside("b");
    edit(sister, "removeobjects", gensym("words"), gensym("out"), gensym("level"), gensym("deep"));
    edit(sister, "paste");
    EXPECT_TRUE(has(as_file(sister), "freq #1"));
    EXPECT_TRUE(has(contents_as_text(sister), "freq 55") && has(contents_as_text(deep(sister)), "level other"));
}

// An attribute that the text sets isn't saved beside it, or its reference would mean nothing any more.
TEST_F(References, InTypedAttributesMeanWhatTheySay)
{
    struct Paced : kiv::Object {
        static Paced* create(kiv::Atoms words)
        {
            auto* x = kiv::make<Paced>();
            attr_args_process(x, int32_t(words.size()), words.data());
            return x;
        }
        int32_t interval = 250;
    };
    kiv::Class<Paced>("references.paced")
        .attribute<&Paced::interval>("interval")
        .about({ .default_value = "250", .marks = "save" });

    auto* voice = inside("a");
    auto* paced = static_cast<t_jbox*>(newobject_fromboxtext("references.paced @interval #1", voice));
    auto interval = [&] { return static_cast<Paced*>(paced->object)->interval; };
    EXPECT_EQ(interval(), 220);
    EXPECT_TRUE(has(as_file(voice), "@interval #1"));
    EXPECT_FALSE(has(as_file(voice), "saved_object_attributes"));
    for (int32_t changed : { 250, 7 }) {      // the first is the usual one
        object_attr_setlong(paced->object, gensym("interval"), changed);
        auto* id = paced->id;
        edit(voice, "removeobjects", id);
        undo(voice);
        paced = voice->box_by_id(id);
        EXPECT_EQ(interval(), changed);
    }
}

// Its arguments stand in its box, as before, and it has a number of its own wherever it is made.
TEST_F(References, OfAnEmbeddedPanelStayAsTheyWereTyped)
{
    auto bus = [](t_jpatcher* panel) { return box_text(box(panel, "out")); };
    auto expect_panel = [&](t_jpatcher* panel) {
        EXPECT_EQ(box_text(box(panel, "words")), "freq 33");
        EXPECT_EQ(box_text(box(deep(panel), "inner")), "level shown");
        EXPECT_STREQ(text_at(box(panel, "level")->hint), "shown");
        EXPECT_EQ(box(panel, "level")->patching_rect.x, 33);
        EXPECT_FALSE(has(bus(panel), "#"));
    };
    edit(song, "setattr", gensym("embed"), 1, 1, gensym("panel"));
    auto number = bus(inside("panel"));
    EXPECT_EQ(whole_file_of(inside("panel")), song);      // so its changes are the song's
    for (int round = 0; round < 2; ++round) {
        edit(song, "removeobjects", gensym("panel"));
        undo(song);
        expect_panel(inside("panel"));
        EXPECT_EQ(bus(inside("panel")), number);
    }
    edit(song, "duplicate", gensym("panel"));
    auto* copy = static_cast<t_jpatcher*>(song->boxes().back()->object);
    expect_panel(copy);
    EXPECT_NE(bus(copy), number);
    undo(song);

    auto text = as_file(song);
    EXPECT_TRUE(has(text, "freq #1") && has(text, "level #2") && has(text, "send #0-bus")) << text;
    EXPECT_FALSE(has(text, number.c_str()));
    auto* contents = dictionary_new();
    {
        WritingForEditor writing;
        song->write(contents);
    }
    auto* document = dictionary_new();
    dictionary_appenddictionary(document, sym::patcher, contents);
    dictionary_write(document, "kept.kivpat", files.path(""));
    object_free(document);
    auto* kept = open("kept.kivpat");
    auto* panel = static_cast<t_jpatcher*>(box(kept, "panel")->object);
    expect_panel(panel);
    EXPECT_NE(bus(panel), number);
    EXPECT_EQ(as_file(panel), as_file(inside("panel")));

    // What is copied from it gets its arguments, also in the song around it.
    edit(panel, "copy", gensym("words"));
    edit(kept, "paste");
    EXPECT_TRUE(has(as_file(kept), "freq 33"));
    object_free(kept);
}

// With other arguments, it is the same instrument.
TEST_F(References, OfAnEditedAbstractionGetOtherArguments)
{
    auto type = [&](const char* text) { edit(song, "entertext", gensym("a"), 0, gensym(text)); };
    newobject_fromboxtext("int #1", inside("a"));
    inside("a")->dirty = 1;
    auto edited = as_file(inside("a"));
    auto expect_edited = [&](const char* words) {
        EXPECT_EQ(as_file(inside("a")), edited);
        EXPECT_EQ(box_text(box(inside("a"), "words")), words);
        milf_idle();
        EXPECT_TRUE(inside("a")->dirty);
    };
    type("voice 440 word 90");
    expect_edited("freq 440");
    undo(song);
    expect_edited("freq 220");
    EXPECT_EQ(controller_of(song)->redo(), 0);
    expect_edited("freq 440");
    type("vvoice 220");
    EXPECT_EQ(posted().size(), 1);
    type("voice.kivpat 110 word 90");
    expect_edited("freq 110");

    // So does a panel, whose file has a longer name and a short one.
    newobject_fromboxtext("int #1", inside("panel"));
    inside("panel")->dirty = 1;
    edited = as_file(inside("panel"));
    edit(song, "setattr", gensym("name"), 1, gensym("voice"), gensym("panel"));
    EXPECT_EQ(as_file(inside("panel")), edited);

    // Also within another one, which nobody has edited.
    files.write("duo.kivpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"kivclass": "newobj", "id": "first", "text": "voice #1"}}], "lines": []}})");
    type("duo 5");
    auto first = [&] { return static_cast<t_jpatcher*>(box(inside("a"), "first")->object); };
    newobject_fromboxtext("int #1", first());
    first()->dirty = 1;
    edited = as_file(first());
    type("duo 7");
    EXPECT_EQ(as_file(first()), edited);
    EXPECT_EQ(box_text(box(first(), "words")), "freq 7");
    milf_idle();
    EXPECT_TRUE(first()->dirty && !inside("a")->dirty);
}

}
