// Playing a patcher under a window manager: pointer, keys, windows and the clipboard reach the program.
#include <algorithm>
#include <chrono>
#include <sstream>
#include <thread>
#include <utility>

#include "desktop/desktop.h"

using namespace desktop;
using Playing = DesktopTest;

TEST_F(Playing, AClickSendsTheMessageAndClosingTheWindowQuits)
{
    Program program;
    program.start({ example("hello.kivpat") });
    auto hello = window("hello");
    program.wait_for_line("Hello world");
    hello.set_area({ 300, 400, 600, 300 });
    EXPECT_EQ(hello.area(), (Area { 300, 400, 600, 300 }));
    click(hello.at(40, 154));
    program.wait_for_line("Hello world");
    auto console = window("Kiv Runtime");      // the example has opened it
    console.close();
    wait_until_gone(console);
    hello.close();
    EXPECT_EQ(program.wait_for_end(), 0);
}

TEST_F(Playing, ADisposedPatcherEndsTheProgramUnlessItHasOpenedAnother)
{
    Program program;
    auto patcher = [&](const std::string& name, const std::string& message) {
        return program.home.write(name,
            R"({"patcher": {"defrect": [100, 100, 300, 200], "boxes": [
            {"box": {"kivclass": "message", "id": "a", "patching_rect": [10, 10, 250, 22], "text": ")"
                + message + R"("}},
            {"box": {"kivclass": "newobj", "id": "b", "text": "thispatcher", "patching_rect": [10, 80, 80, 22]}}],
            "lines": [{"patchline": {"source": ["a", 0], "destination": ["b", 0]}}]}})");
    };
    auto next = patcher("next.kivpat", "dispose");
    program.start({ patcher("first.kivpat", "dispose; kiv openfile another " + next) });
    auto shown = program.window("first");
    click(shown.at(20, 45));
    wait_until_gone(shown);
    click(program.window("next").at(20, 45));
    EXPECT_EQ(program.wait_for_end(), 0);
}

TEST_F(Playing, ALineOfTheConsoleShowsTheBoxThatHasPostedIt)
{
    Program program;
    program.start({ program.home.write("wrong.kivpat", R"({"patcher": {"defrect": [100, 100, 300, 300], "boxes": [
        {"box": {"kivclass": "newobj", "id": "a", "text": "receive play", "patching_rect": [20, 20, 100, 22]}},
        {"box": {"kivclass": "newobj", "id": "b", "text": "wendle32~", "patching_rect": [20, 60, 100, 22]}},
        {"box": {"kivclass": "newobj", "id": "c", "text": "receive kit", "patching_rect": [20, 140, 100, 22]}},
        {"box": {"kivclass": "newobj", "id": "d", "text": "cressel~ drums", "patching_rect": [20, 180, 100, 22]}}], "lines": [
        {"patchline": {"source": ["a", 0], "destination": ["b", 0]}},
        {"patchline": {"source": ["c", 0], "destination": ["d", 0]}}]}})") });
    auto patcher = window("wrong");
    program.send("kiv kivwindow; kit appendempty 10;");
    auto console = window("Kiv Runtime");
    console.set_area({ 600, 500, 500, 300 });
    auto last_error = [&] {      // the height of its line; errors are pink
        auto shown = picture(console.area());
        auto is_pink = [](uint32_t c) { return (c >> 16) > 230 && (c >> 8 & 0xff) > 170 && (c >> 8 & 0xff) < 200; };
        auto found = std::ranges::find_if(shown.pixels.rbegin(), shown.pixels.rend(), is_pink);
        return int(shown.pixels.rend() - found) / shown.width;
    };
    // The second line is a buffer's, which stands in a patcher that is never shown, and the third the collection's, which stands in none.
    for (auto [messages, box] : { std::pair { "play open nowhere.wav;", 60 }, { "kit send 1 replace nowhere.wav;", 180 },
             { "kit append nowhere.wav;", 180 } }) {
        int before = last_error();
        program.send(messages);
        wait_for("the line", [&] { return last_error() > before; });
        double_click(console.at(250, last_error() - 5));
        EXPECT_TRUE(eventually([&] {
            auto edge = picture({ patcher.at(18, box).x, patcher.at(18, box).y, 1, 60 });
            return std::ranges::any_of(edge.pixels, [](uint32_t c) { return (c >> 8 & 0xff) > (c & 0xff) + 20; });
        })) << messages;
    }
}

TEST_F(Playing, ADragMovesASlider)
{
    Program program;
    program.start({ program.home.write("slide.kivpat", R"({"patcher": {"defrect": [100, 100, 300, 200], "boxes": [
        {"box": {"kivclass": "slider", "id": "a", "range": [0, 100], "patching_rect": [0, 0, 110, 100]}},
        {"box": {"kivclass": "newobj", "id": "b", "text": "print level", "patching_rect": [150, 20, 80, 22]}}],
        "lines": [{"patchline": {"source": ["a", 0], "destination": ["b", 0]}}]}})") });
    auto slide = window("slide");
    auto before = picture(slide.area());
    drag(slide.at(15, 80), slide.at(75, 80));
    program.wait_for_line("70");
    EXPECT_TRUE(eventually([&] { return picture(slide.area()) != before; }));
    drag(slide.at(75, 80), slide.at(25, 80), "shift");      // a tenth as fast
    program.wait_for_line("65");
}

