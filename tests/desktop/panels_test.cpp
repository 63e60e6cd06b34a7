// The floating panels, the lens, the holder and the code box with the real pointer and keys.
#include <filesystem>

#include "desktop/desktop.h"

using namespace desktop;

namespace {

constexpr int menu_bar = 24;
constexpr uint32_t green = 0x00ff00;

constexpr const char* document =
    R"({"patcher": {"fileversion": 1, "locked": 0, "defrect": [450, 560, 500, 330], "toolbarid": "patcherwindow",
    "toolbarvisible": 0, "boxes": [
    {"box": {"id": "a", "kivclass": "comment", "text": "one", "patching_rect": [140, 20, 40, 20]}},
    {"box": {"id": "g", "kivclass": "panel", "grad1": [0, 1, 0, 1], "patching_rect": [20, 20, 80, 20]}},
    {"box": {"id": "h", "kivclass": "panel", "grad1": [0, 1, 0, 1], "patching_rect": [20, 80, 80, 20]}},
    {"box": {"id": "b", "kivclass": "comment", "text": "two", "patching_rect": [140, 80, 40, 20]}},
    {"box": {"id": "c", "kivclass": "codebox", "code": "out = in;", "patching_rect": [260, 20, 200, 200]}},
    {"box": {"id": "d", "kivclass": "newobj", "text": "floater", "patching_rect": [20, 200, 80, 20]}},
    {"box": {"id": "e", "kivclass": "newobj", "text": "closebang", "patching_rect": [120, 200, 80, 20]}},
    {"box": {"id": "f", "kivclass": "newobj", "text": "print", "patching_rect": [120, 240, 80, 20]}}],
    "lines": [{"patchline": {"source": ["e", 0], "destination": ["f", 0]}}]}})";

struct Panels : DesktopTest {
    void start()
    {
        program.start({ program.home.write("boxes.kivpat", document) });
        patcher = window("boxes");
        patcher.wait_until_drawn();
    }
    void SetUp() override
    {
        auto folder = std::filesystem::path(program.home.write("boxes.kivpat", document)).parent_path();
        std::filesystem::copy_file(in_build_folder("test-plugins/floater.kve"), folder / "floater.kve");
        start();
    }

    Point at(int x, int y) const { return patcher.at(x, y + menu_bar); }
    void select_comments() { drag(at(125, 5), at(170, 130)); }
    bool panels_become(uint32_t color)
    {
        constexpr int tint_of_selection = 120;
        auto has_color = [&](Point p) { return picture({ p.x, p.y, 1, 1 }).count(color, tint_of_selection) == 1; };
        return eventually([&] { return has_color(at(85, 30)) && has_color(at(85, 90)); });
    }
    std::string copied()
    {
        key("ctrl+c");
        return clipboard();
    }

    Program program;
    Window patcher {};
};

TEST_F(Panels, OneDragRecoloursTwoBoxesInOneStepAndASwatchIsKept)
{
    auto open_panel = [&] {
        drag(at(5, 5), at(110, 130));
        program.send("floater recolor grad1;");
        auto colors = window("Colors");
        colors.wait_until_drawn();
        return colors;
    };
    auto colors = open_panel();
    drag(colors.at(275, 80), colors.at(275, 39));      // up the hues to red
    EXPECT_TRUE(panels_become(0xff0000));
    click(colors.at(165, 225));      // store
    click(colors.at(25, 252));
    keep_picture("colors");
    patcher.activate();
    key("ctrl+z");
    EXPECT_TRUE(panels_become(green));
    EXPECT_TRUE(eventually([&] { return pixel(colors.at(150, 20)) == green; }));

    program.send("kiv clean;");
    EXPECT_EQ(program.quit(), 0);
    start();
    EXPECT_EQ(pixel(open_panel().at(25, 252)), 0xff0000u);
}

