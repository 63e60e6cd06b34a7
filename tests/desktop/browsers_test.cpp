// The explorer and the dictionary viewer under the real pointer and keys. What was made is read from the clipboard.
#include <cctype>

#include "desktop/desktop.h"

using namespace desktop;

namespace {

class Browsing : public DesktopTest {
protected:
    void open(int locked, const std::string& contents)
    {
        program.start({ program.home.write("work.kivpat",
            R"({"patcher": {"defrect": [100, 100, 600, 400], "locked": )" + std::to_string(locked) + ", " + contents + "}}") });
        work = window("work");
        work.wait_until_drawn();
    }

    Point at(int x, int y) const { return work.at(x, y + 24); }      // the canvas begins below the menu bar

    Window open_explorer_at(int x, int y)
    {
        double_click(at(x, y));
        auto explorer = window("Object Explorer");
        explorer.wait_until_drawn();
        return explorer;
    }

    // The boxes as text without spaces, where whole numbers have no decimals.
    std::string copy_all()
    {
        click(at(580, 20));
        key("ctrl+a");
        key("ctrl+c");
        auto text = clipboard();
        std::erase_if(text, [](char c) { return std::isspace(c); });
        for (size_t at; (at = text.find(".0")) != std::string::npos;)
            text.erase(at, text.find_first_not_of('0', at + 1) - at);
        return text;
    }

    Program program;
    Window work {};
};

TEST_F(Browsing, AnObjectIsFoundByTypingAndAnIconIsDraggedToItsPlace)
{
    open(0, R"("boxes": [])");
    auto explorer = open_explorer_at(200, 100);
    keep_picture("explorer-icons");
    type("gate");
    explorer.wait_until_drawn();
    keep_picture("explorer-filtered");
    explorer.set_area({ 300, 100, 450, 850 });
    double_click(explorer.at(28, 92));
    wait_until_gone(explorer);
    auto made = copy_all();
    EXPECT_NE(std::string::npos, made.find(R"("text":"gate")")) << made;
    EXPECT_NE(std::string::npos, made.find(R"("patching_rect":[200,100,)")) << made;

    explorer = open_explorer_at(400, 150);
    EXPECT_LE(explorer.area().y + explorer.area().height, 1024) << "its toolbar is out of reach";
    explorer.close();
    wait_until_gone(explorer);
    work.set_area({ 100, 560, 600, 420 });
    explorer = open_explorer_at(400, 320);
    EXPECT_GE(explorer.area().y, 20) << "its title is out of reach";
    explorer.close();
    wait_until_gone(explorer);
    work.set_area({ 100, 100, 600, 420 });
    explorer = open_explorer_at(400, 150);
    type("slider");
    explorer.wait_until_drawn();
    drag(explorer.at(28, 92), at(60, 60));
    wait_until_gone(explorer);
    made = copy_all();
    EXPECT_NE(std::string::npos, made.find(R"("kivclass":"slider")")) << made;
    EXPECT_NE(std::string::npos, made.find(R"("patching_rect":[60,60,)")) << made;
}

TEST_F(Browsing, TheExplorerOpensWhereItWasMoved)
{
    open(0, R"("boxes": [])");
    program.send("kiv explorer_movebelowtarget 0;");
    auto explorer = open_explorer_at(200, 300);
    auto place = explorer.area();
    place.x += 150;
    place.y += 200;
    explorer.set_area(place);
    explorer.close();
    wait_until_gone(explorer);
    EXPECT_EQ(open_explorer_at(200, 100).area(), place);
}

TEST_F(Browsing, ADictionaryViewOpensItsBranchesAndFollowsChanges)
{
    open(1, R"("boxes": [
        {"box": {"kivclass": "newobj", "id": "a", "text": "r change", "patching_rect": [320, 20, 80, 22]}},
        {"box": {"kivclass": "newobj", "id": "b", "text": "dict song", "patching_rect": [320, 60, 80, 22]}},
        {"box": {"kivclass": "dict.view", "id": "c", "patching_rect": [20, 100, 260, 160]}}],
        "lines": [{"patchline": {"source": ["a", 0], "destination": ["b", 0]}},
            {"patchline": {"source": ["b", 0], "destination": ["c", 0]}}])");
    auto row = [&](int number) { return picture({ at(22, 0).x, at(0, 102 + 20 * number).y, 200, 16 }); };
    auto has_text = [&](int number) { return row(number).count(0, 100) > 0; };
    program.send("change replace tone::pitch 60; change bang;");
    ASSERT_TRUE(eventually([&] { return has_text(0); }));
    EXPECT_FALSE(has_text(1));
    click(at(30, 110));
    ASSERT_TRUE(eventually([&] { return has_text(1); }));
    program.send("change replace tone::chord 60 64 67;");
    EXPECT_TRUE(eventually([&] { return has_text(2); }));
    keep_picture("dictionary-view");
}

}
