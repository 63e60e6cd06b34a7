// While anything waits for the user the music plays on, and what has asked may go.
#include "desktop/desktop.h"

using namespace desktop;

namespace {

struct Questions : DesktopTest {
    Questions()
    {
        for (auto* plug_in : { "asker", "beat" })
            program.home.copy(in_build_folder("test-plugins/" + std::string(plug_in) + ".kve"));
        program.start({ program.home.write("music.kivpat", patcher("beat")) });
        music = window("music");
    }

    static std::string patcher(const std::string& box)
    {
        return R"({"patcher": {"defrect": [100, 100, 300, 200], "boxes": [
            {"box": {"kivclass": "newobj", "text": ")"
            + box + R"(", "patching_rect": [50, 50, 80, 22]}}]}})";
    }

    static size_t shown() { return windows().size() + popups().size(); }

    Program program;
    Window music {};
};

}

TEST_F(Questions, TheMusicPlaysOnAndWhoAsksMayGo)
{
    auto song = program.home.write("song.kivpat", patcher("asker"));
    for (int overdrive : { 0, 1 }) {
        program.send("kiv overdrive " + std::to_string(overdrive) + ";");
        for (std::string kind : { "open", "save", "folder", "alert", "question", "text", "password", "menu" }) {
            SCOPED_TRACE(kind + (overdrive ? " with Overdrive" : ""));
            program.open(song);
            window("song").wait_until_drawn();
            size_t before = shown();
            program.send("beat measure; asker " + std::string(overdrive ? "queue " : "clock ") + kind + ";");
            auto line = program.wait_for_line("latest beat: ");
            EXPECT_LE(std::stoi(line.substr(line.find(": ") + 2)), 50);
            EXPECT_EQ(shown(), before + 1);
            program.send("asker dispose;");
            program.wait_for_line(kind + " is answered with 0 in time");
            program.wait_for_line("asker closes");
            wait_for("the question to go", [&] { return shown() == before - 1; });
        }
    }
    program.open(song);
    program.send("asker message open;");
    window("Open");
    program.send("asker delete;");      // as a script does
    program.wait_for_line("open is answered with 0 in time");
    program.wait_for_line("asker closes");
    EXPECT_TRUE(window("song").is_shown());
}