TEST_F(Playing, TypedTextGoesFromOneProgramToAnother)
{
    Program first, second;
    first.start({ first.home.write("first.txt", "") });
    second.start({ second.home.write("second.txt", "") });
    auto one = first.window("first"), other = second.window("second");
    one.set_area({ 50, 50, 500, 400 });
    other.set_area({ 650, 50, 500, 400 });
    click(one.area().middle());
    type("Größe: 5 € (ωω)");
    key("ctrl+a");
    key("ctrl+c");
    EXPECT_EQ(clipboard(), "Größe: 5 € (ωω)");

    set_clipboard("one two");
    click(other.area().middle());
    key("ctrl+v");
    type("!");
    key("ctrl+a");
    key("ctrl+c");
    EXPECT_EQ(clipboard(), "one two!");
}

// The program finds the pointer's whole way and the press behind it at once, as after a tap. The server already says that the button is
// down, and the program asks it after a menu.
TEST_F(Playing, AClickRightAfterAMenuCountsOnceAndWhereItWasMade)
{
    Program program;
    program.start({ program.home.write("quick.kivpat", R"({"patcher": {"defrect": [100, 100, 300, 300], "locked": 1, "boxes": [
        {"box": {"kivclass": "umenu", "id": "a", "items": ["one", "two", "three"], "patching_rect": [20, 20, 100, 22]}},
        {"box": {"kivclass": "message", "id": "b", "text": "passed", "patching_rect": [20, 160, 80, 22]}},
        {"box": {"kivclass": "message", "id": "c", "text": "clicked", "patching_rect": [20, 200, 80, 22]}},
        {"box": {"kivclass": "newobj", "id": "d", "text": "print", "patching_rect": [20, 240, 80, 22]}}], "lines": [
        {"patchline": {"source": ["a", 1], "destination": ["d", 0]}},
        {"patchline": {"source": ["b", 0], "destination": ["d", 0]}},
        {"patchline": {"source": ["c", 0], "destination": ["d", 0]}}]}})") });
    auto quick = window("quick");
    for (int round = 0; round < 3; ++round) {
        click(quick.at(60, 55));
        click(popup(50).area().middle());
        program.wait_for_line("two");
        while_stopped(program.id(), [&] {
            for (int y : { 190, 195, 235 })
                move(quick.at(50, y));
            press();
        });
        release();
        program.wait_for_line("clicked");
    }
    std::string heard;
    std::istringstream lines(program.console());
    for (std::string line; std::getline(lines, line);)
        for (std::string word : { "two", "passed", "clicked" })
            heard += line.starts_with(word) ? word.substr(0, 1) : "";
    EXPECT_EQ(heard, "tctctc");
}

