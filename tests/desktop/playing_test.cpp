// Playing a patcher under a window manager: pointer, keys, windows and the clipboard reach the program.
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