TEST_F(Panels, ShowFontsChangesTheConsoleAndThenTwoBoxes)
{
    program.send("kiv kivwindow; nobody there;");
    auto console = window("Kiv Runtime");
    console.set_area({ 600, 40, 500, 250 });
    console.activate();
    key("ctrl+t");
    auto fonts = window("Fonts");
    fonts.set_area({ 60, 60, 440, 330 });
    Area names { fonts.at(12, 0).x, fonts.at(0, 60).y, 200, 160 };
    EXPECT_TRUE(eventually([&] { return picture(names).count(0, 100) > 200; })) << "no font is offered";
    auto choose_size = [&](const char* size) {
        click(fonts.at(400, 38));
        key("ctrl+a");
        type(size);
    };
    Area rows { console.at(0, 60).x, console.at(0, 60).y, 300, 60 };
    console.wait_until_drawn();
    auto before = picture(rows);
    click(fonts.at(100, 38));
    key("ctrl+a");
    type("Liberation Mono\n");
    EXPECT_TRUE(eventually([&] { return picture(rows) != before; }));
    before = picture(rows);
    choose_size("24\n");
    EXPECT_TRUE(eventually([&] { return picture(rows) != before; }));

    select_comments();
    choose_size("24\n");
    keep_picture("fonts");
    patcher.activate();
    auto larger = copied();
    auto first = larger.find("\"fontsize\" : 24");
    EXPECT_NE(larger.find("\"fontsize\" : 24", first + 1), std::string::npos) << larger;
    fonts.activate();
    key("ctrl+z");      // the dialog passes it on
    key("ctrl+t");
    wait_until_gone(fonts);
    patcher.activate();
    select_comments();
    EXPECT_EQ(copied().find("\"fontsize\" : 24"), std::string::npos);
}

TEST_F(Panels, TheFontsCloseByThemselvesAndLeaveTheProgramsOwnWindowsAsTheyAre)
{
    auto open_fonts = [&] {
        patcher.activate();
        key("ctrl+t");
        auto fonts = window("Fonts");
        fonts.set_area({ 60, 60, 440, 330 });
        return fonts;
    };
    auto fonts = open_fonts();
    click(fonts.at(60, 130));
    key("ctrl+w");
    wait_until_gone(fonts);
    EXPECT_TRUE(patcher.is_shown());

    fonts = open_fonts();
    double_click(at(250, 290));
    auto explorer = window("Object Explorer");
    explorer.set_area({ 700, 60, 450, 400 });
    explorer.activate();
    type("gate");
    click(fonts.at(60, 130));
    key("ctrl+w");
    wait_until_gone(fonts);
    program.send("kiv preferences;");
    for (auto own : { window("Preferences"), explorer }) {
        own.activate();
        key("ctrl+t");
        key("ctrl+w");
        wait_until_gone(own);
        EXPECT_FALSE(find_window("Fonts"));
    }
    EXPECT_FALSE(find_window("Kiv", program.id()));      // a question
}

TEST_F(Panels, AFontListThatCannotBeReadIsKeptUntilItChanges)
{
    const std::string recent = "config/Vandrel/recentfonts.kivfonts", favorites = "config/Vandrel/favoritefonts.kivfonts";
    for (auto& list : { recent, favorites })
        program.home.write(list, "{ damaged");
    program.send("kiv favoritefont Serif; nobody there;");
    program.wait_for_line("nobody");
    EXPECT_EQ(program.quit(), 0);
    EXPECT_EQ(program.home.read(recent), "{ damaged");
    EXPECT_NE(program.home.read(favorites).find("Serif"), std::string::npos);
}

