// Patchers that are read from a document and run.
#include <gtest/gtest.h>
#include <kiv/convenience.h>
#include <kiv/uibox.h>

#include <cmath>
#include <random>
#include <string>

#include "core/atoms/atom.h"
#include "core/base/collector.h"
#include "core/containers/dictionary.h"
#include "core/hooks.h"
#include "core/messages/message_stack.h"
#include "core/object/object_range.h"
#include "files/markup/json.h"
#include "objects/hooks.h"
#include "patcher/box/box.h"
#include "patcher/cords/patchline.h"
#include "patcher/model/loadbang_queue.h"
#include "support/support.h"
#include "system/events/main_queue.h"
#include "system/scheduler/systimer.h"

namespace {

std::string heard;
std::string take_heard() { return std::exchange(heard, {}); }

// Notes its name and what reaches it.
struct Note : kiv::Object {
    static Note* create(kiv::Atoms atoms) { return kiv::make<Note>(atoms.empty() ? sym::empty : atom_getsym(&atoms[0])); }
    explicit Note(t_symbol* name)
        : name(name)
    {
    }
    void write(int32_t number) { heard += name->name + std::to_string(number) + ' '; }
    void bang() { heard += std::string(name->name) + ' '; }
    t_symbol* name;
};

// Sends its number when the patcher is loaded.
struct Start : kiv::Object {
    static Start* create(kiv::Optional<int32_t> number) { return kiv::make<Start>(number.value); }
    explicit Start(int32_t number)
        : number(number)
        , out(outlet_new(this, nullptr))
    {
    }
    void loadbang() { outlet_int(out, number); }
    int32_t number;
    t_outlet* out;
};

// Frees itself at the first bang.
struct Leaver : kiv::Object {
    static Leaver* create() { return kiv::make<Leaver>(); }
    Leaver() { outlet_new(this, nullptr); }
    void bang() { object_free(this); }
};

struct Lamp : kiv::Box {
    void build(t_dictionary*) { out = outlet_new(this, "int"); }
    void set(int32_t number) { outlet_int(out, level = number); }
    t_outlet* out;
    int32_t level;
};

struct View : kiv::Object {
    void box_notify(t_symbol*, kiv::Atoms atoms) { heard += std::string(atom_getsym(&atoms[0])->name) + ' '; }
    void line_notify(t_symbol*, kiv::Atoms atoms) { heard += "line:" + std::string(atom_getsym(&atoms[0])->name) + ' '; }
    char visible = 1;
};

class Patcher : public testing::Test {
protected:
    static void SetUpTestSuite()
    {
        start_core();
        kiv::Class<Note>("note").on<&Note::write>("int").on<&Note::bang>("bang");
        kiv::Class<Start>("start").on<&Start::loadbang>("loadbang");
        kiv::Class<Leaver>("leave").on<&Leaver::bang>("bang");
        kiv::BoxClass<Lamp>("lamp", JBOXCLASS_COLOR).on<&Lamp::set>("int").attribute<&Lamp::level>("level");
        kiv::Class<View>("testview", sym::nobox)
            .on<&View::box_notify>("boxnotify")
            .on<&View::line_notify>("linenotify")
            .attribute<&View::visible>("visible");
    }
    void SetUp() override
    {
        take_heard();
        posted();
    }

    // Boxes stand as {"id", x, "text"}, in the order of the document; "" for the class's own name.
    static t_jpatcher* load(const std::string& json)
    {
        auto* d = dictionary_new();
        EXPECT_EQ(dictionary_deserializeblob(d, static_cast<int32_t>(json.size()), json.c_str()), 0) << json;
        t_atom argument = as_atom(static_cast<t_object*>(d));
        auto* p = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 1, &argument));
        object_free(d);
        return p;
    }
};

std::string object(const char* id, double x, double y, const std::string& text, const std::string& more = "")
{
    return R"({"box": {"kivclass": "newobj", "id": ")" + std::string(id) + R"(", "patching_rect": [)" + std::to_string(x) + ", "
        + std::to_string(y) + R"(, 60, 20], "text": ")" + text + '"' + more + "}}";
}
std::string cord(const char* from, int outlet, const char* to, int inlet)
{
    return R"({"patchline": {"source": [")" + std::string(from) + "\", " + std::to_string(outlet) + R"(], "destination": [")" + to
        + "\", " + std::to_string(inlet) + "]}}";
}
std::string document(
    std::initializer_list<std::string> boxes, std::initializer_list<std::string> lines, const std::string& more = "")
{
    auto join = [](auto& all) {
        std::string text;
        for (auto& each : all)
            text += (text.empty() ? "" : ", ") + each;
        return text;
    };
    return "{" + more + R"("boxes": [)" + join(boxes) + R"(], "lines": [)" + join(lines) + "]}";
}

TEST_F(Patcher, RunsFromRightToLeft)
{
    auto* p = load(document({ object("a", 10, 0, "start 5"), object("b", 10, 50, "note left"), object("c", 200, 50, "note right"),
                                object("d", 90, 90, "note low"), object("e", 90, 50, "note high") },
        { cord("a", 0, "b", 0), cord("a", 0, "c", 0), cord("a", 0, "e", 0), cord("a", 0, "d", 0) }));
    ASSERT_TRUE(p);
    EXPECT_EQ(posted(), std::vector<std::string> {});
    loadbang_sendtopatcher(p);
    EXPECT_EQ(take_heard(), "right5 low5 high5 left5 ");
    EXPECT_EQ(p->box_count(), 5);

    auto* left = p->box_by_id(gensym("b"));
    object_attr_setfloat(left, sym::patching_position, 500);
    p->loadbang();
    EXPECT_EQ(take_heard(), "left5 right5 low5 high5 ");
    object_free(left);
    p->loadbang();
    EXPECT_EQ(take_heard(), "right5 low5 high5 ");
    EXPECT_EQ(p->lines().size(), 3u);
    object_free(p);
}

std::string box(const char* kind, const char* id, double x, const std::string& more = "")
{
    return R"({"box": {"kivclass": ")" + std::string(kind) + R"(", "id": ")" + id + R"(", "patching_rect": [)" + std::to_string(x)
        + ", 0, 25, 25]" + more + "}}";
}

