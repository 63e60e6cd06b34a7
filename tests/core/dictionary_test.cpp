// Dictionaries: entries, walking, copying, names and the short form.
#include "core/containers/dictionary.h"

#include <gtest/gtest.h>
#include <kiv/atomarray.h>
#include <kiv/dictobj.h>
#include <kiv/memory.h>
#include <kiv/post.h>
#include <kiv/string.h>

#include <atomic>
#include <thread>

#include "core/classes/box_dictionary.h"
#include "core/object/object_range.h"
#include "core/text/atom_text.h"
#include "support/probe.h"
#include "support/support.h"

namespace {

t_symbol* key(const char* name) { return gensym(name); }

std::string keys_of(t_dictionary* d)
{
    std::string text;
    for (auto* entry = d->first(); entry; entry = entry->next)
        text += std::string(text.empty() ? "" : " ") + entry->key->name;
    return text;
}

// "a : 1 b : { c : 2 }", as atoms.
std::string text_of(t_dictionary* d)
{
    int32_t argc = 0;
    t_atom* argv = nullptr;
    if (dictobj_dictionarytoatoms(d, &argc, &argv) != 0)
        return "";
    auto text = atoms_text({ argv, static_cast<size_t>(argc) }, ATOM_TEXT_PLAIN);
    sysmem_freeptr(argv);
    return text;
}

t_dictionary* dictionary(const char* text)
{
    t_dictionary* d = nullptr;
    dictobj_dictionaryfromstring(&d, text, false, nullptr);
    return d;
}

class Dictionary : public testing::Test {
protected:
    Dictionary()
    {
        start_core();
        d = dictionary_new();
        Probe::take_log();
        posted();
    }
    ~Dictionary() { object_free(d); }

    int32_t long_in(const char* name)
    {
        int32_t value = -999;
        dictionary_getlong(d, key(name), &value);
        return value;
    }

