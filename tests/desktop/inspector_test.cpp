// The sidebar's inspector, the menu at an inlet and the preferences, with the real pointer and keys.
#include <cstdlib>
#include <filesystem>

#include "desktop/desktop.h"

using namespace desktop;

namespace {

class Inspecting : public DesktopTest {
protected:
    void open()
    {
        program.start(
            { program.home.write("work.kivpat", R"({"patcher": {"fileversion": 1, "defrect": [60, 180, 500, 500], "locked": 0,
            "boxes": [
            {"box": {"kivclass": "comment", "id": "a", "text": "one", "patching_rect": [50, 50, 100, 22]}},
            {"box": {"kivclass": "comment", "id": "b", "text": "two", "patching_rect": [50, 90, 100, 22]}},
            {"box": {"kivclass": "comment", "id": "c", "text": "three", "patching_rect": [50, 130, 100, 22]}},
            {"box": {"kivclass": "attrui", "id": "u", "attr": "hint", "patching_rect": [180, 238, 200, 22]}},
            {"box": {"kivclass": "slider", "id": "s", "patching_rect": [250, 200, 140, 30]}}],
            "lines": [{"patchline": {"source": ["u", 0], "destination": ["a", 0]}}]}})") });
        work = window("work");
        work.wait_until_drawn();
    }

    // A point of the canvas, or of the sidebar beside it.
    Point at(int x, int y) const { return work.at(x, y + 24); }

    // The whole patcher as text, without blanks.
    std::string contents()
    {
        click(at(450, 400));
        key("ctrl+a");
        key("ctrl+c");
        click(at(450, 440));
        auto text = clipboard();
        std::erase_if(text, [](char c) { return c == ' ' || c == '\t'; });
        return text;
    }
    static int count(const std::string& text, const std::string& part)
    {
        int found = 0;
        for (size_t place = 0; (place = text.find(part, place)) != text.npos; ++place)
            ++found;
        return found;
    }

    Program program;
    Window work {};
};

TEST_F(Inspecting, ThreeBoxesFollowTheSidebarAndEachChangeIsOneStepToUndo)
{
    open();
    auto before = contents();
    drag(at(30, 30), at(180, 165));
    click(at(471, 533));
    wait_for("the sidebar", [&] { return work.area().width > 900; });
    click(at(677, 12));      // the tab "Inspector", then "All"
    click(at(735, 38));
    work.wait_until_drawn();
    click(at(580, 397));      // the row "Font Size"
    type("\n21\n");
    click(at(780, 270));
    auto colors = window("Colors");
    colors.wait_until_drawn();
    click(colors.at(235, 50));
    colors.close();
    wait_until_gone(colors);
    keep_picture("inspector-sidebar");

    auto after = contents();
    EXPECT_EQ(count(after, "\"fontsize\":21"), 3) << after;
    EXPECT_EQ(count(after, "textcolor"), 3) << after;
    key("ctrl+z");
    key("ctrl+z");
    EXPECT_EQ(contents(), before);

    drag(at(30, 30), at(180, 165));
    key("Delete");
    EXPECT_EQ(count(contents(), "comment"), 0);
}

TEST_F(Inspecting, TheSidebarLeavesTheEditMenuToThePatcher)
{
    open();
    auto before = contents();
    click(at(471, 533));
    wait_for("the sidebar", [&] { return work.area().width > 900; });
    work.wait_until_drawn();
    double_click(at(534, 126));      // the icon of a button
    wait_for("a new box", [&] { return work.title().ends_with("*"); });
    key("ctrl+z");
    EXPECT_EQ(contents(), before);

    click(at(677, 12));      // the tab "Inspector"
    work.wait_until_drawn();
    Area rows { at(520, 60).x, at(520, 60).y, 300, 200 };
    auto empty = picture(rows);
    key("ctrl+a");
    EXPECT_TRUE(eventually([&] { return picture(rows) != empty; }));
    keep_picture("inspector-all");
}

TEST_F(Inspecting, ABoxIsNamedByHand)
{
    open();
    click(at(100, 60));
    click(at(471, 533));
    wait_for("the sidebar", [&] { return work.area().width > 900; });
    click(at(677, 12));
    work.wait_until_drawn();
    double_click(at(780, 186));
    type("über.5 :x\n");
    keep_picture("inspector-named");
    auto named = contents();
    EXPECT_EQ(count(named, "\"varname\":\"über5x\""), 1) << named;
}

TEST_F(Inspecting, ATableIsFilledFromTheKeyboard)
{
    open();
    click(at(100, 60));
    click(at(471, 533));
    wait_for("the sidebar", [&] { return work.area().width > 900; });
    click(at(677, 12));
    work.wait_until_drawn();
    key("Down");      // to the first row, "Hide on Lock"
    key("Return");
    click(at(735, 38));
    work.wait_until_drawn();
    click(at(580, 313));      // the row "Annotation", with "Hint" below it
    type("\nfirst\n");
    key("Down");
    type("\nsecond one\n");
    keep_picture("inspector-keys");
    auto made = contents();
    EXPECT_EQ(count(made, "\"hidden\":1"), 1) << made;
    EXPECT_EQ(count(made, "\"annotation\":\"first\""), 1) << made;
    EXPECT_EQ(count(made, "\"hint\":\"secondone\""), 1) << made;
}

TEST_F(Inspecting, TheArrowKeysChooseRowsBesideSliders)
{
    program.start({ program.home.write("work.kivpat", R"({"patcher": {"defrect": [60, 180, 500, 300], "locked": 1, "boxes": [
        {"box": {"kivclass": "jdatatest", "id": "a", "patching_rect": [0, 0, 400, 200]}}]}})") });
    work = window("work");
    work.wait_until_drawn();
    click(at(20, 67));      // the first row
    work.wait_until_drawn();
    Area rows { at(0, 40).x, at(0, 40).y, 200, 110 };
    auto before = picture(rows);
    key("Down");
    EXPECT_TRUE(eventually([&] { return picture(rows) != before; }));
}

