// Presets: what boxes say of themselves is stored, saved, found again and sent back.
#include <gtest/gtest.h>
#include <kiv/convenience.h>
#include <kiv/preset.h>
#include <kiv/uibox.h>

#include <algorithm>
#include <atomic>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

#include "core/base/waiting_in_line.h"
#include "core/containers/dictionary.h"
#include "core/text/atom_text.h"
#include "files/hooks.h"
#include "patcher/box/box.h"
#include "patcher/hooks.h"
#include "support/file_tree.h"
#include "support/support.h"
#include "system/events/event_context.h"
#include "system/events/main_queue.h"

namespace {

std::string heard;
std::string take_heard() { return std::exchange(heard, {}); }

// A box whose value presets store.
struct Dial : kiv::Box {
    void take(int32_t value)
    {
        level = value;
        heard += std::string(id->name) + std::to_string(value) + ' ';
        if (reaction)
            reaction();
    }
    void store_value() { preset_int(this, level); }
    int32_t level;
    static inline void (*reaction)() = nullptr;
};

// An object in an object box, with two values that presets store.
struct Pair : kiv::Object {
    static Pair* create() { return kiv::make<Pair>(); }
    void take(t_symbol*, kiv::Atoms atoms)
    {
        heard += "pair:" + atoms_text(atoms) + ' ';
        left = atom_getlong(&atoms[0]);
    }
    void store_value() { preset_store("osslf", this, object_classname(this), gensym("both"), left, 0.5); }
    int32_t left;
};

// Keeps the slots for a preset box.
struct Storage : kiv::Box {
    void note(t_symbol* s, kiv::Atoms atoms) { heard += std::string(s->name) + ' ' + atoms_text(atoms) + "; "; }
    void used(int32_t* count, t_atom** atoms) { atom_setparse(count, atoms, "2 5"); }
    int32_t name(t_symbol*, kiv::Atoms, t_atom* answer) { return atom_setsym(answer, gensym("warm")); }
};

struct Ear : kiv::Object {
    void hear(int32_t value) { heard += '[' + std::to_string(index) + "]" + std::to_string(value) + ' '; }
    int32_t index;
};

class Presets : public testing::Test {
protected:
    static void SetUpTestSuite()
    {
        start_core();
        kiv::BoxClass<Dial>("dial").on<&Dial::take>("int").on<&Dial::store_value>("preset");
        kiv::Class<Pair>("pair").on<&Pair::take>("both").on<&Pair::store_value>("preset");
        kiv::BoxClass<Storage>("storage")
            .on<&Storage::note>("store")
            .on<&Storage::note>("int")
            .on<&Storage::note>("delete")
            .on<&Storage::note>("write")
            .raw<&Storage::used>("usedslotlist")
            .on<&Storage::name>("slotname_get");
        kiv::Class<Ear>("presetear", sym::nobox).on<&Ear::hear>("int");
    }
    void SetUp() override
    {
        take_heard();
        posted();
        Dial::reaction = nullptr;
        patcher = load(R"({"boxes": [{"box": {"kivclass": "preset", "id": "p"}}, {"box": {"kivclass": "dial", "id": "a"}},
            {"box": {"kivclass": "dial", "id": "b"}}, {"box": {"kivclass": "newobj", "id": "c", "text": "pair"}},
            {"box": {"kivclass": "storage", "id": "s", "varname": "store"}}]})");
        preset = find("p");
        for (int32_t i : { 1, 3 }) {
            auto* ear = ears[i / 2] = kiv::make<Ear>();
            ear->index = i;
            outlet_add(outlet_nth(preset, i), ear);
        }
    }
    void TearDown() override
    {
        object_free(patcher);
        for (auto* ear : ears)
            object_free(ear);
    }

    static t_jpatcher* load(const std::string& json)
    {
        auto* d = dictionary_new();
        EXPECT_EQ(dictionary_deserializeblob(d, int32_t(json.size()), json.c_str()), 0) << json;
        auto* p = load(d);
        object_free(d);
        return p;
    }
    static t_jpatcher* load(t_dictionary* d)
    {
        t_atom argument = as_atom(static_cast<t_object*>(d));
        return static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 1, &argument));
    }
    t_jbox* find(const char* id) { return patcher->box_by_id(gensym(id)); }
    Dial* dial(const char* id) { return static_cast<Dial*>(find(id)); }
    std::string send(const char* text)
    {
        auto atoms = atoms_parsetext(text);
        bool has_selector = atoms[0].type == ATOM_SYMBOL;
        typedmess(
            preset, has_selector ? atoms[0].s : sym::int_, int32_t(atoms.size()) - has_selector, atoms.data() + has_selector);
        return take_heard();
    }

    t_jpatcher* patcher;
    t_jbox* preset;
    Ear* ears[2];
};

