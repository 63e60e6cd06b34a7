// Classes, typed messages, what objects carry, and how they find and hear each other.
#include <gtest/gtest.h>
#include <kiv/box.h>
#include <kiv/hashtab.h>
#include <kiv/memory.h>

#include <cstring>
#include <string>
#include <thread>
#include <vector>

#include "core/base/collector.h"
#include "core/base/critical.h"
#include "core/classes/class.h"
#include "core/hooks.h"
#include "core/messages/dispatch.h"
#include "core/object/extra.h"
#include "core/object/object_range.h"
#include "core/object/registry.h"
#include "core/plugins/prastle.h"
#include "support/own_process.h"
#include "support/support.h"

using Texts = std::vector<std::string>;

namespace {

t_atom atom(int32_t value) { return { ATOM_LONG, { .l = value } }; }
t_atom atom(double value) { return { ATOM_FLOAT, { .f = float(value) } }; }
t_atom atom(const char* text) { return { ATOM_SYMBOL, { .s = gensym(text) } }; }

std::string heard;

class Typed : public kiv::Object {
public:
    static Typed* create(int32_t first, kiv::Optional<double> second)
    {
        return first < 0 ? nullptr : kiv::make<Typed>(first, second);
    }
    static void set_up()
    {
        kiv::Class<Typed>("test.typed")
            .on<&Typed::mixed>("mixed")
            .on<&Typed::optional>("optional")
            .on<&Typed::name>("name")
            .on<&Typed::floats>("floats")
            .on<&Typed::too_mixed>("toomixed")
            .on<&Typed::square>("square")
            .raw<&Typed::scaled>("scaled")
            .attribute<&Typed::m_first>("first");
    }
    Typed(int32_t first, double second)
        : m_first(first)
    {
        note("new", first, second);
    }

private:
    template<class... Args> void note(const char* what, Args... args)
    {
        heard = what;
        ((heard += " " + std::to_string(args)), ...);
    }
    void mixed(int32_t a, double b, t_symbol* c, double d)
    {
        note("mixed", a, b, d);
        heard += c->name;
    }
    void optional(int32_t a, kiv::Optional<double> b, kiv::Optional<t_symbol*> c)
    {
        note("optional", a, double(b));
        heard += "." + std::string(c.value->name);
    }
    void name(t_symbol* s) { heard = s->name; }
    void floats(double a, double b, double c, double d, double e) { note("floats", a, b, c, d, e); }
    void too_mixed(int32_t, int32_t, int32_t, int32_t, double) { heard = "never"; }
    int32_t square(t_symbol*, kiv::Atoms atoms, t_atom* result) { return atom_setlong(result, atoms[0].l * atoms[0].l); }
    double* scaled(double factor, int32_t value, double* out)
    {
        *out = factor * value;
        return out;
    }

