// Nothing is saved by itself, so the question on closing comes whenever something would be lost, and leads to the whole document.
#include "desktop/desktop.h"

using namespace desktop;

namespace {

struct Keeping : DesktopTest {
    Window open(const std::string& settings, const std::string& boxes)
    {
        program.start({ program.home.write("Mes œuvres/song.kivpat",
            R"({"patcher": {"defrect": [100, 100, 500, 400], )" + settings + R"("boxes": [)" + boxes + "]}}") });
        auto song = program.window("song");
        song.wait_until_drawn();
        return song;
    }
    static void wait_for_change(Window song)
    {
        wait_for("the document to count as changed", [&] { return song.title().ends_with("*"); });
    }

    static Window text_of(Window song)
    {
        song.close();
        auto question = dialog_of(song);
        key("Return");
        wait_until_gone(question);
        return window("Untitled");
    }
    // The file goes where the document finds its own.
    std::string save(Window text)
    {
        text.activate();
        key("ctrl+s");
        program.window("Save As");
        auto name = "mine" + std::to_string(++kept_files) + ".kivpat";
        type(name + "\n");
        program.window(name).close();
        return program.home.read("Mes œuvres/" + name);
    }
    // Then nothing would be lost, so the document closes without a question, and the program with its last window.
    std::string keep(Window song)
    {
        auto kept = save(text_of(song));
        song.close();
        program.wait_for_end();
        return kept;
    }

    Program program;
    int kept_files = 0;
};

}

TEST_F(Keeping, KeepsWhatTheWindowDoesntShowOrLetOneSelect)
{
    const std::string boxes = R"(
        {"box": {"kivclass": "slider", "id": "fader", "patching_rect": [20, 20, 30, 140],
            "presentation": 1, "presentation_rect": [20, 20, 30, 140]}},
        {"box": {"kivclass": "preset", "id": "store", "patching_rect": [100, 20, 100, 40],
            "presentation": 1, "presentation_rect": [100, 20, 100, 40]}},
        {"box": {"kivclass": "message", "id": "inside", "text": "all is here", "patching_rect": [20, 200, 100, 22], "background": 1}},
        {"box": {"kivclass": "newobj", "id": "printer", "text": "print", "patching_rect": [20, 240, 100, 22], "background": 1}}
        ], "lines": [{"patchline": {"source": ["inside", 0], "destination": ["printer", 0]}})";
    struct Case {
        std::string settings;
        bool is_locked;
    };
    for (auto& each : { Case { R"("locked": 0, "openinpresentation": 1, )", false }, { R"("locked": 0, "bglocked": 1, )", false },
             { R"("locked": 1, )", true } }) {
        SCOPED_TRACE(each.settings);
        auto song = open(each.settings, boxes);
        if (each.is_locked) {
            click(song.at(107, 24 + 27), "shift");      // stores the settings
        } else {
            move(song.at(300, 300));
            type("i");
        }
        wait_for_change(song);
        auto kept = keep(song);
        for (auto* part : { "fader", "all is here", "patchline", each.is_locked ? "preset_data" : "number" })
            EXPECT_NE(kept.find(part), kept.npos) << part;
    }
}

TEST_F(Keeping, WhatIsTypedIntoABoxesOwnEditorIsAChange)
{
    auto song = open(R"("locked": 0, )", R"({"box": {"kivclass": "codebox", "code": "a", "patching_rect": [20, 20, 300, 200]}})");
    click(song.at(170, 120));
    key("ctrl+z");
    type("b");
    wait_for_change(song);
    EXPECT_NE(keep(song).find("\"ab\""), std::string::npos);

    const std::string objects = R"({"box": {"kivclass": "newobj", "text": "dict @embed 1", "patching_rect": [20, 20, 100, 22]}})";
    song = open(R"("locked": 1, )", objects);
    double_click(song.at(60, 24 + 31));
    program.window("Dictionary Editor");
    key("ctrl+a");
    type("{\"tempo\" : 140}");
    wait_for_change(song);
    EXPECT_NE(keep(song).find("140"), std::string::npos);

    song =
        open(R"("locked": 1, )", R"({"box": {"kivclass": "newobj", "text": "menubar 5", "patching_rect": [20, 20, 100, 22]}})");
    double_click(song.at(60, 24 + 31));
    Window script {};
    wait_for("the script", [&] {
        auto active = active_window();
        return active && *active != song && (script = *active, true);
    });
    script.wait_until_drawn();
    key("ctrl+a");
    type("#X about Songs;\n#X end;\n");
    click(script.at(-48, -27));      // "OK"
    wait_for_change(song);
    EXPECT_NE(keep(song).find("Songs"), std::string::npos);
}

TEST_F(Keeping, WhatChangedAfterTheTextWasShownIsAskedAbout)
{
    auto song = open(R"("locked": 0, )", "");
    move(song.at(50, 300));
    type("i");
    auto text = text_of(song);
    song.activate();
    move(song.at(150, 300));
    type("t");
    auto kept = save(text);
    EXPECT_NE(kept.find("number"), kept.npos);
    EXPECT_EQ(kept.find("toggle"), kept.npos);
    song.close();
    dialog_of(song);
}

TEST_F(Keeping, TheChangesOfSubpatchersAreKeptWithTheirDocument)
{
    auto song = open(
        R"("locked": 0, )", R"({"box": {"kivclass": "newobj", "text": "patcher inside", "patching_rect": [20, 20, 100, 22]}})");
    double_click(song.at(60, 24 + 31), "ctrl");
    auto inside = program.window("[inside]");
    move(inside.at(100, 100));
    type("i");
    wait_for_change(inside);
    EXPECT_NE(save(text_of(song)).find("number"), std::string::npos);
    EXPECT_EQ(inside.title(), "[inside]");
    song.close();
    program.wait_for_end();
}

