// What holds for all the boxes that only turn messages into others, and for those that talk to the user.
#include <gtest/gtest.h>
#include <kiv/box.h>
#include <kiv/keylistener.h>

#include <limits>
#include <string>

#include "app/loading/loader.h"
#include "core/classes/class.h"
#include "core/text/atom_text.h"
#include "objects/control/opened.h"
#include "support/boxes.h"
#include "support/file_tree.h"
#include "support/support.h"

using Texts = std::vector<std::string>;

TEST(MessageBoxes, PrintWhatTheyGet)
{
    Box box("print"), named("print foo 1 @bar 2");
    posted();
    box.send("5; 2.5; bang; 1 2.5 \"two words\"; hello; set 1 2; %s%n");
    EXPECT_EQ((Texts { "5", "2.500000", "bang", "1 2.5 two words", "hello ", "set 1 2", "%s%n " }), posted());
    std::string longest(5000, 'a');
    box.send(longest + " 1; x " + longest);
    EXPECT_EQ((Texts { longest.substr(0, 2047), "x " + longest.substr(0, 2045) }), posted());

    for (auto [text, name] : { std::pair("print", ""), { "print foo", "foo" }, { "print 5 foo", "5" }, { "print print", "" } }) {
        t_symbol* shown = nullptr;
        object_method(Box(text).x, gensym("postname"), &shown);
        EXPECT_STREQ(name, shown->name);
    }
}

TEST(MessageBoxes, TellEveryKey)
{
    start_core();
    static int32_t listened;
    gensym("##keylistener##")->thing =
        reinterpret_cast<t_object*>(+[](int32_t, int32_t, int32_t modifiers, int32_t) { listened = modifiers; });
    Box key("key"), released("keyup");
    struct {
        int32_t character, key, modifiers, code;
        const char* heard;
    } cases[] = {
        { 'a', 30, 0, 97, "[3] 97; [2] 0; [1] 30; [0] 97" },
        { 0, -1, 1 | 2 | 8, 57, "[3] 57; [2] 2816" },
        { 13, 36, 4 | 16 | 256, -4, "[3] -4; [2] 5120; [1] 36; [0] 13" },
        { 'a', 30, 512, 97, "" },
    };
    for (auto& c : cases) {
        EXPECT_EQ(1, kiv_unicodekeydown(c.character, c.key, c.modifiers, c.code));
        EXPECT_EQ(c.heard, key.heard());
        EXPECT_EQ(c.modifiers, listened);
        kiv_unicodekeyup(c.character, c.key, c.modifiers, c.code);
        EXPECT_EQ(c.heard, released.heard());
    }
    {
        Box other("key");
        kiv_unicodekeydown(0, -1, 0, 5);
        EXPECT_EQ("[3] 5; [3] 5; [2] 0; [2] 0", other.heard());
    }
    kiv_unicodekeydown(0, -1, 0, 5);
    EXPECT_EQ("[3] 5; [2] 0", key.heard());
    gensym("##keylistener##")->thing = nullptr;
}

TEST(MessageBoxes, ReportFilesThatWereNotOpened)
{
    FileTree tree;
    tree.write("song.abc", "x");
    tree.write("page.txt", "x");
    Box any("opened"), text("opened TEXT nowhere");
    posted();
    EXPECT_TRUE(opened_notifyfile("song.abc", tree.path(""), kiv::file_type("SoNg")));
    EXPECT_EQ(Texts {}, posted());
    EXPECT_TRUE(opened_notifyfile("page.txt", tree.path(""), kiv::file_type("TEXT")));
    EXPECT_EQ(Texts { "can't open nowhere" }, posted());
    EXPECT_EQ("[2] symbol TEXT; [1] symbol page.txt; [0] symbol " + tree.name + "/page.txt", any.send("bang"));
    EXPECT_EQ("[2] symbol TEXT; [1] symbol page.txt; [0] symbol " + tree.name + "/page.txt", text.send("bang"));

    tree.write("broken.kivpat", "{ \"patcher\" : { \"boxes\" : [ ");
    EXPECT_TRUE(open_file_bytype("broken.kivpat", tree.path("")));
    EXPECT_EQ("[2] symbol JSON; [1] symbol broken.kivpat; [0] symbol " + tree.name + "/broken.kivpat", any.send("bang"));

    tree.write("tune.mid", "MThd");
    EXPECT_TRUE(open_file_bytype("tune.mid", tree.path("")));
    EXPECT_EQ("[2] symbol Midi; [1] symbol tune.mid; [0] symbol " + tree.name + "/tune.mid", any.send("bang"));
    EXPECT_EQ("[2] symbol TEXT; [1] symbol page.txt; [0] symbol " + tree.name + "/page.txt", text.send("bang"));
    EXPECT_FALSE(open_file_bytype("missing.mid", tree.path("")));
}