TEST_F(Patcher, PassesMessagesThroughSubpatchers)
{
    // The inlets and outlets stand from left to right, though their boxes come in another order.
    auto inner =
        document({ box("inlet", "right", 90), box("inlet", "left", 10), box("outlet", "out2", 200), box("outlet", "out1", 20) },
            { cord("left", 0, "out2", 0), cord("right", 0, "out1", 0) });
    auto* p = load(document(
        { object("1", 0, 0, "start 1"), object("2", 50, 0, "start 2"), object("p", 0, 50, "p sub", ", \"patcher\": " + inner),
            object("a", 0, 90, "note first"), object("b", 90, 90, "note second") },
        { cord("1", 0, "p", 0), cord("2", 0, "p", 1), cord("p", 0, "a", 0), cord("p", 1, "b", 0) }));
    EXPECT_EQ(posted(), std::vector<std::string> {});
    loadbang_sendtopatcher(p);
    EXPECT_EQ(take_heard(), "first2 second1 ");

    auto* holder = p->box_by_id(gensym("p"));
    int32_t index = 0;
    auto* sub = object_subpatcher(object_of(holder), &index, nullptr);
    ASSERT_TRUE(sub);
    EXPECT_EQ(sub->top(), p);
    EXPECT_EQ(jbox_get_boxpath(sub->box_by_id(gensym("left"))), gensym("p::left"));
    EXPECT_EQ(jpatcher_resolvebox_boxpath(p, gensym("p::left")), sub->box_by_id(gensym("left")));

    // The left inlet moves behind the other one, and its cord with it.
    object_attr_setfloat(sub->box_by_id(gensym("left")), sym::patching_position, 150);
    loadbang_sendtopatcher(p);
    EXPECT_EQ(take_heard(), "first2 second1 ");
    auto* line = static_cast<t_jpatchline*>(p->first_line());
    EXPECT_EQ(line->inletnum, 1);

    object_free(sub->box_by_id(gensym("out1")));
    EXPECT_EQ(jbox_countoutlets(holder), 1);
    EXPECT_EQ(p->lines().size(), 3u);
    loadbang_sendtopatcher(p);
    EXPECT_EQ(take_heard(), "second1 ");
    object_free(p);
}

TEST_F(Patcher, LoadsTheRestOfADamagedDocument)
{
    struct Case {
        const char* what;
        std::string json;
        int32_t boxes;
        size_t lines;
        const char* complaint;
    };
    auto good = object("a", 0, 0, "start 1") + ", " + object("b", 0, 50, "note got");
    auto good_cord = cord("a", 0, "b", 0);
    // clang-format off
    const Case cases[] = {
        { "cord to nowhere", document({ good }, { cord("a", 0, "zz", 0), good_cord }), 2, 1, "patcher: can't connect outlet 0 of \"a\" to inlet 0 of \"zz\"" },
        { "inlet far out", document({ good }, { cord("a", 0, "b", 2000000000), good_cord }), 2, 1, "patcher: can't connect outlet 0 of \"a\" to inlet 2000000000 of \"b\"" },
        { "outlet below 0", document({ good }, { cord("a", -5, "b", 0), good_cord }), 2, 1, "patcher: can't connect outlet -5 of \"a\" to inlet 0 of \"b\"" },
        { "cord to itself", document({ good }, { cord("a", 0, "a", 0), good_cord }), 2, 1, "patcher: can't connect outlet 0 of \"a\" to inlet 0 of \"a\"" },
        { "cord twice", document({ good }, { good_cord, good_cord }), 2, 1, "patcher: can't connect outlet 0 of \"a\" to inlet 0 of \"b\"" },
        { "unknown object", document({ good, object("c", 0, 0, "nosuchthing 1 2") }, { good_cord }), 3, 1, "nosuchthing: No such object" },
        { "unknown box", document({ good, box("nosuchbox", "c", 0) }, { good_cord }), 3, 1, "nosuchbox: no such object" },
        { "class that is no box", document({ good, box("note", "c", 0) }, { good_cord }), 3, 1, "note: no such object" },
        { "box without a class", document({ R"({"box": {"id": "c"}})", good }, { good_cord }), 2, 1, "patcher: a box without a class" },
        { "no boxes at all", document({ "17", good, R"({"box": 5})" }, { good_cord }), 2, 1, "patcher: an entry of \"boxes\" holds no box" },
        { "objects where none belong", document({ good, box("inlet", "i", 5, R"(, "inlet": {"a": 1}, "object": {}, "patcher": {}, "instance_attributes": {"own": {"b": 2}})"), box("nosuchbox", "c", 0) },
              { R"({"patchline": {"source": ["a", 0], "destination": ["b", 0], "box1": {}, "box2": 3, "outletnum": 99}})" },
              R"("controller": {}, "owner": {"c": 3}, "project": {}, "box": {}, "classnamespace": "nobox", "arguments": [{}, {}], "inlettargetwidth": -1e30, "inletscaleratio": 1e30, )"),
            4, 1, "nosuchbox: no such object" },
        { "cord without ends", document({ good }, { R"({"patchline": {"source": "a"}})", good_cord }), 2, 1, "patcher: can't connect outlet -1 of \"\" to inlet -1 of \"\"" },
    };
    // clang-format on
    for (auto& c : cases) {
        SCOPED_TRACE(c.what);
        auto* p = load(c.json);
        ASSERT_TRUE(p);
        auto lines = posted();
        ASSERT_FALSE(lines.empty());
        EXPECT_EQ(lines[0], c.complaint);
        EXPECT_EQ(p->box_count(), c.boxes);
        EXPECT_EQ(p->lines().size(), c.lines);
        loadbang_sendtopatcher(p);
        EXPECT_EQ(take_heard(), "got1 ");
        object_free(p);
    }
}

TEST_F(Patcher, CordsFollowBoxesWhoseIdsWereTaken)
{
    auto* p = load(document({ object("a", 0, 0, "start 1"), object("x", 0, 50, "note first"), object("x", 50, 50, "note second"),
                                object("there", 99, 50, "note there") },
        {}));
    auto* second = p->first_box();
    EXPECT_NE(second->id, gensym("x"));
    EXPECT_EQ(p->box_by_id(second->id), second);

    // More of the same is added to what is there: its cords join the new boxes, and others only by an id that no new one has.
    auto* d = dictionary_new();
    auto more = document(
        { object("a", 0, 0, "start 7"), object("x", 0, 50, "note pasted") }, { cord("a", 0, "x", 0), cord("a", 0, "there", 0) });
    dictionary_deserializeblob(d, 0, more.c_str());
    jpatcher_loadcontents(p, d);
    object_free(d);
    loadbang_sendtopatcher(p);
    EXPECT_EQ(take_heard(), "there7 pasted7 ");
    object_free(p);
}

