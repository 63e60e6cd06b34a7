// Dialogs and text windows under a window manager: what is typed arrives, and no question is lost behind a window.
#include <csignal>
#include <filesystem>

#include "desktop/desktop.h"
#include "desktop/harness/sound_card.h"

using namespace desktop;

namespace {

struct Dialogs : DesktopTest {
    Dialogs()
    {
        program.start({ program.home.write("old.txt", "old") });
        old_text = window("old.txt");
    }

    Window type_into_new_text(const std::string& text)
    {
        key("ctrl+shift+n");
        auto shown = window("Untitled" + std::to_string(++new_texts));
        type(text);
        wait_for("the text to change", [&] { return shown.title().ends_with("*"); });
        return shown;
    }

    bool comes_to_hold(const std::string& file, const std::string& text)
    {
        return eventually([&] { return program.home.read(file) == text; });
    }

    Program program;
    Window old_text {};
    int new_texts = 0;
};

}

TEST_F(Dialogs, WhatIsTypedGoesIntoAFreshTextAndAFreshDialog)
{
    type("very ");
    key("ctrl+s");
    EXPECT_TRUE(comes_to_hold("old.txt", "very old"));

    type_into_new_text("one");
    key("ctrl+s");
    window("Save As");
    type("nowhere/notes.js\n");
    auto no_such_folder = window("Kiv");
    key("Return");
    wait_until_gone(no_such_folder);
    window("Save As");
    type("../notes.js\n");      // this suffix changes the syntax
    EXPECT_TRUE(comes_to_hold("notes.js", "one"));
    auto notes = window("notes.js");
    wait_for("the text to be active", [&] { return active_window() == notes; });
    type(" two");
    key("ctrl+s");
    EXPECT_TRUE(comes_to_hold("notes.js", "one two"));

    program.home.write("other.txt", "");
    key("ctrl+o");
    window("Open");
    type("other.txt\n");
    window("other.txt").close();
    key("ctrl+o");
    window("Open");
    type(program.home.write("drafts/far.txt", "") + "\n");
    window("far.txt");
}

TEST_F(Dialogs, ADocumentThatCantBeOpenedBringsUpTheConsole)
{
    auto broken = program.home.write("brokén one.kivpat", R"({"patcher": {"boxes": []})");
    program.send("kiv openfile it \"" + broken + "\";");      // nobody waits for this one
    program.wait_for_line("a comma or a brace is missing");
    settle();
    EXPECT_FALSE(find_window("Kiv Runtime"));

    for (auto& name : { broken, program.home.write("tone.wav", "RIFF") }) {
        key("ctrl+o");
        window("Open");
        type(name + "\n");
        window("Kiv Runtime").close();
        wait_for("the text to be active", [&] { return active_window() == old_text; });
    }
    program.send("kiv openastext;");
    window("Open");
    type(program.home.write("tone.wav", wave_file(Samples(64))) + "\n");
    window("Kiv Runtime").close();
    program.open(broken);
    window("Kiv Runtime");
}

