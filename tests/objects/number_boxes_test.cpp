// The boxes that keep and make numbers.
#include <gtest/gtest.h>
#include <kiv/symbol.h>

#include "support/boxes.h"
#include "support/support.h"

using Texts = std::vector<std::string>;

TEST(NumberBoxes, KeepOneNumber)
{
    check_boxes({
        { "int 5", "bang; 3.99; -3.99; 16777217.; [1] 8; bang; set 9; bang", "[0] 5; [0] 3; [0] -3; [0] 16777216; [0] 8; [0] 9" },
        { "i", "bang; 10000000000.; -5000000000.", "[0] 0; [0] -2147483648; [0] -2147483648" },
        { "float 0.5", "bang; 3; [1] 2; bang; set 1.5; bang", "[0] 0.5; [0] 3.; [0] 2.; [0] 1.5" },
        { "accum 1", "[1] 2; bang; [2] 2.5; bang; -2.5; 2.4; set 7 8; set; bang", "[0] 3; [0] 8; [0] -3; [0] 2; [0] 7" },
        { "accum 1.", "[1] 0.25; bang; [2] 2; bang; 3; set foo; bang", "[0] 1.25; [0] 2.5; [0] 3.; [0] 0." },
        { "abs", "-3; -3.9; -2147483648", "[0] 3; [0] 3; [0] -2147483648" },
        { "abs 0.", "-3; -0.; 16777217", "[0] 3.; [0] 0.; [0] 16777216." },
        { "f 3", "bang", "[0] 3." },
    });
}

TEST(NumberBoxes, ChangeTellsWhatIsNew)
{
    check_boxes({
        { "change", "0; 0; 5; 5; 0; 2.9; 2", "[1] 1; [0] 5; [2] 1; [0] 0; [1] 1; [0] 2" },
        { "change +", "3; 5; 2; mode -; 1; 4; mode; 5", "[1] 1; [0] 1; [0] 1; [0] -1; [0] 5" },
        { "change 2.5 -", "2.5; 2; 2.", "[0] -1" },
        { "change 7", "set 9; 9; set foo; set; 9.2; 7", "[0] 7" },
    });
}

TEST(NumberBoxes, RefuseWhatTheyCantBegin)
{
    start_core();
    EXPECT_FALSE(Box("accum foo").x);
    EXPECT_EQ(Texts { "accum: bad input arg" }, posted());
}

// The message "send" reaches whoever stands under the name.
TEST(NumberBoxes, SendToANamedObject)
{
    start_core();
    struct {
        const char *sender, *messages, *heard;
    } cases[] = {
        { "int 1", "send place 7; bang", "[0] 7; [0] 7" },
        { "int 1", "send nobody 7; bang", "[0] 7" },
        { "float 1", "send place 7.5; send place", "[0] 7.5; [0] 7.5" },
        { "float 1", "send nobody 7.5; bang", "[0] 1." },
        { "bag dup", "[1] 1; 5; 5; 6; send place; send place length; send place foo", "[0] 6.; [0] 5.; [0] 5.; [0] 3." },
    };
    for (auto& c : cases) {
        Box receiver(c.sender[0] == 'i' ? "int" : "float"), sender(c.sender);
        gensym("place")->thing = receiver.x;
        EXPECT_EQ(c.heard, sender.send(c.messages)) << c.sender << " <- " << c.messages;
        gensym("place")->thing = nullptr;
        EXPECT_EQ(Texts {}, posted());
        sender.send("send; send 5");
        EXPECT_EQ(Texts(2, "missing or incorrect arguments to send"), posted());
    }
}

TEST(NumberBoxes, KeepABagOfNumbers)
{
    check_boxes({
        { "bag", "5; bang; [1] 1; 5; 6; 5.5; bang; cut; length; cut; cut; length", "[0] 6; [0] 5; [0] 5; [0] 1; [0] 6; [0] 0" },
        { "bag dup", "[1] 1; 5; 6; 5; [1] 0; 5; bang; clear; bang", "[0] 6; [0] 5" },
    });
}

TEST(NumberBoxes, SendPairs)
{
    check_boxes({
        { "swap 2.5", "7.9; [1] 3; bang", "[1] 7; [0] 2.5; [1] 7; [0] 3." },
        { "swap", "7; [1] 3.9; -1", "[1] 7; [0] 0; [1] -1; [0] 3" },
        { "fswap 1.5", "3", "[1] 3.; [0] 1.5" },
        { "stripnote", "60; [1] 100; 60.9; [1] 0; 60", "[1] 100; [0] 60" },
    });
    EXPECT_TRUE(Box("swap 1 2").x);
    EXPECT_EQ(Texts { "swap: too many arguments" }, posted());
}

// Reference values: the generator's definition, worked out apart from this program.
TEST(NumberBoxes, DrawTheSameNumbersFromTheSameSeed)
{
    auto drawn = Box("random 100 5").send("bang; bang; bang; bang; [1] 100000; bang; bang");
    EXPECT_EQ("[0] 93; [0] 17; [0] 90; [0] 58; [0] 45739; [0] 76484", drawn);
    EXPECT_EQ(drawn, Box("random 100 -5").send("bang; bang; bang; bang; [1] 100000; bang; bang"));
    EXPECT_EQ("[0] 0; [0] 0", Box("random").send("bang; bang"));
    Box one("random 1000000"), other("random 1000000");
    EXPECT_NE(one.send("bang; bang"), other.send("bang; bang"));
    one.send("seed -2147483648; bang; seed 2147483647; bang; bang");
}