TEST_F(Patcher, BoxesOfOldDocumentsStandWhereTheirRectSays)
{
    auto* p = load(R"({"boxes": [{"box": {"kivclass": "button", "id": "old", "rect": [30, 40, 50, 60]}},
        {"box": {"kivclass": "button", "id": "both", "rect": [1, 2, 3, 4], "patching_rect": [70, 80, 50, 60]}},
        {"box": {"kivclass": "button", "id": "none"}}]})");
    auto x_of = [&](const char* id) { return p->box_by_id(gensym(id))->patching_rect.x; };
    EXPECT_EQ(x_of("old"), 30);
    EXPECT_EQ(x_of("both"), 70);
    EXPECT_EQ(x_of("none"), 0);

    auto* written = dictionary_new();
    jbox_appendtodictionary(p->box_by_id(gensym("old")), written);
    EXPECT_TRUE(dictionary_entryisatomarray(written, gensym("outlettype"))) << "one type is a list, too";
    object_free(written);
    object_free(p);
}

TEST_F(Patcher, PlaceholdersKeepWhatTheyWereGiven)
{
    auto* p = load(document(
        { object("a", 0, 0, "start 4"),
            box("nosuchbox", "b", 30, R"(, "mode": 3, "points": [1, 2.5, "x"], "deep": {"key": "value"}, "varname": "gone")") },
        { cord("a", 0, "b", 3) }));
    posted();
    auto* b = p->box_by_id(gensym("b"));
    EXPECT_EQ(object_classname(b), gensym("juibogus"));
    EXPECT_GE(jbox_countinlets(b), 4);
    loadbang_sendtopatcher(p);
    EXPECT_EQ(posted(), std::vector<std::string> {});

    auto* written = dictionary_new();
    object_method(b, gensym("appendtodictionary"), written);
    t_symbol* kind = nullptr;
    int32_t mode = 0;
    t_dictionary* deep = nullptr;
    EXPECT_EQ(dictionary_getsym(written, sym::kivclass, &kind), 0);
    EXPECT_EQ(kind, gensym("nosuchbox"));
    EXPECT_EQ(dictionary_getlong(written, gensym("mode"), &mode), 0);
    EXPECT_EQ(mode, 3);
    EXPECT_EQ(entry_atoms(written, gensym("points")).size(), 3u);
    EXPECT_EQ(dictionary_getdictionary(written, gensym("deep"), &deep), 0);
    EXPECT_TRUE(dictionary_hasentry(deep, gensym("key")));
    EXPECT_EQ(entry_atoms(written, sym::patching_rect).size(), 4u);
    EXPECT_FALSE(dictionary_hasentry(written, sym::hash_P));
    object_free(written);
    object_free(p);
}

TEST_F(Patcher, EachInstanceGetsItsOwnArguments)
{
    auto text = document(
        { object("a", 0, 0, "start #1"),
            R"({"box": {"kivclass": "newobj", "id": "b", "patching_rect": ["#1", 50, 60, 20], "text": "note #2", "varname": "#2-name"}})" },
        { cord("a", 0, "b", 0) });
    auto* d = dictionary_new();
    dictionary_deserializeblob(d, 0, text.c_str());
    for (int32_t number : { 3, 8 }) {
        auto arguments = atoms_of(0, number, gensym(number == 3 ? "three" : "eight"));
        dictionary_appendatoms(d, sym::arguments, 3, arguments.data());
        t_atom argument = as_atom(static_cast<t_object*>(d));
        auto* p = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 1, &argument));
        loadbang_sendtopatcher(p);
        EXPECT_EQ(take_heard(), number == 3 ? "three3 " : "eight8 ");
        EXPECT_TRUE(p->box_by_name(gensym(number == 3 ? "three-name" : "eight-name")));

        auto* written = dictionary_new();
        const char* words = nullptr;
        p->save_frozen_text = 1;
        jbox_appendtodictionary(p->box_by_id(gensym("a")), written);
        dictionary_getstring(written, sym::text, &words);
        EXPECT_STREQ(words, "start #1");
        object_free(written);

        written = dictionary_new();
        auto* b = p->box_by_id(gensym("b"));
        EXPECT_EQ(b->patching_rect.x, number);
        jbox_appendtodictionary(b, written);
        EXPECT_EQ(atom_getsym(&entry_atoms(written, sym::patching_rect)[0]), gensym("#1"));
        EXPECT_EQ(entry_atoms(written, sym::varname)[0].s, gensym("#2-name"));
        EXPECT_FALSE(dictionary_hasentry(written, sym::frozen_box_attributes));
        object_free(written);
        object_free(p);
    }
    object_free(d);
}

TEST_F(Patcher, WritesWhatItReads)
{
    auto inner = document({ box("inlet", "in", 10), box("outlet", "out", 10) }, { cord("in", 0, "out", 0) });
    auto* p = load(document(
        { object("a", 0, 0, "start 6"), object("p", 0, 50, "p sub", ", \"patcher\": " + inner), object("n", 0, 90, "note end") },
        { cord("a", 0, "p", 0),
            R"({"patchline": {"source": ["p", 0], "destination": ["n", 0], "midpoints": [10, 70, 5, 80], "hidden": 1}})" },
        R"("title": "A, b", "gridsize": [5, 6], )"));
    auto* d = dictionary_new();
    p->write(d);
    t_handle text = nullptr;
    dictionary_serializeblob(d, &text);
    std::string first = text->data;
    sysmem_freehandle(text);
    object_free(p);
    object_free(d);

    p = load(first);
    EXPECT_EQ(posted(), std::vector<std::string> {});
    EXPECT_EQ(p->title, gensym("A, b"));
    EXPECT_EQ(p->gridsize[1], 6);
    auto* l = p->lines()[1];
    EXPECT_EQ(l->midpoints.size(), 2u);
    EXPECT_TRUE(l->hidden);
    loadbang_sendtopatcher(p);
    EXPECT_EQ(take_heard(), "end6 ");
    d = dictionary_new();
    p->write(d);
    dictionary_serializeblob(d, &text);
    EXPECT_EQ(std::string(text->data), first);
    sysmem_freehandle(text);
    object_free(p);
    object_free(d);
}

TEST_F(Patcher, FrozenAttributesStayFrozen)
{
    auto* p =
        load(document({ box("lamp", "a", 10,
                          R"(, "hidden": 1, "frozen_box_attributes": ["hidden"], "instance_attributes": {"mine": [1, 2]})") },
            {}));
    for (int round = 0; round < 2; ++round) {
        auto* b = p->first_box();
        object_attr_setlong(b, sym::hidden, 0);
        auto* written = dictionary_new();
        p->write(written);
        object_free(p);
        t_atom argument = as_atom(static_cast<t_object*>(written));
        p = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 1, &argument));
        object_free(written);
        EXPECT_EQ(p->first_box()->hidden, 1);
        int32_t values[2] {};
        EXPECT_EQ(object_attr_getlong_array(p->first_box(), gensym("mine"), 2, values), 2);
        EXPECT_EQ(values[1], 2);
    }
    object_free(p);
}

