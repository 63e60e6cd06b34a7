// Boxes that find others by name.
#include <gtest/gtest.h>
#include <kiv/binbuf.h>
#include <kiv/box.h>
#include <kiv/classic.h>

#include <utility>

#include "core/classes/class.h"
#include "core/text/atom_text.h"
#include "support/boxes.h"
#include "support/support.h"

using Texts = std::vector<std::string>;

TEST(NamedBoxes, SendToEveryReceiver)
{
    start_core();
    Box sender("send place"), first("receive place"), second("r place"), other("receive elsewhere"), unnamed("receive");
    EXPECT_EQ("[0] 5; [0] 5; [0] 2.5; [0] 2.5; [0] list 1 2; [0] list 1 2; [0] foo 1; [0] foo 1; [0] bang; [0] bang",
        sender.send("5; 2.5; 1 2; foo 1; bang"));
    EXPECT_EQ("", unnamed.send("set place"));
    first.send("set elsewhere");
    second.send("set");
    EXPECT_EQ("[0] 7", sender.send("7"));
    EXPECT_EQ("set Changes Receive Source (currently place)", unnamed.assistance(1, 0));
    EXPECT_EQ("", second.assistance(2, 0));
    EXPECT_EQ(Texts {}, posted());
}

TEST(NamedBoxes, OnlyAReceiverWithoutANameHasAnInlet)
{
    start_core();
    Box named("receive place"), unnamed("receive"), later("receive place");
    auto has_inlet = [](Box& box) { return !real(object_class(box.x))->has_no_first_inlet; };
    EXPECT_FALSE(has_inlet(named));
    EXPECT_TRUE(has_inlet(unnamed));
    EXPECT_FALSE(has_inlet(later));
}

TEST(NamedBoxes, NeedANameThatNoOtherObjectHas)
{
    start_core();
    Box holder("int"), receive("receive free");
    gensym("taken")->thing = holder.x;
    for (auto* text : { "send taken", "receive taken", "value taken 5" })
        EXPECT_FALSE(Box(text).x);
    receive.send("set taken");
    EXPECT_EQ(Texts(4, "taken: already exists"), posted());
    for (auto* text : { "send \"\"", "value \"\" 5" })
        EXPECT_FALSE(Box(text).x);
    EXPECT_EQ(Texts(2, "send, receive and value need a name"), posted());
    EXPECT_EQ("[0] 1", Box("send free").send("1"));
    gensym("taken")->thing = nullptr;
}

TEST(NamedBoxes, ShareAValue)
{
    start_core();
    Box a("value shared 1 2"), b("v shared");
    EXPECT_EQ("[0] list 1 2; [0] 5; [0] 2.5; [0] symbol foo; [0] foo; [0] foo 1; [0] list 3 foo",
        b.send("bang; 5; bang; 2.5; bang; symbol foo; bang; foo; bang; foo 1; bang; 3 foo; bang"));
    EXPECT_EQ("[0] list 3 foo", a.send("bang"));
    Box c("value shared 9");
    EXPECT_EQ("[0] 9", a.send("bang"));
    EXPECT_FALSE(Box("value").x);
    EXPECT_FALSE(Box("value 5").x);
    EXPECT_EQ(Texts(2, "value: new: missing or bad arguments"), posted());
}

// A receiver that frees the last box of the name, and itself, while the message is on its way.
TEST(NamedBoxes, MayGoWhileTheyAreSentTo)
{
    start_core();
    struct Killer : kiv::Object {
        void bang()
        {
            for (auto*& x : victims)
                object_free(std::exchange(x, nullptr));
        }
        t_object* victims[2];
    };
    Box sender("send doomed");
    kiv::Class<Killer>("test.killer").on<&Killer::bang>("bang");
    auto* killer = kiv::make<Killer>();
    auto atom = atoms_parsetext("doomed");
    for (auto*& x : killer->victims)
        x = static_cast<t_object*>(object_new_typed(sym::box, gensym("receive"), 1, atom.data()));
    outlet_add(killer->victims[0]->outlets, killer);
    EXPECT_EQ("", sender.send("bang; bang"));
    EXPECT_EQ(nullptr, killer->victims[0]);
    object_free(killer);
}

TEST(NamedBoxes, StoreTheirReceiversPresets)
{
    start_core();
    Box sender("send place"), receive("receive place"), pack("pack 1 2");
    outlet_add(receive.x->outlets, pack.x);
    auto* preset = binbuf_new();
    sym::_preset->thing = reinterpret_cast<t_object*>(preset);
    sender.send("preset");
    ASSERT_EQ(reinterpret_cast<t_object*>(preset), sym::_preset->thing);
    sym::_preset->thing = nullptr;
    std::vector<t_atom> stored;
    int32_t type = 0, value = 0;
    for (t_atom atom; binbuf_getatom(preset, &type, &value, &atom) == 0;)
        stored.push_back(atom);
    ASSERT_EQ(6u, stored.size());
    EXPECT_EQ(sender.x, stored[0].o);
    EXPECT_EQ("send list 1 2", atoms_text({ stored.data() + 1, 4 }));
    object_free(preset);
}

TEST(NamedBoxes, GrabTheAnswersOfOthers)
{
    start_core();
    Box grab("grab"), value("int 5");
    outlet_add(outlet_nth(grab.x, 1), value.x);
    EXPECT_EQ("[0] 5; [1] bang", grab.send("bang"));      // whoever listens to outlet 1 is asked, too
    EXPECT_EQ("[0] 5", value.send("bang"));               // along its own cord again

    Box right("grab"), number("int 5"), several("pack 1 2");
    for (auto* other : { &number, &several }) {
        outlet_add(outlet_nth(right.x, 1), inlet_nth(other->x, 1));
        posted();
        right.send("7");
        EXPECT_EQ(posted().back(), "grab: can only connect to leftmost inlet");
        outlet_rm(outlet_nth(right.x, 1), inlet_nth(other->x, 1));
    }
    EXPECT_EQ("[0] 5", number.send("bang"));

    Box by_name("grab 2 asked"), receive("receive asked"), swap("swap 8");
    EXPECT_EQ(2, outlet_count(by_name.x));
    outlet_add(receive.x->outlets, swap.x);
    EXPECT_EQ("[1] 3; [0] 8; [0] 3", by_name.send("3"));      // the last from the test's own listener at the receive
    EXPECT_EQ("", by_name.send("set nobody; 3"));
    gensym("thing")->thing = swap.x;
    EXPECT_EQ("[1] 4; [0] 8", by_name.send("set thing; 4"));
    gensym("thing")->thing = nullptr;
    EXPECT_EQ("Connect to Object That Will Receive Message", grab.assistance(2, 1));
}

// Older plug-ins make boxes with a message to the object maker.
TEST(NamedBoxes, AreMadeByMessage)
{
    start_core();
    t_atom value { ATOM_FLOAT, { .f = 1.5f } };
    auto make = [&](const char* name) { return static_cast<t_object*>(newinstance(gensym(name), 1, &value)); };
    EXPECT_EQ("[0] 1.5", Box(make("f")).send("bang"));
    EXPECT_EQ("[0] bang", Box(make("sel")).send("1.5"));
    EXPECT_EQ("[1] 2.5; [0] 1.5", Box(make("fswap")).send("2.5"));
    EXPECT_EQ("[1] 2; [0] 1.5", Box(make("swap")).send("2.5"));
}
