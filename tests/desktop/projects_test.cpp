// A project's window and its menu, with the real pointer and keys, and a snapshot that travels to another home.
#include <filesystem>
#include <string>

#include "desktop/desktop.h"
#include "desktop/harness/file_drop.h"

using namespace desktop;

namespace {

constexpr int menu_bar = 24, header_height = 20, row_height = 22;
constexpr uint32_t selection_blue = 0x4688c5, dark_red = 0x8b0000, link_blue = 0x0000ff, details_grey = 0xe8ebed;

// A patcher that prints a word when it is loaded, and may hold an abstraction.
std::string patcher_saying(const std::string& word, const std::string& abstraction = "")
{
    std::string box =
        R"(, {"box": {"kivclass": "newobj", "text": ")" + abstraction + R"(", "patching_rect": [120, 20, 80, 22]}})";
    std::string dependency = R"({"name": ")" + abstraction + R"(.kivpat", "type": "JSON"})";
    return R"({"patcher": {"fileversion": 1, "defrect": [600, 100, 300, 200], "boxes": [
        {"box": {"kivclass": "newobj", "id": "a", "text": "loadbang", "patching_rect": [20, 20, 80, 22]}},
        {"box": {"kivclass": "newobj", "id": "c", "text": "print", "patching_rect": [20, 100, 80, 22]}},
        {"box": {"kivclass": "message", "id": "b", "text": ")"
        + word + R"(", "patching_rect": [20, 60, 80, 22]}})" + (abstraction.empty() ? "" : box) + R"(],
        "lines": [{"patchline": {"source": ["a", 0], "destination": ["b", 0]}},
            {"patchline": {"source": ["b", 0], "destination": ["c", 0]}}],
        "dependency_cache": [)"
        + (abstraction.empty() ? "" : dependency) + "]}}";
}

Point first_place_of(uint32_t color, Area area)
{
    auto seen = picture(area);
    for (int y = 0; y < area.height; ++y)
        for (int x = 0; x < area.width; ++x)
            if (Picture { 1, 1, { seen.at(x, y) } }.count(color, 60))
                return { area.x + x, area.y + y };
    return area.middle();
}