TEST_F(Panels, TheLensFollowsThePointerOverTwoPatchersAndClosesNeither)
{
    program.open(program.home.write("other.kivpat", R"({"patcher": {"defrect": [20, 80, 400, 300], "bgcolor": [0, 0, 1, 1],
        "toolbarid": "patcherwindow", "readonlytoolbarid": "patcherwindow"}})"));
    auto other = window("other");
    move(at(100, 30));
    program.send("kiv magnifier;");
    auto lens = popup().area();
    Point middle = lens.middle();
    move(at(90, 30));      // ten from the right edge of a green box
    EXPECT_TRUE(eventually([&] { return pixel(middle + Point { 14, 0 }) == green && pixel(middle + Point { 30, 0 }) != green; }));
    keep_picture("lens");
    move(other.at(60, 150));
    EXPECT_TRUE(eventually([&] { return pixel(middle) == 0x0000ffu; }));
    Area inside { middle.x - 50, middle.y - 50, 100, 100 };
    other.close();
    EXPECT_TRUE(eventually([&] { return picture(inside).count(0xffffff) == 10000; }));
    EXPECT_EQ(program.console().find("bang"), std::string::npos);

    drag(middle, middle + Point { -40, -300 });
    EXPECT_EQ(popup().area().middle(), (middle + Point { -40, -300 }));

    click(middle + Point { -40 + 78, -300 + 78 });      // its menu, and there "Magnify under magnifier"
    ASSERT_TRUE(eventually([] { return popups().size() == 2; }));
    popups()[1].wait_until_drawn();
    click(popups()[1].at(60, -12));
    drag(middle + Point { -40, -300 }, at(60, 90));
    EXPECT_TRUE(eventually([&] { return pixel(at(120, 90)) == green; }));      // beside the box, but for the lens

    key("ctrl+o");
    window("Open");
    EXPECT_TRUE(eventually([] { return popups().empty(); })) << "the lens would hide a dialog's buttons";
    key("Escape");
    EXPECT_TRUE(eventually([] { return popups().size() == 1; }));
    patcher.close();
    program.wait_for_line("bang");
}

TEST_F(Panels, AHolderMarksItsBoxesAndGoesOnAClickAKeyOrAnotherWindow)
{
    auto show = [&] {
        program.send("floater hold;");
        auto holder = window("PatcherHolder");
        holder.wait_until_drawn();
        EXPECT_TRUE(eventually([&] { return active_window() == holder; }));
        return holder;
    };
    auto holder = show();
    move(holder.at(60, 55));
    program.wait_for_line("specialcount");
    holder.wait_until_drawn();
    keep_picture("holder");
    click(holder.at(50, 55));
    program.wait_for_line("invisaction");
    wait_until_gone(holder);
    holder = show();
    key("x");
    program.wait_for_line("keyaction");
    wait_until_gone(holder);
    holder = show();
    auto posted = program.console().size();
    move(at(200, 150));
    press();
    wait_until_gone(holder);
    release();
    EXPECT_EQ(program.console().find("invisaction", posted), std::string::npos) << "the user hasn't left the program";
    holder = show();
    Program another;
    another.start({ another.home.write("another.kivpat", R"({"patcher": {"defrect": [20, 40, 200, 150]}})") });
    another.window("another").activate();
    program.wait_for_line("invisaction");
}

TEST_F(Panels, APopupLiesWithTheWindowThatItFollows)
{
    program.send("floater pop;");
    wait_for("the popup", [] { return windows().size() == 2; });
    auto popup = windows().back();
    ASSERT_EQ(popup.transient_for(), patcher);
    EXPECT_EQ(active_window(), patcher);
    popup.wait_until_drawn();
    keep_picture("popup");
    auto area = popup.area();
    constexpr uint32_t rim = 0x808080;
    for (Point edge : { Point { 1, area.height / 2 }, { area.width - 4, area.height / 2 }, { area.width / 2, 1 },
             { area.width / 2, area.height - 4 } })
        EXPECT_EQ(pixel(popup.at(edge.x, edge.y)), rim) << edge.x << ' ' << edge.y;

    program.open(
        program.home.write("cover.kivpat", R"({"patcher": {"defrect": [400, 500, 600, 420], "bgcolor": [0, 0, 1, 1]}})"));
    auto cover = window("cover");
    cover.activate();
    EXPECT_TRUE(eventually([&] { return pixel(area.middle()) == 0x0000ff; }));
    patcher.activate();
    EXPECT_TRUE(eventually([&] { return pixel(area.middle()) != 0x0000ff; }));
    click(area.middle());
    EXPECT_EQ(active_window(), patcher);
}

TEST_F(Panels, ACodeBoxTakesTypingAndTheEditingKeys)
{
    click(at(400, 120));
    type(" // more");
    key("ctrl+a");
    EXPECT_EQ(copied(), "out = in; // more");
    set_clipboard("pasted");
    key("ctrl+v");
    key("BackSpace");
    keep_picture("codebox");
    drag(at(230, 5), at(300, 60));
    EXPECT_NE(copied().find("\"paste\""), std::string::npos) << clipboard();
}

}
