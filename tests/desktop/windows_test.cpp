// What the window manager sees of the program's windows: their places, their names and their size on a dense screen.
#include <algorithm>
#include <chrono>
#include <thread>

#include "desktop/desktop.h"
#include "support/collective_bytes.h"

using namespace desktop;

namespace {

struct Windows : DesktopTest {
    // A patcher whose thispatcher hears the name "here" and prints its answers.
    Window open_patcher(const std::string& name)
    {
        program.start({ program.home.write(name + ".kivpat", R"({"patcher": {"defrect": [200, 150, 300, 200], "boxes": [
            {"box": {"kivclass": "newobj", "id": "a", "text": "r here", "patching_rect": [20, 20, 80, 22]}},
            {"box": {"kivclass": "newobj", "id": "b", "text": "thispatcher", "patching_rect": [20, 60, 80, 22]}},
            {"box": {"kivclass": "newobj", "id": "c", "text": "print", "patching_rect": [20, 100, 80, 22]}}],
            "lines": [{"patchline": {"source": ["a", 0], "destination": ["b", 0]}},
                      {"patchline": {"source": ["b", 0], "destination": ["c", 0]}}]}})") });
        return window(name);
    }

    Program program;
};

}

TEST_F(Windows, ARectangleThatIsSetIsTheOneThatIsReadBack)
{
    open_patcher("placed");
    program.send("here window getsize;");
    EXPECT_EQ(program.wait_for_line("size"), "window size 200 150 500 350");
    program.send("here window size 400 300 720 540, window exec, window getsize;");
    program.wait_for_line("size");
    for (std::string flag : { "nozoom", "nogrow", "grow" }) {      // each makes the native window again
        program.send("here window flags " + flag + ", window exec, window gettitle;");
        program.wait_for_line("title");
        window("placed");
        program.send("here window getsize;");
        EXPECT_EQ(program.wait_for_line("size"), "window size 400 300 720 540") << flag;
    }
}

TEST_F(Windows, TellTheirSizeToALoadbang)
{
    program.start({ program.home.write("asks.kivpat", R"({"patcher": {"defrect": [200, 150, 300, 200], "boxes": [
        {"box": {"kivclass": "newobj", "id": "a", "text": "loadbang"}},
        {"box": {"kivclass": "message", "id": "b", "text": "window getsize"}},
        {"box": {"kivclass": "newobj", "id": "c", "text": "thispatcher"}},
        {"box": {"kivclass": "newobj", "id": "d", "text": "print"}}],
        "lines": [{"patchline": {"source": ["a", 0], "destination": ["b", 0]}},
                  {"patchline": {"source": ["b", 0], "destination": ["c", 0]}},
                  {"patchline": {"source": ["c", 0], "destination": ["d", 0]}}]}})") });
    EXPECT_EQ(program.wait_for_line("size"), "window size 200 150 500 350");
}

TEST_F(Windows, ComeBackFromZoom)
{
    auto before = open_patcher("zoomed").area();
    program.send("here window zoom 1, window exec;");
    EXPECT_TRUE(eventually([] { return window("zoomed").area().width == 1280; }));
    program.send("here window zoom 0, window exec;");
    EXPECT_TRUE(eventually([&] { return window("zoomed").area() == before; })) << window("zoomed").area();
}

TEST_F(Windows, AreZoomedAndRestoredByUserAndScriptInTurn)
{
    auto shown = open_patcher("zoomed");
    auto before = shown.area();
    auto comes_to = [&](bool is_zoomed) {
        wait_for(
            is_zoomed ? "the zoom" : "the old size", [&] { return shown.area().width == (is_zoomed ? 1280 : before.width); });
        settle();
    };
    shown.set_maximized(true);
    comes_to(true);
    program.send("here window zoom 0, window exec;");
    comes_to(false);
    program.send("here window zoom 1, window exec;");
    comes_to(true);
    shown.set_maximized(false);
    comes_to(false);
    program.send("here window zoom 1, window exec;");
    comes_to(true);
}

TEST_F(Windows, TheConsoleBeginsOnTheScreenAndComesBackWhereItStood)
{
    auto patcher = open_patcher("beside");
    key("ctrl+m");
    auto console = window("Kiv Runtime");
    EXPECT_LE(console.area().x + console.area().width, 1280);
    const Area place { 600, 500, 400, 300 };
    console.set_area(place);
    console.close();
    wait_until_gone(console);
    patcher.activate();
    key("ctrl+m");
    EXPECT_EQ(window("Kiv Runtime").area(), place);
    for (int round = 0; round < 2; ++round) {
        program.send("kiv minimizeall;");
        wait_for("all windows to go", [] { return windows().empty(); });
        program.send("kiv restoreall;");
        window("beside");
        EXPECT_EQ(window("Kiv Runtime").area(), place);
    }
    EXPECT_EQ(program.quit(), 0);
    program.start();
    EXPECT_EQ(window("Kiv Runtime").area(), place);
}