    t_dictionary* d;
};

TEST_F(Dictionary, KeepsTheOrderOfFirstStoringAtEverySize)
{
    std::string expected;
    for (int i = 0; i < 100; ++i) {
        auto name = "key" + std::to_string(i * 7 % 100);
        dictionary_appendlong(d, key(name.c_str()), i);
        expected += (i ? " " : "") + name;
        ASSERT_EQ(keys_of(d), expected);
        ASSERT_EQ(long_in(name.c_str()), i);
    }
    dictionary_appendlong(d, key("key7"), 1000);
    EXPECT_EQ(keys_of(d), expected);
    EXPECT_EQ(long_in("key7"), 1000);

    for (int i = 0; i < 100; ++i)
        EXPECT_EQ(i == 42 ? 0 : dictionary_deleteentry(d, key(("key" + std::to_string(i)).c_str())), 0);
    EXPECT_EQ(keys_of(d), "key42");
    EXPECT_EQ(long_in("key42"), 6);
    EXPECT_EQ(dictionary_deleteentry(d, key("key41")), -1);
    dictionary_appendlong(d, key("key41"), 1);
    EXPECT_EQ(keys_of(d), "key42 key41");
}

TEST_F(Dictionary, OwnsTheObjectsStoredInIt)
{
    auto* kept = Probe::make('k');
    dictionary_appendobject(d, key("a"), Probe::make('a'));
    dictionary_appendobject(d, key("b"), Probe::make('b'));
    dictionary_appendobject_flags(d, key("k"), kept, OBJPTR_KEEP);
    EXPECT_EQ(Probe::take_log(), "");

    dictionary_appendlong(d, key("a"), 1);
    EXPECT_EQ(Probe::take_log(), "a");

    t_object* same;
    dictionary_getobject(d, key("b"), &same);
    dictionary_appendobject(d, key("b"), same);
    EXPECT_EQ(Probe::take_log(), "");
    EXPECT_EQ(dictionary_chuckentry(d, key("b")), 0);
    EXPECT_EQ(Probe::take_log(), "");
    object_free(same);

    t_atom in_array;
    atom_setobj(&in_array, Probe::make('c'));
    dictionary_appendatoms(d, key("c"), 1, &in_array);
    Probe::take_log();
    dictionary_clear(d);
    EXPECT_EQ(Probe::take_log(), "c");
    EXPECT_EQ(dictionary_getentrycount(d), 0);
    object_free(kept);
}

// What an entry owns may use the dictionary while it is freed, on this thread or another.
TEST_F(Dictionary, FreesValuesAfterLeavingItsLock)
{
    auto look_from_elsewhere = [&] { std::thread([&] { dictionary_hasentry(d, key("x")); }).join(); };
    dictionary_appendobject(d, key("a"), Probe::make('a', look_from_elsewhere));
    dictionary_appendobject(d, key("b"), Probe::make('b', look_from_elsewhere));
    dictionary_appendobject(d, key("c"), Probe::make('c', look_from_elsewhere));
    dictionary_appendlong(d, key("a"), 1);
    dictionary_deleteentry(d, key("b"));
    dictionary_clear(d);
    EXPECT_EQ(Probe::take_log(), "abc");
}

TEST_F(Dictionary, TurnsStringsIntoSymbolsWhereTheyAreReadAsAtoms)
{
    const char* text = nullptr;
    dictionary_appendstring(d, key("s"), "some text");
    EXPECT_EQ(dictionary_getstring(d, key("s"), &text), 0);
    EXPECT_STREQ(text, "some text");
    EXPECT_TRUE(dictionary_entryisstring(d, key("s")));

    t_symbol* symbol = nullptr;
    EXPECT_EQ(dictionary_getsym(d, key("s"), &symbol), 0);
    EXPECT_EQ(symbol, gensym("some text"));
    EXPECT_FALSE(dictionary_entryisstring(d, key("s")));
    dictionary_getstring(d, key("s"), &text);
    EXPECT_STREQ(text, "some text");

    t_atom strings[2];
    atom_setobj(&strings[0], string_new("x"));
    atom_setlong(&strings[1], 2);
    dictionary_appendatoms(d, key("array"), 2, strings);
    int32_t argc;
    t_atom* argv;
    dictionary_getatoms(d, key("array"), &argc, &argv);
    ASSERT_EQ(argc, 2);
    EXPECT_EQ(argv[0].type, ATOM_SYMBOL);
    EXPECT_EQ(argv[0].s, gensym("x"));
}

// A string in an array that owns nothing belongs to somebody else.
TEST_F(Dictionary, LeavesTheStringsOfOthersAlone)
{
    auto* string = string_new("x");
    t_atom atom;
    atom_setobj(&atom, string);
    dictionary_appendatom_flags(d, key("a"), &atom, OBJPTR_KEEP);
    dictionary_appendatoms_flags(d, key("b"), 1, &atom, OBJPTR_KEEP);
    t_symbol* symbol;
    EXPECT_EQ(dictionary_getsym(d, key("a"), &symbol), 0);
    int32_t argc;
    t_atom* argv;
    dictionary_getatoms(d, key("b"), &argc, &argv);
    EXPECT_EQ(argv->s, gensym("x"));
    EXPECT_STREQ(string_getptr(string), "x");
    object_free(string);
}

TEST_F(Dictionary, TellsTheTextOfEveryKindOfValue)
{
    struct {
        t_atom atom;
        const char* text;
    } cases[] = {
        { { ATOM_LONG, { .l = 5 } }, "" },
        { { ATOM_SYMBOL, { .s = gensym("five") } }, "five" },
        { { ATOM_SEMICOLON, { .l = 0 } }, ";" },
        { { ATOM_COMMA, { .l = 0 } }, "," },
        { { ATOM_DOLLAR, { .l = 3 } }, "$3" },
        { { ATOM_DOLLAR, { .l = 12 } }, "$0" },
        { { ATOM_DOLLARSYMBOL, { .s = gensym("1-x") } }, "$1-x" },
    };
    for (auto& [atom, expected] : cases) {
        const char* text = nullptr;
        dictionary_appendatom(d, key("a"), &atom);
        EXPECT_EQ(dictionary_getstring(d, key("a"), &text), 0);
        EXPECT_STREQ(text, expected);
    }
    EXPECT_EQ(dictionary_getstring(d, key("missing"), nullptr), -1);
}

TEST_F(Dictionary, LeavesOutputsAloneWhenAKeyIsMissing)
{
    int32_t number = 7, argc = 7;
    t_atom* argv = nullptr;
    t_symbol* symbol = sym::bang;
    EXPECT_EQ(dictionary_getlong(d, key("a"), &number), -1);
    EXPECT_EQ(dictionary_getsym(d, key("a"), &symbol), -1);
    EXPECT_EQ(dictionary_getatoms(d, key("a"), &argc, &argv), -1);
    EXPECT_EQ(dictionary_get_ex(d, key("a"), &argc, &argv, nullptr), 0);
    EXPECT_EQ(number, 7);
    EXPECT_EQ(symbol, sym::bang);
    EXPECT_EQ(argc, 7);
    EXPECT_EQ(dictionary_getdeflong(d, key("a"), &number, 9), -1);
    EXPECT_EQ(number, 9);
}

TEST_F(Dictionary, NeverGivesANumberForAnAddress)
{
    auto* object = reinterpret_cast<t_object*>(d);
    auto* array = reinterpret_cast<t_atomarray*>(d);
    auto* inner = d;
    dictionary_appendlong(d, key("a"), 12345);
    EXPECT_EQ(dictionary_getobject(d, key("a"), &object), -1);
    EXPECT_EQ(object, nullptr);
    EXPECT_EQ(dictionary_getatomarray(d, key("a"), &array), -1);
    EXPECT_EQ(array, nullptr);
    EXPECT_EQ(dictionary_getdictionary(d, key("a"), &inner), -1);
    EXPECT_EQ(inner, d);
    EXPECT_EQ(dictionary_appenddictionary(d, key("a"), reinterpret_cast<t_dictionary*>(0x1230)), -1);
    EXPECT_EQ(dictionary_appenddictionary(d, key("a"), d), -1);
    EXPECT_EQ(long_in("a"), 12345);
}

TEST_F(Dictionary, FollowsPaths)
{
    auto* outer = dictionary("a : { b : { c : 5 list : 1 2 3 } n : 1 }");
    struct {
        const char* path;
        int32_t result;
        const char* atoms;
        const char* error;
    } cases[] = {
        { "a::b::c", 0, "5", "" },
        { "a::b::list", 0, "1 2 3", "" },
        { "a::b::list[1]", 0, "2", "" },
        { "a::b::list[3]", 0, "", "" },
        { "a::b::list[x]", 0, "1 2 3", "" },
        { "a::b::missing", 0, "", "" },
        { "a::n::c", -1, "", "no dictionary named n, cannot get value" },
        { "x::b::c", -1, "", "no dictionary named x, cannot get value" },
    };
    for (auto& c : cases) {
        SCOPED_TRACE(c.path);
        int32_t argc = 0;
        t_atom* argv = nullptr;
        char error[2048] = "";
        EXPECT_EQ(dictionary_get_ex(outer, key(c.path), &argc, &argv, error), c.result);
        EXPECT_EQ(atoms_text({ argv, static_cast<size_t>(argc) }), c.atoms);
        EXPECT_STREQ(error, c.error);
    }
    std::string long_name(5000, 'x');
    char error[2048];
    int32_t argc = 0;
    t_atom* argv;
    EXPECT_EQ(dictionary_get_ex(outer, key((long_name + "::a").c_str()), &argc, &argv, error), -1);
    EXPECT_EQ(strlen(error), 2047u);
    object_free(outer);
}

// ---- walking -----------------------------------------------------------------------------------------------------
TEST_F(Dictionary, CanChangeWhileItIsWalked)
{
    for (auto* name : { "a", "b", "c", "d" })
        dictionary_appendlong(d, key(name), 1);
    struct Visit {
        t_dictionary* d;
        std::string seen;
    } visit { d, "" };
    dictionary_funall(
        d,
        [](t_dictionary_entry* entry, void* argument) -> t_word {
            auto& visit = *static_cast<Visit*>(argument);
            visit.seen += entry->key->name;
            if (entry->key == gensym("a")) {
                dictionary_deleteentry(visit.d, gensym("b"));
                dictionary_deleteentry(visit.d, gensym("a"));
                dictionary_appendlong(visit.d, gensym("e"), 1);
            }
            return 0;
        },
        &visit);
    EXPECT_EQ(visit.seen, "acde");

    auto* going = dictionary("a : 1 b : 2");
    DictionaryWalk walk(going);
    walk.next();
    object_free(going);
    EXPECT_EQ(walk.next(), nullptr);
}

TEST_F(Dictionary, ServesSeveralThreadsAtOnce)
{
    for (int i = 0; i < 20; ++i)
        dictionary_appendstring(d, key(std::to_string(i).c_str()), "text");
    std::atomic<int> wrong = 0;
    auto work = [&](int seed) {
        for (int i = 0; i < 3000; ++i) {
            auto* name = key(std::to_string((i * 7 + seed) % 20).c_str());
            t_symbol* value = sym::empty;
            if (i % 3 == 0)
                dictionary_appendstring(d, name, "text");
            else if (i % 50 == 1)
                object_free(dictionary_clone(d));
            else if (dictionary_getsym(d, name, &value) != 0 || value != gensym("text"))
                ++wrong;
        }
    };
    std::thread others[] = { std::thread(work, 1), std::thread(work, 2), std::thread(work, 3) };
    for (auto& other : others)
        other.join();
    EXPECT_EQ(wrong, 0);
    EXPECT_EQ(dictionary_getentrycount(d), 20);
}

// ---- copying -----------------------------------------------------------------------------------------------------
TEST_F(Dictionary, CopiesWhatItOwnsAndSharesTheRest)
{
    auto* source = dictionary("a : 1 b : { c : 2 } l : 1 2 three");
    auto* shared = Probe::make('s');
    dictionary_appendobject_flags(source, key("s"), shared, OBJPTR_KEEP);
    auto* clone = dictionary_clone(source);
    t_dictionary *inner, *cloned_inner;
    dictionary_getdictionary(source, key("b"), &inner);
    dictionary_getdictionary(clone, key("b"), &cloned_inner);
    EXPECT_NE(inner, cloned_inner);
    t_object* same = nullptr;
    dictionary_getobject(clone, key("s"), &same);
    EXPECT_EQ(same, shared);
    object_free(source);
    dictionary_deleteentry(clone, key("s"));
    EXPECT_EQ(text_of(clone), "a : 1 b : { c : 2 } l : 1 2 three");
    object_free(clone);
    EXPECT_EQ(Probe::take_log(), "");
    object_free(shared);
}

TEST_F(Dictionary, CopiesIntoTheOneThatHoldsTheSource)
{
    auto* outer = dictionary("inner : { a : 1 } b : 2");
    t_dictionary* inner;
    dictionary_getdictionary(outer, key("inner"), &inner);
    EXPECT_EQ(dictionary_clone_to_existing(inner, outer), 0);
    EXPECT_EQ(text_of(outer), "a : 1");
    EXPECT_EQ(dictionary_clone_to_existing(outer, outer), -1);
    object_free(outer);
}

TEST_F(Dictionary, CopiesAChoiceOfKeys)
{
    auto* source = dictionary("a : 1 b : 2 c : 3");
    auto* destination = dictionary("b : 20");
    EXPECT_EQ(dictionary_copyunique(destination, source), 0);
    EXPECT_EQ(text_of(destination), "b : 20 a : 1 c : 3");
    dictionary_clear(destination);
    t_symbol* wanted[] = { key("c"), key("a"), key("x"), nullptr };
    EXPECT_EQ(dictionary_copyentries(source, destination, wanted), 0);
    EXPECT_EQ(text_of(destination), "a : 1 c : 3");
    object_free(source);
    object_free(destination);
}

// Copying stops at some depth, and freeing needs no more of the stack the deeper the nesting is.
TEST_F(Dictionary, SurvivesAnyNesting)
{
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "the thread sanitizer can't follow a thread that holds as many locks";
#endif
    auto* innermost = d;
    for (int i = 0; i < 200000; ++i) {
        auto* inner = dictionary_new();
        dictionary_appenddictionary(innermost, key("a"), inner);
        innermost = inner;
    }
    object_free(dictionary_clone(d));
    EXPECT_FALSE(text_of(d).empty());
    t_handle json;
    EXPECT_EQ(dictionary_serializeblob(d, &json), -1);
    object_free(innermost == d ? nullptr : std::exchange(d, dictionary_new()));
}

// ---- by name -----------------------------------------------------------------------------------------------------
TEST_F(Dictionary, IsSharedUnderItsName)
{
    t_symbol* name = key("shared");
    auto* first = dictobj_register(dictionary("a : 1"), &name);
    ASSERT_TRUE(first);
    auto* other = dictionary_new();
    EXPECT_EQ(dictobj_register(other, &name), first);
    EXPECT_FALSE(is_object(other));
    EXPECT_EQ(dictobj_findregistered_retain(name), first);

    dictobj_release(first);
    dictobj_release(first);
    EXPECT_EQ(dictobj_namefromptr(first), name);
    dictobj_release(first);
    EXPECT_FALSE(is_object(first));
    EXPECT_EQ(dictobj_findregistered_retain(name), nullptr);
    EXPECT_EQ(dictobj_findregistered_clone(name), nullptr);

    t_symbol* unnamed = sym::empty;
    auto* anonymous = dictobj_register(dictionary_new(), &unnamed);
    EXPECT_EQ(std::string(unnamed->name).find_first_not_of("0123456789", 1), std::string::npos);
    EXPECT_EQ(unnamed->name[0], 'u');
    EXPECT_EQ(strlen(unnamed->name), 10u);
    dictobj_release(anonymous);
}

TEST_F(Dictionary, IsWrittenThroughPaths)
{
    struct {
        const char* path;
        bool create;
        int32_t result;
        const char* last;
        int32_t index;
        const char* then;
    } cases[] = {
        { "a::b::c", false, -1, nullptr, -1, "" },
        { "a::b::c", true, 0, "c", -1, "a : { b : { } }" },
        { "a::list[3]", false, 0, "list", 3, "a : { b : { } }" },
        { "list[x]", false, 0, "list", -1, "a : { b : { } }" },
    };
    for (auto& c : cases) {
        SCOPED_TRACE(c.path);
        t_atom path;
        atom_setsym(&path, key(c.path));
        t_dictionary* found = nullptr;
        t_symbol* last = nullptr;
        int32_t index = -1;
        EXPECT_EQ(dictobj_key_parse(nullptr, d, &path, c.create, &found, &last, &index), c.result);
        EXPECT_EQ(last, c.last ? key(c.last) : nullptr);
        EXPECT_EQ(index, c.index);
        EXPECT_EQ(text_of(d), c.then);
    }
    EXPECT_EQ(posted(), std::vector<std::string> { "no dictionary named a, cannot set value" });

    t_atom number;
    atom_setlong(&number, 12);
    t_dictionary* found;
    t_symbol* last;
    EXPECT_EQ(dictobj_key_parse(nullptr, d, &number, false, &found, &last, nullptr), 0);
    EXPECT_EQ(last, key("12"));
}

TEST_F(Dictionary, IsComparedWithAPattern)
{
    auto* pattern = dictionary("a : * b : 5");
    struct {
        const char* text;
        int32_t conforms;
    } cases[] = {
        { "a : x b : 5 c : 1", 1 },
        { "a : 1 2 b : 5", 1 },
        { "a : x b : 6", 0 },
        { "a : x b : 5.", 0 },
        { "a : x b : 5 5", 0 },
        { "b : 5", 0 },
    };
    for (auto& c : cases) {
        auto* candidate = dictionary(c.text);
        EXPECT_EQ(dictobj_validate(pattern, candidate), c.conforms) << c.text;
        object_free(candidate);
    }
    EXPECT_EQ(dictobj_validate(d, pattern), 1);
    EXPECT_EQ(dictobj_validate(nullptr, pattern), 0);
    object_free(pattern);
}

// ---- the short form ----------------------------------------------------------------------------------------------
TEST_F(Dictionary, ReadsTheShortForm)
{
    struct {
        const char* text;
        const char* same;      // as JSON
    } cases[] = {
        { "a : 1 b : -2.5 c : x d : - e :", R"({"a": 1, "b": -2.5, "c": "x", "d": "-", "e": "*"})" },
        { R"("key with space" : "1 2" n : "3")", R"({"key with space": "1 2", "n": "3"})" },
        { "s : { a : 1 b : { c : 2 } } t : 3", R"({"s": {"a": 1, "b": {"c": 2}}, "t": 3})" },
        { "list : 1 2 three", R"({"list": [1, 2, "three"]})" },
        { R"(a : x"y z")", R"({"a": ["x", "y z"]})" },
        { "a:1 b:{c:2}", R"({"a": 1, "b": {"c": 2}})" },
        { R"(path : "C:\new" s : { url : "http://x" })", R"({"path": "C:\\new", "s": {"url": "http://x"}})" },
        { R"(k : ":" l : "}" m : "{ a")", R"({"k": ":", "l": "}", "m": "{ a"})" },
        { R"(a : "x\" b : 2)", R"({"a": "x\\", "b": 2})" },
        { "a : 1 2nd b : inf 1 c : nan 0x10 1", R"({"a": [1, "2nd"], "b": ["inf", 1], "c": ["nan", "0x10", 1]})" },
        { "s : { } t : { a : }", R"({"s": {}, "t": {"a": "*"}})" },
        { "a : 1\n\tb : 2", R"({"a": 1, "b": 2})" },
        { "{ a : { b : { c : 1 } d : { } } }", R"({"a": {"b": {"c": 1}, "d": {}}})" },
        { "a : { b : { c : 1 }", R"({"a": {"b": {"c": 1}}})" },
        { "a : { b : 1 } 2 c : { d : 1 2 }", R"({"a": ["{", "b", ":", 1, "}", 2], "c": {"d": [1, 2]}})" },
    };
    for (auto& c : cases) {
        SCOPED_TRACE(c.text);
        auto* read = dictionary(c.text);
        t_dictionary* same = nullptr;
        ASSERT_TRUE(read);
        ASSERT_EQ(dictobj_dictionaryfromstring(&same, c.same, true, nullptr), 0);
        t_handle text, same_text;
        dictionary_serializeblob(read, &text);
        dictionary_serializeblob(same, &same_text);
        EXPECT_STREQ(text->data, same_text->data);
        sysmem_freehandle(text);
        sysmem_freehandle(same_text);
        object_free(read);
        object_free(same);
    }
    EXPECT_EQ(dictionary("no key"), nullptr);
    std::string deep = "a : ";
    for (int i = 0; i < 1000; ++i)
        deep += "{ a : ";
    EXPECT_EQ(dictionary((deep + std::string(1000, '}')).c_str()), nullptr);

    int32_t length;
    char* json;
    dictobj_jsonfromstring(&length, &json, "name : tone size : 3 4");
    EXPECT_STREQ(json, "{\n\t\"name\" : \"tone\",\n\t\"size\" : [ \t3, \t4 ]\n}\n");
    EXPECT_EQ(length, int32_t(strlen(json)));
    sysmem_freeptr(json);
}

TEST_F(Dictionary, ComesFromAtomsAndGoesIntoThem)
{
    t_atom atoms[] = { { ATOM_SYMBOL, { .s = key("a,b") } }, { ATOM_SYMBOL, { .s = key(":") } },
        { ATOM_SYMBOL, { .s = key("say \"so\"") } }, { ATOM_SYMBOL, { .s = key("n:1") } }, { ATOM_FLOAT, { .f = 2.5 } },
        { ATOM_SYMBOL, { .s = key("a\\\"") } } };
    t_dictionary* read = nullptr;
    ASSERT_EQ(dictobj_dictionaryfromatoms(&read, std::size(atoms), atoms), 0);
    const char* text;
    dictionary_getstring(read, key("a,b"), &text);
    EXPECT_STREQ(text, "say \"so\"");
    EXPECT_EQ(text_of(read), "a,b : say \"so\" n : 1 2.5 a\\\"");

    for (float number : { 1e-7f, 0.12345678f, 3.f, -3e38f }) {
        t_atom entry[] = { { ATOM_SYMBOL, { .s = key("x") } }, { ATOM_SYMBOL, { .s = key(":") } },
            { ATOM_FLOAT, { .f = number } } };
        t_dictionary* same = nullptr;
        dictobj_dictionaryfromatoms(&same, 3, entry);
        t_atom value;
        dictionary_getatom(same, key("x"), &value);
        EXPECT_EQ(value.type, ATOM_FLOAT);
        EXPECT_EQ(value.f, number);
        object_free(same);
    }

    // The caller's block grows when it has to.
    int32_t argc = 1;
    auto* argv = static_cast<t_atom*>(sysmem_newptr(sizeof(t_atom)));
    EXPECT_EQ(dictobj_dictionarytoatoms(read, &argc, &argv), 0);
    EXPECT_EQ(argc, 8);
    sysmem_freeptr(argv);
    argv = nullptr;
    EXPECT_EQ(dictobj_dictionarytoatoms(d, &argc, &argv), -1);
    object_free(read);
}

TEST_F(Dictionary, IsDumpedForTheEye)
{
    auto* read = dictionary("a : 1.5 b : { c : x }");
    dictionary_appendsym(read, key("s"), key("one, two"));
    dictionary_dump(read, false, false);
    EXPECT_EQ(posted(),
        (std::vector<std::string> {
            "key: a, type 2, value 1.50", "key: b, type 4, value dictionary", "key: s, type 3, value one, two" }));
    dictionary_dump(read, true, false);
    EXPECT_EQ(posted().size(), 6u);
    object_free(read);
}

// ---- boxes -------------------------------------------------------------------------------------------------------
TEST_F(Dictionary, HoldsWhatWasTypedIntoABox)
{
    std::string long_text = "\\ \" @kivclass x " + std::string(10000, 'y') + "\\";
    struct {
        std::string typed;
        const char* box_class;
        std::string text;
    } cases[] = {
        { "pack 1 2", "newobj", "pack 1 2" },
        { "newobj @text foo", "newobj", "foo" },
        { "newobject 1", "newobj", "newobject 1" },
        { long_text, "newobj", long_text },
    };
    for (auto& c : cases) {
        auto* box = boxtext_todictionary(c.typed.c_str());
        const char* text = nullptr;
        t_symbol* box_class = nullptr;
        dictionary_getsym(box, sym::kivclass, &box_class);
        dictionary_getstring(box, sym::text, &text);
        EXPECT_EQ(box_class, key(c.box_class));
        EXPECT_EQ(text, c.text);
        object_free(box);
    }
}

struct Patcher : kiv::Object {
    void newobject(t_symbol*, kiv::Atoms atoms, t_atom* made)
    {
        t_dictionary* box = nullptr;
        if (dictionary_getdictionary(object_dictionaryarg(int32_t(atoms.size()), atoms.data()), sym::box, &box) == 0)
            text = text_of(box);
        atom_setobj(made, this);
    }
    std::string text;
};

TEST_F(Dictionary, MakesBoxes)
{
    kiv::Class<Patcher>("testpatcher", sym::nobox).on<&Patcher::newobject>("newobject");
    auto* patcher = kiv::make<Patcher>();
    EXPECT_EQ(newobject_sprintf(patcher, "@kivclass %s @patching_rect %d 2. @n", "toggle", 1), patcher);
    EXPECT_EQ(patcher->text, "kivclass : toggle patching_rect : 1 2.");
    EXPECT_EQ(newobject(patcher, { { sym::kivclass, { key("a @kivclass b") } }, { key("r"), { 1, 2.5 } } }), patcher);
    EXPECT_EQ(patcher->text, "kivclass : a @kivclass b r : 1 2.5");
    EXPECT_EQ(newobject_sprintf(patcher, "@text %s", std::string(9000, 'x').c_str()), patcher);
    EXPECT_EQ(patcher->text.size(), 9007u);

    posted();
    EXPECT_EQ(newobject_fromdictionary(nullptr, d), nullptr);
    EXPECT_EQ(posted(), std::vector<std::string> { "method newobject called on invalid object" });
    object_free(patcher);
}

TEST_F(Dictionary, GetsArgumentsInThePlaceOfTheirNumbers)
{
    t_atom arguments[2];
    atom_setlong(&arguments[0], 5);
    atom_setsym(&arguments[1], key("x"));
    struct {
        const char* stored;
        int32_t changed;
        const char* then;
        const char* old;
    } cases[] = {
        { "a : #1", 1, "a : x", "#1" },
        { "a : #1-vol 7 #0", 1, "a : x-vol 7 5", "#1-vol 7 #0" },
        { "a : #7", 1, "a : 0", "#7" },
        { "a : 1 2 #x", 0, "a : 1 2 #x", "" },
    };
    for (auto& c : cases) {
        SCOPED_TRACE(c.stored);
        auto* read = dictionary(c.stored);
        int32_t argc = 9;
        t_atom* argv = arguments;
        EXPECT_EQ(dictionary_getatoms_poundargs(read, key("a"), 2, arguments, &argc, &argv), c.changed);
        EXPECT_EQ(text_of(read), c.then);
        EXPECT_EQ(atoms_text({ argv, static_cast<size_t>(argc) }), c.old);
        if (argv)
            sysmem_freeptr(argv);
        object_free(read);
    }
}

}