TEST_F(Inspecting, ALongTextIsEditedInAWindowOfItsOwn)
{
    program.start({ program.home.write("work.kivpat", R"({"patcher": {"defrect": [60, 180, 500, 500], "locked": 0, "boxes": [
        {"box": {"kivclass": "markup", "id": "a", "text": "one two", "patching_rect": [50, 50, 100, 100]}}]}})") });
    work = window("work");
    work.wait_until_drawn();
    click(at(100, 100));
    click(at(471, 533));
    wait_for("the sidebar", [&] { return work.area().width > 900; });
    click(at(677, 12));
    work.wait_until_drawn();
    program.send("kiv testing_dialogsuppress 1;");
    work.activate();
    click(at(885, 229));      // "edit", in the row "Source Text"
    settle();
    EXPECT_EQ(windows().back(), work);
    program.send("kiv testing_dialogsuppress 0;");
    work.activate();
    click(at(885, 229));
    wait_for("the editor", [&] { return windows().back() != work; });
    auto editor = windows().back();
    editor.wait_until_drawn();
    click(editor.at(200, 100));
    key("ctrl+End");
    type(" three");
    keep_picture("inspector-long-text");
    click(editor.at(-49, -27));      // OK
    wait_until_gone(editor);
    auto made = contents();
    EXPECT_EQ(count(made, "\"text\":\"onetwothree\""), 1) << made;
}

TEST_F(Inspecting, AnAttributeBoxTakesTheKeysWhileThePatcherIsUnlocked)
{
    open();
    click(at(320, 250), "ctrl");
    type("typed her");
    key("dead_acute");
    type("e\n");
    keep_picture("inspector-attrui");
    auto made = contents();
    EXPECT_EQ(count(made, "\"hint\":\"typedheré\""), 1) << made;
}

TEST_F(Inspecting, ChoicesAtAnInletMakeConnectedBoxes)
{
    open();
    auto open_menu = [&] {
        click(at(450, 400));
        click(at(260, 201));
        return popup(200);
    };
    auto menu = open_menu();
    while_stopped(program.id(), [&] {      // the keys are there before the program has acted on the choice
        click(menu.at(40, 145));           // the message "set"
        type("99");
    });
    click(open_menu().at(40, 52));      // the attribute "range"
    keep_picture("inspector-inlet");
    auto made = contents();
    EXPECT_EQ(count(made, "\"set99\""), 1) << made;
    EXPECT_EQ(count(made, "\"attrui\""), 2) << made;
    EXPECT_EQ(count(made, "\"patchline\""), 3) << made;
}

TEST_F(Inspecting, APreferenceAndItsPlaceUnderRecentOutlastTheProgram)
{
    auto open_tab = [&](int x) {
        open();
        program.send("kiv preferences;");
        auto preferences = window("Preferences");
        preferences.wait_until_drawn();
        click(preferences.at(x, 12));
        return preferences;
    };
    auto preferences = open_tab(230);      // "All"
    click(preferences.at(400, 12));
    type("overdr");
    Area row = { preferences.area().x, preferences.area().y + 67, 400, 20 };
    auto has_ink = [](Area area) { return picture(area).count(0x000000, 60) > 5; };
    ASSERT_TRUE(eventually([&] { return !has_ink({ row.x + 5, row.y + 150, 300, 200 }); })) << "the other rows are filtered out";
    preferences.wait_until_drawn();
    auto is_ticked = [&] { return has_ink({ row.x + 322, row.y, 20, row.height }); };
    click(preferences.at(330, 77));
    ASSERT_TRUE(eventually(is_ticked));
    EXPECT_EQ(program.quit(), 0);

    preferences = open_tab(165);      // "Recent"
    preferences.wait_until_drawn();
    keep_picture("inspector-preferences");
    EXPECT_TRUE(eventually(is_ticked));
}

TEST_F(Inspecting, ThePreferencesShowTheirFolder)
{
    auto opener = program.home.write("bin/xdg-open", "#!/bin/sh\necho \"$1\" > \"$HOME/opened\"\n");
    std::filesystem::permissions(opener, std::filesystem::perms::owner_all);
    program.environment = { "PATH=" + program.home.path("bin") + ":" + std::getenv("PATH") };
    open();
    program.send("kiv preferences;");
    auto preferences = window("Preferences");
    preferences.wait_until_drawn();
    click(preferences.at(-30, -14));
    EXPECT_TRUE(eventually([&] { return program.home.read("opened").starts_with(program.home.path("config")); }));
}

}
