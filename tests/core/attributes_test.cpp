// Attributes: their kinds, access by name, filters, and their values in arguments and dictionaries.
#include "core/attributes/access.h"

#include <kiv/attrargs.h>
#include <kiv/convenience.h>
#include <kiv/dictionary.h>
#include <kiv/string.h>

#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <set>
#include <thread>

#include "core/atoms/known_symbols.h"
#include "core/hooks.h"
#include "core/text/atom_text.h"
#include "support/probe.h"
#include "support/support.h"

namespace {

struct Thing : kiv::Object {
    static Thing* create() { return kiv::make<Thing>(); }

    t_word stand_in(t_symbol* name) { return kiv::widen(name == sym::number && target ? target : this); }
    void dumpout(t_symbol* name, int32_t argc, t_atom* argv) { dumped = name->name + (' ' + atoms_text({ argv, size_t(argc) })); }
    void volume(double value) { loudness = value * 2; }

    char byte;
    int32_t number;
    float fraction;
    double precise;
    t_symbol* name;
    t_object* other;
    t_atom any;
    int32_t full[4];
    double used[4];
    int32_t used_count;
    double loudness;

    Thing* target;
    static inline std::string dumped;
};

// Records the notifications of the objects that it is attached to.
struct Listener : kiv::Object {
    void notify(t_symbol*, t_symbol* message, void* sender, void* data)
    {
        heard += names[sender] + ':' + message->name;
        if (data)
            heard += ' ' + std::string(reinterpret_cast<t_symbol*>(object_method(data, sym::getname))->name);
        heard += '\n';
    }
    void listen_to(void* x, const char* name)
    {
        names[x] = name;
        object_attach_byptr_register(this, x, sym::nobox);
    }
    static inline std::string heard;
    static inline std::map<void*, std::string> names;
};
std::string heard() { return std::exchange(Listener::heard, {}); }

struct Attributes : testing::Test {
    void SetUp() override
    {
        start_core();
        static bool has_classes = false;
        if (!std::exchange(has_classes, true)) {
            kiv::Class<Thing>("thing", sym::nobox)
                .attribute<&Thing::byte>("byte")
                .attribute<&Thing::number>("number")
                .attribute<&Thing::fraction>("fraction")
                .attribute<&Thing::precise>("precise")
                .attribute<&Thing::name>("name")
                .attribute<&Thing::other>("other")
                .attribute<&Thing::any>("any")
                .attribute<&Thing::full>("full")
                .counted_attribute<&Thing::used, &Thing::used_count>("used")
                .attribute<&Thing::number>("secret", ATTR_FLAG_USER_NOGET | ATTR_FLAG_USER_NOSET)
                .attribute<&Thing::loudness>("volume")
                .on<&Thing::volume>("volume")
                .raw<&Thing::stand_in>("attr_gettarget")
                .raw<&Thing::dumpout>("dumpout");
            kiv::Class<Listener>("listener", sym::nobox).raw<&Listener::notify>("notify");
        }
        thing = kiv::make<Thing>();
        listener = kiv::make<Listener>();
        posted();
        heard();
    }
    void TearDown() override
    {
        object_free(thing);
        object_free(listener);
        heard();
    }