// The release of the button goes to nobody.
TEST_F(Windows, WhenOneClosesUnderTheButtonTheNextClickWorks)
{
    auto patcher = [&](const std::string& name, int x, const std::string& message, const std::string& receiver) {
        return program.home.write(name + ".kivpat",
            R"({"patcher": {"defrect": [)" + std::to_string(x) + R"(, 150, 250, 200], "boxes": [
            {"box": {"kivclass": "message", "id": "a", "text": ")"
                + message + R"(", "patching_rect": [20, 20, 80, 22]}},
            {"box": {"kivclass": "newobj", "id": "b", "text": ")"
                + receiver + R"(", "patching_rect": [20, 60, 80, 22]}}],
            "lines": [{"patchline": {"source": ["a", 0], "destination": ["b", 0]}}]}})");
    };
    program.start({ patcher("going", 100, "wclose", "thispatcher"), patcher("staying", 500, "hello", "print") });
    auto going = window("going"), staying = window("staying");
    going.activate();
    move(going.at(40, 55));
    press();
    wait_until_gone(going);
    release();
    click(staying.at(40, 55));
    program.wait_for_line("hello");
}

TEST_F(Windows, TheLastOneMayOpenTheNextAsItCloses)
{
    auto first = open_patcher("first");
    auto file = [&](const std::string& name) { return program.home.write(name + ".kivpat", R"({"patcher": {"boxes": []}})"); };
    program.send("kiv openfile song " + file("one") + ";");
    window("one");
    first.close();
    wait_until_gone(first);
    program.send("song wclose; kiv openfile song " + file("two") + ";");
    window("two").close();
    EXPECT_EQ(program.wait_for_end(), 0);
}

TEST_F(Windows, ADockCanNameAndGroupThem)
{
    auto shown = open_patcher("größe");
    EXPECT_EQ(shown.text_property("WM_CLASS"), std::string("kivrt\0KivRT\0", 12));
    EXPECT_EQ(shown.text_property("_NET_WM_NAME"), "größe");
    EXPECT_EQ(shown.icon_width(), 64);
}

TEST_F(Windows, TheScaleFallsBackOnXftDpi)
{
    set_resources("Xft.dpi:\t192\n");
    auto area = open_patcher("dense").area();
    EXPECT_EQ(area.x, 400);
    EXPECT_EQ(area.width, 600);
}

// Xfce and KDE name a factor, too, but that is a whole number.
TEST_F(Windows, TheScaleFollowsASettingsDaemon)
{
    set_resources("Xft.dpi:\t144\n");
    set_desktop_settings({ { "Gdk/WindowScalingFactor", 1 }, { "Xft/DPI", 147456 } });
    EXPECT_EQ(open_patcher("dense").area().width, 450);
    program.quit();
    set_resources("Xft.dpi:\t192\n");
    set_desktop_settings({ { "Gdk/WindowScalingFactor", 2 }, { "Xft/DPI", 196608 } });
    EXPECT_EQ(open_patcher("denser").area().width, 600);
}

TEST_F(Windows, OpenAgainWhileAChildOfTheLastStartLivesOn)
{
    program.preload("stuck_child");
    open_patcher("first");
    program.quit();
    open_patcher("second");
}

TEST_F(Windows, AFloatingOneCoversOnlyItsOwnProgram)
{
    auto floating = open_patcher("floating");
    program.send("here window flags float; here window exec;");
    program.open(program.home.write("main.kivpat", R"({"patcher": {"defrect": [250, 200, 300, 200]}})"));
    auto main = window("main");
    auto lies_above = [](Window upper, Window lower) {
        return eventually([=] {
            auto all = windows();
            return std::ranges::find(all, upper) > std::ranges::find(all, lower);
        });
    };
    floating = window("floating");      // a new native window
    main.activate();
    EXPECT_TRUE(lies_above(floating, main));

    Program another;
    another.start({ another.home.write("foreign.kivpat", R"({"patcher": {"defrect": [250, 200, 300, 200]}})") });
    auto foreign = another.window("foreign");
    foreign.activate();
    EXPECT_TRUE(lies_above(foreign, floating));
    main.activate();
    EXPECT_TRUE(lies_above(floating, main));
    EXPECT_TRUE(lies_above(floating, foreign));
}

