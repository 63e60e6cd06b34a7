// The boxes that choose where a message goes.
#include <gtest/gtest.h>

#include "support/boxes.h"

TEST(RoutingBoxes, ChooseAWay)
{
    check_boxes({
        { "gate 3 2", "[1] foo; -5; [1] 1 2; 7.9; [1] 2.5; 0; [1] foo; bang", "[1] foo; [0] list 1 2; [2] 2.5; [0] 0" },
        { "gate 0 8", "[1] bang; bang", "[0] bang; [0] 1" },
        { "switch 1", "[1] 5; -2; [1] 5; [2] 5; 7; [2] foo 1; -2147483648; bang; 0; [2] 5", "[0] 5; [0] foo 1; [0] 2" },
        { "switch 3 1", "[1] bang; 3.9; [1] bang; [3] list 5", "[0] bang; [0] list 5" },
        { "bangbang 3", "foo 1 2; 5", "[2] bang; [1] bang; [0] bang; [2] bang; [1] bang; [0] bang" },
        { "b", "1 2; 0.", "[1] bang; [0] bang; [1] bang; [0] bang" },
        { "active", "7; 0; 0.9", "[0] 1; [0] 0; [0] 0" },
    });
    EXPECT_EQ(100, outlet_count(Box("gate 500").x));
    EXPECT_EQ(40, outlet_count(Box("bangbang 41").x));
    EXPECT_EQ(101, inlet_count(Box("switch 150").x));
}