TEST_F(Playing, ALongMenuOpensWithTheChosenItemUnderThePointer)
{
    std::string items;
    for (int i = 0; i < 80; ++i)
        items += (i ? ", \"item" : "\"item") + std::to_string(i) + '"';
    Program program;
    program.start({ program.home.write("long.kivpat",
        R"({"patcher": {"defrect": [100, 100, 300, 400], "locked": 1, "boxes": [
        {"box": {"kivclass": "newobj", "id": "a", "text": "receive menu", "patching_rect": [20, 20, 100, 22]}},
        {"box": {"kivclass": "umenu", "id": "b", "items": [)"
            + items + R"(], "patching_rect": [20, 200, 100, 22]}},
        {"box": {"kivclass": "newobj", "id": "c", "text": "print", "patching_rect": [20, 240, 80, 22]}}], "lines": [
        {"patchline": {"source": ["a", 0], "destination": ["b", 0]}},
        {"patchline": {"source": ["b", 1], "destination": ["c", 0]}}]}})") });
    auto shown = window("long");
    for (std::string chosen : { "72", "5", "40" }) {
        program.send("menu " + chosen + ";");
        EXPECT_EQ(program.wait_for_line("item"), "item" + chosen + " ");
        click(shown.at(60, 235));
        popup(300).wait_until_drawn();
        click(shown.at(60, 235));
        EXPECT_EQ(program.wait_for_line("item"), "item" + chosen + " ");
    }

    // The press that opens it chooses only when the pointer has moved meanwhile.
    auto hold = [&] {
        move(shown.at(60, 235));
        press();
        popup(300).wait_until_drawn();
        std::this_thread::sleep_for(std::chrono::milliseconds(300));      // a menu takes no shorter press
    };
    hold();
    release();
    click(shown.at(60, 255));
    EXPECT_EQ(program.wait_for_line("item"), "item41 ");
    hold();
    drag_to(shown.at(60, 275));
    release();
    EXPECT_EQ(program.wait_for_line("item"), "item43 ");
    hold();
    drag_to(shown.at(60, 275));
    drag_to(shown.at(60, 235));
    release();
    EXPECT_EQ(program.wait_for_line("item"), "item43 ");

    // Keys go on from the present item while the press is held.
    hold();
    for (auto* pressed : { "Down", "Down", "Return" })
        key(pressed);
    EXPECT_EQ(program.wait_for_line("item"), "item45 ");
    release();
}

TEST_F(Playing, WhatIsTypedIsEnteredBeforeAClickElsewhereCounts)
{
    Program program;
    const std::string toggle = R"({"box": {"kivclass": "toggle", "id": "a", "patching_rect": [20, 20, 22, 22]}},
        {"box": {"kivclass": "newobj", "id": "b", "text": "print", "patching_rect": [100, 20, 80, 22]}})";
    const std::string cord = R"({"patchline": {"source": ["a", 0], "destination": ["b", 0]}})";
    program.home.write("panel.kivpat", R"({"patcher": {"locked": 1, "boxes": [)" + toggle + R"(], "lines": [)" + cord + "]}}");
    program.start({ program.home.write("song.kivpat",
        R"({"patcher": {"defrect": [100, 100, 400, 300], "boxes": [)" + toggle + R"(,
        {"box": {"kivclass": "bpatcher", "id": "c", "name": "panel.kivpat", "patching_rect": [0, 100, 200, 100]}},
        {"box": {"kivclass": "number", "id": "d", "patching_rect": [20, 60, 60, 22]}},
        {"box": {"kivclass": "newobj", "id": "e", "text": "print", "patching_rect": [100, 60, 80, 22]}}], "lines": [)"
            + cord + R"(, {"patchline": {"source": ["d", 0], "destination": ["e", 0]}}]}})") });
    auto song = window("song");
    for (auto [place, typed] : { std::pair { song.at(31, 55), "40" }, { song.at(31, 155), "60" } }) {
        click(song.at(60, 95));
        type(typed);
        click(place);
        program.wait_for_line(typed);
        program.wait_for_line("1");
        type("72");
        key("Return");
        program.wait_for_line("72");
    }
}

// So a song's keys play again.
TEST_F(Playing, EscapeTakesTheKeyboardFromANumber)
{
    Program program;
    program.start({ program.home.write("song.kivpat", R"({"patcher": {"defrect": [100, 100, 400, 300], "boxes": [
        {"box": {"kivclass": "number", "id": "a", "patching_rect": [20, 20, 60, 22]}},
        {"box": {"kivclass": "newobj", "id": "b", "text": "key", "patching_rect": [20, 60, 60, 22]}},
        {"box": {"kivclass": "newobj", "id": "c", "text": "print", "patching_rect": [20, 100, 60, 22]}}],
        "lines": [{"patchline": {"source": ["b", 0], "destination": ["c", 0]}}]}})") });
    auto song = window("song");
    for (auto [typed, digit, heard] : { std::tuple("", "7", "55"), { "90\n", "8", "56" } }) {
        click(song.at(60, 55));
        type(typed);
        key("Escape");
        program.wait_for_line("27");
        type(digit);
        program.wait_for_line(heard);
    }
}

TEST_F(Playing, ACtrlClickPlaysABoxOfAnUnlockedPatcher)
{
    Program program;
    const std::string number = R"({"box": {"kivclass": "number", "id": "a", "patching_rect": [20, 20, 60, 22]}},
        {"box": {"kivclass": "newobj", "id": "b", "text": "print", "patching_rect": [100, 20, 60, 22]}})";
    const std::string cord = R"(], "lines": [{"patchline": {"source": ["a", 0], "destination": ["b", 0]}}]}})";
    program.home.write("panel.kivpat",
        R"({"patcher": {"locked": 1, "boxes": [)" + number + R"(,
        {"box": {"kivclass": "newobj", "id": "c", "text": "p inside", "patching_rect": [20, 60, 80, 22],
            "patcher": {"boxes": []}}})"
            + cord);
    program.start({ program.home.write("song.kivpat",
        R"({"patcher": {"defrect": [100, 100, 400, 300], "locked": 0, "boxes": [)" + number + R"(,
        {"box": {"kivclass": "bpatcher", "id": "c", "name": "panel.kivpat", "patching_rect": [0, 100, 200, 100]}})"
            + cord) });
    auto song = window("song");
    const Point box = song.at(60, 55), box_in_panel = song.at(60, 155), patcher_in_panel = song.at(40, 195);
    for (auto [place, typed] : { std::pair { box, "150" }, { box_in_panel, "88" } }) {
        click(place, "ctrl");
        type(typed);
        key("Return");
        program.wait_for_line(typed);
        type("7");
        click(song.at(300, 250));      // elsewhere
        program.wait_for_line("7");
    }
    double_click(patcher_in_panel, "ctrl");
    window("inside").close();
    song.activate();
    EXPECT_EQ(song.title(), "song");
    click(box, "ctrl");
    key("b");      // which makes a button, since a number has no use for it
    EXPECT_TRUE(eventually([&] { return song.title() == "song*"; }));
}