// Else somebody believes that it was read or written.
TEST_F(Dialogs, AChosenFileThatCantBeReadOrWrittenBringsUpTheConsole)
{
    program.open(program.home.write("song.kivpat", R"({"patcher": {"boxes": [
        {"box": {"kivclass": "message", "id": "w", "text": "write", "patching_rect": [20, 20, 80, 22]}},
        {"box": {"kivclass": "message", "id": "r", "text": "read", "patching_rect": [120, 20, 80, 22]}},
        {"box": {"kivclass": "preset", "id": "p", "patching_rect": [20, 60, 80, 40]}},
        {"box": {"kivclass": "message", "id": "a", "text": "append", "patching_rect": [220, 20, 80, 22]}},
        {"box": {"kivclass": "newobj", "id": "c", "text": "cressel~ tones", "patching_rect": [220, 60, 80, 22]}},
        {"box": {"kivclass": "message", "id": "n", "text": "read none.json", "patching_rect": [220, 100, 80, 22]}},
        {"box": {"kivclass": "newobj", "id": "d", "text": "dict", "patching_rect": [220, 140, 80, 22]}}],
        "lines": [{"patchline": {"source": ["w", 0], "destination": ["p", 0]}},
            {"patchline": {"source": ["a", 0], "destination": ["c", 0]}},
            {"patchline": {"source": ["c", 1], "destination": ["n", 0]}},
            {"patchline": {"source": ["n", 0], "destination": ["d", 0]}},
            {"patchline": {"source": ["r", 0], "destination": ["p", 0]}}]}})"));
    auto song = window("song");
    song.wait_until_drawn();
    auto choose = [&](double message, const char* title, const std::string& file) {
        click(song.at(message, 24 + 31));
        window(title);
        type(file + "\n");
    };
    constexpr double write = 60, read = 160, append = 260;
    choose(write, "Save As", program.home.path("mine.json"));
    wait_for("the file", [&] { return !program.home.read("mine.json").empty(); });
    choose(read, "Open", program.home.path("mine.json"));
    wait_for("the song to be active", [&] { return active_window() == song; });
    choose(append, "Open", program.home.write("tone.wav", wave_file(Samples(64))));
    program.wait_for_line("none.json");      // the song has heard that the sound is there, and misses something else
    settle();
    EXPECT_FALSE(find_window("Kiv Runtime"));

    choose(write, "Save As", "/proc/mine.json");
    window("Kiv Runtime").close();
    wait_for("the song to be active", [&] { return active_window() == song; });
    choose(read, "Open", "/proc/version");
    window("Kiv Runtime");
}

TEST_F(Dialogs, ASearchedWordIsReplacedOnlyByTypingInTheText)
{
    key("ctrl+f");
    type("old\n\n");
    key("Escape");
    type("new");
    key("ctrl+s");
    EXPECT_TRUE(comes_to_hold("old.txt", "new"));
}

TEST_F(Dialogs, LettersAreTypedAndFoundWhateverTheLocale)
{
    for (auto* locale : { "LC_ALL=C", "LC_ALL=xx_YY" }) {
        program.environment = { locale };
        program.start({ program.home.write("words.txt", "") });
        window("words.txt");
        type("Ärger über ßé");
        key("ctrl+Home");
        key("ctrl+f");
        type("ÜBER\n");
        key("Escape");
        type("bei");
        key("ctrl+s");
        EXPECT_TRUE(comes_to_hold("words.txt", "Ärger bei ßé")) << locale << program.home.read("words.txt");
    }
}

TEST_F(Dialogs, ANewFolderIsNamedByTyping)
{
    auto text = type_into_new_text("inside");
    key("ctrl+s");
    auto save = dialog_of(text);
    click(save.at(50, -25));
    auto naming = dialog_of(save);
    type("drafts\n");
    wait_until_gone(naming);
    EXPECT_TRUE(std::filesystem::is_directory(std::filesystem::path(program.home.write("x", "")).replace_filename("drafts")));
}

TEST_F(Dialogs, EscapeAndTheWindowManagerCancelThem)
{
    for (bool by_key : { true, false }) {
        auto cancel = [=](Window dialog) {
            by_key ? key("Escape") : dialog.close();
            wait_until_gone(dialog);
        };
        key("ctrl+o");
        auto open = dialog_of(old_text);
        click(old_text.at(5, 40));
        EXPECT_EQ(windows().back(), open);
        cancel(open);

        auto text = type_into_new_text("new");
        key("ctrl+s");
        auto save = dialog_of(text);
        type(by_key ? "old.txt\n" : "OLD.txt\n");      // either name would replace the file
        wait_until_gone(save);
        cancel(dialog_of(text));      // "replace it?"
        cancel(window("Save As"));
        EXPECT_EQ(program.home.read("old.txt"), "old");
        old_text.activate();
    }
}