TEST_F(Presets, BringBackWhatWasStored)
{
    dial("a")->level = 3;
    dial("b")->level = 4;
    EXPECT_EQ("", send("store 2"));
    dial("a")->level = 5;
    send("store 0");      // there is no current slot: the first
    EXPECT_EQ("b4 a3 [1]2 ", send("2"));
    EXPECT_EQ("b4 a5 [1]1 ", send("1"));
    EXPECT_EQ("b4 a5 ", send("bang"));
    for (auto* nothing : { "3", "0", "store 2049", "store -1", "2049", "clear 2049" })
        EXPECT_EQ("", send(nothing));
    object_free(find("a"));
    EXPECT_EQ("b4 [1]2 ", send("2"));
    send("clear 2");
    EXPECT_EQ("", send("2"));
    EXPECT_EQ("b4 [1]1 ", send("1"));
    send("clearall");
    EXPECT_EQ("", send("1"));
}

TEST_F(Presets, AskWhomTheyAreConnectedTo)
{
    outlet_add(outlet_nth(preset, 2), find("a"));
    send("store 1");
    EXPECT_EQ("b0 [1]1 ", send("1"));
    outlet_add(outlet_nth(preset, 0), find("a"));
    outlet_add(outlet_nth(preset, 0), find("c")->object);
    send("store 2");
    EXPECT_EQ("pair:0 0.5 a0 [1]2 ", send("2"));
}

// A pvar repeats what its object sends. It is no box that the user has chosen.
TEST_F(Presets, DontAskAPvar)
{
    object_attr_setsym(preset, sym::varname, gensym("it"));
    ASSERT_TRUE(patcher->make_box(dictionary_sprintf("@kivclass newobj @text \"pvar it 4\"")));
    send("store 1");
    EXPECT_EQ("b0 a0 [1]1 ", send("1"));
}

TEST_F(Presets, StoreWhileAClockRecalls)
{
    static t_object* box;
    box = preset;
    send("store 1");
    Dial::reaction = [] {
        std::thread([] {
            EventContext context(EVENTCONTEXT_SCHEDULER, box);
            t_atom two = as_atom(2);
            typedmess(box, sym::store, 1, &two);
        }).join();
        Dial::reaction = nullptr;
    };
    send("1");
    EXPECT_EQ("b0 a0 [1]2 ", send("2"));
}

TEST_F(Presets, StoreWholeStates)
{
    std::vector<Dial*> dials;
    for (int i = 0; i < 50; ++i)
        dials.push_back(static_cast<Dial*>(patcher->make_box(dictionary_sprintf("@kivclass dial"))));
    std::atomic<int32_t> state = 0;
    std::atomic<bool> is_over = false;
    std::thread clock([&] {      // recalls one state after another
        while (!is_over)
            if (critical_enter_within(nullptr, 10)) {
                ++state;
                for (auto* each : dials)
                    each->level = state;
                critical_exit(nullptr);
            }
    });
    while (state == 0)
        std::this_thread::yield();
    for (int slot = 1; slot <= 100; ++slot)
        send(("store " + std::to_string(slot)).c_str());
    is_over = true;
    clock.join();
    for (int slot = 1; slot <= 100; ++slot) {
        send(std::to_string(slot).c_str());
        EXPECT_TRUE(std::ranges::all_of(dials, [&](auto* each) { return each->level == dials[0]->level; })) << slot;
    }
}

TEST_F(Presets, AreNotChangedByWhatTheyRecall)
{
    static t_object* box;
    box = preset;
    send("store 1");
    Dial::reaction = [] {
        t_atom one = as_atom(1);
        for (auto* selector : { sym::store, sym::int_, gensym("clear"), gensym("clearall") })
            typedmess(box, selector, 1, &one);
    };
    dial("a")->level = 9;
    send("1");
    Dial::reaction = nullptr;
    EXPECT_EQ("b0 a0 [1]1 ", send("1"));
}