TEST(MessageBoxes, SayWhatTheirInletsAndOutletsAreFor)
{
    struct {
        const char* box;
        int kind, index;
        const char* text;
    } cases[] = {
        { "int", 1, 1, " Set Value Without Output" },
        { "int", 2, 0, " Value" },
        { "int", 2, 5, "" },
        { "+", 1, 1, "Set Right Operand" },
        { "+", 2, 0, "Result" },
        { "gate 2 1", 2, 0, "Gate Output 1 (Currently Open)" },
        { "gate 2 1", 2, 1, "Gate Output 2 (Currently Closed)" },
        { "switch 2 1", 1, 2, "Switch Input 2 (Currently Closed)" },
        { "bangbang 3", 2, 0, "Last bang Output" },
        { "bangbang 3", 2, 2, "First bang Output" },
        { "trigger b 5 0.5 foo", 2, 0, "Output Order 4 (bang)" },
        { "trigger b 5 0.5 foo", 2, 1, "Output Order 3 (5)" },
        { "trigger b 5 0.5 foo", 2, 2, "Output Order 2 (0.500000)" },
        { "trigger b 5 0.5 foo", 2, 3, "Output Order 1 (foo)" },
        { "pack 0 foo", 1, 0, "int to be Element 1 In List, Causes Output" },
        { "pack 0 foo", 1, 1, "symbol to be Element 2 In List" },
        { "route 5 foo", 1, 2, "Change Selector for Match foo" },
        { "route 5 foo", 2, 2, "Input if Input Doesn't Match" },
        { "messfilt 5", 2, 0, "Message Arguments if Message is 5" },
        { "select 5", 1, 1, "Set Value (5) to Match" },
        { "send place", 1, 0, "Message to Send to receive place" },
        { "print", 1, 0, " Anything to be Printed in Kiv Window" },
    };
    for (auto& c : cases)
        EXPECT_EQ(c.text, Box(c.box).assistance(c.kind, c.index)) << c.box;
}

// Every message that a patcher can send, with what no patcher should.
TEST(MessageBoxes, StandEverything)
{
    const char* names[] = { "+", "/", "/ 2.", "% 0.", "<<", "int", "float", "accum", "accum 1.", "abs", "abs 1.", "change",
        "gate 3 1", "switch 3 1", "bangbang", "active", "bag", "bag dup", "trigger b i f l s #1 5 foo", "unpack i f s",
        "pack i f s", "pack foo", "route 1 2. list foo", "routepass 1 2. list foo", "messfilt int float list foo 5", "select",
        "select 1 2. foo", "send hostile", "receive", "value hostile2", "grab 1 hostile3", "grab", "swap", "fswap 1.", "random",
        "stripnote", "print", "setclock hostile4", "setclock hostile5 mul", "setclock hostile6 interp", "setclock hostile7 ext",
        "opened" };
    start_core();
    auto* huge = gensym(std::string(65536, '%').c_str());
    constexpr float nan = std::numeric_limits<float>::quiet_NaN(), infinity = std::numeric_limits<float>::infinity();
    const t_atom samples[] { { ATOM_LONG, { .l = INT32_MIN } }, { ATOM_LONG, { .l = -1 } }, { ATOM_LONG, { .l = INT32_MAX } },
        { ATOM_FLOAT, { .f = nan } }, { ATOM_FLOAT, { .f = infinity } }, { ATOM_FLOAT, { .f = -1e30f } },
        { ATOM_SYMBOL, { .s = huge } }, { ATOM_SYMBOL, { .s = nullptr } }, { ATOM_SYMBOL, { .s = sym::empty } },
        { ATOM_OBJECT, { .o = nullptr } }, { ATOM_NONE, {} } };
    std::vector<std::vector<t_atom>> lists { {} };
    for (auto& sample : samples) {
        lists.push_back({ sample });
        lists.push_back({ sample, samples[0], sample });
        lists.push_back({ samples[6], sample });
    }
    lists.push_back(std::vector<t_atom>(100000, samples[0]));

    for (auto* name : names) {
        Box box(name);
        ASSERT_TRUE(box.x) << name;
        std::vector<t_symbol*> selectors { sym::bang, sym::int_, sym::float_, sym::list, sym::symbol, gensym("foo"), huge,
            sym::empty };
        for (auto* entry : real(object_class(box.x))->messages->entries())
            if (entry->types[0] != ATOM_CANT)
                selectors.push_back(entry->selector);
        for (int inlet = 0; inlet < std::max(1, inlet_count(box.x)); ++inlet)
            for (auto* selector : selectors) {
                for (auto& list : lists)
                    typedmess(inlet == 0 ? box.x : inlet_nth(box.x, inlet), selector, int32_t(list.size()), list.data());
                box.heard();
                posted();
            }
        EXPECT_EQ(box.x->magic, OBJECT_MAGIC) << name;
    }
}