TEST_F(Dialogs, AWindowThatIsBeingAskedAboutTakesNoSecondClose)
{
    auto text = type_into_new_text("kept");
    text.close();
    auto question = dialog_of(text);
    text.close();
    program.send("kiv closeall;");
    settle();
    EXPECT_EQ(windows().back(), question);
    key("Return");
    window("Save As");
    text.close();
    type("kept.txt\n");
    EXPECT_TRUE(comes_to_hold("kept.txt", "kept"));
    wait_until_gone(text);
}

TEST_F(Dialogs, TheButtonThatReturnPressesIsSeen)
{
    auto text = type_into_new_text("kept");
    text.close();
    auto question = dialog_of(text);
    auto is_marked = [&](int third) {
        auto area = question.area();
        int half = area.height / 2;      // the buttons are in the lower one
        return picture({ area.x + third * area.width / 3, area.y + half, area.width / 3, half }).count(0x4688c5, 20) > 20;
    };
    EXPECT_TRUE(is_marked(0));
    EXPECT_FALSE(is_marked(1));
    key("Tab");
    EXPECT_TRUE(eventually([&] { return is_marked(1); }));
    EXPECT_FALSE(is_marked(0));
    keep_picture("dialogs-second-button");
}

TEST_F(Dialogs, ARequestToQuitWaitsForTheAnswer)
{
    auto text = type_into_new_text("kept");
    text.close();
    auto question = dialog_of(text);
    kill(text.process(), SIGTERM);
    settle();
    EXPECT_EQ(windows().back(), question);
    key("Return");
    window("Save As");
    type("kept.txt\n");
    EXPECT_EQ(program.wait_for_end(), 0);
    EXPECT_EQ(program.home.read("kept.txt"), "kept");
}

TEST_F(Dialogs, ADocumentThatIsOpenedDuringTheLastQuestionIsNotLost)
{
    auto text = type_into_new_text("kept");
    for (bool quits : { false, true }) {
        kill(program.id(), SIGTERM);
        auto question = dialog_of(text);
        auto start = program.start_again(example("hello.kivpat"));
        settle();
        EXPECT_FALSE(start.status()) << "It has ended before it is known who will show the document";
        if (quits)
            click(question.at(question.area().width / 2, -25));      // "Don't Save"
        else
            key("Escape");
        auto shown = window("hello");
        EXPECT_EQ(shown.process(), quits ? start.id() : program.id());
        if (quits)
            start.signal(SIGTERM);
        else
            shown.close();
        EXPECT_EQ(start.wait(), 0);
    }
    EXPECT_EQ(program.wait_for_end(), 0);
}

TEST_F(Dialogs, NothingClosesBeforeTheLastAnswer)
{
    program.open(example("hello.kivpat"));
    auto hello = program.window("hello");
    auto text = type_into_new_text("kept");
    kill(program.id(), SIGTERM);
    auto question = dialog_of(text);
    EXPECT_TRUE(hello.is_shown() && old_text.is_shown());
    key("Escape");
    wait_until_gone(question);
    settle();
    EXPECT_TRUE(hello.is_shown() && old_text.is_shown() && text.is_shown());
}

TEST_F(Dialogs, WordsThatAreStillBeingTypedAreAskedAbout)
{
    program.open(program.home.write("words.kivpat", R"({"patcher": {"defrect": [100, 100, 400, 300], "locked": 0, "boxes": [
        {"box": {"kivclass": "comment", "text": "old", "patching_rect": [50, 50, 200, 22]}}]}})"));
    auto words = program.window("words");
    words.wait_until_drawn();
    double_click(words.at(70, 84));
    type("new");
    words.close();
    auto question = dialog_of(words);
    key("Escape");
    wait_until_gone(question);
    EXPECT_TRUE(words.is_shown());
}

