// The documentation as a newcomer meets it, and the reference bar and help overlay that a code generator's plug-in brings out.
#include <filesystem>

#include "desktop/desktop.h"

using namespace desktop;

namespace {

constexpr uint32_t link_color = 0x1b5fb4;

class Documentation : public DesktopTest {
protected:
    // An unlocked patcher with one object box, at 100, 30.
    void start_with_box(const std::string& text)
    {
        program.start({ program.home.write("work.kivpat",
            R"({"patcher": {"defrect": [100, 100, 400, 400], "locked": 0, "boxes": [{"box": {"kivclass": "newobj", "text": ")"
                + text + R"(", "patching_rect": [100, 30, 80, 22]}}]}})") });
        work = window("work");
        work.wait_until_drawn();
    }

    static Area part_of(Window w, Area area)
    {
        return { w.at(area.x, area.y).x, w.at(area.x, area.y).y, area.width, area.height };
    }

    // The title comes before the page is drawn.
    static void wait_for_link(Window w, Area area)
    {
        wait_for("a link", [&] { return picture(part_of(w, area)).count(link_color, 40) > 10; });
    }
    static Window page(const std::string& title)
    {
        auto shown = window("Documentation: " + title);
        wait_for_link(shown, { 0, 24, 700, 400 });
        return shown;
    }

    // A button of the toolbar is enabled a moment after its page has come.
    static void press_button(Window w, int x)
    {
        wait_for("an enabled button", [&] { return picture(part_of(w, { x - 9, -22, 18, 18 })).count(0x305890, 70) > 10; });
        click(w.at(x, -13));
    }
    static constexpr int back_button = 13, related_button = 94, patcher_button = 120;

    // From the results for "gate" to a number that has gone through a gate, and back.
    template<class Function> void try_the_gate(Area first_result, Function open_patcher)
    {
        auto docs = window("Documentation: Search Results");
        wait_for_link(docs, first_result);
        keep_picture("documentation-results");
        click(part_of(docs, first_result).middle());
        open_patcher(page("gate"));
        Window help {};
        wait_for("the help patcher", [&] { return (help = active_window().value_or(docs)).title() == "gate"; });
        help.wait_until_drawn();
        auto result = part_of(help, { 34, 204, 40, 18 });
        auto before = picture(result);
        click(help.at(190, 117));
        wait_for("the number", [&] { return picture(result) != before; });
        help.close();
        wait_until_gone(help);
        press_button(docs, back_button);
        window("Documentation: Search Results");
    }

    Program program;
    Window work {};
};

TEST_F(Documentation, ThePagesOwnFieldLeadsToAHelpPatcher)
{
    start_with_box("+ 1");
    key("F1");
    auto docs = page("");
    click(docs.at(-140, 46));
    wait_for("the field's frame",      // in WebKit a key may overtake a click
        [&] {
            return picture(part_of(docs, { -250, 24, 240, 44 })).count(0x5a99e7, 20) > 100;
        });
    type("gate\n");
    try_the_gate({ 24, 180, 34, 16 }, [](Window gate) {
        auto button = part_of(gate, { 26, 163, 170, 24 });
        wait_for("the page's button", [&] { return picture(button).count(link_color, 20) > 1000; });
        click(button.middle());
    });
}

TEST_F(Documentation, TheWindowsFieldLeadsToAHelpPatcher)
{
    program.start({ program.home.write("show.txt", "kiv setusedynamicdocs 0; kiv showdoc t.kivref.xml;") });
    auto docs = page("trigger");
    program.send("kiv setusedynamicdocs 1;");      // an open window keeps its field
    docs.set_area({ 200, 150, 700, 600 });
    click(docs.at(300, 36));
    type("gone");
    key("ctrl+a");
    key("ctrl+x");
    EXPECT_EQ(clipboard(), "gone") << "the page has taken the keys";
    type("messages, with one way in\n");
    try_the_gate({ 24, 140, 34, 16 }, [](Window gate) { press_button(gate, patcher_button); });
}

