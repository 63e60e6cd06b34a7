// What stands beneath the other functions of the interface, used step by step.
#include <gtest/gtest.h>
#include <kiv/box.h>
#include <kiv/classic.h>
#include <kiv/dictionary.h>
#include <kiv/jpatcher.h>
#include <kiv/lowlevel.h>
#include <kiv/post.h>

#include <cstring>

#include "core/atoms/known_symbols.h"
#include "core/messages/message_stack.h"
#include "support/support.h"

using Texts = std::vector<std::string>;

namespace {

struct Tally : kiv::Object {
    static Tally* create() { return kiv::make<Tally>(); }
};

class LowLevel : public testing::Test {
protected:
    static void SetUpTestSuite()
    {
        start_core();
        kiv::Class<Tally>("lowlevel.tally", sym::nobox);
    }
    void SetUp() override { posted(); }
};

}

TEST_F(LowLevel, PoolsGiveBlocksAndTakeThemBack)
{
    for (int32_t size : { 24, 16376, 32000 }) {
        SCOPED_TRACE(size);
        void* block = sysmem_pool_alloc(size);
        ASSERT_TRUE(block);
        memset(block, 'x', size);
        freebytes_sized(block, 0);      // keeps it
        EXPECT_EQ(sysmem_ptrsize(block), size_t(size));
        sysmem_pool_free(size, block);
    }
    EXPECT_EQ(sysmem_pool_alloc(0), nullptr);

    auto* own = sysmem_pool_new(16, 32768, 512, 4);
    ASSERT_TRUE(own);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(own->bump) % 16, 0u);
    memset(own->bump, 'x', own->chunk_end - own->bump);
    EXPECT_EQ(own->chunk_end - own->bump, 32768);
    EXPECT_EQ(own->free_lists[511], nullptr);
    EXPECT_FALSE(8176 & own->oversize_mask);
    EXPECT_TRUE(8192 & own->oversize_mask);
    for (void* block : { own->first_chunk, static_cast<void*>(own->free_lists), static_cast<void*>(own) })
        sysmem_freeptr(block);
    EXPECT_EQ(sysmem_pool_new(0, 32768, 512, 4), nullptr);
}

TEST_F(LowLevel, ClassesAreDescribedWithoutAMain)
{
    static t_messlist* ident;
    t_messlist entry {};
    auto create = +[]() -> void* { return newobject(ident); };
    auto answer = +[](t_object*, int32_t n) { post("got %d", n); };

    classic_class_begin(&entry, gensym("handmade"), 0, gensym("handmade"));
    setup(&ident, reinterpret_cast<t_method>(create), nullptr, sizeof(t_object), nullptr, 0);
    addmess_sym(reinterpret_cast<t_method>(answer), sym::int_, ATOM_LONG, 0);
    class_aliasfromfilename("/some/where/handmade.kve", "handmade");      // the same name: no alias
    class_aliasfromfilename("/some/where/byhand.kve", "handmade");
    auto* c = classic_class_finish(nullptr);
    EXPECT_EQ(entry.function, reinterpret_cast<t_method>(create));
    EXPECT_EQ(class_findbyname(sym::box, gensym("handmade")), c);
    EXPECT_TRUE(class_lookupmess(c, sym::int_));
    EXPECT_FALSE(class_lookupmess(c, sym::free));      // nobody gave it that
    t_atom seven { ATOM_LONG, { 7 } };
    void* x = object_new_typed(sym::box, gensym("byhand"), 0, nullptr);
    typedmess(x, sym::int_, 1, &seven);
    object_free(x);
    EXPECT_EQ(posted(), Texts { "got 7" });

    t_messlist* listener = nullptr;      // a class that is never asked for by its name
    classic_class_begin(nullptr, nullptr, 0, nullptr);
    setup(&ident, reinterpret_cast<t_method>(create), nullptr, 0, nullptr, 0);      // there is no place for a constructor
    addmess_sym(reinterpret_cast<t_method>(answer), sym::int_, ATOM_LONG, 0);
    EXPECT_TRUE(classic_class_finish(&listener));
    x = newobject(listener);
    typedmess(x, sym::int_, 1, &seven);
    object_free(x);
    EXPECT_EQ(posted(), (Texts { "extern class install: no newmess defined", "got 7" }));
    EXPECT_EQ(classic_class_finish(nullptr), nullptr);      // nothing was begun
}