TEST_F(Patcher, CordsFollowChangingOutlets)
{
    auto* p = load(document(
        { object("a", 0, 0, "start 1"), object("x", 0, 50, "note x"), object("y", 0, 50, "note y") }, { cord("a", 0, "x", 0) }));
    auto* b = p->box_by_id(gensym("a"));
    auto* x = object_of(b);
    object_method(b, gensym("dynlet_begin"));
    outlet_append(x, nullptr, nullptr);
    object_method(b, gensym("dynlet_end"));
    EXPECT_EQ(object_attr_getlong(b, gensym("numoutlets")), 2);
    EXPECT_EQ(jpatcher_connectboxes(b, p, 1, p->box_by_id(gensym("y")), 0, -1, 0), 0);

    object_method(b, gensym("dynlet_begin"));
    outlet_delete(outlet_nth(x, 0));      // and its cord
    object_method(b, gensym("dynlet_end"));
    ASSERT_EQ(p->lines().size(), 1u);
    EXPECT_EQ(p->lines()[0]->outletnum, 0);
    outlet_int(outlet_nth(x, 0), 5);
    EXPECT_EQ(take_heard(), "y5 ");
    object_free(p);
}

TEST_F(Patcher, KeepsTheBoxOfAnObjectThatFreesItself)
{
    auto* p = load(document({ object("a", 0, 0, "start 1"), object("b", 0, 50, "leave"), object("c", 0, 90, "note x") },
        { cord("a", 0, "b", 0), cord("b", 0, "c", 0) }));
    auto* b = p->box_by_id(gensym("b"));
    object_method(object_of(b), sym::bang);
    EXPECT_EQ(posted(), std::vector<std::string> { "the object in this box has freed itself" });
    EXPECT_EQ(p->lines().size(), 2u);

    char help[2048] = "", is_cold = 0;
    jbox_getassist(help, b, 1, 0, &is_cold);      // as when the mouse is over the box
    p->loadbang();
    EXPECT_EQ(posted(), std::vector<std::string> {});
    object_free(b);
    EXPECT_EQ(p->lines().size(), 0u);
    object_free(p);
    EXPECT_EQ(posted(), std::vector<std::string> {});
}

TEST_F(Patcher, InletsOfOldFilesKeepTheirComment)
{
    auto* p = load(document({}, {}));
    auto* comment = binbuf_new();
    auto words = atoms_of(gensym("the"), gensym("pitch"));
    binbuf_append(comment, nullptr, 2, words.data());
    gensym("g_inout_binlet")->thing = reinterpret_cast<t_object*>(comment);
    auto place = atoms_of(30, 40, 15);
    {
        Binding patcher(sym::hash_P, p);
        object_new_typed(sym::box, sym::inlet, 3, place.data());
    }
    auto* b = p->first_box();
    ASSERT_TRUE(b);
    EXPECT_EQ(b->patching_rect.y, 40);
    EXPECT_EQ(b->patching_rect.height, 15);
    char text[2048] = "", is_cold;
    jbox_getassist(text, b, 2, 0, &is_cold);
    EXPECT_STREQ(text, "inlet: \"the pitch\"");
    object_free(p);
}

TEST_F(Patcher, TypedNamesOfBoxesMakeThem)
{
    auto* p =
        load(document({ object("a", 0, 0, "start 2"), object("l", 30, 40, "lamp @level 7"), object("n", 0, 50, "note lit") },
            { cord("a", 0, "l", 0), cord("l", 0, "n", 0) }));
    auto* lamp = p->box_by_id(gensym("l"));
    ASSERT_EQ(object_classname(lamp), gensym("lamp"));
    EXPECT_EQ(static_cast<Lamp*>(lamp)->level, 7);
    EXPECT_EQ(lamp->patching_rect.x, 30);
    EXPECT_EQ(p->box_count(), 3);
    loadbang_sendtopatcher(p);
    EXPECT_EQ(take_heard(), "lit2 ");
    object_free(p);
}

TEST_F(Patcher, SavingNeverEmptiesADocument)
{
    auto* p = load(document({ object("a", 0, 0, "start 3") }, {}));
    auto folder = path_gettempfolder();
    auto size_of = [&](const char* name) {
        int32_t size = -1;
        path_getfilesize(name, folder, &size);
        return size;
    };
    t_sysfile* file = nullptr;
    ASSERT_EQ(path_createsysfile("full.kivpat", folder, kiv::file_type("JSON"), &file), 0);
    uint32_t length = 2;
    sysfile_write(file, &length, "{}");
    sysfile_close(file);
    path_deletefile("new.kivpat", folder);

    p->dirty = 1;
    EXPECT_EQ(jpatcher_saveto(p, "full.kivpat", folder), -1);
    EXPECT_EQ(size_of("full.kivpat"), 2);
    EXPECT_EQ(p->dirty, 1);
    EXPECT_EQ(jpatcher_saveto(p, "new.kivpat", folder), 0);
    EXPECT_EQ(size_of("new.kivpat"), 0);
    EXPECT_EQ(p->dirty, 0);
    EXPECT_EQ(p->name, gensym("new"));
    EXPECT_EQ(p->filepath->name[0], '/');
    object_free(p);
}

TEST_F(Patcher, ScriptsConnectNamedBoxes)
{
    auto* p = load(document(
        { object("a", 0, 0, "start 3", R"(, "varname": "from")"), object("b", 0, 50, "note to", R"(, "varname": "to")") }, {}));
    auto say = [&](const char* words) {
        ReceivedAtoms atoms([&](int32_t* argc, t_atom** argv) { atom_setparse(argc, argv, words); });
        typedmess(p, atom_getsym(atoms.argv), atoms.argc - 1, atoms.argv + 1);
        p->loadbang();
        return take_heard();
    };
    EXPECT_EQ(say("script hidden connect from 0 to 0"), "to3 ");
    EXPECT_TRUE(p->lines()[0]->hidden);
    EXPECT_EQ(say("script disconnect from 0 to 0"), "");
    EXPECT_EQ(say("connect from 0 to 0"), "to3 ");
    EXPECT_EQ(posted(), std::vector<std::string> {});
    EXPECT_EQ(say("connect from 0 nobody 0"), "to3 ");
    EXPECT_EQ(say("connect from 0"), "to3 ");
    EXPECT_EQ(posted().size(), 2u);
    object_free(p);
}

