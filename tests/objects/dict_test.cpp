// The objects "dict" and "dictwrap", by what they send and answer.
#include <gtest/gtest.h>
#include <kiv/box.h>
#include <kiv/coll.h>
#include <kiv/convenience.h>
#include <kiv/dictobj.h>
#include <kiv/memory.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <thread>

#include "core/atoms/atom.h"
#include "core/atoms/atomarray.h"
#include "core/atoms/known_symbols.h"
#include "core/hooks.h"
#include "core/text/atom_text.h"
#include "files/hooks.h"
#include "objects/dict/dict.h"
#include "patcher/box/box.h"
#include "support/file_tree.h"
#include "support/own_process.h"
#include "support/probe.h"
#include "support/support.h"
#include "system/events/event_context.h"

namespace {

std::string log;

// Writes down what reaches it, and the notifications of the objects that it listens to.
struct Listener : kiv::Object {
    static Listener* make(std::string name)
    {
        static bool is_class_there = false;
        if (!std::exchange(is_class_there, true))
            kiv::Class<Listener>("dictlistener", sym::nobox)
                .on<&Listener::hear>("anything")
                .on<&Listener::hear>("list")
                .on<&Listener::hear_int>("int")
                .raw<&Listener::notify>("notify");
        auto* x = kiv::make<Listener>();
        x->name = std::move(name);
        return x;
    }
    void hear(t_symbol* selector, kiv::Atoms atoms)
    {
        log += name + ": " + selector->name + (atoms.empty() ? "" : " ") + atoms_text(atoms, ATOM_TEXT_PLAIN) + "\n";
    }
    void hear_int(int32_t value) { log += name + ": " + std::to_string(value) + "\n"; }
    void notify(t_symbol*, t_symbol* message, t_object*, void*)
    {
        if (message == sym::modified)
            log += name + " hears modified\n";
    }

    std::string name;
};

class DictObject : public testing::Test {
protected:
    DictObject()
    {
        start_core();
        x = make("dict", "one");
        for (int i = 0; i < 4; ++i)
            outlet_add(outlet_nth(x, i), Listener::make(std::to_string(i)));
        log.clear();
        posted();
    }
    ~DictObject() { object_free(x); }

    static t_object* make(const char* name, const char* arguments)
    {
        auto atoms = atoms_parsetext(arguments);
        auto* space = std::string_view(name) == "dict" ? sym::box : sym::nobox;
        return static_cast<t_object*>(object_new_typed(space, gensym(name), int32_t(atoms.size()), atoms.data()));
    }

    // Sends the messages, which semicolons part.
    static void deliver(t_object* receiver, kiv::Atoms atoms)
    {
        EventContext context(EVENTCONTEXT_UNKNOWN, nullptr);      // on threads of its own, too
        while (!atoms.empty()) {
            auto end = std::ranges::find_if(atoms, [](auto& atom) { return atom.type == ATOM_SEMICOLON; });
            auto size = size_t(end - atoms.begin());
            typedmess(receiver, atoms[0].s, int32_t(size) - 1, atoms.data() + 1);
            atoms = atoms.subspan(std::min(size + 1, atoms.size()));
        }
    }

    // What the object sends and posts when it gets the messages.
    static std::string send(t_object* receiver, const char* messages)
    {
        log.clear();
        auto atoms = atoms_parsetext(messages);
        deliver(receiver, atoms);
        for (auto& line : posted())
            log += line + "\n";
        return std::exchange(log, "");
    }

    static std::string contents(t_object* dict)
    {
        int32_t argc = 0;
        t_atom* argv = nullptr;
        if (dictobj_dictionarytoatoms(static_cast<t_dict*>(dict)->reference().get(), &argc, &argv) != 0)
            return "";
        auto text = atoms_text({ argv, size_t(argc) }, ATOM_TEXT_PLAIN);
        sysmem_freeptr(argv);
        return text;
    }

