// The dictionary viewer under the real pointer.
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

    Program program;
    Window work {};
};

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