    int32_t m_first;
};

class Objects : public testing::Test {
protected:
    Objects()
    {
        start_core();
        static bool once = (Typed::set_up(), true);
        (void)once;
        posted();
        heard.clear();
    }
    std::string send(void* x, const char* selector, std::vector<t_atom> atoms)
    {
        heard.clear();
        typedmess(x, gensym(selector), int32_t(atoms.size()), atoms.data());
        return heard;
    }
    Typed* typed = nullptr;
};

TEST_F(Objects, TakeArgumentsAsTheirMethodsDeclareThem)
{
    t_atom argument = atom(3.7);
    auto* x = object_new_typed(sym::box, gensym("test.typed"), 1, &argument);
    ASSERT_TRUE(x);
    EXPECT_EQ("new 3 0.000000", heard);

    struct Case {
        const char* selector;
        std::vector<t_atom> atoms;
        const char* expected;
        Texts lines;
    };
    const Case cases[] {
        { "mixed", { atom(-3.7), atom(2), atom("x"), atom(0.5) }, "mixed -3 2.000000 0.500000x", {} },
        { "optional", { atom(5) }, "optional 5 0.000000.", {} },
        { "optional", { atom(5), atom(1), atom("s"), atom(9) }, "optional 5 1.000000.s",
            { "test.typed: extra arguments for message \"optional\"" } },
        { "optional", {}, "", { "missing arguments for message \"optional\"" } },
        { "name", { atom(1) }, "", { "bad arguments for message \"name\"" } },
        { "optional", { atom("#1") }, "optional 0 0.000000.", {} },
        { "floats", { atom(1), atom(2), atom(3), atom(4), atom(5.5) }, "floats 1.000000 2.000000 3.000000 4.000000 5.500000",
            {} },
        { "toomixed", { atom(1), atom(2), atom(3), atom(4), atom(5) }, "", { "toomixed: 135441: unknown argument combination" } },
        { "nonsense", {}, "", { "doesn't understand \"nonsense\"" } },
        { "free", {}, "", { "doesn't understand \"free\"" } },                     // only code frees objects
        { "scaled", {}, "", { "missing arguments for message \"scaled\"" } },      // only code sends it
    };
    for (auto& each : cases) {
        SCOPED_TRACE(each.selector);
        EXPECT_EQ(each.expected, send(x, each.selector, each.atoms));
        EXPECT_EQ(each.lines, posted());
    }
    t_atom seven = atom(7), result;
    EXPECT_EQ(0, object_method_typed(x, gensym("square"), 1, &seven, &result));
    EXPECT_EQ(49, result.l);

    double out = 0;
    EXPECT_EQ(reinterpret_cast<t_word>(&out), object_method(x, gensym("scaled"), 2.5f, 3, &out));
    EXPECT_EQ(7.5, out);
    argument = atom(-1);
    EXPECT_FALSE(object_new_typed(sym::box, gensym("test.typed"), 1, &argument));
}

TEST_F(Objects, AnswerForWhomTheyStand)
{
    t_atom atoms[] { atom(3), atom(5) };
    auto* x = object_new_typed(sym::box, gensym("test.typed"), 1, atoms);
    auto* stand_in = object_new(sym::nobox, gensym("object_reference"), x);
    double out = 0;
    object_method(stand_in, gensym("scaled"), 2.5, 3, &out);
    EXPECT_EQ(7.5, out);
    object_method(stand_in, gensym("first"), 1, atoms + 1);      // an attribute
    EXPECT_EQ(5, object_attr_getlong(x, gensym("first")));
    EXPECT_EQ(x, object_method_direct_getobject(stand_in, gensym("scaled")));
    EXPECT_EQ(reinterpret_cast<t_method>(method_false),
        object_getmethod(stand_in, gensym("scaled")));      // it would call it with itself
    int32_t argc = 0;
    t_atom* argv = nullptr;
    EXPECT_EQ(0, object_getvalueof_ext(stand_in, &argc, &argv, 0));
    ASSERT_EQ(1, argc);
    EXPECT_STREQ("object (test.typed)", argv[0].s->name);
    sysmem_freeptr(argv);
    object_free(stand_in);
}

TEST_F(Objects, AnswerAttributesAsMessages)
{
    t_atom argument = atom(3);
    auto* x = object_new_typed(sym::box, gensym("test.typed"), 1, &argument);
    send(x, "first", { atom(12) });
    EXPECT_EQ(12, object_attr_getlong(x, gensym("first")));
}

TEST_F(Objects, RefuseWordsThatAreNone)
{
    auto* freed = object_new_typed(sym::box, gensym("test.typed"), 0, nullptr);
    EXPECT_FALSE(freed);      // an argument is missing
    posted();
    t_atom argument = atom(3);
    freed = object_new_typed(sym::box, gensym("test.typed"), 1, &argument);
    object_free(freed);
    void* words[] { nullptr, reinterpret_cast<void*>(5), reinterpret_cast<void*>(-16), freed, &argument, gensym("x") };
    for (auto* word : words) {
        EXPECT_FALSE(is_object(word));
        EXPECT_EQ(0, typedmess(word, sym::bang, 0, nullptr));
        EXPECT_EQ(0, object_method(word, sym::bang));
        EXPECT_EQ(-1, object_notify(word, sym::bang, nullptr));
        EXPECT_EQ(sym::empty, object_classname(word));
        EXPECT_EQ((Texts { "typedmess: bang: corrupt object", "method bang called on invalid object" }), posted());
    }
    freeobject(freed);
    EXPECT_EQ(1u, posted().size());
}

TEST_F(Objects, AreFoundByNameInTheirNamespace)
{
    struct Other : kiv::Object { };
    auto* c = class_new("test.typed", nullptr, nullptr, sizeof(Other), nullptr, 0);
    EXPECT_EQ(-3, class_register(sym::box, c));
    EXPECT_EQ(0, class_register(sym::nobox, c));
    EXPECT_EQ(kiv::class_of<Typed>, class_findbyname(sym::box, gensym("test.typed")));
    EXPECT_EQ(kiv::class_of<Typed>, class_findbyname(sym::box, gensym("test.typed.kve")));
    EXPECT_EQ(kiv::class_of<Typed>, class_findbyname_nocase(sym::box, gensym("Test.TYPED")));
    EXPECT_FALSE(class_findbyname(sym::box, gensym("../test.typed")));
    EXPECT_FALSE(class_findbyname(sym::box, sym::patcher));
    EXPECT_EQ(0, class_alias(kiv::class_of<Typed>, gensym("test.t")));
    t_atom argument = atom(3);
    EXPECT_EQ(gensym("test.typed"), object_classname(object_new_typed(sym::box, gensym("test.t"), 1, &argument)));
}

// ---- plain classes and subclasses ----------------------------------------------------------------------------------------

t_class *base_class, *derived_class;
void* new_base(t_word value)
{
    auto* x = object_alloc(base_class);
    heard += "base " + std::to_string(value) + ";";
    return x;
}
void* new_derived(t_word value) { return class_super_construct(derived_class, value + 1); }
t_word base_int(t_object* x, t_word value)
{
    EXPECT_EQ(static_cast<void*>(object_attr_getobj(x, gensym("class_stack"))), base_class);
    heard += "base int " + std::to_string(value) + ";";
    return value;
}
t_word derived_int(t_object* x, t_word value) { return object_super_method(x, sym::int_, value * 2); }

TEST_F(Objects, InheritFromSuperclasses)
{
    auto method = [](auto* f) { return reinterpret_cast<t_method>(f); };
    base_class =
        class_new("test.base", method(new_base), method(+[](void*) { heard += "free base;"; }), sizeof(t_object), nullptr, 0);
    kiv::Members<t_object>(base_class).raw<base_int>("int");
    class_register(sym::nobox, base_class);
    derived_class = class_new(
        "test.derived", method(new_derived), method(+[](void*) { heard += "free derived;"; }), sizeof(t_object) + 64, nullptr, 0);
    class_subclass(base_class, derived_class);
    kiv::Members<t_object>(derived_class).raw<derived_int>("int");
    class_register(sym::nobox, derived_class);

    auto* x = object_new(sym::nobox, gensym("test.derived"), 4);
    EXPECT_EQ(gensym("test.derived"), object_classname(x));
    EXPECT_EQ(6, object_method(x, sym::int_, 3));
    EXPECT_EQ(object_attr_getobj(x, gensym("class_stack")), nullptr);
    object_retain(x);
    object_free(x);
    heard += "still there;";
    object_free(x);
    EXPECT_EQ("base 5;base int 6;still there;free derived;free base;", heard);

    // Once the object for the last class is made, a constructor on the way gets objects of the classes that it asks for.
    static t_class *middle, *last;
    static t_symbol* helper;
    middle = class_new("test.middle", method(+[](t_word value) {
        auto* x = class_super_construct(middle, value);
        helper = object_classname(object_new(sym::nobox, gensym("test.base"), 0));
        return x;
    }),
        nullptr, sizeof(t_object), nullptr, 0);
    class_subclass(base_class, middle);
    class_register(sym::nobox, middle);
    last = class_new("test.last", method(+[](t_word value) { return class_super_construct(last, value); }), nullptr,
        sizeof(t_object), nullptr, 0);
    class_subclass(middle, last);
    class_register(sym::nobox, last);
    EXPECT_EQ(gensym("test.last"), object_classname(object_new(sym::nobox, gensym("test.last"), 4)));
    EXPECT_EQ(gensym("test.base"), helper);
}

// A listener can't keep an object that is being freed, and the object's scheduler outlives the lock that it gave.
TEST_F(Objects, GoWhenTheirLastReferenceDoes)
{
    struct Fading : kiv::Object {
        void closed() { heard = std::to_string(object_retain(this)); }
    };
    kiv::Class<Fading> { "test.fading" };
    static CriticalRegion region;
    auto before = hooks;
    hooks.run_lock = [](t_object*) -> t_critical { return &region; };
    hooks.free_own_scheduler = [](t_object* x) {
        EXPECT_TRUE(extra_of(x));
        std::thread([] {
            EXPECT_EQ(0, critical_tryenter(&region));
            critical_exit(&region);
        }).join();
        heard += " scheduler";
    };
    auto* x = kiv::make<Fading>();
    EXPECT_EQ(0, object_retain(x));
    object_free(x);
    EXPECT_EQ("", heard);
    object_free(x);
    hooks = before;
    EXPECT_EQ("-1 scheduler", heard);
}

struct Extension : kiv::Object {
    static t_word call(t_object*, t_symbol* s, t_word a, t_word b) { return heard = s->name, a + b; }
};

TEST_F(Objects, OfTheVideoExtensionAnswerInItsWay)
{
    if (has_run_in_own_process())      // the functions are linked only once
        return;
    kiv::Class<Extension> c("test.prastle");
    EXPECT_FALSE(prastle_linkfunctions());
    gensym("prastle")->thing = kiv::make<Extension>();
    c.raw<Extension::call>("exp_prastle_object_method");
    EXPECT_FALSE(prastle_linkfunctions());
    for (auto* name : { "exp_prastle_object_getmethod", "exp_prastle_object_findregistered", "exp_kiv_prastle_obex_prastleob_get",
             "exp_kiv_prastle_method_is_attr", "exp_kiv_prastle_method_is_undocumented",
             "exp_kiv_prastle_method_is_groupreference", "exp_kiv_prastle_obex_attrlist_get", "exp_prastle_mop_ioproc_tosym",
             "exp_kiv_prastle_classex_get", "exp_kiv_defer_method", "exp_kiv_prastle_usurp_method" })
        c.raw<nullfn>(name);
    EXPECT_TRUE(prastle_linkfunctions());

    auto* x = object_alloc(class_new("test.matrix", nullptr, nullptr, sizeof(t_object), nullptr, 0));
    EXPECT_EQ(0, object_method(x, gensym("dim"), 3, 4));
    constexpr uint32_t kind = KIND_PRASTLE;
    std::memcpy(x->messages[-1].types, &kind, sizeof kind);
    EXPECT_EQ(7, object_method(x, gensym("dim"), 3, 4));
    EXPECT_EQ("dim", heard);
}

// ---- names and listeners ---------------------------------------------------------------------------------------------------

class Hearer : public kiv::Object {
public:
    static void set_up() { kiv::Class<Hearer>("test.hearer", sym::nobox).raw<&Hearer::notify>("notify"); }
    explicit Hearer(const char* name)
        : m_name(name)
    {
    }

private:
    void notify(t_symbol* sender_name, t_symbol* message, t_object*, void*)
    {
        heard += m_name + " " + (sender_name ? sender_name->name : "-") + " " + message->name + ";";
    }
    std::string m_name;
};

class Names : public Objects {
protected:
    Names()
    {
        static bool once = (Hearer::set_up(), true);
        (void)once;
    }
    static std::string take() { return std::exchange(heard, {}); }
    t_symbol* space = gensym("test.space");
    t_symbol* name = gensym("foo");
};

TEST_F(Names, LastAsLongAsTheReferencesDo)
{
    auto* first = kiv::make<Hearer>("first");
    EXPECT_EQ(first, object_register(space, name, first));
    auto* second = kiv::make<Hearer>("second");
    EXPECT_EQ(first, object_register(space, name, second));      // shares the first one
    EXPECT_FALSE(is_object(second));
    object_free(first);
    EXPECT_EQ(first, object_findregistered(space, name));
    object_free(first);
    EXPECT_FALSE(object_findregistered(space, name));
    EXPECT_FALSE(is_object(first));

    auto* third = kiv::make<Hearer>("third");
    EXPECT_EQ(third, object_register(space, nullptr, third));
    t_symbol *its_space, *its_name;
    EXPECT_EQ(0, object_findregisteredbyptr(&its_space, &its_name, third));
    EXPECT_EQ(space, its_space);
    EXPECT_EQ(third, object_register(space, name, third));      // moves
    EXPECT_FALSE(object_findregistered(space, its_name));
    EXPECT_FALSE(object_register(gensym("elsewhere"), name, third));
    EXPECT_EQ(Texts { "object_register: object already registered in test.space, cannot reregister in elsewhere" }, posted());
    object_retain(third);
    object_free(third);
    EXPECT_TRUE(is_object(third));
    object_free(third);
    EXPECT_FALSE(object_findregistered(space, name));
}

// While an object ends, another may already take its name, and keeps it.
TEST_F(Names, PassToTheNextWhileTheirHolderEnds)
{
    struct Holder : kiv::Object {
        void notify(t_symbol* name, t_symbol* message, t_object*, void*)
        {
            if (message != gensym("willfree"))
                return;
            EXPECT_FALSE(retain_registered(gensym("test.space"), name));
            EXPECT_EQ(heir, object_register(gensym("test.space"), name, heir));
        }
        t_object* heir;
    };
    kiv::Class<Holder>("test.holder", sym::nobox).raw<&Holder::notify>("notify");
    auto* x = kiv::make<Holder>();
    object_register(space, name, x);
    object_attach(space, name, x);
    x->heir = kiv::make<Hearer>("heir");
    auto* heir = x->heir;
    object_free(x);
    EXPECT_EQ(heir, object_findregistered(space, name));
    object_free(heir);
    EXPECT_FALSE(object_register(sym::empty, name, kiv::make<Hearer>("nowhere")));
}

TEST_F(Names, CarryNews)
{
    auto* x = kiv::make<Hearer>("x");
    auto* client = kiv::make<Hearer>("client");
    auto* early = kiv::make<Hearer>("early");
    EXPECT_FALSE(object_subscribe(space, name, nullptr, early));
    object_register(space, name, x);
    EXPECT_EQ("early foo subscribe_attach;", take());
    EXPECT_EQ(x, object_attach(space, name, client));
    object_attach(space, name, client);
    object_attach(space, name, x);
    object_notify(x, gensym("news"), nullptr);
    EXPECT_EQ("x foo news;early foo news;client foo news;", take());
    object_detach_byptr(client, x);
    object_free(early);      // its subscription goes with it
    object_free(x);
    EXPECT_EQ("x foo willfree;x foo free;", take());
    auto* later = kiv::make<Hearer>("later");
    object_register(space, name, later);
    EXPECT_EQ("", take());
    object_free(later);
}

TEST_F(Names, StandForValuesThatAnObjectCarries)
{
    auto* x = kiv::make<Hearer>("x");
    auto* owned = hashtab_new(0);
    object_obex_store(x, gensym("table"), owned);
    object_obex_storelong(x, gensym("number"), -7);
    object_obex_storeflags(x, sym::hash_B, x, OBJPTR_KEEP);
    int32_t number = 0;
    void* found = nullptr;
    EXPECT_EQ(0, object_obex_lookuplong(x, gensym("number"), &number));
    EXPECT_EQ(-7, number);
    EXPECT_EQ(0, object_obex_lookup(x, sym::hash_P, &found));
    EXPECT_EQ(nullptr, found);
    object_obex_chuck(x, sym::hash_B);
    EXPECT_EQ(0, object_obex_lookup(x, sym::hash_B, &found));
    EXPECT_EQ(x, found);
    object_free(x);
    EXPECT_FALSE(is_object(owned));
}

}