TEST_F(Dialogs, ABoxThatStillAsksForItsFileIsAChange)
{
    program.open(program.home.write("work.kivpat",
        R"({"patcher": {"defrect": [100, 100, 400, 300], "locked": 0, "boxes": [
        {"box": {"kivclass": "newobj", "text": "pack", "patching_rect": [50, 50, 200, 22]}}]}})"));
    auto work = program.window("work");
    work.wait_until_drawn();
    double_click(work.at(60, 84));
    key("ctrl+a");
    type("dict zq 5");
    click(work.at(20, 250));      // beside the list of completions
    auto open = dialog_of(work);
    kill(program.id(), SIGTERM);
    wait_for("the question about the patcher", [&] {
        auto active = active_window();
        return active && *active != open && (active->transient_for() == work || active->transient_for() == open);
    });
    EXPECT_TRUE(work.is_shown());
}

// Patchers can't be saved, so that isn't offered. Each question stands above the window that it is about.
TEST_F(Dialogs, AskBeforeChangesToPatchersAreLost)
{
    auto patcher = [&](const std::string& name, const std::string& place, const std::string& box) {
        return program.home.write(name + ".kivpat",
            R"({"patcher": {"defrect": [)" + place
                + R"(, 400, 300], "locked": 0, "boxes": [{"box": {"kivclass": "newobj", "text": ")" + box
                + R"(", "patching_rect": [50, 50, 80, 22]}}]}})");
    };
    patcher("voice", "700, 500", "pack");
    program.start({ patcher("song", "100, 100", "voice") });
    auto song = window("song");
    song.wait_until_drawn();
    double_click(song.at(70, 84), "ctrl");
    auto voice = window("[voice]");
    voice.wait_until_drawn();
    drag(voice.at(70, 84), voice.at(170, 184));
    wait_for("the abstraction to change", [&] { return voice.title().ends_with("*"); });

    song.close();
    auto question = dialog_of(voice);
    keep_picture("dialogs-close-abstraction");
    key("Escape");
    wait_until_gone(question);
    EXPECT_TRUE(song.is_shown() && voice.is_shown());
    voice.close();      // which only hides it
    wait_until_gone(voice);

    drag(song.at(70, 84), song.at(170, 184));
    wait_for("the patcher to change", [&] { return song.title().ends_with("*"); });
    song.close();
    click(dialog_of(song).at(184, -27));
    EXPECT_EQ(dialog_of(voice).area().middle(), voice.area().middle());
    key("Escape");
    wait_for("the patcher's changes to come back", [&] { return song.title().ends_with("*"); });
    song.close();
    click(dialog_of(song).at(184, -27));
    click(dialog_of(voice).at(184, -27));
    EXPECT_EQ(program.wait_for_end(), 0);
}

// The panel's patcher has a file of its own, but no window.
TEST_F(Dialogs, AskBeforeChangesToAPanelAreLost)
{
    auto patcher = [&](const std::string& name, const std::string& box) {
        return program.home.write(name + ".kivpat",
            R"({"patcher": {"defrect": [100, 100, 400, 300], "locked": 1, "boxes": [{"box": {"patching_rect": [50, 50, 200, 100], )"
                + box + "}}]}}");
    };
    patcher("voice", R"("kivclass": "preset")");
    program.start({ patcher("song", R"("kivclass": "bpatcher", "name": "voice.kivpat")") });
    auto song = window("song");
    song.wait_until_drawn();
    click(song.at(50 + 50 + 8, 24 + 50 + 50 + 8), "shift");
    song.close();
    auto voice = window("[voice]");
    auto question = dialog_of(voice);
    keep_picture("dialogs-close-panel");
    key("Escape");
    wait_until_gone(question);
    EXPECT_TRUE(song.is_shown());
    song.close();
    click(dialog_of(voice).at(184, -27));
    EXPECT_EQ(program.wait_for_end(), 0);
}
