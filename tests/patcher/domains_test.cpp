// Boxes that form a graph of their own beside their messages.
#include <gtest/gtest.h>
#include <kiv/box.h>
#include <kiv/convenience.h>
#include <kiv/patcherdomain.h>

#include <string>

#include "core/atoms/atom.h"
#include "patcher/box/box.h"
#include "patcher/cords/patchline.h"
#include "support/support.h"

namespace {

t_symbol* domain() { return gensym("testdomain"); }

struct Stage : kiv::Object {
    static Stage* create(kiv::Atoms atoms) { return kiv::make<Stage>(atoms.empty() ? 1 : atom_getlong(&atoms[0])); }
    explicit Stage(int32_t inlet_count)
    {
        object_obex_storeflags(this, sym::hash_P, sym::hash_P->thing, OBJPTR_KEEP);
        patcherdomain_makeinlets(this, inlet_count, &inlets, nullptr);
        patcherdomain_makeoutlets(this, 2, &outlets, nullptr);
        node = patcherdomain_node_new(this, domain(), inlet_count, 2, &graph);
    }
    void closed()
    {
        patcherdomain_node_free(this, domain(), node);
        patcherdomain_freeinlets(this, inlets);
        patcherdomain_freeoutlets(this, outlets);
    }
    t_symbol* own_domain(int32_t, int32_t) { return domain(); }
    t_multigraph* own_graph(t_symbol*) { return graph; }
    t_multinode* own_node(t_symbol*, int32_t, int32_t) { return node; }

    void** inlets;
    t_outlet** outlets;
    t_multigraph* graph = nullptr;
    t_multinode* node;
};

class Domains : public testing::Test {
protected:
    static void SetUpTestSuite()
    {
        start_core();
        kiv::Class<Stage>("stage")
            .raw<&Stage::own_domain>("patcherdomain_getdomain")
            .raw<&Stage::own_graph>("patcherdomain_getmultigraph")
            .raw<&Stage::own_node>("patcherdomain_getmultinode")
            .raw<patcherdomain_simple_connectionaccept>("connectionaccept")
            .raw<patcherdomain_simple_patchlineupdate>("patchlineupdate");
    }
    void SetUp() override
    {
        patcher = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr));
        posted();
    }
    void TearDown() override { object_free(patcher); }
    t_jbox* make(const char* text, double x)
    {
        auto* b = static_cast<t_jbox*>(newobject_fromboxtext(text, patcher));
        object_attr_setfloat(b, sym::patching_position, float(x));
        return b;
    }
    static Stage* stage(t_jbox* b) { return static_cast<Stage*>(object_of(b)); }
    int32_t connect(t_jbox* a, int32_t outlet, t_jbox* b, int32_t inlet)
    {
        return jpatcher_connectboxes(a, patcher, outlet, b, inlet, -1, 0);
    }
    t_jpatcher* patcher;
};

TEST_F(Domains, FollowTheCords)
{
    auto *a = make("stage", 0), *b = make("stage", 10), *c = make("stage 2", 100);
    auto* graph = stage(a)->graph;
    EXPECT_EQ(stage(c)->graph, graph);
    EXPECT_EQ(linklist_getsize(graph->nodes), 3);
    EXPECT_EQ(connect(a, 0, b, 0), 0);
    EXPECT_EQ(connect(a, 0, c, 1), 0);
    EXPECT_EQ(connect(b, 1, c, 0), 0);
    EXPECT_EQ(connect(c, 0, a, 0), -1);      // would go round
    EXPECT_EQ(linklist_getsize(graph->edges), 3);

    auto first = [&] { return static_cast<t_multiedge*>(linklist_getindex(stage(a)->node->outlets[0], 0))->destination->object; };
    EXPECT_EQ(first(), stage(c));
    object_attr_setfloat(b, sym::patching_position, 300);      // now further right
    EXPECT_EQ(first(), stage(b));

    object_free(patcher->lines()[0]);
    EXPECT_EQ(linklist_getsize(graph->edges), 2);
    EXPECT_EQ(patcherdomain_simple_patchlineupdate(stage(c), nullptr, CORD_MADE, stage(c), 0, stage(a), 0), -1);
    EXPECT_EQ(posted(), std::vector<std::string> { "infinite loop connecting outlet 0 to (stage) inlet 0" });

    for (auto* box : { a, b, c })
        object_free(box);
    EXPECT_FALSE(object_findregistered(reinterpret_cast<t_symbol*>(patcher), domain()));
    EXPECT_EQ(linklist_getsize(stage(make("stage", 0))->graph->nodes), 1);
}

TEST_F(Domains, ChangeTheirInletsAndOutlets)
{
    auto* x = stage(make("stage 3", 0));
    auto proxy_at = [&](int32_t n) { return static_cast<void*>(proxy_getinletptr(x->inlets[n - 1])); };
    auto check = [&](int32_t inlets, int32_t outlets) {
        EXPECT_EQ(inlet_nth(x, inlets), nullptr);
        EXPECT_EQ(outlet_count(x), outlets);
        for (int32_t n = 1; n < inlets; ++n)
            EXPECT_EQ(proxy_at(n), inlet_nth(x, n)) << n;
        for (int32_t n = 0; n < outlets; ++n)
            EXPECT_EQ(x->outlets[n], outlet_nth(x, n)) << n;
        EXPECT_TRUE(!x->inlets || !x->inlets[inlets - 1]);
    };
    check(3, 2);
    int32_t inlets = 3, outlets = 2;
    for (auto [more_inlets, more_outlets] : { std::pair(5, 4), { 2, 1 }, { 1, 0 }, { 3, 3 } }) {
        EXPECT_EQ(patcherdomain_inlets_resize(x, more_inlets, &x->inlets, inlets), 0);
        EXPECT_EQ(patcherdomain_outlets_resize(x, more_outlets, &x->outlets, outlets, nullptr), 0);
        check(inlets = more_inlets, outlets = more_outlets);
    }
}

TEST_F(Domains, MakeObjectsOfTheirNamespace)
{
    auto maker = [](t_symbol* name, int32_t, t_atom*) -> void* {
        return name == gensym("special") ? object_new_typed(sym::box, gensym("stage"), 0, nullptr) : nullptr;
    };
    auto* space = gensym("testspace");
    auto* c = patcherdomain_namespace_init(space, maker);
    ASSERT_TRUE(c);
    EXPECT_EQ(patcherdomain_namespace_init(space, maker), c);
    patcher->class_space = space;
    EXPECT_EQ(object_classname(object_of(make("special", 0))), gensym("stage"));
    EXPECT_EQ(posted(), std::vector<std::string> {});
    make("stage", 0);      // lives in another namespace
    EXPECT_EQ(posted(), std::vector<std::string> { "stage: No such object" });
}

}
