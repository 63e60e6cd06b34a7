// The obex tester classes. They have every kind of method and attribute, attributes of attributes, and calls along the
// chain of superclasses, and post each message that reaches them.
#include "core/classes/tester.h"

#include <kiv/attrargs.h>
#include <kiv/box.h>
#include <kiv/convenience.h>
#include <kiv/post.h>

#include <chrono>
#include <cmath>
#include <cstdarg>
#include <cstdio>

namespace {

KIV_FORMAT(1, 2) void post_tester_line(const char* format, ...)
{
    char text[2048];
    va_list values;
    va_start(values, format);
    std::vsnprintf(text, sizeof text, format, values);
    va_end(values);
    post("%s", text);
    cpost("%s\n", text);
}

class Tester : public kiv::Object {
public:
    static Tester* create(kiv::Atoms atoms)
    {
        auto* settings = object_dictionaryarg(int32_t(atoms.size()), atoms.data());
        auto* x = settings ? kiv::make<Tester>() : nullptr;
        if (x)
            attr_dictionary_process(x, settings);
        return x;
    }
    static void set_up();

    Tester()
        : m_int(0)
        , m_symbol(sym::empty)
        , m_ints { 10, 20, 30 }
        , m_int_count(3)
    {
    }

    void bang() { post_tester_line("obex tester bang"); }

private:
    char get_char() { return m_char; }
    void set_char(kiv::Atoms value)
    {
        if (!value.empty())
            m_char = char(atom_getlong(&value[0]));
    }

    void cant() { post_tester_line("obex tester CANT"); }
    void gimme(t_symbol*, kiv::Atoms atoms) { post_tester_line("obex tester gimme: ac %d", int(atoms.size())); }
    int32_t gimmeback(t_symbol*, kiv::Atoms atoms, t_atom* result)
    {
        int32_t value = atoms.empty() ? 0 : atom_getlong(&atoms[0]);
        post_tester_line("obex tester gimmeback av = %d", value);
        return atom_setlong(result, atoms.empty() ? -1 : value * value);
    }
    void integer(int32_t value) { post_tester_line("obex tester int %d", value); }
    void number(double value) { post_tester_line("obex tester float %f", value); }
    void symbol(t_symbol* s) { post_tester_line("obex tester symbol %s", s->name); }
    void anything(t_symbol* selector, kiv::Atoms) { post_tester_line("obex tester anything: %s", selector->name); }

    void task(t_symbol*, kiv::Atoms)
    {
        post_tester_line("obex tester starting backgroundtask");
        auto start = std::chrono::steady_clock::now();
        double result = 0.74;
        for (int i = 0; i < 100'000'000; ++i)
            result = std::sin(result) * std::cos(result) + 0.74;
        std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
        post_tester_line("obex tester finished backgroundtask result=%f time=%f", result, time.count());
    }
    void complete(t_symbol*, kiv::Atoms)
    {
        post_tester_line("obex tester backgroundtask COMPLETE");
        object_free(this);
    }

    void notify(t_symbol* name, t_symbol* message, void* sender, void* data)
    {
        post_tester_line("obex tester NOTIFY: sender=%s, msg=%s, class=%s, obj=%p, data=%lx", name ? name->name : "",
            message->name, object_classname(sender)->name, sender, reinterpret_cast<unsigned long>(data));
    }

    char m_char;
    int32_t m_int;
    float m_float;
    t_symbol* m_symbol;
    int32_t m_ints[4];
    int32_t m_int_count;
    t_atom m_atoms[4];
    int32_t m_atom_count;
};

void describe_method(t_class* c, const char* selector, const char* name)
{
    object_addattr_parse(class_getmethod_object(c, gensym(selector)), name, sym::long_, 0, "1");
}

void describe_following_attributes(t_class* c, const char* name, const char* value)
{
    class_sticky(c, sym::sticky_attr, gensym(name), attribute_new_parse(name, sym::symbol, 0, value));
}

void Tester::set_up()
{
    kiv::Class<Tester> tester("obex_tester", sym::nobox);
    auto* c = tester.get();
    c->flags |= 0x2 | CLASS_FLAG_DICTIONARY;

    tester.raw<&Tester::cant>("cant")
        .on<&Tester::gimme>("gimme")
        .on<&Tester::gimmeback>("gimmeback")
        .on<&Tester::bang>("bang")
        .on<&Tester::integer>("int")
        .on<&Tester::number>("float")
        .on<&Tester::symbol>("symbol")
        .on<&Tester::anything>("anything")
        .on<&Tester::anything>("myhiddenmess")
        .on<&Tester::task>("task")
        .on<&Tester::complete>("complete")
        .raw<&Tester::notify>("notify");
    describe_method(c, "cant", "documentable");
    describe_method(c, "myhiddenmess", "undocumented");
    describe_method(c, "myhiddenmess", "obsolete");

    describe_following_attributes(c, "anotherthing", "\"so damn sticky\"");
    describe_following_attributes(c, "category", "group1");
    tester.attribute<&Tester::m_char, &Tester::get_char, &Tester::set_char>("attrchar")
        .about({ .default_value = "5", .marks = "save" })
        .attribute<&Tester::m_int>("attrint")
        .about({ .marks = "save" });
    describe_following_attributes(c, "category", "group2");
    tester.attribute<&Tester::m_float>("attrfloat").about({ .default_value = "27." }).attribute<&Tester::m_symbol>("attrsym");
    class_sticky_clear(c, sym::sticky_attr, sym::category);
    tester.counted_attribute<&Tester::m_ints, &Tester::m_int_count>("attrintarray");
    class_sticky_clear(c, sym::sticky_attr, sym::all);
    tester.counted_attribute<&Tester::m_atoms, &Tester::m_atom_count>("attratomarray")
        .about({ .default_value = "wacky 2 39. stuff" });
    const double doubles[] = { 0.5, 1.5 };
    class_attr_addattr_format(
        c, gensym("attratomarray"), "squigglestuff", sym::atom, 0, "cDsp", 74, 2, doubles, sym::symbol, "some more text");
}

class TesterSubclass : public Tester {
public:
    static TesterSubclass* create(kiv::Atoms atoms)
    {
        auto* c = kiv::class_of<TesterSubclass>;
        auto* x =
            static_cast<TesterSubclass*>(static_cast<t_object*>(class_super_construct(c, c->name, atoms.size(), atoms.data())));
        if (x)
            x->m_another_int = 93;
        return x;
    }
    static void set_up()
    {
        kiv::Class<TesterSubclass> tester("obex_tester_subclass", sym::nobox);
        class_subclass(kiv::class_of<Tester>, tester.get());
        tester.on<&TesterSubclass::fakebang>("fakebang")
            .on<&TesterSubclass::integer>("int")
            .attribute<&TesterSubclass::m_another_int>("anotherattrint");
    }

private:
    void fakebang() { bang(); }

    void integer(int32_t value)
    {
        post_tester_line("SUBCLASS int %d", value);
        post_tester_line("SUBCLASS calling super int");
        object_super_method(this, sym::int_, value);
        post_tester_line("SUBCLASS calling fakebang");
        object_this_method(this, gensym("fakebang"));
    }

    int32_t m_another_int;
};

}

void obex_tester_initclass()
{
    Tester::set_up();
    TesterSubclass::set_up();
}