class Projects : public DesktopTest {
protected:
    // The items are "main", the abstraction "voice" that it needs from a folder beside the project, and "second".
    void start(const std::string& main = patcher_saying("playing", "voice"))
    {
        program.home.write("library/voice.kivpat", patcher_saying("singing"));
        program.home.write("Song/main.kivpat", main);
        program.home.write("Song/second.kivpat", patcher_saying("seconding"));
        program.start({ program.home.write("Song/Song.kivproj", R"({"name": "Song", "viewrect": [100, 100, 400, 400],
            "autoorganize": 0, "searchpath": {"0": {"projectrelativepath": "../library", "enabled": 1}},
            "contents": {"patchers": {"main.kivpat": {"local": 1, "toplevel": 1}, "second.kivpat": {"local": 1}}}})") });
        program.wait_for_line("playing");
    }

    // By the letter that is underlined in the entry.
    static void choose_in_project_menu(Window in, const char* letter)
    {
        in.wait_until_drawn();
        click(in.at(20, 12));
        wait_for("the File menu", [] { return popups().size() == 1; });
        key("p");
        wait_for("the Project menu", [] { return popups().size() == 2; });
        key(letter);
    }

    Program program;
};

TEST_F(Projects, TheProgramGoesOnWhileItsOnlyWindowIsReopened)
{
    start();
    window("Song Project").wait_until_drawn();
    window("main").wait_until_drawn();
    keep_picture("projects-opened");
    EXPECT_EQ(active_window(), window("main")) << "the project's window is in front";
    window("Song Project").close();
    for (auto* letter : { "c", "r" }) {      // Consolidate, Reload Project
        choose_in_project_menu(window("main"), letter);
        program.wait_for_line("playing");
    }
    window("main").wait_until_drawn();
    EXPECT_TRUE(std::filesystem::exists(program.home.path("Song/patchers/voice.kivpat")));
}

TEST_F(Projects, ConsolidatingGoesOnWhenTheUserGivesChangesUp)
{
    program.home.write("Song/organ.kivpat", patcher_saying("humming"));
    auto unlocked = patcher_saying("playing", "voice");
    start(unlocked.insert(unlocked.find("\"defrect\""), "\"locked\": 0, "));
    auto main = window("main");
    main.wait_until_drawn();
    click(main.at(250, 150));
    type("norgan\n");      // an instrument that no file names yet
    program.wait_for_line("humming");
    window("main*");
    for (bool gives_up : { false, true }) {
        choose_in_project_menu(window("main*"), "c");
        auto question = window("Kiv");
        question.wait_until_drawn();
        if (gives_up)
            click(question.at(184, -27));      // "Close"
        else
            key("Escape");
        wait_until_gone(question);
    }
    program.wait_for_line("playing");
    window("main").wait_until_drawn();
    EXPECT_TRUE(std::filesystem::exists(program.home.path("Song/patchers/voice.kivpat")));
    EXPECT_TRUE(std::filesystem::exists(program.home.path("Song/organ.kivpat"))) << "a text may still need it";
}

TEST_F(Projects, WhatIsSavedOnceTheyAreTidiedIsThereTheNextDay)
{
    auto unlocked = patcher_saying("playing", "voice");
    start(unlocked.insert(unlocked.find("\"defrect\""), "\"locked\": 0, "));
    window("Song Project").close();
    auto main = window("main");
    main.wait_until_drawn();
    click(main.at(250, 150));
    key("b");      // a button

    choose_in_project_menu(window("main*"), "t");      // Take Snapshot
    auto question = window("Kiv");                     // about changes that no file has
    question.wait_until_drawn();
    key("Escape");
    wait_until_gone(question);
    window("main*").close();
    question = window("Kiv");
    key("Return");      // "Show Text"
    auto text = window("Untitled");
    text.activate();
    key("ctrl+s");
    window("Save As");
    key("Return");
    dialog_of(text);      // whether to replace the file
    key("Return");
    text = window("main.kivpat");

    main.activate();
    choose_in_project_menu(main, "c");
    program.wait_for_line("playing");
    text.activate();
    key("ctrl+End");
    type(" ");
    key("ctrl+s");
    auto tidied = [&] { return program.home.read("Song/patchers/main.kivpat"); };
    EXPECT_TRUE(eventually([&] { return tidied().ends_with(" "); }));
    EXPECT_NE(tidied().find("button"), std::string::npos);
    EXPECT_FALSE(std::filesystem::exists(program.home.path("Song/main.kivpat")));

    text.close();
    wait_until_gone(text);
    choose_in_project_menu(window("main"), "t");
    window("Save As");      // at once, as nothing would be lacking
}

TEST_F(Projects, AskBeforeTheySetFilesAside)
{
    for (auto* name : { "Song/day 1/IMG_0003.jpg", "Song/day 2/IMG_0004.jpg", "Song/old/second.kivpat" })
        program.home.write(name, "unneeded");
    start();
    window("Song Project").close();
    auto main = window("main");
    auto has = [&](const std::string& name) { return std::filesystem::exists(program.home.path("Song/" + name)); };
    auto ask = [&] {
        choose_in_project_menu(window("main"), "c");
        auto question = window("Kiv");
        question.wait_until_drawn();
        keep_picture("projects-question");
        return question;
    };
    auto question = ask();
    key("Escape");
    wait_until_gone(question);
    EXPECT_EQ(window("main"), main) << "it was closed";
    EXPECT_FALSE(has("patchers/voice.kivpat"));

    question = ask();
    key("Return");      // "Leave Them"
    wait_until_gone(question);
    program.wait_for_line("playing");
    EXPECT_TRUE(has("patchers/voice.kivpat") && has("day 1/IMG_0003.jpg") && has("day 2/IMG_0004.jpg"));
    EXPECT_TRUE(has("second.kivpat")) << "it would come beside another of its name";

    question = ask();
    for (auto* name : { "Tab", "Return" })      // "Move"
        key(name);
    wait_until_gone(question);
    program.wait_for_line("3 files were moved to " + program.home.path("Song/_DeletedItems"));
    program.wait_for_line("playing");
    EXPECT_TRUE(has("_DeletedItems/day 1/IMG_0003.jpg") && !has("day 1"));
    EXPECT_EQ(program.home.read("Song/patchers/second.kivpat"), patcher_saying("seconding"));
    EXPECT_EQ(program.quit(), 0);
}

// Else somebody believes in a backup that isn't there.
TEST_F(Projects, TheConsoleComesUpWithWhatCouldNotBeDone)
{
    start();
    window("Song Project").wait_until_drawn();
    auto console_in_front = [] {
        auto console = window("Kiv Runtime");
        wait_for("the console in front", [&] { return active_window() == console; });
        settle();
        return console;
    };
    auto close_console = [&] {
        auto console = console_in_front();
        key("ctrl+w");
        wait_until_gone(console);
    };
    auto take_snapshot = [&](const std::string& name) {
        choose_in_project_menu(window("main"), "t");
        auto dialog = window("Save As");
        key("ctrl+a");
        type(name);
        key(name.empty() ? "Escape" : "Return");
        wait_until_gone(dialog);
    };
    auto in_the_way = program.home.write("Song/_ConsolidateTemp", "a file");
    for (int round = 0; round < 2; ++round) {      // then with the console open behind the song
        choose_in_project_menu(window("main"), "c");
        window("Kiv");
        key("Return");      // "Leave It"
        program.wait_for_line("playing");
        console_in_front();
    }
    close_console();

    auto project = window("Song Project");
    project.activate();
    right_click(project.at(300, menu_bar + header_height + row_height + 10));      // "voice"
    popup(100);
    for (auto* name : { "Up", "Up", "Return" })      // "Create Project-Local Version"
        key(name);
    close_console();
    std::filesystem::remove(in_the_way);
    take_snapshot("/proc/Take.kivzip");
    close_console();

    take_snapshot("");
    take_snapshot(program.home.path("Take.kivzip"));
    choose_in_project_menu(window("main"), "c");
    program.wait_for_line("playing");
    settle();
    EXPECT_FALSE(find_window("Kiv Runtime")) << "the user has cancelled, or all went well";

    std::filesystem::create_symlink("/nowhere/disk", program.home.path("Song/disk"));
    take_snapshot(program.home.path("Part.kivzip"));
    close_console();
    EXPECT_FALSE(program.home.read("Part.kivzip").empty());
    EXPECT_EQ(program.quit(), 0);
}

// Two of them would play each note twice.
TEST_F(Projects, ReloadingEndsWhenTheUserKeepsAPatcherOpen)
{
    auto unlocked = patcher_saying("playing");
    start(unlocked.insert(unlocked.find("\"defrect\""), "\"locked\": 0, "));
    window("Song Project").close();
    auto main = window("main");
    main.wait_until_drawn();
    click(main.at(250, 150));
    key("b");      // a button
    choose_in_project_menu(window("main*"), "r");
    auto question = window("Kiv");
    key("Escape");
    wait_until_gone(question);
    choose_in_project_menu(window("main*"), "r");
    question = window("Kiv");
    key("Tab");
    key("space");      // "Don't Save"
    program.wait_for_line("playing");
    wait_until_gone(main);
    window("main").wait_until_drawn();
    EXPECT_EQ(program.quit(), 0);
    auto lines = program.console();
    EXPECT_EQ(lines.find("playing", lines.find("playing", lines.find("playing") + 1) + 1), lines.npos) << lines;
}

TEST_F(Projects, TheWindowShowsOpensAddsAndRemovesItems)
{
    start();
    choose_in_project_menu(window("main"), "w");
    auto project = window("Song Project");
    auto row = [&](int index, int x = 300) { return project.at(x, menu_bar + header_height + index * row_height + 10); };
    auto area_of_row = [&](int index) { return Area { row(index, 0).x, row(index).y - 10, 400, row_height }; };
    auto has_name = [&](int index) { return picture(area_of_row(index)).count(0, 100) > 20; };
    wait_for("the rows", [&] { return has_name(2); });
    EXPECT_GT(picture({ row(0, 25).x, project.at(0, menu_bar).y + 2, 200, header_height - 4 }).count(0, 100), 20) << "no title";

    double_click(row(2));
    program.wait_for_line("seconding");
    auto second = window("second");
    second.close();
    wait_until_gone(second);

    project.activate();
    choose_in_project_menu(project, "i");
    Area details { project.at(0, 0).x, project.at(0, menu_bar + 290).y, 400, 100 };
    wait_for("the details pane", [&] { return picture(details).count(details_grey, 2) > 30'000; });
    click(row(1));
    wait_for("the link to the parents", [&] { return picture(details).count(link_blue, 60) > 20; });
    auto link = first_place_of(link_blue, details);
    click(link + Point { 20, 4 });
    wait_for("the frame around the parent", [&] { return picture(area_of_row(0)).count(dark_red) > 1000; });
    keep_picture("projects-details");

    right_click(row(1));
    popup(100);
    project.wait_until_drawn();
    keep_picture("projects-item-menu");
    for (auto* name : { "Up", "Up", "Return" })      // "Create Project-Local Version"
        key(name);
    EXPECT_TRUE(eventually([&] { return program.home.read("Song/patchers/voice.kivpat") == patcher_saying("singing"); }));

    drop_file(program.home.write("elsewhere/third.kivpat", patcher_saying("dropped")), project, row(8));
    wait_for("the dropped item", [&] { return has_name(3); });
    click(row(2));
    wait_for("the selection", [&] { return pixel(row(2)) == selection_blue; });
    key("Delete");
    wait_for("a row to go", [&] { return !has_name(3); });
    EXPECT_EQ(program.home.read("Song/second.kivpat"), patcher_saying("seconding"));
    double_click(row(2, 200));      // elsewhere, or it would be a triple click
    program.wait_for_line("dropped");

    project.activate();
    choose_in_project_menu(project, "e");      // Add Existing File
    window("Open");
    type(program.home.write("elsewhere/fourth.kivpat", patcher_saying("chosen")) + "\n");
    EXPECT_TRUE(eventually([&] { return has_name(3); })) << "the chosen item";
    EXPECT_EQ(program.quit(), 0);
}

TEST_F(Projects, ASnapshotPlaysInAnotherHome)
{
    start();
    choose_in_project_menu(window("main"), "t");
    window("Save As");
    key("ctrl+a");
    type("Take.kivzip\n");
    wait_for("the archive", [&] { return !program.home.read("Take.kivzip").empty(); });
    EXPECT_EQ(program.quit(), 0);

    Program other;
    auto archive = other.home.copy(program.home.path("Take.kivzip"));
    for (auto* folder : { "Song", "library" })
        std::filesystem::remove_all(program.home.path(folder));
    other.start({ archive });
    other.wait_for_line("singing");
    other.wait_for_line("playing");
    EXPECT_EQ(other.home.read("Documents/Kiv/Projects/Take/patchers/voice.kivpat"), patcher_saying("singing"));
}

// Its patcher names neither them nor their folder.
TEST_F(Projects, TheSoundsOfASetListPlayOnWhenTidiedAndInAnotherHome)
{
    program.home.write("Song/setlist.json", R"({"opener": "playing.wav"})");
    std::filesystem::create_directories(program.home.path("Song/old takes"));
    std::filesystem::copy(example("chime.wav"), program.home.path("Song/old takes/playing.wav"));
    program.home.write("Song/old takes/second.wav", "unneeded");
    start(R"({"patcher": {"boxes": [
        {"box": {"kivclass": "newobj", "id": "a", "text": "loadbang", "patching_rect": [20, 20, 80, 22]}},
        {"box": {"kivclass": "message", "id": "b", "text": "get opener", "patching_rect": [20, 50, 80, 22]}},
        {"box": {"kivclass": "newobj", "id": "c", "text": "dict set setlist.json", "patching_rect": [20, 80, 150, 22]}},
        {"box": {"kivclass": "newobj", "id": "d", "text": "route opener", "patching_rect": [20, 110, 80, 22]}},
        {"box": {"kivclass": "message", "id": "e", "text": "append $1", "patching_rect": [20, 140, 80, 22]}},
        {"box": {"kivclass": "newobj", "id": "f", "text": "cressel~ sounds", "patching_rect": [20, 170, 100, 22]}},
        {"box": {"kivclass": "message", "id": "g", "text": "dump", "patching_rect": [150, 200, 80, 22]}},
        {"box": {"kivclass": "newobj", "id": "h", "text": "print", "patching_rect": [20, 230, 80, 22]}}], "lines": [
        {"patchline": {"source": ["a", 0], "destination": ["b", 0]}},
        {"patchline": {"source": ["b", 0], "destination": ["c", 0]}},
        {"patchline": {"source": ["c", 1], "destination": ["d", 0]}},
        {"patchline": {"source": ["d", 0], "destination": ["e", 0]}},
        {"patchline": {"source": ["e", 0], "destination": ["f", 0]}},
        {"patchline": {"source": ["f", 1], "destination": ["g", 0]}},
        {"patchline": {"source": ["g", 0], "destination": ["f", 0]}},
        {"patchline": {"source": ["f", 0], "destination": ["h", 0]}}]}})");
    window("Song Project").close();
    choose_in_project_menu(window("main"), "c");
    auto question = window("Kiv");
    for (auto* name : { "Tab", "Return" })      // "Move"
        key(name);
    wait_until_gone(question);
    EXPECT_EQ(program.wait_for_line("playing.wav"), "dump 1 sounds.1 playing.wav 2400. 1 22050.")
        << "the closed patcher is still there";
    EXPECT_TRUE(std::filesystem::exists(program.home.path("Song/_DeletedItems/old takes/second.wav")));

    choose_in_project_menu(window("main"), "t");
    window("Save As");
    key("ctrl+a");
    type("Take.kivzip\n");
    wait_for("the archive", [&] { return !program.home.read("Take.kivzip").empty(); });
    EXPECT_EQ(program.quit(), 0);

    Program other;
    auto archive = other.home.copy(program.home.path("Take.kivzip"));
    std::filesystem::remove_all(program.home.path("Song"));
    other.start({ archive });
    other.wait_for_line("playing.wav");
    EXPECT_EQ(other.quit(), 0);
}

}