// The window manager raises them, or takes one away, without being asked by the program.
TEST_F(Windows, TheOneThatIsSeenHearsTheWheelAndTakesADraggedBox)
{
    auto patcher = [&](const std::string& name, int x) {
        return program.home.write(name + ".kivpat", R"({"patcher": {"defrect": [)" + std::to_string(x) + R"(, 150, 400, 300],
            "locked": 0, "boxes": [
            {"box": {"kivclass": "panel", "grad1": [0, 0, 1, 1], "id": "a", "patching_rect": [20, 20, 360, 100]}},
            {"box": {"kivclass": "panel", "id": "b", "patching_rect": [20, 900, 360, 100]}}]}})");
    };
    program.start({ patcher("first", 100), patcher("second", 300) });
    auto first = window("first"), second = window("second");
    const Point common { 400, 300 };      // on both
    auto blue = [](Window w) { return picture({ w.at(5, 0).x, 150, 190, 290 }).count(0x0000ff); };
    auto blue_at_right = [](Window w) { return picture({ w.at(205, 0).x, 150, 190, 290 }).count(0x0000ff); };
    auto expect_scrolling = [&](Window upper, auto blue_of_upper) {
        upper.wait_until_drawn();
        int before = blue_of_upper(upper);
        EXPECT_GT(before, 1000);
        scroll(common, 3);
        EXPECT_TRUE(eventually([&] { return blue_of_upper(upper) < before; })) << upper.title();
        scroll(common, -3);
        EXPECT_TRUE(eventually([&] { return blue_of_upper(upper) == before; })) << upper.title();
    };
    click(second.at(300, 300));
    first.activate();
    expect_scrolling(first, blue);
    second.activate();
    expect_scrolling(second, blue_at_right);
    second.minimize();
    expect_scrolling(first, blue);

    second.activate();
    double_click(second.at(300, 250));
    auto explorer = window("Object Explorer");
    explorer.set_area({ 750, 100, 450, 400 });
    explorer.wait_until_drawn();
    first.activate();
    drag(explorer.at(28, 92), common);
    wait_until_gone(explorer);
    first.activate();
    key("ctrl+a");
    key("ctrl+c");
    EXPECT_NE(clipboard().find("button"), std::string::npos) << clipboard();
}

// By the places of the commands in the Window menu.
TEST_F(Windows, TheMenuLeadsToEachInTurnAndPutsOneBehindAllOthers)
{
    constexpr int previous = 5, next = 6, send_to_back = 7;
    Words files;
    for (std::string name : { "a", "b", "c", "d" })
        files.push_back(program.home.write(name + ".kivpat", R"({"patcher": {"defrect": [200, 150, 500, 200]}})"));
    program.start(files);
    for (auto& file : files)
        program.window(file.substr(file.size() - 8, 1));
    auto order = [] {      // from front to back
        std::string names;
        for (auto shown : windows())
            names = shown.title() + names;
        return names;
    };
    for (auto& name : { "a", "b", "c", "d" })
        program.window(name).activate();
    move({ 5, 1000 });
    const std::pair<int, const char*> steps[] = { { next, "cbad" }, { next, "badc" }, { next, "adcb" }, { next, "dcba" },
        { send_to_back, "cbad" }, { send_to_back, "badc" }, { previous, "cbad" }, { previous, "dcba" } };
    for (auto [command, wanted] : steps) {
        key("alt+w");
        popup(100).wait_until_drawn();
        for (int i = 0; i < command; ++i)
            key("Down");
        key("Return");
        wait_for(std::string("the order ") + wanted,
            [&] { return order() == wanted && find_window(order().substr(0, 1)) == active_window(); });
    }
}

TEST_F(Windows, TheirContentKeepsWithinItsLimits)
{
    auto limited = open_patcher("limited");
    auto size = [&] {
        program.send("here window getsize;");
        return program.wait_for_line("size");
    };
    program.send("here window constraincontent 400 300 400 300;");
    EXPECT_EQ(size(), "window size 200 150 600 450");
    limited.set_area({ 200, 126, 700, 600 });
    EXPECT_EQ(size(), "window size 200 150 600 450");
    program.send("here window constraincontent 350 280;");
    limited.set_area({ 200, 126, 100, 100 });
    EXPECT_EQ(size(), "window size 200 150 550 430");
}

TEST_F(Windows, AltAndAKeyOpenAMenuAndAKeyChoosesInIt)
{
    open_patcher("keys");
    std::this_thread::sleep_for(std::chrono::milliseconds(3500));      // JUCE places a window anew when it draws after a rest
    key("alt+f");
    wait_for("the File menu", [] { return !popups().empty(); });
    window("keys");      // waits until it is drawn
    key("t");
    window("Untitled");
}

TEST_F(Windows, AboutPostsNothing)
{
    open_patcher("asking");
    program.send("kiv about 1 2;");      // the menu adds atoms, too
    window("About");
    program.send("here window gettitle;");
    program.wait_for_line("title");
    EXPECT_EQ(program.console().find("extra arguments"), std::string::npos) << program.console();
}

TEST_F(Windows, ACollectiveOpensItsPatcher)
{
    program.start({ program.home.write(
        "c.kvf", collective_bytes({ { "top.kivpat", "JSON", 3, R"({"patcher": {"title": "inside", "boxes": []}})" } })) });
    window("inside").close();
    EXPECT_EQ(program.wait_for_end(), 0);
}
