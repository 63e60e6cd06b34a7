// The examples for parameters with the real pointer and keys: the parameters window, units, and a device inside its host.
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <utility>

#include "desktop/desktop.h"

using namespace desktop;
using Parameters = DesktopTest;

static constexpr int menu_bar = 24;

TEST_F(Parameters, TheWindowEditsAndFollowsTheBoxes)
{
    Program program;
    program.start({ example("parameters.kivpat") });
    auto patcher = window("parameters");
    patcher.set_area({ 100, 550, 640, 410 });
    auto in_patcher = [&](int x, int y) { return patcher.at(x, y + menu_bar); };
    click(in_patcher(150, 140));
    type("1.5 s\n");
    program.wait_for_line("1500.");

    double_click(in_patcher(60, 300));
    auto table = window("Parameter Objects in");
    auto frequency_value = table.at(945, 48);
    Area value_cell { frequency_value.x, frequency_value.y, 80, 16 };
    double_click(table.at(325, 55));
    key("ctrl+a");
    type("100 Hz 0.6khz\n");
    table.wait_until_drawn();
    auto before = picture(value_cell);
    drag(in_patcher(130, 60), in_patcher(305, 60));
    EXPECT_TRUE(eventually([&] { return picture(value_cell) != before; }));
    double_click(table.at(980, 55));
    key("ctrl+a");
    key("ctrl+c");
    EXPECT_EQ(clipboard(), "600.");
    key("Escape");
    double_click(table.at(980, 73));
    key("ctrl+a");
    type("5 kg\n");
    double_click(table.at(980, 73));
    key("ctrl+a");
    type("700 ms\n");
    program.wait_for_line("700.");

    table.set_area({ 80, 120, 1060, 250 });
    table.close();
    wait_until_gone(table);
    double_click(in_patcher(60, 300));
    auto again = window("Parameter Objects in").area();
    EXPECT_EQ(std::pair(again.width, again.height), std::pair(1060, 250));
}

TEST_F(Parameters, ASliderThatWasDeletedComesBackWithItsNameAndSettings)
{
    Program program;
    std::ifstream file(example("parameters.kivpat"));
    std::string document(std::istreambuf_iterator<char>(file), {});
    program.home.write("voice.kivpat", R"({"patcher": {"boxes": [{"box": {"kivclass": "outlet"}}]}})");
    program.start({ program.home.write("unlocked.kivpat", document.insert(document.find("\"defrect\""), "\"locked\": 0, ")) });
    auto patcher = window("unlocked");
    auto copy_slider = [&] {
        click(patcher.at(250, 60 + menu_bar));
        key("ctrl+c");
        return clipboard();
    };
    auto before = copy_slider();
    ASSERT_NE(before.find("\"Frequency\""), std::string::npos);
    key("Delete");
    set_clipboard("nothing");
    EXPECT_EQ(copy_slider(), "nothing");
    key("ctrl+z");
    EXPECT_EQ(copy_slider(), before);
}

TEST_F(Parameters, AHostPlaysItsDeviceAndHearsIt)
{
    Program program;
    program.start({ example("host.kivpat") });
    auto host = window("host");
    auto in_host = [&](int x, int y) { return host.at(x, y + menu_bar); };
    auto in_device = [&](int x, int y) { return in_host(x + 20, y + 296); };
    click(in_host(110, 53));       // show
    click(in_host(140, 125));      // totext
    program.wait_for_line("1.50 s");
    click(in_host(180, 149));      // the ramp up
    EXPECT_TRUE(eventually([&] {
        click(in_host(160, 197));      // save
        return program.wait_for_line("\"Frequency\"").find("2000") != std::string::npos;
    }));

    host.set_area({ 400, 300, 690, 610 });
    click(in_device(400, 140));      // a tempo for the dict
    program.wait_for_line("blob_changed");
    click(in_host(160, 197));
    program.wait_for_line("140");
    drag(in_device(200, 60), in_device(100, 60));
    program.wait_for_line("automation Frequency 20.");
    click(in_device(150, 140));
    type("900\n");
    program.wait_for_line("automation Time 900.");
    click(in_device(500, 140));      // another tempo

    click(in_host(210, 197));      // restore
    click(in_device(580, 140));
    program.wait_for_line("tempo 140");
    click(in_host(160, 197));
    EXPECT_NE(program.wait_for_line("\"Frequency\"").find("2000"), std::string::npos);

    right_click(in_device(150, 220));
    auto item = popup().area().middle();
    EXPECT_LT(std::abs(item.y - in_device(150, 220).y), 60);      // beside its box, though the host's window has moved
    EXPECT_TRUE(eventually([&] {                                  // a menu ignores a click that comes too soon
        if (!popups().empty())
            click(item);
        return popups().empty();
    }));
    program.wait_for_line("override Level 1");
    window("Kiv Runtime").close();
    host.close();
    EXPECT_EQ(program.wait_for_end(), 0);
}