TEST_F(Patcher, CordsRunAroundBoxes)
{
    auto* p = load(document({ object("a", 100, 0, "start"), object("wall", 80, 100, "start"), object("b", 100, 200, "note x") },
        { cord("a", 0, "b", 0) }));
    auto* l = p->lines()[0];
    auto segment_at = [&](double x, double y) {
        auto place = atoms_of(x - 1, y - 1, 2., 2.);
        t_atom answer {};
        object_method_typed(l, sym::hittest, 4, place.data(), &answer);
        return atom_getlong(&answer);
    };
    double x = l->start().x;
    EXPECT_EQ(segment_at(x, 110), 0);
    EXPECT_EQ(segment_at(x + 10, 110), -1);
    EXPECT_EQ(segment_at(x, 300), -1);

    object_method_typed(l, sym::route, 0, nullptr, nullptr);
    ASSERT_EQ(l->midpoints.size(), 4u);
    EXPECT_EQ(l->midpoints.front().x, x);
    EXPECT_EQ(l->midpoints.back().x, x);
    auto& wall = p->box_by_id(gensym("wall"))->patching_rect;
    for (double y = wall.y; y < wall.y + wall.height; y += 2)
        for (double across = wall.x; across < wall.x + wall.width; across += 2)
            ASSERT_EQ(segment_at(across, y), -1) << across << ' ' << y;
    EXPECT_EQ(segment_at(l->midpoints[1].x, 110), 2);
    t_rect bounds;
    jpatchline_getbounds(l, &bounds);
    EXPECT_LT(bounds.x, wall.x);
    t_jpath* path = nullptr;
    EXPECT_EQ(object_method(l, gensym("getpath"), &path), 0);
    EXPECT_TRUE(path);

    object_free(p->box_by_id(gensym("wall")));
    object_method_typed(l, sym::route, 0, nullptr, nullptr);
    EXPECT_TRUE(l->midpoints.empty());
    object_free(p);
}

TEST_F(Patcher, FindsBoxesByTheirText)
{
    auto inner = document({ object("x", 0, 0, "note Target"), object("y", 0, 0, "note target"), object("z", 0, 0, "note") }, {});
    auto* p = load(document({ object("a", 0, 0, "note target1"), object("b", 0, 0, "note", R"(, "varname": "my-target")"),
                                object("c", 0, 0, "start"), object("p", 0, 50, "p sub", ", \"patcher\": " + inner) },
        {}));
    int32_t count, patcher_count;
    t_atom *found, *patchers;
    auto find = [&](const char* text) { object_method(p, sym::find, text, 0, &count, &found, &patcher_count, &patchers); };
    find("target");
    EXPECT_EQ(count, 2);
    ASSERT_EQ(patcher_count, 1);
    EXPECT_EQ(patchers[1].l, 2);
    sysmem_freeptr(found);
    sysmem_freeptr(patchers);
    find("");
    EXPECT_EQ(count + patcher_count, 0);
    EXPECT_FALSE(found || patchers);
    object_free(p);
}

TEST_F(Patcher, OldObjectsGetTheirMessagesBack)
{
    struct Shelf : kiv::Object {
        static Shelf* create() { return kiv::make<Shelf>(); }
        void put(t_symbol*, kiv::Atoms atoms)
        {
            things += std::string(atom_getsym(&atoms[0])->name) + std::to_string(atom_getlong(&atoms[1])) + ' ';
        }
        void save(t_binbuf* b)
        {
            binbuf_vinsert(b, "ss", sym::hash_N, gensym("shelf"));
            binbuf_vinsert(b, "sssl", gensym("#X"), gensym("put"), gensym("a;b"), 5);
            binbuf_vinsert(b, "sssl", gensym("#X"), gensym("put"), gensym("cup"), 6);
        }
        std::string things;
    };
    kiv::Class<Shelf>("shelf").on<&Shelf::put>("put").raw<&Shelf::save>("save");
    auto* p = load(document({ object("a", 0, 0, "shelf") }, {}));
    auto* d = dictionary_new();
    p->write(d);
    object_free(p);
    t_handle text = nullptr;
    dictionary_serializeblob(d, &text);
    p = load(text->data);
    EXPECT_EQ(static_cast<Shelf*>(object_of(p->first_box()))->things, "a;b5 cup6 ") << text->data;
    EXPECT_EQ(posted(), std::vector<std::string> {});
    sysmem_freehandle(text);
    object_free(d);
    object_free(p);
}

// Users may send a message of the same name, which does something else.
TEST_F(Patcher, WritingABoxSendsItNothingThatIsForUsers)
{
    struct Diary : kiv::Object {
        static Diary* create() { return kiv::make<Diary>(); }
        void hear(t_symbol*, kiv::Atoms) { heard += "diary "; }
    };
    kiv::Class<Diary>("diary").on<&Diary::hear>("save").on<&Diary::hear>("jsave").on<&Diary::hear>("appendtodictionary");
    auto* p = load(document({ object("a", 0, 0, "diary") }, {}));
    auto* d = dictionary_new();
    jbox_appendtodictionary(p->first_box(), d);
    EXPECT_EQ(take_heard(), "");
    EXPECT_FALSE(dictionary_hasentry(d, sym::save));
    object_free(d);
    object_free(p);
}

TEST_F(Patcher, ScriptingNamesAreUnique)
{
    auto* p = load(document({ object("a", 0, 0, "start"), object("b", 0, 0, "start"), object("c", 0, 0, "start") }, {}));
    auto name = [&](const char* id, const char* wanted) {
        auto* b = p->box_by_id(gensym(id));
        jbox_set_varname(b, gensym(wanted));
        return std::string(b->varname->name);
    };
    EXPECT_EQ(name("a", "osc"), "osc");
    EXPECT_EQ(name("b", "osc"), "osc[1]");
    EXPECT_EQ(name("c", "osc[1]"), "osc[2]");
    EXPECT_EQ(name("b", "osc"), "osc[1]");
    EXPECT_EQ(name("a", "other"), "other");
    EXPECT_EQ(name("c", "osc"), "osc");
    EXPECT_EQ(name("a", "osc"), "osc[2]");
    EXPECT_EQ(name("b", "else"), "else");
    EXPECT_EQ(name("b", "osc"), "osc[1]");
    EXPECT_EQ(name("a", "other"), "other");
    EXPECT_FALSE(p->box_by_name(gensym("osc[2]")));
    object_free(p);
}