    Thing* thing;
    Listener* listener;
};

std::string value(void* x, const char* name)
{
    ReceivedAtoms atoms;
    int32_t error = object_attr_getvalueof(x, gensym(name), &atoms.argc, &atoms.argv);
    return error ? "error " + std::to_string(error) : atoms_text({ atoms.argv, size_t(atoms.argc) });
}

// ---- kinds and types -------------------------------------------------------------------------------------------------

TEST_F(Attributes, FieldsConvert)
{
    const struct {
        const char *name, *given, *read;
    } cases[] = {
        { "byte", "300", "44" },
        { "number", "3.9", "3" },
        { "number", "-12", "-12" },
        { "fraction", "7", "7." },
        { "precise", "0.25", "0.25" },
        { "name", "bang", "bang" },
        { "any", "12", "12" },
        { "any", "0.5", "0.5" },
    };
    for (auto& c : cases) {
        EXPECT_EQ(object_attr_setparse(thing, gensym(c.name), c.given), 0);
        EXPECT_EQ(value(thing, c.name), c.read) << c.name;
    }
    EXPECT_EQ(thing->number, -12);
    EXPECT_EQ(thing->name, sym::bang);
    object_attr_setobj(thing, gensym("other"), listener);
    EXPECT_EQ(thing->other, listener);
    EXPECT_EQ(object_attr_getobj(thing, gensym("other")), listener);
}

TEST_F(Attributes, ASingleFieldRefusesNothing)
{
    thing->number = 5;
    EXPECT_EQ(object_attr_setvalueof(thing, sym::number, 0, nullptr), -2);
    EXPECT_EQ(thing->number, 5);
}

TEST_F(Attributes, ArraysAreFullOrCounted)
{
    object_attr_setparse(thing, gensym("full"), "1 2 3 4");
    object_attr_setparse(thing, gensym("full"), "8 9");
    EXPECT_EQ(value(thing, "full"), "8 9 0 0");
    object_attr_setparse(thing, gensym("used"), "1 2 3 4 5 6");
    EXPECT_EQ(thing->used_count, 4);
    EXPECT_EQ(thing->loudness, 0);
    object_attr_setparse(thing, gensym("used"), "0.5");
    EXPECT_EQ(value(thing, "used"), "0.5");
    thing->used_count = 1000;      // nobody reads beyond the field
    EXPECT_EQ(value(thing, "used"), "0.5 2. 3. 4.");
}

TEST_F(Attributes, StoredValuesHaveAnyLength)
{
    auto* a = attribute_new("list", sym::long_, 0, nullptr, nullptr);
    object_addattr(thing, a);
    EXPECT_EQ(value(thing, "list"), "0");
    object_attr_setparse(thing, sym::list, "1.5 2 3");
    EXPECT_EQ(value(thing, "list"), "1 2 3");
    EXPECT_EQ(object_method(a, sym::getsize), 3);
    object_method(a, sym::size, 4);
    EXPECT_EQ(value(thing, "list"), "1 2 3 0");
    object_attr_setvalueof(thing, sym::list, 0, nullptr);
    EXPECT_EQ(value(thing, "list"), "");

    t_atom* none = nullptr;
    int32_t count = 0;
    auto* untyped = attribute_new("untyped", nullptr, 0, nullptr, nullptr);
    object_method(untyped, sym::get, thing, &count, &none);
    ASSERT_EQ(count, 1);
    EXPECT_EQ(none->type, ATOM_NONE);
    sysmem_freeptr(none);
    object_free(untyped);
}

TEST_F(Attributes, ThreadsHaveTheirOwnValues)
{
    object_addattr(thing, attribute_threadspecific_new("mine", sym::long_, 0, nullptr, nullptr));
    auto* mine = gensym("mine");
    object_attr_setlong(thing, mine, 5);
    int32_t elsewhere = -1;
    std::thread([&] { elsewhere = object_attr_getlong(thing, mine); }).join();
    EXPECT_EQ(elsewhere, 0);
    EXPECT_EQ(object_attr_getlong(thing, mine), 5);
}

TEST_F(Attributes, UnknownTypesAreTold)
{
    object_addattr(thing, attribute_new("odd", gensym("banana"), 0, nullptr, nullptr));
    EXPECT_EQ(posted(), std::vector<std::string> { "attribute: unknown type 'banana'" });
    object_attr_setlong(thing, gensym("odd"), 4);
    EXPECT_EQ(value(thing, "odd"), "0");
}

TEST_F(Attributes, AnswersAboutThemselves)
{
    auto* a = object_attr_get(thing, gensym("used"));
    thing->used_count = 3;
    thing->used[0] = 1;
    thing->used[1] = 2.5;

    int32_t size = 0;
    char* text = nullptr;
    object_method(a, gensym("gettext"), thing, &size, &text, 2, 0, 0);
    EXPECT_STREQ(text, "1. 2.5 ...");
    sysmem_freeptr(text);
    char small[6] = "";
    text = small;
    size = sizeof small;
    object_method(a, gensym("gettext"), thing, &size, &text, 0, 3, 0);
    EXPECT_STREQ(small, "1.  .");

    const std::pair<const char*, int32_t> formats[] = { { "number", 1 }, { "full", 4 }, { "used", 4 } };
    for (auto [name, most] : formats) {
        ReceivedAtoms format;
        EXPECT_EQ(object_method(object_attr_get(thing, gensym(name)), sym::getformat, thing, &format.argc, &format.argv), most);
        EXPECT_EQ(format.argv[format.argc - 1].type, ATOM_DOLLAR);
        EXPECT_EQ(format.argv[format.argc - 1].l, most);
    }
    object_method(a, sym::setflags, 0x90000);
    EXPECT_EQ(object_method(a, gensym("getmethodtype"), sym::get), 68);
    EXPECT_EQ(object_method(a, gensym("getmethodtype"), sym::set), ATOM_GIMME);
    object_method(a, sym::setflags, 0);
}

// ---- by name ---------------------------------------------------------------------------------------------------------

TEST_F(Attributes, MissingOnesReadAsNothing)
{
    auto* nowhere = gensym("nowhere");
    for (void* x : { static_cast<void*>(thing), static_cast<void*>(nullptr), reinterpret_cast<void*>(4711) }) {
        EXPECT_EQ(object_attr_getlong(x, nowhere), 0);
        EXPECT_EQ(object_attr_getsym(x, nowhere), nullptr);
        EXPECT_EQ(object_attr_setlong(x, nowhere, 1), -1);
        EXPECT_EQ(object_attr_touch(x, nowhere), -1);
    }
}

TEST_F(Attributes, AnObjectsOwnHideItsClasss)
{
    t_atom one = as_atom(1);
    object_addattr_atoms(thing, "number", sym::long_, 0, 1, &one);
    object_attr_setlong(thing, sym::number, 7);
    EXPECT_EQ(object_attr_getlong(thing, sym::number), 7);
    EXPECT_EQ(thing->number, 0);
    object_deleteattr(thing, sym::number);
    object_attr_setlong(thing, sym::number, 8);
    EXPECT_EQ(thing->number, 8);
}

TEST_F(Attributes, NamesComeOnce)
{
    object_addattr_parse(thing, "number", sym::long_, 0, "1");
    object_addattr_parse(thing, "mine", sym::long_, 0, "1");
    int32_t count = 0;
    t_symbol** names = nullptr;
    object_attr_getnames(thing, &count, &names);
    EXPECT_EQ(count, 12);
    EXPECT_EQ(names[count - 1], gensym("mine"));
    EXPECT_EQ(std::set<t_symbol*>(names, names + count).size(), 12u);
    sysmem_freeptr(names);

    object_class(thing)->flags |= CLASS_FLAG_NO_ATTR_MESSAGES;
    object_attr_getnames(thing, &count, &names);
    object_class(thing)->flags &= ~CLASS_FLAG_NO_ATTR_MESSAGES;
    EXPECT_EQ(count, 0);
    EXPECT_EQ(names, nullptr);
}

TEST_F(Attributes, ListenersHearOfChanges)
{
    listener->listen_to(thing, "thing");
    object_attr_setlong(thing, sym::number, 3);
    EXPECT_EQ(heard(), "thing:attr_modified number\n");
    object_attr_getlong(thing, sym::number);
    EXPECT_EQ(heard(), "");
    EXPECT_EQ(object_attr_touch_parse(thing, "number nowhere name"), -1);
    EXPECT_EQ(heard(), "thing:attr_modified number\nthing:attr_modified name\n");
    object_addattr_parse(thing, "mine", sym::long_, 0, "1");
    object_deleteattr(thing, gensym("mine"));
    EXPECT_EQ(heard(), "thing:attr_added mine\nthing:attr_deleted mine\n");
}

TEST_F(Attributes, AnotherObjectCanHoldTheValue)
{
    auto* target = thing->target = kiv::make<Thing>();
    listener->listen_to(thing, "thing");
    listener->listen_to(target, "target");
    object_attr_setlong(thing, sym::number, 3);
    EXPECT_EQ(target->number, 3);
    EXPECT_EQ(thing->number, 0);
    EXPECT_EQ(object_attr_getlong(thing, sym::number), 3);
    EXPECT_EQ(heard(), "thing:attr_modified number\ntarget:attr_modified number\n");
    object_free(target);
}

// What an object carries may still ask it for its attributes while it goes.
TEST_F(Attributes, OfAnObjectThatIsBeingFreed)
{
    static Thing* owner;
    owner = kiv::make<Thing>();
    object_addattr_parse(owner, "mine", sym::long_, 0, "5");
    for (char letter = 'a'; letter < 'e'; ++letter)
        object_obex_store(owner, gensym(std::string(1, letter).c_str()),
            Probe::make(letter, [] { object_attr_setlong(owner, gensym("mine"), 6); }));
    Probe::take_log();
    object_free(owner);
    EXPECT_EQ(Probe::take_log().size(), 4u);
}

TEST_F(Attributes, AnObjectBoxPassesThemOn)
{
    static Thing* inside;
    inside = thing;
    auto before = std::exchange(hooks.object_in_box, [](t_object*) -> t_object* { return inside; });
    auto* box = kiv::make<Listener>();
    listener->listen_to(thing, "thing");
    listener->listen_to(box, "box");
    EXPECT_EQ(object_attr_setlong(box, sym::number, 3), 0);
    EXPECT_EQ(thing->number, 3);
    EXPECT_EQ(object_attr_getlong(box, sym::number), 3);
    EXPECT_EQ(heard(), "box:attr_modified number\n");
    hooks.object_in_box = before;
    object_free(box);
}

TEST_F(Attributes, ArraysOfPlainValues)
{
    const int32_t numbers[] = { 1, 2, 3, 4 };
    object_attr_setlong_array(thing, gensym("full"), 4, numbers);
    double values[3] = { 0, 0, -1 };
    EXPECT_EQ(object_attr_getdouble_array(thing, gensym("full"), 2, values), 4);
    EXPECT_EQ(values[1], 2);
    EXPECT_EQ(values[2], -1);

    std::vector<int32_t> many(1000, 7);
    object_addattr_parse(thing, "many", sym::long_, 0, "");
    object_attr_setlong_array(thing, gensym("many"), 1000, many.data());
    std::vector<int32_t> read(1000);
    EXPECT_EQ(object_attr_getlong_array(thing, gensym("many"), 1000, read.data()), 1000);
    EXPECT_EQ(read, many);
}

TEST_F(Attributes, AnswerMessages)
{
    t_atom five = as_atom(5);
    EXPECT_EQ(object_method_typed(thing, sym::number, 1, &five, nullptr), 0);
    EXPECT_EQ(thing->number, 5);
    object_method_typed(thing, gensym("getnumber"), 0, nullptr, nullptr);
    EXPECT_EQ(Thing::dumped, "number 5");
    object_method_typed(thing, gensym("secret"), 1, &five, nullptr);
    object_method_typed(thing, gensym("getsecret"), 0, nullptr, nullptr);
    EXPECT_EQ(posted().size(), 2u);
}

TEST_F(Attributes, CanBeSetThroughATypedFunction)
{
    static std::string called;
    auto function = +[](void*, int32_t number, double fraction) -> t_word {
        called = std::to_string(number) + ' ' + std::to_string(int(fraction * 10));
        return 0;
    };
    auto* a = attribute_new("applied", sym::atom, 0, nullptr, reinterpret_cast<t_method>(attr_typedfun_set));
    object_addattr(thing, a);
    object_attr_setparse(thing, a->name, "3.5 2.5");
    EXPECT_EQ(posted(), std::vector<std::string> { "attr_typedfun_set: no method object" });

    auto* described = method_object_new(reinterpret_cast<t_method>(function), "apply", ATOM_LONG, ATOM_FLOAT, 0);
    auto* holder = attribute_new("typedfun", sym::object, 0, nullptr, nullptr);
    object_addattr(a, holder);
    object_attr_setobj(a, sym::typedfun, described);
    object_attr_setparse(thing, a->name, "3.5 2.5");
    EXPECT_EQ(called, "3 25");
    object_free(described);
    object_attr_setparse(thing, a->name, "1 1");
    EXPECT_EQ(posted(), std::vector<std::string> { "attr_typedfun_set: no method object" });
}

TEST_F(Attributes, CanBeDisabled)
{
    auto* other = sym::name;
    object_attr_addattr_parse(thing, other, "disabled", sym::long_, 0, "1");
    EXPECT_EQ(object_attr_getdisabled(thing, other), 1);
    EXPECT_EQ(object_attr_getdisabled(thing, sym::number), 0);
    object_attr_setdisabled(thing, sym::number, 12);
    EXPECT_EQ(object_attr_getdisabled(thing, sym::number), 1);
    EXPECT_EQ(object_attr_getdisabled(thing, other), 0);      // marks on the object rule from now on
}

TEST_F(Attributes, FrozenOnesKeepTheValueToSave)
{
    auto frozen_value = [&](int32_t frozen) {
        ReceivedAtoms atoms;
        int32_t error = object_attr_getvalueof_frozen(sym::number, thing, frozen, &atoms.argc, &atoms.argv);
        return error ? error : atom_getlong(atoms.argv);
    };
    thing->number = 3;
    EXPECT_EQ(object_attr_freeze(thing, sym::number, 0), -1);
    EXPECT_EQ(frozen_value(1), -1);
    EXPECT_EQ(frozen_value(0), 3);
    object_attr_freeze(thing, sym::number, 1);
    object_attr_setlong(thing, sym::number, 4);
    EXPECT_EQ(frozen_value(1), 3);
    object_attr_freeze(thing, sym::number, 1);
    EXPECT_EQ(frozen_value(1), 4);
    object_attr_freeze(thing, sym::number, 0);
    EXPECT_EQ(frozen_value(1), -1);

    auto* another = kiv::make<Thing>();
    EXPECT_EQ(object_attr_attr_get(another, sym::number, sym::frozen), nullptr);
    object_free(another);
}

// ---- filters and attributes of attributes ------------------------------------------------------------------------------

TEST_F(Attributes, AreClipped)
{
    auto* a = attribute_new("level", sym::long_, 0, nullptr, nullptr);
    object_addattr(thing, a);
    attr_addfilterset_clip(a, 0, 127, 1, 1);
    auto* level = gensym("level");
    const std::pair<double, int32_t> cases[] = { { 300, 127 }, { -5, 0 }, { 3.9, 3 }, { NAN, 0 } };
    for (auto [given, stored] : cases) {
        object_attr_setfloat(thing, level, given);
        EXPECT_EQ(object_attr_getlong(thing, level), stored);
    }
    object_method(a, sym::filterset, nullptr);
    attr_addfilterset_clip(a, 0, 0, 1, 0);
    object_attr_setlong(thing, level, 16777217);
    EXPECT_EQ(object_attr_getlong(thing, level), 16777217);
}

TEST_F(Attributes, ScaledOnesReadBackWhatWasSet)
{
    auto* a = static_cast<t_attribute*>(object_clone(object_attr_get(thing, gensym("precise"))));
    object_addattr(thing, a);
    attr_addfilter_clip_scale(a, 10, 0, 100, 1, 1);
    object_attr_setlong(thing, a->name, 5);
    EXPECT_EQ(thing->precise, 50);
    EXPECT_EQ(object_attr_getfloat(thing, a->name), 5);
    object_attr_setlong(thing, a->name, 20);
    EXPECT_EQ(thing->precise, 100);

    auto* copy = static_cast<t_attribute*>(object_clone(a));      // with filters of its own
    EXPECT_NE(copy->set_filter, a->set_filter);
    object_deleteattr(thing, gensym("precise"));
    object_addattr(thing, copy);
    EXPECT_EQ(object_attr_getfloat(thing, copy->name), 10);
}

TEST_F(Attributes, FiltersAreMadeByTheNameOfTheirClass)
{
    auto* a = attribute_new("level", sym::long_, 0, nullptr, nullptr);
    object_addattr(thing, a);
    t_attribute_filter add_one = [](void*, t_attribute*, int32_t, t_atom* argv) {
        return atom_setlong(argv, atom_getlong(argv) + 1);
    };
    object_method(a, sym::filterset, object_new(sym::nobox, gensym("attr_filter_clip")));      // from 0 to 1
    object_method(a, sym::filterget, object_new(sym::nobox, gensym("attr_filter_proc"), add_one));
    object_attr_setlong(thing, a->name, 300);
    EXPECT_EQ(object_attr_getlong(thing, a->name), 2);
}

TEST_F(Attributes, FunctionsFilterACopy)
{
    auto* a = attribute_new("list", sym::long_, 0, nullptr, nullptr);
    object_addattr(thing, a);
    attr_addfilterset_proc(a, [](void*, t_attribute*, int32_t argc, t_atom* argv) -> int32_t {
        for (int32_t i = 0; i < argc; ++i)
            ++argv[i].l;
        return -1;      // refuses nothing
    });
    std::vector<t_atom> atoms(300, as_atom(1));
    EXPECT_EQ(object_attr_setvalueof(thing, sym::list, 300, atoms.data()), 0);
    EXPECT_EQ(atoms[0].l, 1);
    int32_t value = 0;
    EXPECT_EQ(object_attr_getlong_array(thing, sym::list, 1, &value), 256);
    EXPECT_EQ(value, 2);
    EXPECT_EQ(object_method(a, sym::filterget, thing), -1);      // is no filter
}

TEST_F(Attributes, OfAttributesAreSharedUntilOneIsAdded)
{
    auto* another = kiv::make<Thing>();
    auto *name = sym::name, *label = gensym("label");
    auto label_of = [&](void* x) { return value(object_attr_get(x, name), "label"); };
    class_attr_addattr_parse(object_class(thing), name, "label", sym::symbol, 0, "Name");
    t_atom title = as_atom(gensym("Title"));
    object_attr_attr_setvalueof(thing, name, label, 1, &title);
    EXPECT_EQ(label_of(another), "Title");

    object_attr_addattr_parse(thing, name, "style", sym::symbol, 0, "text");
    t_atom mine = as_atom(gensym("Mine"));
    object_attr_attr_setvalueof(thing, name, label, 1, &mine);
    EXPECT_EQ(label_of(thing), "Mine");
    EXPECT_EQ(label_of(another), "Title");
    object_free(another);
    EXPECT_EQ(object_attr_addattr_parse(thing, gensym("nowhere"), "label", sym::symbol, 0, ""), -1);
}

TEST_F(Attributes, AreDescribedToUsers)
{
    class_attr_describe(object_class(thing), "full",
        { .label = "All of It",
            .style = "enum",
            .choices = "left \"far right\" 3",
            .default_value = "1 2",
            .marks = "save basic" });
    auto* a = object_attr_get(thing, gensym("full"));
    for (auto [name, expected] : { std::pair("label", "\"All of It\""), { "style", "enum" },
             { "enumvals", "left \"far right\" 3" }, { "default", "1 2" }, { "save", "1" }, { "basic", "1" } })
        EXPECT_EQ(value(a, name), expected) << name;
    EXPECT_EQ(object_attr_get(a, sym::category), nullptr);
}

// ---- among arguments and in dictionaries ---------------------------------------------------------------------------------

TEST_F(Attributes, OrdinaryArgumentsEndAtTheFirst)
{
    const std::pair<const char*, int32_t> cases[] = { { "1 2 @size 10 20", 2 }, { "1 2 3", 3 }, { "@a 1", 0 }, { "a@b @", 1 },
        { "", 0 } };
    for (auto [text, offset] : cases) {
        auto atoms = atoms_parsetext(text);
        EXPECT_EQ(attr_args_offset(int32_t(atoms.size()), atoms.data()), offset) << text;
    }
}

TEST_F(Attributes, AreSetByArguments)
{
    thing->number = 9;
    auto atoms = atoms_parsetext("5 @full 1 2 @nowhere 3 @secret 4 @volume 0.5 @name x @number");
    attr_args_process(thing, int32_t(atoms.size()), atoms.data());
    EXPECT_EQ(value(thing, "full"), "1 2 0 0");
    EXPECT_EQ(thing->loudness, 1);      // by the method
    EXPECT_EQ(thing->name, gensym("x"));
    EXPECT_EQ(thing->number, 9);
    auto lines = posted();
    ASSERT_EQ(lines.size(), 2u);
    EXPECT_NE(lines[0].find("thing: \"nowhere\" is not a valid attribute argument"), std::string::npos) << lines[0];
}

TEST_F(Attributes, ArgumentsBecomeADictionaryAndBack)
{
    auto* d = dictionary_new();
    auto atoms = atoms_parsetext("@number 1 @full 1 2 3 @name @banana 4 @number 2");
    attr_args_dictionary(d, int32_t(atoms.size()), atoms.data());
    EXPECT_EQ(dictionary_getentrycount(d), 3);
    EXPECT_TRUE(dictionary_entryisatomarray(d, gensym("full")));
    dictionary_appendstring(d, sym::name, "a text");

    attr_dictionary_check(thing, d);
    auto lines = posted();
    ASSERT_EQ(lines.size(), 1u);
    EXPECT_NE(lines[0].find("invalid attribute banana"), std::string::npos) << lines[0];

    attr_dictionary_process(thing, d);
    EXPECT_EQ(thing->number, 2);
    EXPECT_EQ(value(thing, "full"), "1 2 3 0");
    EXPECT_EQ(thing->name, gensym("a text"));
    object_free(d);
}

}
