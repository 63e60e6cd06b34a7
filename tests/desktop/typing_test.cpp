// Typing into boxes with the real keys, the windows that come with editing, and the clipboard between programs.
#include <algorithm>

#include "desktop/desktop.h"

using namespace desktop;

namespace {

class TypingByHand : public DesktopTest {
protected:
    static Window open(Program& in, const std::string& name, const std::string& boxes, int locked = 0)
    {
        in.start({ in.home.write(name + ".kivpat",
            R"({"patcher": {"defrect": [100, 100, 600, 400], "locked": )" + std::to_string(locked) + R"(, "boxes": [)" + boxes
                + "]}}") });
        auto opened = in.window(name);
        opened.wait_until_drawn();
        return opened;
    }

    Point at(int x, int y) const { return work.at(x, y + 24); }      // of the canvas, below the menu bar

    Window popup()
    {
        EXPECT_TRUE(eventually([] { return !popups().empty(); }));
        return popups().at(0);
    }

    std::string copy_all(bool is_compressed = false)
    {
        set_clipboard("nothing");
        click(at(570, 200));
        key("ctrl+a");
        if (is_compressed) {      // the third command of the Edit menu that can be chosen now
            click(work.at(65, 12));
            popup();
            for (auto* name : { "Down", "Down", "Down", "Return" })
                key(name);
        } else {
            key("ctrl+c");
        }
        std::string text;
        EXPECT_TRUE(eventually([&] { return (text = clipboard()) != "nothing"; }));
        return text;
    }

    static ptrdiff_t count(const std::string& text, const std::string& part)
    {
        ptrdiff_t found = 0;
        for (auto place = text.find(part); place != text.npos; place = text.find(part, place + 1))
            ++found;
        return found;
    }

    Program program;
    Window work {};
};

TEST_F(TypingByHand, AMessageIsTypedJoinedAndPlayed)
{
    program.start({ example("scratch.kivpat") });
    work = window("scratch");
    work.wait_until_drawn();
    auto before = copy_all();
    click(at(570, 240));
    move(at(60, 250));
    type("mgrüß dich\n");
    move(at(60, 350));
    type("nprint @popup 1\n");
    move(at(68, 268));
    move(at(69, 269));
    auto bubble = popup();
    work.wait_until_drawn();
    keep_picture("typing-bubble");
    drag(at(69, 269), at(69, 351));
    wait_until_gone(bubble);
    click(at(90, 260), "ctrl");
    program.wait_for_line("grüß dich");
    popup();
    work.wait_until_drawn();
    keep_picture("typing-printed");

    auto after = copy_all();
    for (int i = 0; i < 5; ++i)
        key("ctrl+z");
    EXPECT_EQ(copy_all(), before);
    for (int i = 0; i < 5; ++i)
        key("ctrl+shift+z");
    EXPECT_EQ(copy_all(), after);
}

TEST_F(TypingByHand, ACompletionIsChosenWithTheMouse)
{
    work = open(program, "work", "");
    move(at(60, 60));
    type("ntri");
    auto list = popup();
    work.wait_until_drawn();
    keep_picture("typing-completion");
    click(list.at(100, 30));
    keep_picture("typing-chosen");
    type(" b b\n");
    EXPECT_TRUE(popups().empty());
    EXPECT_EQ(count(copy_all(), "\"trigger b b\""), 1);
}

TEST_F(TypingByHand, ThousandsOfBoxesGoToAnotherProgram)
{
    constexpr int many = 5000;
    std::string boxes;
    for (int i = 0; i < many; ++i)
        boxes += std::string(i ? "," : "") + R"({"box": {"kivclass": "newobj", "text": "+ )" + std::to_string(i)
            + R"(", "patching_rect": [)" + std::to_string(i % 5 * 70) + ',' + std::to_string(i / 5 * 25) + ", 60, 22]}}";
    auto source = open(program, "source", boxes);
    Program other;
    auto target = open(other, "target", "");
    for (bool is_compressed : { false, true }) {
        (work = source).activate();
        EXPECT_EQ(count(copy_all(is_compressed), "\"newobj\""), is_compressed ? 0 : many);
        (work = target).activate();
        key("ctrl+v");
        EXPECT_EQ(count(copy_all(), "\"newobj\""), many) << is_compressed;
        key("ctrl+z");
    }
}

}