TEST_F(Documentation, F1OnABoxShowsItsPageInAWindowThatKeepsItsPlace)
{
    start_with_box("/ 2");
    click(work.at(150, 65));
    key("F1");
    auto docs = page("/");
    program.send("kiv showdoc none.kivref.xml;");
    window("Kiv Runtime").close();      // the console tells it
    program.wait_for_line("none.kivref.xml");
    EXPECT_EQ("Documentation: /", docs.title());

    docs.set_area({ 300, 200, 700, 500 });
    auto place = docs.area();
    auto top = part_of(docs, { 0, 26, 20, 10 });
    auto without_bar = picture(top);
    key("ctrl+f");
    wait_for("the find bar", [&] { return picture(top) != without_bar; });
    type("number\n");
    constexpr uint32_t marked = 0xffff00;
    auto page_area = part_of(docs, { 0, 60, 690, 400 });
    wait_for("hits", [&] { return picture(page_area).count(marked, 20) > 100; });
    docs.wait_until_drawn();
    auto first_hit = picture(page_area);
    key("ctrl+g");
    wait_for("the next hit", [&] { return picture(page_area) != first_hit; });
    EXPECT_EQ(0, program.quit());
    program.start({ program.home.write("show.txt", "kiv showdoc gate.kivref.xml reference;") });
    docs = page("gate");
    EXPECT_EQ(place, docs.area());
    docs.set_area({ 300, 200, 1500, 1300 });      // as on a larger screen
    EXPECT_EQ(0, program.quit());
    program.start({ program.home.write("show.txt", "kiv showdoc gate.kivref.xml reference;") });
    docs = page("gate");
    place = docs.area();
    EXPECT_GE(place.x, 0);
    EXPECT_GE(place.y, 0);
    EXPECT_LE(place.x + place.width, 1280);
    EXPECT_LE(place.y + place.height, 1024) << "its toolbar is out of reach";
    key("ctrl+w");
    wait_until_gone(docs);
}

// A file of the same name lies beside the text that was opened last.
TEST_F(Documentation, OpensItsOwnPatchers)
{
    auto stranger = R"({"patcher": {"boxes": [{"box": {"kivclass": "newobj", "text": "stranger"}}]}})";
    program.home.write("downloads/hello.kivpat", stranger);
    program.start({ program.home.write("downloads/notes.txt", "read me") });
    program.send("kiv showdoc hello.kivtut.xml;");
    auto docs = page("Tutorial 1:");
    press_button(docs, patcher_button);
    program.wait_for_line("Hello world");
    window("hello").close();
    keep_picture("documentation-button");
    click(docs.at(100, 140));
    program.wait_for_line("Hello world");
    EXPECT_EQ(program.console().find("stranger"), std::string::npos);
}

TEST_F(Documentation, APackagesPageLeadsToTheProgramsOwn)
{
    const std::string docs_folder = "Documents/Kiv/Packages/mes boîtes/docs/";
    program.home.write(docs_folder + "refpages/mine/lune.kivref.xml", R"(<?xml version="1.0" encoding="UTF-8"?>
        <?xml-stylesheet type="text/xsl" href="../../_vandrel_common.xsl"?><vandrelobject name="lune"/>)");
    for (std::string name : { "_vandrel_common.xsl", "_vandrel_common.css" })
        std::filesystem::copy(in_source_folder("resources/docs/" + name), program.home.path(docs_folder + name));
    program.start({ program.home.write("notes.txt", "read me") });
    program.send("kiv showdoc lune.kivref.xml;");
    click(page("lune").at(46, 47));      // "Home"
    page("Welcome to Kiv");
}

TEST_F(Documentation, TutorialsStandInTheOrderOfTheirNumbers)
{
    program.start({ in_build_folder("docs/tutorials/kiv-tut/kivindex.kivtut.xml") });
    auto docs = page("");
    for (int number : { 1, 2, 10 }) {
        press_button(docs, related_button);
        popup(100);
        for (int i = 0; i < number; ++i)
            key("Down");
        key("Return");
        page("Tutorial " + std::to_string(number) + ":");
    }
}

TEST_F(Documentation, APlugInsOperatorsAreFilteredAndExplained)
{
    program.home.copy(in_build_folder("test-plugins/operators.kve"));
    start_with_box("operators");
    program.send("operators browse;");
    program.wait_for_line("browsing");
    wait_for("the sidebar", [&] { return work.area().width > 800; });
    auto icons = [&] { return picture(part_of(work, { 418, 100, 20, 200 })).count(0x3a75b5, 40); };
    wait_for("four operators", [&] { return icons() > 300; });
    int of_four = icons();
    click(work.at(-50, 62));
    type("ab");
    wait_for("two operators", [&] { return icons() == of_four / 2; });

    program.send("operators explain;");
    wait_for("the overlay", [] { return windows().size() == 2; });
    auto overlay = windows().back();
    overlay.wait_until_drawn();
    keep_picture("documentation-operators");
    EXPECT_EQ(work.at(40, 24 + 56), overlay.at(0, 0));
    click(overlay.at(188, 26));
    wait_until_gone(overlay);
    program.wait_for_line("can't find the page dwix_common_operators.kivvig.xml");      // a real code generator brings it
}

}
