// While anything waits for the user the music plays on, and what has asked may go.
#include <regex>

#include "desktop/desktop.h"

using namespace desktop;

namespace {

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr int latest = 2000;      // the sanitizers make all that the program does many times slower
#else
constexpr int latest = 50;
#endif

struct Questions : DesktopTest {
    Questions()
    {
        for (auto* plug_in : { "asker", "beat", "floater" })
            program.home.copy(in_build_folder("test-plugins/" + std::string(plug_in) + ".kve"));
        program.start({ program.home.write("music.kivpat", patcher("beat")) });
        music = window("music");
    }

    static std::string patcher(const std::string& box, const std::string& others = "", bool is_locked = true)
    {
        return R"({"patcher": {"defrect": [100, 100, 300, 200], "locked": )" + std::to_string(is_locked) + R"(, "boxes": [
            {"box": {"kivclass": "newobj", "text": ")"
            + box + R"(", "patching_rect": [50, 50, 80, 22]}})" + others + "]}}";
    }

    void hear_punctual_beats()
    {
        program.send("beat listen " + std::to_string(latest) + ";");
        program.wait_for_line("all beats are in time");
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
            program.send("asker " + std::string(overdrive ? "queue " : "clock ") + kind + ";");
            wait_for("the question", [&] { return shown() == before + 1; });
            hear_punctual_beats();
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

TEST_F(Questions, TheMusicPlaysOnWhileAButtonIsDownOrAMenuOpen)
{
    const std::string others = R"(,
        {"box": {"kivclass": "umenu", "items": ["one", ",", "two"], "patching_rect": [50, 90, 100, 22]}},
        {"box": {"kivclass": "slider", "patching_rect": [50, 130, 150, 30]}},
        {"box": {"kivclass": "newobj", "text": "floater", "patching_rect": [180, 50, 80, 22]}})";
    Window song {};
    auto at = [&](int x, int y) { return song.at(x, y + 24); };      // below the menu bar
    struct Case {
        std::string name;
        bool is_locked;
        std::function<void()> begin;
    };
    for (auto& each : { Case { "a menu of the window", true,
                            [&] {
                                click(song.at(20, 12));
                                popup();
                            } },
             { "a menu in a box", true,
                 [&] {
                     click(at(100, 100));
                     popup();
                 } },
             { "a drag", true,
                 [&] {
                     move(at(60, 145));
                     press();
                     drag_to(at(150, 145));
                 } },
             { "a drag of a box", false,
                 [&] {
                     move(at(60, 145));
                     press();
                     drag_to(at(150, 165));
                 } },
             { "colours", false, [&] {
                  click(at(60, 145));
                  program.send("floater recolor bgcolor;");
                  window("Colors");
              } } }) {
        SCOPED_TRACE(each.name);
        program.open(program.home.write("song.kivpat", patcher("asker", others, each.is_locked)));
        song = window("song");
        song.wait_until_drawn();
        each.begin();
        hear_punctual_beats();
        program.send("asker dispose;");
        program.wait_for_line("asker closes");
        wait_until_gone(song);
        release();
        wait_for("the menus to go", [] { return popups().empty(); });
    }
}

// A patcher that was opened under a name takes messages from clocks as it does from a person. What follows them in their text comes
// after them, and the clocks don't wait.
TEST_F(Questions, AClockMayPlaceCloseAndReplaceADocumentByItsName)
{
    auto song_file = program.home.write("song.kivpat", patcher("button"));
    auto next_file = program.home.write("next.kivpat", patcher("toggle"));
    for (bool by_clock : { false, true }) {
        SCOPED_TRACE(by_clock ? "by a clock, with Overdrive" : "by hand");
        program.send("kiv overdrive " + std::to_string(by_clock) + ";");
        auto send = [&](std::string text) {
            if (by_clock)
                text = "beat say \"" + std::regex_replace(text, std::regex("[;,]"), "\\$&") + "\"";
            program.send(text + ";");
        };
        send("kiv openfile song " + song_file + "; song window size 500 200 900 600, window exec");
        auto song = window("song");
        wait_for("the window to be placed", [&] { return song.area().x == 500 && song.area().width == 400; });
        send("song dirty 1, wclose; kiv openfile song " + next_file + "; song title last");
        auto question = dialog_of(song);
        hear_punctual_beats();
        EXPECT_EQ(windows().back(), question);
        click(question.at(184, -27));      // "Close"
        auto next = window("last");
        wait_until_gone(song);
        send("song wclose");
        wait_until_gone(next);
    }
}