// A box that was deleted comes back by Undo as a new one with the same id, and so does the preset.
TEST_F(Presets, FindWhatCameBack)
{
    outlet_add(outlet_nth(preset, 0), find("a"));
    outlet_add(outlet_nth(preset, 0), find("c")->object);
    dial("a")->level = 3;
    send("store 1");
    auto remove = [&](const char* id) {
        auto* d = dictionary_new();
        jbox_appendtodictionary(find(id), d);
        object_free(find(id));
        return d;
    };
    auto restore = [&](t_dictionary* d) {
        EXPECT_TRUE(patcher->make_box(d));
        object_free(d);
    };
    auto *a = remove("a"), *c = remove("c");
    EXPECT_EQ("[1]1 ", send("1"));
    auto* p = remove("p");
    restore(p);
    preset = find("p");
    EXPECT_EQ("", send("1"));
    restore(a);
    restore(c);
    EXPECT_EQ("pair:0 0.5 a3 ", send("1"));

    EXPECT_EQ(std::string("obj-1"), patcher->make_box(dictionary_sprintf("@kivclass dial"))->id->name);
    object_free(find("obj-1"));
    EXPECT_EQ(std::string("obj-2"), patcher->make_box(dictionary_sprintf("@kivclass dial"))->id->name);
}

// Copies play copies: what was copied with the preset has got other ids.
TEST_F(Presets, ArePastedWithWhatTheyPlay)
{
    dial("a")->level = 3;
    send("store 1");
    auto* d = dictionary_new();
    patcher->write_boxes(d, { find("p"), find("a") });
    patcher->load_contents(d);
    object_free(d);
    auto boxes = patcher->boxes();
    auto *copy = boxes[0], *copied = boxes[1];
    if (object_classname(copy) != sym::preset)
        std::swap(copy, copied);
    preset = copy;
    EXPECT_EQ("b0 " + std::string(copied->id->name) + "3 ", send("1"));
}

// A document has the objects' boxes by id. One that was deleted is lost when the document is opened.
TEST_F(Presets, AreSavedWithThePatcher)
{
    outlet_add(outlet_nth(preset, 0), find("a"));
    outlet_add(outlet_nth(preset, 0), find("c")->object);
    static_cast<Pair*>(find("c")->object)->left = 7;
    send("store 3");
    auto* d = dictionary_new();
    patcher->write(d);
    object_free(patcher);
    patcher = load(d);
    object_free(d);
    preset = find("p");
    patcher->loadbang();
    EXPECT_EQ("pair:7 0.5 a0 ", send("3"));
    object_free(find("a"));
    d = dictionary_new();
    object_method(preset, sym::jsave, preset, d);
    t_handle text;
    dictionary_serializeblob(d, &text);
    EXPECT_NE(std::string::npos, std::string(text->data).find("\"a\"")) << text->data;
    sysmem_freehandle(text);
    object_free(d);
    patcher->loadbang();
    object_method(preset, sym::jsave, preset, d = dictionary_new());
    dictionary_serializeblob(d, &text);
    EXPECT_NE(std::string::npos, std::string(text->data).find("\"<invalid>\"")) << text->data;
    sysmem_freehandle(text);
    object_free(d);
}

TEST_F(Presets, AreReadFromFiles)
{
    FileTree tree;
    auto name = [&](const char* file) { return "\"" + tree.name + "/" + file + "\""; };
    dial("a")->level = 3;
    send("store 1");
    dial("a")->level = 4;
    send("store 2");
    send(("write " + name("all.kivpresets")).c_str());
    send(("write 2 " + name("second.kivpresets")).c_str());
    send("clearall");
    send(("read " + name("second.kivpresets")).c_str());
    EXPECT_EQ("", send("1"));
    EXPECT_EQ("b0 a4 [1]2 ", send("2"));
    send(("read " + name("all.kivpresets")).c_str());
    EXPECT_EQ("b0 a3 [1]1 ", send("1"));

    // A clock clears what the main thread has yet to write.
    std::thread([&] {
        EventContext context(EVENTCONTEXT_SCHEDULER, preset);
        send(("write " + name("kept.kivpresets")).c_str());
        send(("write 2 " + name("second.kivpresets")).c_str());
        send("clearall");
    }).join();
    sched_servicequeue();
    EXPECT_EQ("", send("1"));
    send(("read " + name("second.kivpresets")).c_str());
    EXPECT_EQ("", send("1"));
    EXPECT_EQ("b0 a4 [1]2 ", send("2"));
    send(("read " + name("kept.kivpresets")).c_str());
    EXPECT_EQ("b0 a3 [1]1 ", send("1"));

    // Numbers and lengths that can't be true.
    tree.write("odd.kivpresets",
        R"({"preset_data": [{"number": 0, "data": [5, "a", "dial", "int", 1]}, {"data": [5, "a", "dial", "int", 1]},
        {"number": 1999999999, "data": [5, "a", "dial", "int", 1]}, {"number": 4}, 7,
        {"number": 5, "data": [3, "a", "dial", 5, "a", "dial", "int", 6, 900, "a", "dial", "int", 7]},
        {"number": 6, "data": [-5, "a", "dial", "int", 8]}]})");
    send(("read " + name("odd.kivpresets")).c_str());
    EXPECT_EQ("a6 [1]5 ", send("5"));
    EXPECT_EQ("[1]6 ", send("6"));
    EXPECT_EQ("", send("4"));
    tree.write("old.txt", "x");
    send(("read " + name("old.txt")).c_str());
    send("read nowhere");
    EXPECT_EQ((std::vector<std::string> { "importing old preset files not implemented",
                  "preset: file nowhere not found (a name with blanks stands in quotes)" }),
        posted());
}