    t_object* x;
};

TEST_F(DictObject, AnswersMessages)
{
    constexpr auto filled = "a : 1 2 3 list : 1 9 3 4 b : { } 12 : x";
    struct {
        const char* messages;
        const char* sent;
        const char* contents;
    } steps[] = {
        { "bang", "0: dictionary one\n", "" },
        { "set a 1; get a", "1: a 1\n", "a : 1" },
        { "set list 1 2 3; get list; getsize list; get list[1]", "1: list 1 2 3\n1: list 3\n1: list[1] 2\n",
            "a : 1 list : 1 2 3" },
        { "set list[1] 9; get list", "1: list 1 9 3\n", "a : 1 list : 1 9 3" },
        { "set list[3] 9", "index out of range for key list\n", "a : 1 list : 1 9 3" },
        { "set list[1] 9 9", "wrong number of values for setting array member list\n", "a : 1 list : 1 9 3" },
        { "set b::c 5", "no dictionary named b, cannot set value\n", "a : 1 list : 1 9 3" },
        { "replace b::c 5; get b::c", "1: b::c 5\n", "a : 1 list : 1 9 3 b : { c : 5 }" },
        { "set 12 x; set empty", "", "a : 1 list : 1 9 3 b : { c : 5 } 12 : x empty : " },
        { "append list 4; append a 2 3; append new 7", "", "a : 1 2 3 list : 1 9 3 4 b : { c : 5 } 12 : x empty :  new : 7" },
        { "remove 12x; remove b::c; remove empty; remove new", "failed to remove key named '12x'\n", filled },
        { "contains a; contains b::x; contains x::y", "2: 1\n2: 0\n2: 0\nno dictionary named x, cannot set value\n", filled },
        { "getkeys; getkeys 1", "2: a list b 12\n2: 12 a b list\n", filled },
        { "get missing%s", "index out of range for key missing%s\n", filled },
        { "get x::y", "no dictionary named x, cannot get value\nindex out of range for key x::y\n", filled },
        { "getsize a; getsize missing", "1: a 3\n1: missing 0\n", filled },
        { "set 62 5 6; get 62; get 62.; getsize 62; contains 62; get 62[1]",
            "1: list 62 5 6\n1: list 62 5 6\n1: list 62 2\n2: 1\n1: 62[1] 6\n",
            "a : 1 2 3 list : 1 9 3 4 b : { } 12 : x 62 : 5 6" },
        { "append 62 7; get 62; remove 62; contains 62.", "1: list 62 5 6 7\n2: 0\n", filled },
        { "set 60.5 x; get 60.5; get",
            "set: a key is a word or a whole number\nget: a key is a word or a whole number\n"
            "missing arguments for message \"get\"\n",
            filled },
        { "clone one", "cannot clone dictionary 'one' to itself.\n", filled },
        { "clear; getkeys", "", "" },
    };
    for (auto& step : steps) {
        SCOPED_TRACE(step.messages);
        EXPECT_EQ(send(x, step.messages), step.sent);
        EXPECT_EQ(contents(x), step.contents);
    }
}

TEST_F(DictObject, SharesItsDictionaryByName)
{
    auto* twin = make("dict", "one");
    auto* other = make("dict", "@name other");
    object_attach_byptr_register(Listener::make("left"), x, sym::nobox);
    object_attach_byptr_register(Listener::make("right"), twin, sym::nobox);
    EXPECT_EQ(send(twin, "set a 1"), "left hears modified\nright hears modified\n");
    EXPECT_EQ(contents(x), "a : 1");

    send(other, "set b 2");
    EXPECT_EQ(send(x, "dictionary other"), "0: dictionary one\nleft hears modified\n");
    EXPECT_EQ(contents(twin), "b : 2");
    EXPECT_EQ(contents(other), "b : 2");

    // Through the right inlet nothing is sent.
    send(other, "set b 3");
    t_atom name = as_atom(gensym("other"));
    log.clear();
    auto* cord = outlet_new(other, nullptr);
    ASSERT_EQ(outlet_add(cord, inlet_nth(x, 1)), 0);
    outlet_anything(cord, sym::dictionary, 1, &name);
    EXPECT_EQ(log, "left hears modified\n");
    EXPECT_EQ(contents(x), "b : 3");

    EXPECT_EQ(send(x, "getnames"), "3: one other\n");
    t_atom changed = as_atom(gensym("renamed"));
    object_attr_setvalueof(twin, sym::name, 1, &changed);
    EXPECT_EQ(contents(twin), "");
    EXPECT_EQ(contents(x), "b : 3");
    EXPECT_EQ(send(x, "getnames"), "3: one other renamed\n");
    object_free(twin);
    object_free(other);
    EXPECT_EQ(send(x, "getnames"), "3: one\n");

    // The last dict of a name takes the contents with it.
    object_free(std::exchange(x, make("dict", "")));
    auto* again = make("dict", "one");
    EXPECT_EQ(contents(again), "");
    object_free(again);
}

TEST_F(DictObject, SendsDictionariesByName)
{
    send(x, "replace inner::a 1");
    auto sent = send(x, "get inner");
    ASSERT_EQ(sent.rfind("1: inner dictionary u", 0), 0u);
    auto* name = gensym(sent.substr(20, 10).c_str());
    auto* inner = make("dict", name->name);
    EXPECT_EQ(contents(inner), "a : 1");

    // A nested dictionary replaces the whole dictionary that holds it.
    EXPECT_EQ(send(x, (std::string("clone ") + name->name).c_str()), "");
    EXPECT_EQ(contents(x), "a : 1");
    EXPECT_EQ(contents(inner), "a : 1");
    EXPECT_EQ(send(x, (std::string("set copy dictionary ") + name->name).c_str()), "");
    EXPECT_EQ(contents(x), "a : 1 copy : { a : 1 }");
    object_free(inner);
}

TEST_F(DictObject, IsSavedWithItsBox)
{
    send(x, "replace a::b 1");
    auto* box = dictionary_new();
    object_method(x, gensym("appendtodictionary"), box);
    EXPECT_EQ(dictionary_getentrycount(box), 0);
    object_attr_setlong(x, sym::embed, 1);
    object_method(x, gensym("appendtodictionary"), box);
    EXPECT_EQ(dictionary_getentrycount(box), 1);

    sym::hash_D->thing = reinterpret_cast<t_object*>(box);
    auto* restored = make("dict", "restored");
    sym::hash_D->thing = nullptr;
    EXPECT_EQ(contents(restored), "a : { b : 1 }");

    int32_t argc = 0;
    t_atom* argv = nullptr;
    object_getvalueof(restored, &argc, &argv);
    send(x, "clear");
    object_setvalueof(x, argc, argv);
    EXPECT_EQ(contents(x), "a : { b : 1 }");
    sysmem_freeptr(argv);
    object_free(restored);
    object_free(box);
}

// The question on closing then tells of it.
TEST_F(DictObject, IsAChangeOfItsDocumentWhenAPersonStoresInIt)
{
    auto* p = t_jpatcher::create({});
    auto* x = static_cast<t_jbox*>(newobject_fromboxtext("dict chosen", p))->object;
    auto* other = make("dict", "work");
    FileTree tree;
    tree.write("song.json", R"({"tempo": 60})");
    const std::string file = tree.name + "/song.json";
    const std::string messages[] { "set tempo 140", "append tempo 150", "remove tempo", "clear", "clone work", "dictionary work",
        "set part dictionary work", "read " + file, "import " + file };
    for (bool is_embedded : { false, true }) {
        object_attr_setlong(x, sym::embed, is_embedded);
        for (auto& message : messages)
            for (int32_t kind : { EVENTCONTEXT_UI, EVENTCONTEXT_SCHEDULER }) {
                object_attr_setlong(p, sym::dirty, 0);
                send(x, "set tempo 1");
                auto atoms = atoms_parsetext(message.c_str());
                EventContext context(kind, p);
                typedmess(x, atoms[0].s, int32_t(atoms.size()) - 1, atoms.data() + 1);
                EXPECT_EQ(object_attr_getlong(p, sym::dirty), is_embedded && kind == EVENTCONTEXT_UI) << message << ' ' << kind;
            }
    }
    object_attr_setlong(p, sym::dirty, 0);
    {
        EventContext context(EVENTCONTEXT_UI, p);
        send(x, "clone nobody; dictionary nobody; read nowhere; set tempo[5] 1");
    }
    EXPECT_FALSE(object_attr_getlong(p, sym::dirty));
    object_free(other);
    object_free(p);
}

// Those who share a dictionary still do after Undo and Duplicate. A name that was drawn is drawn again.
TEST_F(DictObject, KeepsTheNameThatWasChosen)
{
    auto* p = t_jpatcher::create({});
    auto again = [&](t_jbox* b) {
        auto* d = dictionary_new();
        jbox_appendtodictionary(b, d);
        object_free(b);
        auto* made = p->make_box(d);
        object_free(d);
        return made;
    };
    auto name = [](t_jbox* b) { return object_attr_getsym(b->object, sym::name); };
    auto* b = static_cast<t_jbox*>(newobject_fromboxtext("dict", p));
    auto* drawn = name(b);
    b = again(b);
    EXPECT_NE(name(b), drawn);
    object_attr_setsym(b->object, sym::name, gensym("win"));
    object_attr_setlong(b->object, sym::embed, 1);
    send(b->object, "replace a 1");
    b = again(b);
    EXPECT_STREQ(name(b)->name, "win");
    EXPECT_EQ(contents(b->object), "a : 1");
    object_free(p);
}

// ---- files -------------------------------------------------------------------------------------------------------
TEST_F(DictObject, ReadsAndWritesFiles)
{
    FileTree tree;
    std::filesystem::create_symlink(
        std::filesystem::read_symlink("/proc/self/exe").parent_path() / "plugins/yaml.kve", tree.name + "/yaml.kve");
    auto former = path_getdefault();
    path_setdefault(tree.path(""));
    object_attach_byptr_register(Listener::make("listener"), x, sym::nobox);

    send(x, "replace a::b 1 2");
    EXPECT_EQ(send(x, "write data; export data.yml"), "");
    EXPECT_EQ(send(x, "clear; read data"), "listener hears modified\nlistener hears modified\n");
    EXPECT_EQ(contents(x), "a : { b : 1 2 }");
    EXPECT_NE(tree.read("data.json").find("\"b\" : [ 1, 2 ]"), std::string::npos);
    EXPECT_EQ(tree.read("data.yml"), "a:\n  b: [1, 2]\n");
    tree.write("data.yml", "c: text\n");
    EXPECT_EQ(send(x, "import data.yml"), "listener hears modified\n");
    EXPECT_EQ(contents(x), "c : text");
    auto* filled = make("dict", "filled data @embed 1");
    EXPECT_EQ(contents(filled), "a : { b : 1 2 }");
    object_free(filled);

    tree.write("broken.json", "{");
    EXPECT_EQ(send(x, "read missing; read broken"),
        "file not found: missing (a name with blanks stands in quotes)\ncannot read dictionary: -1\n");
    EXPECT_EQ(send(x, "write no/such/folder.yaml"), "error -1 writing no/such/folder.yaml\n");
    EXPECT_EQ(contents(x), "c : text");

    // Without a name the user is asked.
    EXPECT_EQ(send(x, "read; write"), "");
    static std::string asked, answer;
    auto ask = std::exchange(file_hooks.ask_for_file, [](const FileQuestion& question, std::string& choice) {
        asked = question.prompt;
        choice = answer;
        return true;
    });
    answer = tree.name + "/chosen.yaml";
    EXPECT_EQ(send(x, "write"), "");
    EXPECT_EQ(asked, "Export as file...");
    EXPECT_EQ(tree.read("chosen.yaml"), "c: text\n");
    EXPECT_EQ(send(x, "clear; read"), "listener hears modified\nlistener hears modified\n");
    EXPECT_EQ(contents(x), "c : text");

    // The object may be freed before the user has chosen.
    static t_object* dying;
    file_hooks.ask_for_file = [](const FileQuestion&, std::string& choice) {
        object_free(dying);
        choice = answer;
        return true;
    };
    for (auto* message : { "read", "write" }) {
        dying = make("dict", "dying");
        EXPECT_EQ(send(dying, message), "");
    }
    EXPECT_EQ(tree.read("chosen.yaml"), "c: text\n");
    file_hooks.ask_for_file = ask;

    auto* wrap = make("dictwrap", "one");
    t_atom name = as_atom(gensym("wrapped")), result;
    EXPECT_EQ(object_method_typed(wrap, gensym("export_json"), 1, &name, &result), 0);
    EXPECT_EQ(object_method_typed(wrap, gensym("import_json"), 1, &name, &result), 0);
    EXPECT_NE(tree.read("wrapped.json"), "");
    name = as_atom(gensym("missing"));
    EXPECT_EQ(object_method_typed(wrap, gensym("import_json"), 1, &name, &result), -1);
    object_free(wrap);
    path_setdefault(former);
}

TEST(DictFiles, HaveTheSuffixOfTheirType)
{
    constexpr uint32_t json = kiv::file_type("JSON"), yaml = kiv::file_type("YAML"), text = kiv::file_type("TEXT");
    struct {
        const char* name;
        uint32_t type;
        const char* fixed;
        uint32_t fixed_type;
    } cases[] = {
        { "data", 0, "data.json", json },
        { "data.yml", 0, "data.yml", yaml },
        { "data.YAML", 0, "data.YAML.json", json },
        { "data.json", yaml, "data.json.yaml", yaml },
        { "data.yaml", json, "data.yaml.json", json },
        { "v1.2/data", 0, "v1.2/data.json", json },
        { "data", text, "data", text },
    };
    for (auto& c : cases) {
        char name[2048];
        strcpy(name, c.name);
        dictfile_fixname(name, &c.type);
        EXPECT_STREQ(name, c.fixed);
        EXPECT_EQ(c.type, c.fixed_type) << c.name;
    }
}

// ---- collections -------------------------------------------------------------------------------------------------
struct CollData : kiv::Object {
    t_symbol* name;
    t_linklist* entries;
};

struct Coll : kiv::Object {
    static Coll* create(t_symbol* name, int32_t)
    {
        log += std::string("coll ") + name->name + "\n";
        return kiv::make<Coll>();
    }
    void store(t_symbol*, kiv::Atoms atoms) { log += "store " + atoms_text(atoms, ATOM_TEXT_PLAIN) + "\n"; }
};

TEST_F(DictObject, ExchangesItsContentsWithCollections)
{
    if (has_run_in_own_process())      // other tests load the real coll
        return;
    kiv::Class<CollData>("colldata", sym::nobox);
    kiv::Class<Coll>("coll").on<&Coll::store>("store");
    auto* data = kiv::make<CollData>();
    data->name = gensym("c");
    data->entries = linklist_new();
    linklist_flags(data->entries, OBJPTR_MEMORY);
    auto add = [&](int16_t flags, int32_t index, const char* name, t_atom value) {
        auto* entry = static_cast<t_coll_entry*>(sysmem_newptr(sizeof(t_coll_entry)));
        *entry = { 1, flags, index, gensym(name), { value } };
        linklist_append(data->entries, entry);
    };
    add(COLL_INDEX_INT, 5, "", as_atom(1));
    add(COLL_INDEX_SYMBOL, 0, "b", as_atom(gensym("x")));
    add(0, 6, "none", as_atom(2));

    send(x, "set b old; set a 1 2");
    EXPECT_EQ(send(x, "pull_from_coll c"), "c is not an object reference\n");
    gensym("c")->thing = x;
    EXPECT_EQ(send(x, "pull_from_coll c"), "c is not a valid coll reference\n");
    gensym("c")->thing = data;
    EXPECT_EQ(send(x, "pull_from_coll c"), "");
    EXPECT_EQ(contents(x), "a : 1 2 5 : 1 b : x");
    EXPECT_EQ(send(x, "push_to_coll c"), "coll c\nstore a 1 2\nstore 5 1\nstore b x\n");
    gensym("c")->thing = nullptr;
    object_free(data->entries);
    object_free(data);
}

// ---- for code ----------------------------------------------------------------------------------------------------
TEST_F(DictObject, HasATwinThatAnswers)
{
    auto* wrap = make("dictwrap", "one");
    auto ask = [&](const char* message) {
        auto atoms = atoms_parsetext(message);
        t_atom answer {};
        auto result = object_method_typed(wrap, atoms[0].s, int32_t(atoms.size()) - 1, atoms.data() + 1, &answer);
        if (result != 0)
            return std::to_string(result);
        if (object_classname_compare(answer.o, sym::dictwrap)) {
            auto text = "{ " + contents(answer.o) + " }";
            object_free(answer.o);
            return text;
        }
        if (!atomisatomarray(&answer))
            return answer.type == ATOM_NONE ? "" : atoms_text({ &answer, 1 });
        auto text = atoms_text(static_cast<t_atomarray*>(answer.o)->atoms);
        object_free(answer.o);
        return "[ " + text + " ]";
    };
    struct {
        const char* message;
        const char* answer;
    } steps[] = {
        { "set a 1", "" },
        { "replace b::c 2 3", "" },
        { "get a", "1" },
        { "get b", "{ c : 2 3 }" },
        { "get b::c", "[ 2 3 ]" },
        { "get b::c[1]", "3" },
        { "get b::c[2]", "-1" },
        { "get missing", "-1" },
        { "append a 2", "" },
        { "getkeys", "[ a b ]" },
        { "getnames", "[ one ]" },
        { "contains b::c", "1" },
        { "contains x", "0" },
        { "remove b", "" },
    };
    for (auto& step : steps)
        EXPECT_EQ(ask(step.message), step.answer) << step.message;
    EXPECT_EQ(contents(x), "a : 1 2");
    object_free(wrap);
}

// Whoever hears of an error, or goes with a value, may have to wait for others who use the dictionary.
TEST_F(DictObject, IsUnlockedWhenOthersAreTold)
{
    static t_dictionary* used;
    used = static_cast<t_dict*>(x)->reference().get();
    static constexpr auto look_from_elsewhere = [] { std::thread([] { dictionary_hasentry(used, sym::name); }).join(); };
    auto before = std::exchange(hooks.hear_error, [](t_object*, const char*) { look_from_elsewhere(); });
    for (auto* key : { "a", "b", "c" })
        dictionary_appendobject(used, gensym(key), Probe::make(key[0], look_from_elsewhere));
    auto* kept = Probe::make('k');
    t_atom owned = as_atom<t_object*>(Probe::make('d', look_from_elsewhere)), foreign = as_atom<t_object*>(kept);
    dictionary_appendatoms(used, gensym("list"), 1, &owned);
    dictionary_appendatoms_flags(used, gensym("foreign"), 1, &foreign, OBJPTR_KEEP);
    Probe::take_log();

    send(x, "remove a; set b 1; replace c::x 1; set list[0] 1; set foreign[0] 1");
    EXPECT_EQ(Probe::take_log(), "abcd");
    send(x, "set list[9] 1; set x::y 1; get x::y; getsize x::y; contains x::y; remove x");
    EXPECT_EQ(contents(x), "b : 1 c : { x : 1 } list : 1 foreign : 1");
    hooks.hear_error = before;
    object_free(kept);
}

// On two threads a dictionary is copied into another and back, used by its path and by its name, and replaced by a new name.
TEST_F(DictObject, SharesWithAnotherThreadAllThatItHolds)
{
    send(x, "replace inner::a 1");
    auto* inner = make("dict", send(x, "get inner").substr(20, 10).c_str());
    auto* two = make("dict", "two");
    ASSERT_EQ(contents(inner), "a : 1");
    struct {
        t_object* here;
        const char* messages;
        t_object* there;
        const char* others;
    } cases[] = {
        { x, "set inner::a 1 2 3; getsize inner::a; set inner::b y", inner, "clear; set b 1; append b 2; set a 3" },
        { x, "replace a::b::c 1; set k dictionary two; remove k", two, "replace a::b::c 1; set k dictionary one; remove k" },
        { x, "set k 1 2 3; getsize k; append k 4", x, "name three; name one" },
    };
    for (auto& c : cases) {
        SCOPED_TRACE(c.messages);
        auto repeat = [](t_object* dict, const char* messages) {
            auto atoms = atoms_parsetext(messages);
            for (int i = 0; i < 5000; ++i)
                deliver(dict, atoms);
        };
        std::thread other(repeat, c.there, c.others);
        repeat(c.here, c.messages);
        other.join();
        EXPECT_EQ(posted(), std::vector<std::string>());
    }
    EXPECT_EQ(send(x, "clear; set a 1"), "");
    EXPECT_EQ(contents(x), "a : 1");
    object_free(inner);
    object_free(two);
}

// Boxes on several threads change one dictionary, each its own key and all of them one more.
TEST_F(DictObject, IsChangedFromSeveralThreads)
{
    t_object* dicts[] = { make("dict", "one"), make("dict", "one"), make("dict", "one") };
    auto work = [](t_object* dict, const char* key) {
        EventContext context(EVENTCONTEXT_UNKNOWN, nullptr);
        t_atom own[] = { as_atom(gensym(key)), as_atom(1) };
        t_atom common[] = { as_atom(gensym("common")), as_atom(1) };
        t_atom inner[] = { as_atom(gensym("inner::x")), as_atom(1) };
        for (int i = 0; i < 1000; ++i) {
            for (auto* atoms : { own, common })
                typedmess(dict, i % 10 == 0 ? sym::set : sym::append, 2, atoms);
            typedmess(dict, sym::get, 1, common);
            typedmess(dict, sym::replace, 2, inner);
            typedmess(dict, sym::get, 1, inner);
            typedmess(dict, sym::remove, 1, atoms_of(gensym("inner")).data());
        }
    };
    std::thread a(work, dicts[0], "a"), b(work, dicts[1], "b"), c(work, dicts[2], "c");
    for (auto* other : { &a, &b, &c })
        other->join();
    for (auto* dict : dicts)
        object_free(dict);
    log.clear();
    posted();
    EXPECT_EQ(send(x, "getsize a; getsize b; getsize c"), "1: a 10\n1: b 10\n1: c 10\n");
}

}
