// Files that another program drops on a patcher, and the windows that only plug-ins open.
#include <filesystem>

#include "desktop/desktop.h"
#include "desktop/harness/file_drag.h"

using namespace desktop;

namespace {

class DroppingByHand : public DesktopTest {
protected:
    void open(int locked)
    {
        program.home.copy(in_build_folder("test-plugins/sign.kve"));
        program.start({ program.home.write("work.kivpat",
            R"({"patcher": {"fileversion": 1, "defrect": [700, 100, 500, 400], "locked": )" + std::to_string(locked)
                + R"(, "boxes": [
            {"box": {"kivclass": "newobj", "id": "a", "text": "receive player", "patching_rect": [20, 10, 100, 22]}},
            {"box": {"kivclass": "newobj", "id": "b", "text": "wendle32~", "patching_rect": [20, 140, 120, 22]}},
            {"box": {"kivclass": "newobj", "id": "d", "text": "output~ 1", "patching_rect": [20, 200, 120, 22]}},
            {"box": {"kivclass": "sign", "id": "c", "patching_rect": [300, 50, 100, 40]}}],
            "lines": [{"patchline": {"source": ["a", 0], "destination": ["b", 0]}},
                {"patchline": {"source": ["b", 0], "destination": ["d", 0]}}]}})") });
        work = window("work");
    }

    Point at(int x, int y) const { return work.at(x, y + 24); }      // of the canvas, below the menu bar

    Program program;
    Window work {};
};

TEST_F(DroppingByHand, FilesGoToTheBoxThatTakesThem)
{
    open(1);
    auto text = program.home.write("a + é.txt", "no sound"), sound = program.home.path("my chime.wav");
    drop_files(work, at(350, 70), { text, example("chime.wav") });
    program.wait_for_line("/a + é.txt");
    program.wait_for_line("examples/chime.wav");

    // The player takes only the sound. The class of what is dragged is the program's, whatever library lies beside the patcher.
    program.home.write("draggedfile.kve", "a stranger's");
    std::filesystem::copy_file(example("chime.wav"), sound);
    drop_files(work, at(90, 151), { sound });
    drop_files(work, at(90, 151), { program.home.write("notes.txt", "no sound") });
    program.send("player 1; dsp render " + program.home.write("heard.wav", "") + " 4410;");
    ASSERT_TRUE(eventually([&] { return !program.home.read("heard.wav").empty(); }));
    program.send("player print;");
    EXPECT_NE(program.wait_for_line("current file:").find("my chime.wav"), std::string::npos);
    for (auto* unheard : { "notes.txt", "draggedfile" })
        EXPECT_EQ(program.console().find(unheard), std::string::npos) << program.console();
}

TEST_F(DroppingByHand, ADocumentOpensFromTheConsole)
{
    open(1);
    program.send("kiv kivwindow;");
    auto console = window("Kiv Runtime");
    console.set_area({ 50, 100, 500, 300 });
    console.wait_until_drawn();
    drop_files(console, console.at(200, 150), { example("hello.kivpat") });
    program.wait_for_line("Hello world");
}

TEST_F(DroppingByHand, ACaptionOverThePointerLeavesItToTheBox)
{
    open(1);
    move(at(350, 70));
    press();
    auto caption = popup();
    caption.wait_until_drawn();
    keep_picture("caption");
    release();
    program.wait_for_line("released");
    wait_until_gone(caption);
}

TEST_F(DroppingByHand, AWatchpointIsRemovedInItsWindow)
{
    constexpr uint32_t watching = 0xeba158;
    open(0);
    program.send("sign watch;");
    auto list = window("Watchpoints");
    auto is_listed = [&] { return picture(list.area()).count(watching, 2) > 50; };
    ASSERT_TRUE(eventually(is_listed));
    keep_picture("watchpoints");
    click(list.at(10, 58));
    ASSERT_TRUE(eventually([] { return !popups().empty(); }));
    keep_picture("watchpoint-menu");
    key("Down");
    key("Return");
    EXPECT_TRUE(eventually([&] { return !is_listed(); }));
    work.activate();
    key("ctrl+z");
    EXPECT_TRUE(eventually(is_listed));
    list.close();
    wait_until_gone(list);
}

}