// A file may come from anybody. It brings back what boxes say of themselves; a patcher's own slots may say anything.
TEST_F(Presets, TakeOnlyWhatBoxesSayFromFiles)
{
    const std::string data = R"("preset_data": [
        {"number": 1, "data": [5, "a", "dial", "int", 4, 5, "a", "dial", "hidden", 1, 5, "s", "storage", "write", "take.wav",
            6, "c", "pair", "both", 8, 0.5, 5, "c", "pair", "int", 1, 5, "nobody", "dial", "int", 1, 4, "b", "button", "int"]},
        {"number": 3, "data": [5, "s", "storage", "delete", 2]}])";
    FileTree tree;
    tree.write("gift.json", "{" + data + "}");
    send("store 2");
    send(("read \"" + tree.name + "/gift.json\"").c_str());
    EXPECT_EQ("a4 pair:8 0.5 [1]1 ", send("1"));
    EXPECT_EQ(find("a")->hidden, 0);
    EXPECT_EQ("b0 a0 [1]2 ", send("2"));
    EXPECT_EQ("[1]3 ", send("3"));
    EXPECT_TRUE(posted().empty());

    object_free(patcher);
    patcher = load(
        R"({"boxes": [{"box": {"kivclass": "storage", "id": "s"}}, {"box": {"kivclass": "preset", "id": "p", )" + data + "}}]}");
    preset = find("p");
    EXPECT_EQ("write take.wav; ", send("1"));
    EXPECT_EQ("delete 2; ", send("3"));
}

TEST_F(Presets, MayBeKeptByAStorageObject)
{
    send("store 1");
    object_attr_setsym(preset, sym::pattrstorage, gensym("store"));
    sched_servicequeue();
    EXPECT_EQ("", send("1"));
    EXPECT_EQ("int 5; [1]5 ", send("5"));
    EXPECT_EQ("store 3; ", send("store 3"));
    EXPECT_EQ("delete 5; ", send("clear 0"));
    EXPECT_EQ("delete ; ", send("clear -1"));
    EXPECT_EQ("write 3 name; ", send("write 3 name"));
    object_notify(find("s"), sym::slot_modified, nullptr);
    EXPECT_EQ("", send("3"));
    EXPECT_EQ("int 2; [1]2 ", send("2"));
    auto* d = dictionary_new();
    object_method(preset, sym::jsave, preset, d);
    EXPECT_FALSE(dictionary_hasentry(d, sym::preset_data));
    t_symbol* name = nullptr;
    EXPECT_EQ(0, dictionary_getsym(d, sym::pattrstorage, &name));
    EXPECT_STREQ("store", name->name);
    object_free(d);
    object_attr_setsym(preset, sym::pattrstorage, sym::empty);
    sched_servicequeue();
    EXPECT_EQ("", send("2"));
}

// Two that keep each other's slots would never answer. Who mistypes a name loses nothing.
TEST_F(Presets, AreNoStorageObjects)
{
    object_attr_setsym(preset, sym::varname, gensym("itself"));
    send("store 1");
    for (auto* name : { "itself", "nobody" }) {
        object_attr_setsym(preset, sym::pattrstorage, gensym(name));
        sched_servicequeue();
        EXPECT_NE("", send("1"));
    }
}