TEST_F(LowLevel, TablesPassFromObjectToObject)
{
    auto *from = Tally::create(), *to = Tally::create();
    auto* key = gensym("kept");
    object_obex_storelong(from, key, 5);
    auto* table = object_obex_get(from);
    object_obex_storelong(to, key, 6);
    EXPECT_EQ(object_obex_set(to, table), -1);
    EXPECT_EQ(posted(), Texts { "object_obex_set_sneaky: already existing outlet object hashtab for lowlevel.tally" });

    EXPECT_EQ(object_obex_set(from, nullptr), 0);
    auto* former = object_obex_get(to);
    EXPECT_EQ(object_obex_set(to, nullptr), 0);
    object_free(former);
    EXPECT_EQ(object_obex_set(to, table), 0);
    int32_t value = 0;
    EXPECT_EQ(object_obex_lookuplong(to, key, &value), 0);
    EXPECT_EQ(value, 5);
    EXPECT_NE(object_obex_lookuplong(from, key, &value), 0);
    EXPECT_EQ(object_obex_set(nullptr, table), -1);
    object_free(from);
    object_free(to);
}

TEST_F(LowLevel, InletsKeepAccountOfWhoEntersThem)
{
    auto* x = Tally::create();
    auto *inlet = inlet_new(x, nullptr), *other = inlet_new(x, nullptr);
    auto* outlet = outlet_new(x, nullptr);
    inlet_notify(inlet, outlet, outlet);
    inlet_notify(inlet, outlet, outlet);
    inlet_notify(inlet, reinterpret_cast<t_outlet*>(x), outlet);
    inlet_notify(inlet, outlet, nullptr);
    inlet_notify(other, outlet, nullptr);
    EXPECT_EQ(posted(),
        (Texts {
            "inlet_notify: already in table", "inlet: can only be connected to outlets", "disconnect: not in inlet", "inlet:" }));
    int32_t slot = 3;
    auto* proxy = proxy_alloc(x, 1, &slot);
    EXPECT_EQ(slot, 0);
    EXPECT_EQ(proxy_getinletptr(proxy), nullptr);
    proxy_delete(proxy);
    object_free(x);
}

TEST_F(LowLevel, TheStackOfMessagesIsFilledAndEmptiedByHand)
{
    auto *x = Tally::create(), *y = Tally::create();
    auto* outlet = outlet_new(x, nullptr);
    outlet_add(outlet, y);
    auto* stack = msg_stack_get();
    t_atom atom { ATOM_LONG, { 1 } };
    msg_stack_push(&atom, 1, stack, outlet, sym::int_);
    msg_stack_push(&atom, 1, stack, outlet, sym::int_);
    msg_stack_deliver(stack, &outlet->own->at[0]);
    EXPECT_EQ(stack->base->size(), 2);
    EXPECT_TRUE(msg_stack_contains(x));
    EXPECT_TRUE(msg_stack_contains(y));
    EXPECT_FALSE(msg_stack_isactive());      // nothing is being traced
    msg_stack_pop(stack);
    EXPECT_FALSE(msg_stack_contains(y));
    msg_stack_push(&atom, 1, stack, outlet, sym::int_);
    msg_stack_popall(stack);
    msg_stack_pop(stack);
    EXPECT_EQ(stack->base, nullptr);

    outlet_guard_free();
    EXPECT_TRUE(outlet_bang(outlet));      // measures the stack again
    EXPECT_EQ(posted().size(), 1u);        // y doesn't understand it
    object_free(x);
    object_free(y);
}

TEST_F(LowLevel, APatcherIsSilencedAsAfterAnOverflow)
{
    void* patcher = object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr);
    auto* box = static_cast<t_jbox*>(newobject_sprintf(patcher, "@kivclass toggle"));
    EXPECT_TRUE(outlet_int(box->outlets, 1));
    outlet_stackoverflow(box);
    EXPECT_TRUE(object_overflowmarked(box));
    EXPECT_FALSE(outlet_int(box->outlets, 1));
    object_free(patcher);
    EXPECT_EQ(posted(), Texts { "stack overflow -- outlets are disabled until this message is cleared" });
}
