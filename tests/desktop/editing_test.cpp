// Moving, resizing, copying and joining boxes with the real pointer and keys. The results are read from the clipboard.
#include <regex>
#include <set>

#include "desktop/desktop.h"

using namespace desktop;

namespace {

class EditingByHand : public DesktopTest {
protected:
    void open(int locked)
    {
        program.start({ program.home.write("work.kivpat",
            R"({"patcher": {"defrect": [100, 100, 600, 400], "locked": )" + std::to_string(locked) + R"(, "boxes": [
            {"box": {"kivclass": "slider", "id": "a", "patching_rect": [50, 50, 100, 40]}},
            {"box": {"kivclass": "newobj", "id": "b", "text": "pack 0 0", "patching_rect": [300, 250, 100, 22]}}],
            "lines": [{"patchline": {"source": ["a", 0], "destination": ["b", 0]}}]}})") });
        work = window("work");
        work.wait_until_drawn();
    }

    // A point of the canvas.
    Point at(int x, int y) const { return work.at(x, y) + origin; }

    // The rectangles of all boxes, then the inlets that the cords enter.
    std::string contents()
    {
        click(at(580, 150));
        key("ctrl+a");
        key("ctrl+c");
        auto text = std::regex_replace(clipboard(), std::regex(R"(\s|\.0*(?!\d))"), "");
        click(at(580, 190));
        std::regex wanted(R"x("patching_rect":\[(.*?)\]|"destination":\[".*?",(\d+)\])x");
        std::string found;
        for (std::sregex_iterator match(text.begin(), text.end(), wanted), end; match != end; ++match)
            found += (*match)[1].matched ? (*match)[1].str() + ' ' : '>' + (*match)[2].str();
        return found;
    }

    Program program;
    Window work {};
    Point origin { 0, 24 };      // below the menu bar
};

// Who opens an abstraction from its box, edits it and copies it, gets its file again. Elsewhere it says what it said in that box.
TEST_F(EditingByHand, AnAbstractionIsCopiedAsItWasTyped)
{
    program.home.write("voice.kivpat", R"({"patcher": {"defrect": [500, 300, 300, 200], "locked": 0, "boxes": [
        {"box": {"kivclass": "message", "id": "a", "text": "freq #1", "patching_rect": [20, 20, 80, 22]}},
        {"box": {"kivclass": "slider", "id": "b", "patching_rect": [120, 20, 20, 80], "parameter_enable": 1,
            "saved_attribute_attributes": {"valueof": {"parameter_longname": "Volume"}}}}]}})");
    program.start({ program.home.write("song.kivpat", R"({"patcher": {"defrect": [100, 100, 300, 200], "boxes": [
        {"box": {"kivclass": "newobj", "id": "a", "text": "voice 220", "patching_rect": [20, 20, 80, 22]}},
        {"box": {"kivclass": "newobj", "id": "b", "text": "voice 55", "patching_rect": [20, 60, 80, 22]}}]}})") });
    auto song = window("song");
    song.wait_until_drawn();
    auto copy_all = [](Window w) {
        click(w.at(250, 150));
        key("ctrl+a");
        key("ctrl+c");
        return clipboard();
    };
    double_click(song.at(50, 55));
    auto voice = window("voice");
    voice.wait_until_drawn();
    click(voice.at(250, 150));
    key("ctrl+a");
    key("Delete");
    key("ctrl+z");
    auto in_file = copy_all(voice);
    EXPECT_NE(in_file.find("freq #1"), std::string::npos);
    EXPECT_NE(in_file.find("\"Volume\""), std::string::npos) << in_file;      // the song numbers it in one of the two
    EXPECT_EQ(in_file.find("Volume["), std::string::npos) << in_file;
    voice.close();
    wait_until_gone(voice);
    double_click(song.at(50, 95));
    EXPECT_EQ(copy_all(window("voice")).find("Volume["), std::string::npos);

    program.open(program.home.write(
        "other.kivpat", R"({"patcher": {"defrect": [100, 400, 300, 200], "locked": 0, "boxes": [], "lines": []}})"));
    auto other = window("other");
    other.wait_until_drawn();
    click(other.at(250, 150));
    key("ctrl+v");
    auto copied = copy_all(other);
    EXPECT_NE(copied.find("freq 55"), std::string::npos) << copied;
}