// The lines of an old patcher name boxes by their place.
TEST_F(Presets, TakeOverOldSlots)
{
    std::string text = "#N vpreset; #X append 2 1 1 0 0 0 int 8 \\; 0 0 0 0 int 9 \\; 77 0 0 0 int 1 \\;;";
    auto* messages = binbuf_new();
    binbuf_parsetext(messages, text.c_str(), int32_t(text.size()), 1);
    binbuf_eval(messages, 0, nullptr, nullptr);
    object_free(messages);
    object_free(patcher);
    patcher = load(R"({"boxes": [{"box": {"kivclass": "preset", "id": "p"}}, {"box": {"kivclass": "dial", "id": "a"}},
        {"box": {"kivclass": "dial", "id": "b"}}]})");
    preset = find("p");
    EXPECT_FALSE(sym::hash_X->thing);
    EXPECT_EQ("a8 b9 ", send("2"));
}

TEST_F(Presets, AnswerTheMouse)
{
    auto at = [&](const char* message, double x, double y, int32_t modifiers) {
        EventContext context(EVENTCONTEXT_UI, preset, EVENTVARIANT_MOUSE);
        object_method(preset, gensym(message), nullptr, t_pt { x, y }, modifiers);
        return take_heard();
    };
    constexpr int32_t shift = 2, alt = 8;
    EXPECT_EQ("", at("mousedown", 30, 18, 0));      // an empty one
    auto store = [&] {
        object_attr_setlong(patcher, sym::dirty, 0);
        at("mousedown", 30, 18, shift);      // the third in the second row of eight
        EXPECT_EQ("[3]11 ", at("mouseup", 30, 18, shift));
        return object_attr_getlong(patcher, sym::dirty);
    };
    object_attr_setlong(patcher, gensym("ishelpfile"), 1);
    EXPECT_EQ(store(), 0) << "who tries a help patcher is asked about it";
    object_attr_setlong(patcher, gensym("ishelpfile"), 0);
    EXPECT_EQ(store(), 1);
    EXPECT_EQ("b0 a0 [1]11 ", at("mousedown", 30, 18, 0));
    EXPECT_EQ("", at("mouseup", 30, 18, 0));
    EXPECT_EQ("b0 a0 [1]11 ", send("11"));
    at("mousedown", 30, 18, shift | alt);
    EXPECT_EQ("", send("11"));
    at("mousedown", 500, 500, shift);
    EXPECT_EQ("[3]24 ", at("mouseup", 500, 500, shift));
    at("mousedown", -5, -5, shift);
    EXPECT_EQ("[3]1 ", at("mouseup", 0, 0, shift));
}

// As by a message box that somebody clicks. A song that stores by itself would be asked about as long as it plays.
TEST_F(Presets, WhatAPersonHasThemStoreIsAChange)
{
    FileTree tree;
    const std::string file = tree.name + "/all.kivpresets", messages[] { "store 3", "clear 3", "clearall", "read " + file };
    send(("write " + file).c_str());
    for (auto& message : messages)
        for (int32_t kind : { EVENTCONTEXT_UI, EVENTCONTEXT_SCHEDULER }) {
            object_attr_setlong(patcher, sym::dirty, 0);
            EventContext context(kind, patcher);
            send(message.c_str());
            EXPECT_EQ(object_attr_getlong(patcher, sym::dirty), kind == EVENTCONTEXT_UI) << message << ' ' << kind;
        }
}

TEST_F(Presets, ShowTheirSlots)
{
    static t_jgraphics* graphics;
    auto* surface = jgraphics_image_surface_create(SURFACE_ARGB, 100, 40);
    graphics = jgraphics_create(surface);
    auto before = std::exchange(patcher_hooks.graphics_of, [](void*) { return graphics; });
    send("store 2");
    send("store 3");
    send("3");
    object_method(preset, sym::mousemove, nullptr, t_pt { 90, 30 }, 0);
    object_method(preset, sym::paint, nullptr);
    patcher_hooks.graphics_of = before;
    auto pixel = [&](int32_t number, double down) {
        t_jrgba color;
        jgraphics_image_surface_get_pixel(surface, 3 + (number - 1) * 12 + 4, int32_t(3 + down), &color);
        return color;
    };
    EXPECT_NEAR(pixel(1, 4).red, 0.83, 0.01);                 // empty
    EXPECT_GT(pixel(2, 1).blue, pixel(2, 7).blue + 0.1);      // from light to dark
    EXPECT_NEAR(pixel(2, 4).blue, pixel(2, 4).red, 0.01);
    EXPECT_GT(pixel(3, 4).blue, pixel(3, 4).red + 0.1);      // the current one
    jgraphics_destroy(graphics);
    jgraphics_surface_destroy(surface);
}

}
