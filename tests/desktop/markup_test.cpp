// Links in a markup box, under the real pointer.
#include "desktop/desktop.h"

using namespace desktop;
using MarkupLinks = DesktopTest;

TEST_F(MarkupLinks, ShowTheirTipAndSendTheirMessageAlsoWhenThatFreesTheBox)
{
    Program program;
    program.start({ program.home.write("links.kivpat", R"({"patcher": {"defrect": [100, 100, 500, 300], "boxes": [
        {"box": {"kivclass": "markup", "id": "a", "patching_rect": [0, 0, 300, 100], "fontsize": 20,
            "bgcolor": [1, 1, 0, 1],
            "text": "<a href='foo 1 2' title='A tip'>A first link</a><br/><a href='dispose'>Close this</a>"}},
        {"box": {"kivclass": "newobj", "id": "b", "text": "print link", "patching_rect": [20, 150, 80, 22]}},
        {"box": {"kivclass": "newobj", "id": "c", "text": "thispatcher", "patching_rect": [120, 150, 90, 22]}}],
        "lines": [{"patchline": {"source": ["a", 0], "destination": ["b", 0]}},
            {"patchline": {"source": ["a", 0], "destination": ["c", 0]}}]}})") });
    auto links = window("links");
    constexpr uint32_t yellow = 0xffff00;
    auto canvas = links.at(0, 0);
    ASSERT_TRUE(eventually([&] { return pixel(links.at(200, 90)) == yellow; }));
    while (pixel(canvas + Point { 200, 0 }) != yellow)      // the canvas begins below the window's bars
        ++canvas.y;

    move(canvas + Point { 30, 10 });
    EXPECT_TRUE(eventually([] { return !popups().empty(); }));
    click(canvas + Point { 30, 10 });
    program.wait_for_line("foo 1 2");
    click(canvas + Point { 30, 30 });
    wait_until_gone(links);
}

// The sanitizers report a window that is left at the end.
TEST_F(MarkupLinks, TheProgramQuitsWhileATipIsShown)
{
    Program program;
    program.start({ program.home.write("tip.kivpat", R"({"patcher": {"defrect": [100, 100, 500, 300], "boxes": [
        {"box": {"kivclass": "markup", "patching_rect": [0, 0, 300, 100], "fontsize": 20,
            "text": "<a href='foo' title='A tip'>A link</a>"}}]}})") });
    move(window("tip").at(30, 34));
    popup();
    EXPECT_EQ(program.quit(), 0);
}
