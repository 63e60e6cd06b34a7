// The message debugger's view of the messages on their way.
#include "core/messages/message_stack.h"

#include <gtest/gtest.h>
#include <kiv/attrargs.h>
#include <kiv/convenience.h>

#include <functional>

#include "core/atoms/known_symbols.h"
#include "core/hooks.h"
#include "support/support.h"

namespace {

std::string heard;

struct Passer : kiv::Object {
    static Passer* create() { return kiv::make<Passer>(); }
    Passer()
        : out(outlet_new(this, nullptr))
    {
    }
    void pass(int32_t number)
    {
        heard += std::to_string(number) + ' ';
        outlet_int(out, number + 1);
    }
    void list(t_symbol*, kiv::Atoms atoms) { heard += "list" + std::to_string(atoms.size()) + ' '; }
    t_outlet* out;
};

std::function<bool()> user;

// Three objects in a row, and a user who decides what comes after a halt.
class MessageStack : public testing::Test {
protected:
    static void SetUpTestSuite()
    {
        start_core();
        kiv::Class<Passer>("passer", sym::nobox).on<&Passer::pass>("int").on<&Passer::list>("list");
    }
    void SetUp() override
    {
        hooks.wait_for_user = [] { return user(); };
        for (auto*& x : row)
            x = kiv::make<Passer>();
        outlet_add(row[0]->out, row[1]);
        outlet_add(row[1]->out, row[2]);
        heard.clear();
        posted();
    }
    void TearDown() override
    {
        trace_messages(false);
        for (auto* x : row)
            object_free(x);
        hooks.wait_for_user = before;
    }
    Passer* row[3];
    bool (*before)() = hooks.wait_for_user;
};

std::string describe(MessageNode* node)
{
    auto name = [&](const char* attribute) { return std::string(object_attr_getsym(node, gensym(attribute))->name); };
    return name("senderclasssym") + '>' + name("classsym") + ' ' + name("messagesym") + ' ' + name("patchersym");
}

TEST_F(MessageStack, HaltsAtABreakpointAndTellsHowTheMessageCame)
{
    outlet_addmonitor(row[1]->out, row[0], row[2], gensym("watch"), 2);
    outlet_int(row[0]->out, 1);
    EXPECT_EQ(heard, "1 2 ") << "no tracing, no halt";

    int halts = 0;
    user = [&] {
        ++halts;
        auto* base = msg_stack_get()->base;
        EXPECT_EQ(base->size(), 2);
        EXPECT_EQ(base->at(1), msg_stack_get()->top);
        EXPECT_EQ(base->at(2), nullptr);
        EXPECT_EQ(describe(base), "passer>passer int <none>");
        EXPECT_EQ(object_attr_getlong(base->next, gensym("arguments")), 2);
        EXPECT_TRUE(msg_stack_contains(row[0]) && msg_stack_contains(row[1]) && msg_stack_contains(row[2]));
        outlet_int(row[0]->out, 100);      // nothing is sent meanwhile
        debugger_resume();
        return true;
    };
    heard.clear();
    trace_messages(true);
    outlet_int(row[0]->out, 1);
    EXPECT_EQ(heard, "1 2 ");
    EXPECT_FALSE(msg_stack_isactive());
    outlet_int(row[0]->out, 1);      // resuming has ended the tracing
    EXPECT_EQ(halts, 1);
    outlet_removemonitor(row[1]->out, row[2], gensym("watch"), 2);
}

TEST_F(MessageStack, StepsFromDeliveryToDeliveryUntilTheProgramEnds)
{
    int halts = 0;
    user = [&] { return ++halts < 2; };
    trace_messages(true);
    step_through_messages();
    outlet_int(row[0]->out, 1);
    EXPECT_EQ(halts, 2);
    EXPECT_EQ(heard, "1 ") << "the second delivery was given up";
    outlet_int(row[0]->out, 5);
    EXPECT_EQ(heard, "1 5 6 ");
}

TEST_F(MessageStack, KeepsThingsSafeWhenTheUserDeletesTheReceiver)
{
    user = [&] {
        object_free(std::exchange(row[1], kiv::make<Passer>()));
        debugger_resume();
        return true;
    };
    trace_messages(true);
    step_through_messages();
    outlet_int(row[0]->out, 1);
    EXPECT_EQ(heard, "");
}

TEST_F(MessageStack, KeepsTheFirstAtomsOfALongMessage)
{
    t_atom atoms[300];
    atom_setlong_array(300, atoms, 300, std::vector<int32_t>(300, 7).data());
    size_t kept = 0;
    user = [&] {
        kept = msg_stack_get()->top->atoms.size();
        debugger_resume();
        return true;
    };
    trace_messages(true);
    step_through_messages();
    outlet_list(row[0]->out, nullptr, 300, atoms);
    EXPECT_EQ(kept, 256u);
    EXPECT_EQ(heard, "list300 ");
}

}
