// What stands around a patcher's canvas, used with the real pointer and keys.
#include <filesystem>
#include <fstream>

#include "desktop/desktop.h"

using namespace desktop;
using Frame = DesktopTest;

constexpr int menu_bar = 24, bars_below = 46;

TEST_F(Frame, AButtonShowsItsCaptionAndItsClue)
{
    Program program;
    program.start({ program.home.write("plain.kivpat", R"({"patcher": {"defrect": [100, 200, 500, 300], "boxes": []}})") });
    auto plain = window("plain");
    plain.wait_until_drawn();
    EXPECT_EQ(plain.area(), (Area { 100, 200 - menu_bar, 500, menu_bar + 300 + bars_below }));
    Area status { 100, 500, 500, 20 };
    move(plain.at(-55, -13));
    EXPECT_TRUE(eventually([] { return popups().size() == 1; }));
    EXPECT_TRUE(eventually([&] { return picture(status).count(0, 80) > 50; }));
    keep_picture("frame-caption");
    move(plain.at(200, 100));
    EXPECT_TRUE(eventually([&] { return popups().empty() && picture(status).count(0, 80) == 0; }));
    click(plain.at(-55, -13));
    window("Kiv Runtime").wait_until_drawn();
    program.send("kiv showwelcomescreen;");
    auto welcome = window("Welcome");
    welcome.wait_until_drawn();
    click(welcome.at(50, menu_bar + 96));
    window("hello").wait_until_drawn();
    keep_picture("frame-welcome");
}

TEST_F(Frame, ErrorsAreShownOneAfterTheOther)
{
    Program program;
    auto trace = program.home.write("trace", "");
    std::filesystem::remove(trace);
    auto plugins = program.home.write("plugins.txt", "kiv setsearchpath " + in_build_folder("test-plugins") + ";");
    program.start({ plugins, program.home.write("faulty.kivpat", R"({"patcher": {"defrect": [100, 200, 500, 300], "boxes": [
        {"box": {"kivclass": "newobj", "id": "a", "text": "receive faults", "patching_rect": [20, 20, 100, 22]}},
        {"box": {"kivclass": "newobj", "id": "b", "text": "complain", "patching_rect": [200, 100, 100, 22]}}],
        "lines": [{"patchline": {"source": ["a", 0], "destination": ["b", 0]}}]}})") });
    auto faulty = window("faulty");
    program.send("faults report first \"odd:`touch " + trace + "`\"; faults report second \"\";");
    Area bar { 100, 200, 500, 26 }, around_box { 280, 306, 140, 60 };
    auto is_yellow = [&] { return picture(bar).count(0xfceca4, 25) > 5000; };
    ASSERT_TRUE(eventually(is_yellow));
    faulty.wait_until_drawn();
    auto first = picture(bar), box = picture(around_box);
    click({ 130, 213 });
    program.wait_for_line("can't open odd:");
    EXPECT_FALSE(std::filesystem::exists(trace));
    click({ 450, 213 });
    EXPECT_TRUE(eventually([&] { return picture(around_box) != box; }));
    keep_picture("frame-error");
    click({ 587, 213 });
    program.wait_for_line("dismissed 1");
    EXPECT_TRUE(eventually([&] { return is_yellow() && picture(bar) != first; }));
    click({ 587, 213 });
    program.wait_for_line("dismissed 2");
    EXPECT_TRUE(eventually([&] { return !is_yellow(); }));
}

TEST_F(Frame, TabsAreChosenSearchedAndHidden)
{
    Program program;
    std::ifstream file(example("tabs.kivpat"));
    std::string document(std::istreambuf_iterator<char>(file), {}), locked = "\"locked\": 1,";
    document.erase(document.find(locked), locked.size());      // for Undo on the tab "Play"
    program.start({ program.home.write("tabs.kivpat", document) });
    auto tabs = window("tabs");
    tabs.wait_until_drawn();
    auto corner = tabs.at(0, 60);
    Area page { corner.x, corner.y, 600, 200 };
    auto shows = [&](const Picture& wanted) { return eventually([&] { return picture(page) == wanted; }); };
    auto root = picture(page);
    click(tabs.at(100, menu_bar + 13));
    tabs.wait_until_drawn();
    auto play = picture(page);
    EXPECT_TRUE(play != root);
    click(tabs.at(30, menu_bar + 13));
    EXPECT_TRUE(shows(root));

    key("ctrl+f");
    type("rec");
    tabs.wait_until_drawn();
    keep_picture("frame-find");
    click(tabs.at(140, menu_bar + 13));      // the matches in subpatchers
    tabs.wait_until_drawn();
    key("ctrl+g");
    key("ctrl+c");
    keep_picture("frame-found");
    EXPECT_NE(clipboard().find("receive tabs_level"), std::string::npos);
    click(tabs.at(-25, menu_bar + 13));      // Done

    auto hide_root = [&] {
        move(tabs.at(500, menu_bar + 13));
        press(Button::RIGHT);
        popup().wait_until_drawn();
        drag_to(popup().area().middle());
        release(Button::RIGHT);
        if (auto open = popups(); !open.empty())      // a menu ignores a release that comes very soon
            click(open.back().area().middle());
        tabs.wait_until_drawn();
    };
    click(tabs.at(30, menu_bar + 13));
    EXPECT_TRUE(shows(root));
    hide_root();
    EXPECT_TRUE(shows(play));
    key("ctrl+z");
    click(tabs.at(30, menu_bar + 13));
    EXPECT_TRUE(shows(root));
    hide_root();
    click(tabs.at(30, menu_bar + 13));
    EXPECT_TRUE(shows(play));
    tabs.close();
}