TEST_F(Keeping, WhatIsKeptAgainGoesWhereItWasKeptLast)
{
    auto song = open(R"("locked": 0, )", "");
    move(song.at(50, 300));
    type("i");
    auto original = program.home.read("Mes œuvres/song.kivpat");
    save(text_of(song));
    song.activate();
    move(song.at(150, 300));
    type("t");
    wait_for_change(song);
    auto text = text_of(song);
    text.activate();
    key("ctrl+s");
    program.window("Save As");
    type("\n");
    dialog_of(text);      // whether to replace the file
    key("Return");
    program.window("mine1.kivpat");
    EXPECT_NE(program.home.read("Mes œuvres/mine1.kivpat").find("toggle"), std::string::npos);
    EXPECT_EQ(program.home.read("Mes œuvres/song.kivpat"), original);
}

// What a clock changes is no edit.
TEST_F(Keeping, ASongThatPlaysOnIsKeptAsItWasShown)
{
    auto song = open(R"("locked": 0, )",
        R"({"box": {"kivclass": "newobj", "text": "receive note", "patching_rect": [20, 60, 100, 22], "id": "heard"}},
        {"box": {"kivclass": "message", "text": "first", "patching_rect": [20, 100, 100, 22], "id": "played"}}
        ], "lines": [{"patchline": {"source": ["heard", 0], "destination": ["played", 0]}})");
    move(song.at(50, 300));
    type("i");
    auto text = text_of(song);
    program.send("note set second;");
    auto kept = save(text);
    EXPECT_NE(kept.find("first"), kept.npos);
    wait_for("the star to go", [&] { return song.title() == "song"; });
    song.close();
    program.wait_for_end();
}

// One question is about all boxes of a file, and "Cancel" leaves them all.
TEST_F(Keeping, TheChangesInManyPanelsAreAskedAboutOnce)
{
    program.home.write("Mes œuvres/panel.kivpat",
        R"({"patcher": {"boxes": [{"box": {"kivclass": "preset", "patching_rect": [0, 0, 100, 40]}},
            {"box": {"kivclass": "slider", "patching_rect": [0, 50, 20, 50]}}]}})");
    std::string panels;
    constexpr int count = 3, height = 60;
    for (int i = 0; i < count; ++i)
        panels += std::string(i > 0 ? "," : "")
            + R"({"box": {"kivclass": "bpatcher", "name": "panel.kivpat", "patching_rect": [20, )"
            + std::to_string(20 + i * height) + ", 200, 50]}}";
    auto song = open(R"("locked": 1, )", panels);
    for (int i = 0; i < count; ++i)
        click(song.at(27, 24 + 27 + i * height), "shift");
    song.close();
    auto panel = program.window("panel");
    auto question = dialog_of(panel);
    key("Escape");
    wait_until_gone(question);
    song.close();
    question = dialog_of(panel);
    EXPECT_EQ(windows().size(), 3u);
    click(question.at(184, -27));      // "Close"
    program.wait_for_end();
}

// Whose windows were closed meanwhile.
TEST_F(Keeping, TheChangesInManyInstrumentsAreAskedAboutOnce)
{
    program.home.write("Mes œuvres/voice.kivpat", R"({"patcher": {"locked": 0, "defrect": [700, 100, 300, 200], "boxes": []}})");
    auto song =
        open(R"("locked": 0, )", R"({"box": {"kivclass": "newobj", "text": "voice 1", "patching_rect": [20, 20, 100, 22]}},
        {"box": {"kivclass": "newobj", "text": "voice 2", "patching_rect": [20, 60, 100, 22]}})");
    for (int y : { 31, 71 }) {
        song.activate();
        double_click(song.at(60, 24 + y), "ctrl");
        auto voice = program.window("[voice]");
        voice.wait_until_drawn();
        move(voice.at(100, 100));
        type("i");
        wait_for_change(voice);
        voice.close();
        wait_until_gone(voice);
    }
    song.close();
    auto question = dialog_of(program.window("voice"));
    click(question.at(184, -27));      // "Close"
    program.wait_for_end();
}

// Into a subpatcher, whose window is open.
TEST_F(Keeping, AnInstrumentThatIsCutAndPastedKeepsItsChanges)
{
    program.home.write("Mes œuvres/voice.kivpat", R"({"patcher": {"locked": 0, "defrect": [700, 100, 300, 200], "boxes": []}})");
    auto song =
        open(R"("locked": 0, )", R"({"box": {"kivclass": "newobj", "text": "voice 1", "patching_rect": [20, 20, 100, 22]}},
        {"box": {"kivclass": "newobj", "text": "p inside", "patching_rect": [20, 60, 100, 22]}})");
    double_click(song.at(60, 24 + 31), "ctrl");
    auto voice = program.window("[voice]");
    voice.wait_until_drawn();
    move(voice.at(100, 100));
    type("i");
    wait_for_change(voice);
    voice.close();
    wait_until_gone(voice);

    song.activate();
    click(song.at(60, 24 + 31));
    key("ctrl+x");
    double_click(song.at(60, 24 + 71), "ctrl");
    auto inside = program.window("[inside]");
    inside.wait_until_drawn();
    key("ctrl+v");
    wait_for_change(inside);
    song.close();
    click(dialog_of(song).at(184, -27));      // "Close"
    dialog_of(program.window("voice"));
    key("Return");
    EXPECT_NE(save(window("Untitled")).find("number"), std::string::npos);
}