TEST_F(EditingByHand, EachGestureIsExactAndOneStepToUndo)
{
    open(0);
    std::vector<std::string> states { contents() };
    EXPECT_EQ(states[0], "50,50,100,40 300,250,100,22 >0");
    auto expect = [&](const char* wanted) { EXPECT_EQ(states.emplace_back(contents()), wanted); };

    move(at(100, 60));
    press();
    drag_to(at(353, 80));
    work.wait_until_drawn();
    keep_picture("editing-guides");
    release();
    expect("300,70,100,40 300,250,100,22 >0");

    click(at(350, 80));
    key("Left");
    expect("299,70,100,40 300,250,100,22 >0");

    move(at(395, 103));
    move(at(396, 104));
    keep_picture("editing-sizing-handle");
    drag(at(396, 104), at(436, 124));
    expect("299,70,140,60 300,250,100,22 >0");

    click(at(309, 200));
    work.wait_until_drawn();
    move(at(309, 243));
    keep_picture("editing-cord-handles");
    press();
    drag_to(at(388, 245));
    work.wait_until_drawn();
    keep_picture("editing-cord-drag");
    release();
    expect("299,70,140,60 300,250,100,22 >1");

    drag(at(350, 260), at(150, 330), "alt");
    expect("100,320,100,22 299,70,140,60 300,250,100,22 >1");

    for (size_t i = states.size() - 1; i-- > 0;) {
        key("ctrl+z");
        EXPECT_EQ(contents(), states[i]);
    }
}

TEST_F(EditingByHand, ACordWhoseEndIsMovedKeepsItsCornersAndGetsNone)
{
    using Cords = std::set<std::string>;      // where each one ends, and its corners
    auto cords = [&] {
        click(at(580, 350));
        key("ctrl+a");
        key("ctrl+c");
        auto text = std::regex_replace(clipboard(), std::regex(R"(\s|\.0*(?!\d))"), "");
        std::regex wanted(R"x("destination":\["(.*?)",(\d+)\](,"midpoints":\[(.*?)\])?)x");
        Cords found;
        for (std::sregex_iterator match(text.begin(), text.end(), wanted), end; match != end; ++match)
            found.insert((*match)[1].str() + (*match)[2].str() + ' ' + (*match)[4].str());
        click(at(580, 190));
        return found;
    };
    program.start({ program.home.write("work.kivpat", R"({"patcher": {"defrect": [100, 100, 600, 400], "locked": 0, "boxes": [
        {"box": {"kivclass": "newobj", "id": "t", "text": "t b b", "patching_rect": [50, 50, 100, 22]}},
        {"box": {"kivclass": "newobj", "id": "p", "text": "pack 0 0", "patching_rect": [50, 250, 100, 22]}},
        {"box": {"kivclass": "newobj", "id": "q", "text": "pack 0 0 0", "patching_rect": [300, 250, 100, 22]}}],
        "lines": [{"patchline": {"source": ["t", 0], "destination": ["p", 0]}},
        {"patchline": {"source": ["t", 1], "destination": ["p", 1], "midpoints": [140.5, 150, 200, 150]}}]}})") });
    work = window("work");
    work.wait_until_drawn();
    auto move_end = [&](Point middle, Point from, Point to) {
        click(middle);
        work.wait_until_drawn();
        drag(from, to);
        return cords();
    };
    const Cords before { "p0 ", "p1 140.5,150,200,150" }, straight { "q0 ", "p1 140.5,150,200,150" },
        both { "q0 ", "q2 140.5,150,200,150" };
    EXPECT_EQ(cords(), before);
    EXPECT_EQ(move_end(at(59, 150), at(59, 243), at(309, 247)), straight);
    EXPECT_EQ(move_end(at(170, 150), at(145, 244), at(391, 247)), both);
    keep_picture("editing-cord-ends");
    key("ctrl+z");
    EXPECT_EQ(cords(), straight);
    key("ctrl+z");
    EXPECT_EQ(cords(), before);
}