TEST_F(Patcher, ViewsHearOfChanges)
{
    auto* p = load(document({ object("a", 0, 0, "start"), box("lamp", "b", 0) }, {}));
    auto* view = kiv::make<View>();
    p->add_view(view);
    auto *a = p->box_by_id(gensym("a")), *b = p->box_by_id(gensym("b"));
    EXPECT_EQ(jpatcher_connectboxes(a, p, 0, b, 0, -1, 0), 0);
    EXPECT_EQ(jpatcher_connectboxes(a, p, 0, b, 0, -1, 0), -1);
    EXPECT_EQ(take_heard(), "line:newobject ");
    object_attr_setlong(b, sym::hidden, 1);
    object_attr_setlong(b, sym::presentation, 1);
    EXPECT_EQ(take_heard(), "hidden presentation_rect presentation ");
    EXPECT_EQ(b->presentation_rect.width, 25);
    t_atom index = as_atom(20);
    object_attr_setvalueof(b, sym::color, 1, &index);
    EXPECT_EQ(b->color.red, 1);
    EXPECT_EQ(take_heard(), "color ");
    a->redrawstate = b->redrawstate = 0;      // they were drawn
    jbox_redraw(b);
    jbox_redrawcontents(a);
    for (double end = raw_time() + 10'000; !heard.ends_with("redrawcontents ") && raw_time() < end;)
        sysqelem_service();                                 // which leaves a pause between redraws
    EXPECT_EQ(take_heard(), "redraw redrawcontents ");      // from back to front
    object_free(b);
    EXPECT_EQ(take_heard(), "free line:free ");
    object_free(p);
    object_free(view);
}

TEST_F(Patcher, TheCordOfAMessageThatIsHeldPulsates)
{
    auto* p = load(document({ object("a", 0, 0, "start 4"), object("b", 0, 50, "note b") }, { cord("a", 0, "b", 0) }));
    auto* view = kiv::make<View>();
    p->add_view(view);
    auto before = std::exchange(hooks.wait_for_user, [] {
        heard += "held ";
        debugger_resume();
        return true;
    });
    trace_messages(true);
    step_through_messages();
    loadbang_sendtopatcher(p);
    EXPECT_EQ(take_heard(), "line:pulsate held line:pulsate b4 ");
    hooks.wait_for_user = before;
    object_free(p);
    object_free(view);
}

TEST_F(Patcher, PrintShowsItsLastText)
{
    auto* p = load(document({ object("a", 0, 0, "print foo @popup 1") }, {}));
    auto* view = kiv::make<View>();
    auto* x = p->box_by_id(gensym("a"))->object;
    auto show =
        std::exchange(object_hooks.show_bubble, [](std::shared_ptr<void>& holder, t_object* box, t_object*, const char* text) {
            heard += std::string(object_classname(box)->name) + ':' + text + ' ';
            if (!holder)
                holder = std::shared_ptr<void>(&heard, [](void*) { heard += "gone "; });
        });
    auto say = [&](t_symbol* selector, std::initializer_list<t_atom> atoms) {
        std::vector<t_atom> list(atoms);
        typedmess(x, selector, int32_t(list.size()), list.data());
    };
    say(sym::int_, { as_atom(5) });
    sched_servicequeue();
    EXPECT_EQ(take_heard(), "");      // nowhere to be seen
    p->add_view(view);
    say(sym::float_, { as_atom(2.5) });
    say(sym::set, { as_atom(1), as_atom(2) });
    sched_servicequeue();
    EXPECT_EQ(take_heard(), "newobj:set 1 2 ");
    object_attr_setlong(x, gensym("popup"), 0);
    say(sym::bang, {});
    sched_servicequeue();
    EXPECT_EQ(take_heard(), "gone ");
    object_attr_setlong(x, gensym("popup"), 1);
    say(sym::bang, {});
    sched_servicequeue();
    object_free(p);
    EXPECT_EQ(take_heard(), "newobj:bang gone ");
    object_free(view);
    object_hooks.show_bubble = show;
}

// A text field whose characters are ten points wide at size 10, and whose lines break anywhere.
struct Field : kiv::Object {
    explicit Field(t_jbox* owner)
        : owner(owner)
    {
    }
    void layout(int32_t, double* width, double* height, int32_t* lines, double* least_width, double*)
    {
        double total = double(text.size()) * owner->fontsize;
        *lines = int32_t(std::ceil(total / *width));
        *width = std::min(total, *width);
        *height = *lines * owner->fontsize;
        *least_width = owner->fontsize;
    }
    void set_text(const char* words) { text = words; }
    const char* words() { return text.c_str(); }
    t_jbox* owner;
    std::string text;
};

TEST_F(Patcher, BoxesFitTheirText)
{
    kiv::Class<Field>("testfield", sym::nobox)
        .raw<&Field::layout>("getlayoutinfo")
        .raw<&Field::set_text>("settext")
        .raw<&Field::words>("getptr");
    auto* p = load(document(
        { object("a", 0, 0, "start 1"), object("n", 0, 50, "note x") }, { cord("a", 0, "n", 0) }, R"("fileversion": 1, )"));
    auto* b = p->box_by_id(gensym("a"));
    object_free(std::exchange(b->textfield, kiv::make<Field>(b)));
    b->boxstate = BOX_READY;
    object_method(b, sym::settext, "start 12345678");      // 14 characters
    auto set = [&](double width, double size) {
        object_attr_setfloat(b, sym::fontsize, size);
        double both[] { width, 20 };
        object_attr_setdouble_array(b, sym::patching_size, 2, both);
    };
    set(200, 10);
    object_method(b, gensym("reline"), sym::patching_rect, 3);
    EXPECT_EQ(b->patching_rect.width, 68);
    EXPECT_EQ(b->patching_rect.height, 30);
    set(280, 10);
    object_attr_setfloat(b, sym::fontsize, 20);      // the text is half as wide as the box, and stays so
    EXPECT_EQ(b->patching_rect.width, 560);
    for (double ratio : { 1.5, 1.0 }) {
        object_attr_setfloat(sym::kiv->thing, gensym("fixwidthratio"), ratio);
        typedmess(b, sym::bfixwidth, 0, nullptr);
        EXPECT_EQ(b->patching_rect.width, 282 * ratio);
    }

    object_method(b, sym::enter);      // what was typed makes another object, with the same cord
    loadbang_sendtopatcher(p);
    EXPECT_EQ(take_heard(), "x12345678 ");
    object_method(b, sym::settext, "nonsense");
    object_method(b, sym::enter);
    EXPECT_EQ(posted(), std::vector<std::string> { "nonsense: No such object" });
    EXPECT_TRUE(b->bogus);
    EXPECT_TRUE(p->first_line()) << "the placeholder has an outlet for it";
    object_free(p);
}

TEST_F(Patcher, SubpatchersAreLockedAsTheirPatcherIsOrAsTheySay)
{
    auto* p = load(document(
        { object("new", 0, 0, "p new"), object("own", 0, 50, "p own", R"(, "patcher": {"boxes": [{"box": {"kivclass": "newobj",
                                    "text": "p in", "id": "x", "patcher": {"boxes": []}}}]})"),
            object("shut", 0, 90, "p shut", R"(, "patcher": {"locked": 1, "boxes": []})") },
        {}, R"("locked": 0, )"));
    auto locks = [&] {
        std::string text;
        for (auto* b : p->boxes()) {
            auto* sub = static_cast<t_jpatcher*>(b->object);
            text += std::string(sub->name->name) + char('0' + sub->locked) + ' ';
            for (auto* inner : sub->boxes())
                text += "in" + std::to_string(static_cast<t_jpatcher*>(inner->object)->locked) + ' ';
        }
        return text;
    };
    EXPECT_EQ(locks(), "shut1 own0 in0 new0 ");
    for (auto* b : p->boxes()) {      // as undoing a deletion does
        auto *holder = dictionary_new(), *d = dictionary_new();
        jbox_appendtodictionary(b, d);
        dictionary_appenddictionary(holder, sym::box, d);
        object_free(b);
        newobject_fromdictionary(p, holder);
        object_free(holder);
    }
    EXPECT_EQ(locks(), "new0 own0 in0 shut1 ");
    object_free(p);
}

