// Names that the user reads in the place of the program's own.
#include <gtest/gtest.h>
#include <kiv/symbol.h>

#include <string>

#include "patcher/settings/labels.h"
#include "support/file_tree.h"
#include "support/support.h"

TEST(Labels, StandInAFile)
{
    start_core();
    FileTree tree;
    EXPECT_EQ(localize_readfile(tree.path("")), -1);
    tree.write("kivelements.json", R"({"kivelements": [5, {"elements": [{"id": "cut", "label": "Nobody's"}]},
        {"class": "labeltest", "elements": [{"id": "paste", "label": "Old"}, {"id": "gone", "label": "Gone"}]},
        {"class": "labeltest", "elements": [{"id": "paste", "label": "Paste Boxes"}, "x", {"id": "cut"}, {"label": "None"}]}]})");
    EXPECT_EQ(localize_readfile(tree.path("")), 0);
    struct Case {
        const char *class_name, *identifier, *text;
        int32_t result;
    };
    for (auto& c : { Case { "labeltest", "paste", "Paste Boxes", 0 }, { "labeltest", "cut", "cut", -1 },
             { "labeltest", "gone", "gone", -1 }, { "otherclass", "paste", "paste", -1 } }) {
        const char* text = nullptr;
        EXPECT_EQ(localize_lookup(gensym(c.class_name), gensym(c.identifier), &text), c.result) << c.identifier;
        EXPECT_STREQ(text, c.text);
    }
}
