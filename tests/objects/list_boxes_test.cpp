// The boxes that make and take apart lists.
#include <gtest/gtest.h>
#include <kiv/binbuf.h>
#include <kiv/symbol.h>

#include "support/boxes.h"
#include "support/support.h"

using Texts = std::vector<std::string>;

TEST(ListBoxes, FanOneMessageOut)
{
    check_boxes({
        { "trigger b i f l s", "5", "[4] (empty); [3] 5; [2] 5.; [1] 5; [0] bang" },
        { "t b i f l s", "2.9", "[4] (empty); [3] 2.9000000953674316; [2] 2.9000000953674316; [1] 2; [0] bang" },
        { "t b i f l s", "2.5 foo", "[4] (empty) 2.5 foo; [3] list 2.5 foo; [2] 2.5; [1] 2; [0] bang" },
        { "t b i f l s", "foo 1", "[4] foo 1; [3] foo 1; [2] 0.; [1] 0; [0] bang" },
        { "t b i f l s", "bang", "[4] bang; [3] bang; [2] 0.; [1] 0; [0] bang" },
        { "t #1", "5; 2.5 foo; foo 1", "[0] 5; [0] 2.5; [0] foo 1" },
        { "t getsize foo 3 0.5", "bang; 1 2", "[3] 0.5; [2] 3; [1] foo; [0] getsize; [3] 0.5; [2] 3; [1] foo; [0] getsize" },
        { "t", "2.9", "[1] 2; [0] 2" },
    });
}

TEST(ListBoxes, UnpackAList)
{
    check_boxes({
        { "unpack 1 2 3", "7 8; bang", "[1] 8; [0] 7; [2] 3; [1] 8; [0] 7" },
        { "unpack i f s", "2.7 3 foo 9; 5.5", "[2] foo; [1] 3.; [0] 2; [0] 5" },
        { "unpack s s", "1 2; bang; foo bar", "[1] bar; [0] foo" },
        { "unpack 0 0 0", "foo 1 2; 4", "[2] 2; [1] 1; [0] 0; [0] 4" },
        { "unpack", "1 2 3", "[1] 2; [0] 1" },
    });
}

TEST(ListBoxes, PackValues)
{
    check_boxes({
        { "pack 0 f foo", "[1] 3; bang; [1] x; [2] 3; 2.9", "[0] list 0 3. foo; [0] list 2 0. " },
        { "pack", "1 2 3 4; set 5; bang; [1] bang; [1] 7; symbol foo", "[0] list 1 2; [0] list 5 2; [0] list 0 7" },
        { "list foo 1", "bang; bar 2; [1] 3; 4", "[0] foo 1; [0] bar 2; [0] (empty) 3" },
        { "pack 0 0 0", "[1] foo 7; bang; [1] 5 6 7; bang; [2] set 1 2; bang", "[0] list 0 0 7; [0] list 0 5 6; [0] list 0 5 1" },
        { "pack 1 0.5 foo", "nth 0; nth -1; nth 4; nth 1; nth 2; nth 3", "[0] 1; [0] 0.5; [0] foo" },
        { "pack 1", "bang", "[0] list 1" },
    });
}

TEST(ListBoxes, SendPackedValuesByNameAndStoreThemInPresets)
{
    start_core();
    Box receiver("pack 0 0"), numbers("pack 3 4"), message("pack set 5");
    gensym("place")->thing = receiver.x;
    EXPECT_EQ("[0] list 3 4", numbers.send("send place; [1] send place"));
    message.send("send place");
    EXPECT_EQ("[0] list 5 4", receiver.send("bang"));
    gensym("place")->thing = nullptr;
    numbers.send("send place; send 5");
    EXPECT_EQ(Texts { "missing or incorrect arguments to send" }, posted());

    auto* preset = binbuf_new();
    sym::_preset->thing = reinterpret_cast<t_object*>(preset);
    numbers.send("preset");
    sym::_preset->thing = nullptr;
    numbers.send("set 0 0");
    t_atom atom;
    int32_t type = 0, value = 0, count = 0;
    while (binbuf_getatom(preset, &type, &value, &atom) == 0) {
        EXPECT_TRUE(count > 0 || atom.o == numbers.x);
        ++count;
    }
    EXPECT_EQ(6, count);      // the object, its class, "list", two numbers and the end
    object_free(preset);
}

TEST(ListBoxes, RouteMessages)
{
    check_boxes({
        { "route 1 2", "2 foo; 2; 2 3; 2 3 4; 2 foo 5; 3 4; 1.; 1. foo",
            "[1] foo; [1] bang; [1] 3; [1] list 3 4; [1] foo 5; [2] list 3 4; [2] 1.; [0] foo" },
        { "route list", "1 2 3; foo 1; 5", "[0] list 1 2 3; [1] foo 1; [1] 5" },
        { "route int float bang", "5; 2.5; bang; 5 6", "[0] 5; [1] 2.5; [2] bang; [3] list 5 6" },
        { "route 0.1", "0.1; 0.1 2; 0; 0.2", "[0] bang; [0] 2; [1] 0; [1] 0.20000000298023224" },
        { "routepass 3 foo", "3; 3 4; foo 1; foo; 4", "[0] 3; [0] list 3 4; [1] foo 1; [1] foo; [2] 4" },
        { "route a b a", "a 5; [2] c; c; [1] 7; 7; [1] bang; bang; [3] x", "[0] 5; [2] 5; [1] bang; [0] bang; [0] bang" },
        { "route", "0; 1", "[0] bang; [1] 1" },
        { "messfilt foo int list foo", "foo 1; 5; 2.5; 1 2; foo bar 2; foo; bar 1; bang",
            "[3] 1; [0] 1; [1] 5; [4] 2.5; [2] list 1 2; [3] bar 2; [0] bar 2; [3] bang; [0] bang; [4] bar 1; [4] bang" },
        { "messfilt 5 float bang", "5; 2.5; bang", "[3] 5; [1] 2.5; [2] bang" },
    });
    EXPECT_EQ(11, outlet_count(Box("messfilt a b c d e f g h i j k").x));
}

TEST(ListBoxes, SelectOne)
{
    check_boxes({
        { "select 3", "3.9; 3; 4; [1] 4; 4", "[0] bang; [0] bang; [1] 4; [0] bang" },
        { "sel 3.5", "3; 3.5; [1] 3.5; 3; 3.2", "[1] 3; [0] bang; [0] bang; [0] bang" },
        { "sel foo", "bang; foo 1; bar 1; symbol foo; symbol bar; [1] bang; bang",
            "[1] symbol bang; [0] bang; [1] bar 1; [0] bang; [1] symbol bar; [0] bang" },
        { "sel a a", "a", "[0] bang" },
        { "sel", "5 5; 5; 0 9 1; 9; [1] 1 2", "[0] bang; [0] bang; [1] 0; [0] bang" },
        { "sel 1 2", "2 9; foo 1; [2] in1 5; in1 7; 7", "[1] bang; [2] foo 1; [0] bang" },
    });
}