TEST_F(Patcher, InletsLieWhereTheyAreDrawn)
{
    auto* p = load(document({ object("a", 0, 0, "start") }, {}));
    auto* b = p->box_by_id(gensym("a"));
    struct Case {
        int32_t count;
        double width;
        int32_t index;
        double x, wide;
    };
    for (auto& c : { Case { 1, 10, 0, 1, 6 }, { 1, 100, 0, 5, 9 }, { 2, 100, 0, 5, 9 }, { 2, 100, 1, 86, 9 }, { 12, 40, 0, 0, 4 },
             { 12, 40, 11, 36.2, 4 } }) {
        ensure_outlet(b, c.count - 1);
        b->patching_rect.width = c.width;
        t_rect r;
        ASSERT_EQ(jbox_getioletrect(b, nullptr, c.index, &r, nullptr, true), 0);
        EXPECT_NEAR(r.x, c.x, 0.01) << c.count << ' ' << c.width;
        EXPECT_NEAR(r.width, c.wide, 0.01) << c.count << ' ' << c.width;
    }
    object_free(p);
}

TEST_F(Patcher, PointsHitPartsOfABox)
{
    auto* p = load(document({ object("a", 100, 100, "start") }, {}));
    auto* b = p->box_by_id(gensym("a"));      // 60 by 20: its inlet begins at 5, and so does its outlet
    struct Case {
        double x, y;
        BoxPart part;
    };
    for (auto& c : { Case { 108, 101, BoxPart::INLET }, { 130, 101, BoxPart::BODY }, { 130, 110, BoxPart::BODY },
             { 108, 118, BoxPart::OUTLET }, { 108, 120.5, BoxPart::OUTLET }, { 130, 120.5, BoxPart::NOTHING },
             { 99, 110, BoxPart::NOTHING } }) {
        BoxPart part;
        int32_t index;
        jbox_hittest(b, nullptr, c.x, c.y, &part, &index);
        EXPECT_EQ(part, c.part) << c.x << ' ' << c.y;
    }
    object_free(p);
}

TEST_F(Patcher, BoxesSayWhatTheirEndsAreFor)
{
    auto* p = load(document({ object("a", 0, 0, "note"), object("b", 0, 0, "loadbang", R"(, "varname": "begin")"),
                                box("lamp", "c", 0), object("s", 0, 0, "p deep") },
        {}));
    auto say = [&](const char* id, int32_t kind, int32_t index) {
        char text[2048] = "", is_cold = 0;
        jbox_getassist(text, p->box_by_id(gensym(id)), kind, index, &is_cold);
        return std::string(text);
    };
    EXPECT_EQ(say("a", 1, 0), "note inlet 1 (int,bang,sendbox)");
    EXPECT_EQ(say("b", 2, 0), "loadbang (begin):  Outputs bang When Patcher Window is Loaded");
    EXPECT_EQ(say("c", 2, 0), "lamp outlet 1 (int)");
    auto* inner = static_cast<t_jpatcher*>(p->box_by_id(gensym("s"))->object);
    for (const char* end : { "inlet @comment frequency", "inlet @patching_rect 50 0 25 25", "outlet @comment \"the sum\"" })
        newobject_sprintf(inner, "@kivclass %s", end);
    EXPECT_EQ(say("s", 1, 0), "patcher - deep: \"frequency\"");
    EXPECT_EQ(say("s", 1, 1), "patcher - deep: ");
    EXPECT_EQ(say("s", 2, 0), "patcher - deep: \"the sum\"");
    p->box_by_id(gensym("a"))->selfhelp = true;
    EXPECT_EQ(say("a", 1, 0), "newobj inlet 1 (int,bang,sendbox)");
    object_free(p);
}

TEST_F(Patcher, TheBackgroundStaysBehind)
{
    auto* p = load(document({ object("top", 0, 0, "start"), object("mid", 0, 0, "start"), object("low", 0, 0, "start") }, {}));
    auto order = [&] {
        std::string ids;
        for (auto* b : p->boxes())
            ids += std::string(b->id->name) + ' ';
        return ids;
    };
    auto* top = p->box_by_id(gensym("top"));
    auto* mid = p->box_by_id(gensym("mid"));
    EXPECT_EQ(order(), "low mid top ");
    object_attr_setlong(top, sym::background, 1);
    EXPECT_EQ(order(), "top low mid ");
    object_method(top, sym::bringtofront);
    EXPECT_EQ(order(), "top low mid ");
    object_method(mid, sym::sendtoback);
    EXPECT_EQ(order(), "top mid low ");
    EXPECT_EQ(object_method(mid, gensym("canmovebackward")), 0);
    object_method(mid, gensym("bringforward"));
    EXPECT_EQ(order(), "top low mid ");
    object_method(mid, sym::orderbefore, top);
    EXPECT_EQ(order(), "top mid low ");
    object_method(top, gensym("orderafter"), mid);
    EXPECT_EQ(order(), "top mid low ");
    object_attr_setlong(top, sym::background, 0);
    EXPECT_EQ(order(), "top mid low ");
    object_method(top, sym::bringtofront);
    EXPECT_EQ(order(), "mid low top ");
    object_free(p);
}