TEST_F(EditingByHand, TheToolbarsArrowsAreForThePatcher)
{
    open(0);
    auto undo = work.at(41, -13), redo = work.at(65, -13);
    auto before = contents();
    drag(at(350, 260), at(350, 330));
    auto moved = contents();
    ASSERT_NE(moved, before);
    key("ctrl+f");
    type("pack");
    click(undo);
    key("ctrl+a");
    key("ctrl+c");
    EXPECT_EQ(clipboard(), "pack");
    key("Escape");
    EXPECT_EQ(contents(), before);

    // A box that is open for typing is a step only when its text has changed.
    click(redo);
    click(at(350, 340));
    key("Return");
    click(undo);
    EXPECT_EQ(contents(), before);
    click(at(350, 260));
    key("Return");
    type("gate 3");
    click(undo);
    EXPECT_EQ(contents(), before);
    EXPECT_NE(clipboard().find("pack 0 0"), std::string::npos);
    click(redo);
    contents();
    EXPECT_NE(clipboard().find("gate 3"), std::string::npos);
}

TEST_F(EditingByHand, ABoxWithoutTextIsAsHighAsALine)
{
    open(0);
    move(at(60, 300));
    key("n");      // a new one that gets no text
    click(at(350, 260));
    for (auto* name : { "Return", "ctrl+a", "Delete" })
        key(name);
    auto found = contents();
    std::smatch heights;
    ASSERT_TRUE(std::regex_search(found, heights, std::regex(R"(60,300,\d+,(\d+) .*300,250,100,(\d+))"))) << found;
    EXPECT_GT(std::stoi(heights[1]), 14) << found;
    EXPECT_EQ(heights[1], heights[2]) << found;
}

TEST_F(EditingByHand, KeysMakeBoxesThatCanBeJoinedAndPlayed)
{
    program.start({ example("scratch.kivpat") });
    work = window("scratch");
    work.wait_until_drawn();
    int x = 40;
    for (auto* letter : { "b", "t", "i", "f" }) {
        move(at(x, 150 + x));
        key(letter);
        x += 80;
    }
    drag(at(49, 213), at(129, 271));
    auto made = contents();
    EXPECT_TRUE(std::regex_search(made, std::regex(R"(^280,430,\S+ 200,350,\S+ 120,270,\S+ 40,190,\S+ .*>0$)"))) << made;
    work.wait_until_drawn();
    Area toggle { at(120, 274).x, at(120, 274).y, 20, 16 };
    auto before = picture(toggle);
    click(at(50, 200), "ctrl");
    EXPECT_TRUE(eventually([&] { return picture(toggle) != before; }));
    drag(at(20, 130), at(400, 470), "ctrl");
    work.wait_until_drawn();
    keep_picture("editing-scratch");
}

// The click moves the keyboard from the box to the canvas, and the program finds the keys right behind it.
TEST_F(EditingByHand, ShortcutsThatWaitBehindAClickAreNotLost)
{
    open(0);
    click(at(100, 60));
    work.wait_until_drawn();
    while_stopped(program.id(), [&] {
        click(at(500, 100));
        key("ctrl+a");
        key("ctrl+c");
    });
    EXPECT_NE(clipboard().find("pack 0 0"), std::string::npos);
}

// The window is gone before it hears that Ctrl is let go. With Ctrl down, t would show the fonts.
TEST_F(EditingByHand, AShortcutThatClosesAWindowLeavesNoKeyDown)
{
    open(0);
    double_click(at(450, 60));
    auto explorer = window("Object Explorer");
    explorer.wait_until_drawn();
    while_stopped(program.id(), [] { key("ctrl+w"); });
    wait_until_gone(explorer);
    EXPECT_TRUE(eventually([&] { return active_window() == work; }));
    key("t");
    EXPECT_NE(contents().find("450,60,"), std::string::npos);
}

TEST_F(EditingByHand, ALockedPatcherTakesNoEdits)
{
    open(1);
    Area all { at(0, 0).x, at(0, 0).y, 580, 350 };
    auto before = picture(all);
    drag(at(350, 260), at(150, 330));
    drag(at(20, 200), at(500, 330));
    key("t");
    key("ctrl+a");
    key("Delete");
    work.wait_until_drawn();
    EXPECT_TRUE(picture(all) == before);
}

}
