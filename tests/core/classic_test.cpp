// The older interface for classes and objects.
#include "core/plugins/classic.h"

#include <gtest/gtest.h>

#include <kiv/box.h>
#include <kiv/path.h>
#include <kiv/post.h>

#include <filesystem>

#include "core/plugins/plugin.h"
#include "support/support.h"

using Texts = std::vector<std::string>;

namespace {

class Classic : public testing::Test {
protected:
    void SetUp() override { start_core(); }
};

}

TEST_F(Classic, PluginServesItsClassUnderAllItsNames)
{
    auto file = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "test-plugins/oldtally.kve";
    ASSERT_TRUE(load_plugin(file.c_str(), gensym("old.tally"), 1));
    EXPECT_EQ(posted(), Texts { "inlet method out of range" });

    t_atom arguments[] = { { ATOM_SYMBOL, { .s = gensym("me") } }, { ATOM_LONG, { 7 } } };
    t_atom number { ATOM_FLOAT, { .f = 1.25f } };
    for (const char* name : { "old.tally", "oldtally", "ot" }) {
        SCOPED_TRACE(name);
        void* x = object_new_typed(sym::box, gensym(name), 2, arguments);
        ASSERT_TRUE(x);
        typedmess(x, sym::bang, 0, nullptr);
        typedmess(x, sym::float_, 1, &number);
        typedmess(x, sym::bang, 0, nullptr);
        typedmess(x, sym::in1, 1, &arguments[1]);
        object_free(x);
        EXPECT_EQ(posted(), (Texts { "made for me", "8", "13", "right 7", "freed at 13" }));
    }
    auto* c = class_findbyname(sym::box, gensym("old.tally"));
    EXPECT_EQ(class_getpath(c), 1);
    EXPECT_NE(class_mess(c, sym::sendbox), nullptr);
}

TEST_F(Classic, RefusesOldInterfaceObjects)
{
    {
        ClassicContext context(gensym("oldslider"), gensym("oldslider"), 1);
        t_messlist* ident = nullptr;
        setup(&ident, nullptr, nullptr, 0, reinterpret_cast<t_method>(method_true), 0);
        alias("os");
    }
    setup(nullptr, nullptr, nullptr, 0, nullptr, 0);
    EXPECT_EQ(
        posted(), (Texts { "oldslider: old user interface objects not supported", "extern class install: no newmess defined" }));
    EXPECT_EQ(class_findbyname(sym::box, gensym("oldslider")), nullptr);
    EXPECT_EQ(class_findbyname(sym::box, gensym("os")), nullptr);
}

TEST_F(Classic, SendsAtomsAsTheMessageTheyForm)
{
    struct Listener : kiv::Object {
        void anything(t_symbol* s, kiv::Atoms atoms) { post("%s %d", s->name, int(atoms.size())); }
        void integer(int32_t n) { post("int %d", n); }
        void number(double f) { post("float %g", f); }
    };
    static bool is_set_up = false;
    if (!std::exchange(is_set_up, true))
        kiv::Class<Listener>("classic_listener")
            .on<&Listener::anything>("anything")
            .on<&Listener::anything>("list")
            .on<&Listener::integer>("int")
            .on<&Listener::number>("float");
    auto* x = kiv::make<Listener>();
    auto* o = outlet_new(x, nullptr);
    outlet_add(o, x);
    t_atom atoms[] = { { ATOM_LONG, { 1 } }, { ATOM_SYMBOL, { .s = gensym("go") } }, { ATOM_FLOAT, { .f = 2.5f } } };
    struct {
        int first, count;
    } table[] = { { 0, 1 }, { 1, 1 }, { 2, 1 }, { 0, 3 }, { 1, 2 }, { 0, 0 } };
    for (auto [first, count] : table)
        outlet_atoms(o, count, atoms + first);
    EXPECT_EQ(posted(), (Texts { "int 1", "go 0", "float 2.5", "list 3", "go 1" }));
    object_free(x);
}

TEST_F(Classic, ObjectMakerCallsConstructorsByTheirNames)
{
    auto* maker = sym::hash_N->thing;
    auto create = +[](t_symbol* s, double) { return symobject_new(s); };
    class_addmethod(object_class(maker), reinterpret_cast<t_method>(create), "vname", ATOM_SYMBOL, ATOM_OPTFLOAT, 0);
    t_atom name { ATOM_SYMBOL, { .s = gensym("me") } };
    void* x = newinstance(gensym("vname"), 1, &name);
    ASSERT_TRUE(x);
    EXPECT_TRUE(symobject_linklist_match(x, name.s));
    object_free(x);
    EXPECT_EQ(newinstance(gensym("vnothing"), 0, nullptr), nullptr);
    EXPECT_EQ(newinstance(gensym("vtable"), 0, nullptr), nullptr);      // comes from outside
    EXPECT_EQ(posted(), (Texts { "vnothing: No such object", "table: No such object" }));
    x = newinstance(gensym("pack"), 0, nullptr);      // it has no message of its own
    EXPECT_EQ(object_classname(x), gensym("pack"));
    object_free(x);
}

TEST_F(Classic, OldCallsStillAnswer)
{
    auto former = path_getdefault();
    path_setdefault(path_gettempfolder());
    EXPECT_EQ(defvolume(), path_gettempfolder());
    path_setdefault(former);
    EXPECT_EQ(force_install(), 0);
    EXPECT_EQ(posted(), Texts { "force_install: no longer supported" });
}