TEST_F(Patcher, ABoxEntersTheOtherLayerAtItsBack)
{
    auto b = object("b", 0, 0, "start");
    auto* p = load(document({ b, b, b, b, b, b, b, b, b, b, b, b }, {}));
    auto layers = [&] {
        std::vector<t_jbox*> layers[2];
        for (auto* b : p->boxes())
            layers[!b->background].push_back(b);
        return std::pair(layers[0], layers[1]);
    };
    std::mt19937 random(1);
    for (int step = 0; step < 500; ++step) {
        auto [background, foreground] = layers();
        auto all = p->boxes();
        auto* b = all[random() % all.size()];
        auto& old_layer = b->background ? background : foreground;
        auto& new_layer = b->background ? foreground : background;
        std::erase(old_layer, b);
        if (random() % 8 == 0) {
            old_layer.push_back(b);
            jbox_bringtofront(b);
        } else if (all.size() > 4 && random() % 40 == 0)
            object_free(b);
        else {
            new_layer.insert(new_layer.begin(), b);
            object_attr_setlong(b, sym::background, !b->background);
        }
        background.insert(background.end(), foreground.begin(), foreground.end());
        ASSERT_EQ(p->boxes(), background) << step;
    }
    object_free(p);
}

TEST_F(Patcher, WaitForTheirLoadbangInOrder)
{
    loadbang_clearqueue();
    t_jpatcher* all[3];
    for (int i = 0; i < 3; ++i)
        all[i] = load(document(
            { object("a", 0, 0, "start " + std::to_string(i)), object("b", 0, 50, "note p") }, { cord("a", 0, "b", 0) }));
    object_free(all[1]);
    all[0]->dirty = 1;
    loadbang_dequeue();
    EXPECT_EQ(take_heard(), "p0 p2 ");
    EXPECT_EQ(all[0]->dirty, 0);
    loadbang_dequeue();
    EXPECT_EQ(take_heard(), "");
    object_free(all[0]);
    object_free(all[2]);
    EXPECT_EQ(posted(), std::vector<std::string> {});
}

TEST_F(Patcher, BoxesSendBangsAboutTheirPatcher)
{
    auto inner = document({ object("l", 50, 0, "loadbang"), object("c", 60, 0, "closebang"), object("f", 70, 0, "freebang"),
                              box("outlet", "o", 10) },
        { cord("l", 0, "o", 0), cord("c", 0, "o", 0), cord("f", 0, "o", 0) });
    auto* p =
        load(document({ R"({"box": {"kivclass": "bpatcher", "id": "p", "patching_rect": [0, 0, 99, 99], "embed": 1, "patcher": )"
                              + inner + "}}",
                          object("n", 0, 50, "note bang") },
            { cord("p", 0, "n", 0) }));
    loadbang_sendtopatcher(p);
    EXPECT_EQ(take_heard(), "bang ");
    auto* sub = static_cast<t_jpatcher*>(p->box_by_id(gensym("p"))->object);
    sub->closebang();
    EXPECT_EQ(take_heard(), "bang ");
    object_free(p);
    EXPECT_EQ(take_heard(), "bang ");
}

// Frees the patcher that it is in, or a box, when its message comes.
struct Axe : kiv::Object {
    static Axe* create(kiv::Atoms atoms) { return kiv::make<Axe>(atoms.empty() ? nullptr : atom_getsym(&atoms[0])); }
    explicit Axe(t_symbol* name)
        : name(name)
    {
    }
    void loadbang()
    {
        t_object* patcher = nullptr;
        object_obex_lookup(this, sym::hash_P, &patcher);
        auto* p = static_cast<t_jpatcher*>(patcher);
        object_free(name ? static_cast<t_object*>(p->box_by_id(name)) : p);
    }
    t_symbol* name;
};

TEST_F(Patcher, MayBeFreedByItsOwnMessages)
{
    kiv::Class<Axe>("axe").on<&Axe::loadbang>("loadbang");
    auto text = [](const std::string& words) {
        return document({ object("a", 0, 0, "start 1"), object("b", 0, 0, words), object("c", 0, 0, "start 2"),
                            object("n", 0, 50, "note x") },
            { cord("a", 0, "n", 0), cord("c", 0, "n", 0) });
    };
    auto* p = load(text("axe c"));      // the boxes' turn comes from back to front
    loadbang_sendtopatcher(p);
    EXPECT_EQ(take_heard(), "x2 x1 ");
    EXPECT_EQ(p->box_count(), 3);
    object_free(p);
    p = load(text("axe b"));
    loadbang_sendtopatcher(p);
    EXPECT_EQ(take_heard(), "x2 x1 ");
    object_free(p);
    loadbang_sendtopatcher(load(text("axe")));
    EXPECT_EQ(take_heard(), "x2 ");
    object_collect();
    object_collect();
}

// Frees its patcher while it is being made.
struct Closer : kiv::Object {
    static Closer* create()
    {
        object_free(sym::hash_P->thing);
        return kiv::make<Closer>();
    }
    void closed() { heard += "closed "; }
};

TEST_F(Patcher, MayBeFreedWhileABoxIsMade)
{
    kiv::Class<Closer>("closer");
    auto* p = t_jpatcher::create({});
    EXPECT_FALSE(newobject_sprintf(p, "@kivclass newobj @text closer"));
    EXPECT_FALSE(is_object(p));
    EXPECT_EQ(take_heard(), "closed ");
    posted();
}

TEST_F(Patcher, NestingHasALimit)
{
    auto* d = dictionary_new();
    dictionary_deserializeblob(d, 0, document({ object("a", 0, 0, "start 1") }, {}).c_str());
    for (int i = 0; i < 600; ++i) {
        auto* outer = dictionary_new();
        dictionary_deserializeblob(outer, 0, document({ object("a", 0, 0, "p") }, {}).c_str());
        t_dictionary* holder = nullptr;
        dictionary_getdictionary(reinterpret_cast<t_dictionary*>(entry_atoms(outer, sym::boxes)[0].o), sym::box, &holder);
        dictionary_appenddictionary(holder, sym::patcher, d);
        d = outer;
    }
    t_atom argument = as_atom(static_cast<t_object*>(d));
    auto* p = object_new_typed(sym::nobox, sym::jpatcher, 1, &argument);
    EXPECT_EQ(posted(), std::vector<std::string> { "patcher: too many patchers within each other" });
    object_free(p);
    object_free(d);
}

}