// Chooses an item of the menu that has just opened.
static void choose_item(int index, int count)
{
    auto menu = popup();
    menu.wait_until_drawn();
    auto area = menu.area();
    click({ area.middle().x, area.y + area.height * (2 * index + 1) / (2 * count) });
}

TEST_F(Frame, TheQuestionMarkOpensItsMenuAndLeavesTheTabAsItIs)
{
    Program program;
    program.start({ example("tabs.kivpat") });
    auto tabs = window("tabs");
    tabs.wait_until_drawn();
    constexpr int find_bar = 26;
    key("ctrl+f");
    click(tabs.at(199, menu_bar + find_bar + 13));
    choose_item(1, 2);      // Select All
    EXPECT_TRUE(eventually([] {
        key("ctrl+c");
        return clipboard().find("p Watch") != std::string::npos;
    }));

    key("Delete");      // with the last tabbed subpatcher the tabs go, and the canvas still hears the keys
    tabs.wait_until_drawn();
    move(tabs.at(200, 200));
    key("t");
    EXPECT_TRUE(eventually([] {
        key("ctrl+c");
        return clipboard().find("\"toggle\"") != std::string::npos;
    }));
}

TEST_F(Frame, TheSidebarStaysWideEnoughAndItsButtonClosesIt)
{
    Program program;
    program.start({ program.home.write("plain.kivpat", R"({"patcher": {"defrect": [100, 200, 500, 300], "boxes": []}})") });
    auto plain = window("plain");
    plain.wait_until_drawn();
    const auto before = plain.area();
    const Point button = plain.at(-30, -13);
    auto becomes = [&](Area area) { return eventually([&] { return plain.area() == area; }); };
    click(button);
    auto with_sidebar = before;
    with_sidebar.width += 406;
    ASSERT_TRUE(becomes(with_sidebar)) << plain.area();
    plain.wait_until_drawn();
    drag(plain.at(503, 150), plain.at(-2, 150));
    plain.wait_until_drawn();
    keep_picture("frame-narrow-sidebar");
    click(plain.at(-30, menu_bar + 13));      // its last tab, the console
    auto shows_list = [&] { return picture({ plain.at(-200, 0).x, 240, 190, 60 }).count(0xffffff, 20) > 5000; };
    EXPECT_TRUE(eventually(shows_list));
    click(plain.at(-243, -13));      // the console's button "Inspect"
    EXPECT_TRUE(eventually([&] { return !shows_list(); }));
    drag(plain.at(-313, 150), plain.at(503, 150));
    plain.wait_until_drawn();
    click(button);
    EXPECT_TRUE(becomes(before)) << plain.area();
    plain.activate();
    key("ctrl+m");
    window("Kiv Runtime");
}

TEST_F(Frame, FullScreenTakesTheBarsAndBringsThemBackWithTheirHiddenItems)
{
    Program program;
    auto plugins = program.home.write("plugins.txt", "kiv setsearchpath " + in_build_folder("test-plugins") + ";");
    program.start({ plugins, program.home.write("narrow.kivpat", R"({"patcher": {"defrect": [100, 200, 140, 200],
        "bgcolor": [0, 0, 1, 1], "boxes": [{"box": {"kivclass": "newobj", "id": "a", "text": "floater"}}]}})") });
    auto area = window("narrow").area();
    program.send("floater fullscreen 1;");
    EXPECT_TRUE(eventually([] { return pixel({ 640, 1020 }) == 0x0000ffu; }));
    program.send("floater fullscreen 0;");
    ASSERT_TRUE(eventually([&] { return find_window("narrow") && window("narrow").area() == area; }));
    auto narrow = window("narrow");
    narrow.wait_until_drawn();
    click(narrow.at(-10, -13));
    choose_item(1, 2);      // Show Sidebar
    EXPECT_TRUE(eventually([&] { return narrow.area().width > 400; }));
}
