// The box that puts menus of its own into the program's menu bar.
#include <gtest/gtest.h>
#include <kiv/binbuf.h>

#include <algorithm>
#include <thread>

#include "app/menus/menu_dispatch.h"
#include "core/atoms/known_symbols.h"
#include "support/boxes.h"
#include "support/own_process.h"
#include "support/support.h"
#include "system/events/main_queue.h"

namespace {

std::string bar()
{
    std::string all;
    for (auto& item : sysmenu_bar()->items)
        all += item.text + '|';
    return all;
}

std::string menu(size_t position)
{
    std::string all;
    if (auto shown = sysmenu_bar()->items.at(position).submenu.lock())
        for (auto& item : shown->items)
            all += (item.is_separator ? "-" : item.text) + (item.is_enabled ? "|" : "?|");
    return all;
}

std::string choose(Box& box, const char* label)
{
    for (auto* item : registered_entries())
        if (item->text == gensym(label) && item->command->target == sym::menubar) {
            jmenu_process(item->id, nullptr);
            return box.heard();
        }
    return "no such item";
}

constexpr const char* script = "about My Piece; file 3 Play It; file 4 (Stop/.; edit 1 -; menutitle 5 Sounds; "
                               "item 5 10 Bell/B; item 5 11 A/B; menutitle 6 More; end";

TEST(MenubarBox, ShowsItsMenusWhileItIsOn)
{
    if (has_run_in_own_process())      // other tests define other menus
        return;
    start_core();
    auto programs = bar();
    Box box("menubar 7");
    box.send(script);
    box.send("1.5");
    EXPECT_EQ(bar(), "&File|&Edit|Sounds|More|&Window|&Help|");
    box.send("0; 1");
    EXPECT_EQ(menu(0).substr(menu(0).find("Play")), "Play It|Stop\tCtrl+.?|");
    EXPECT_EQ(menu(2), "Bell\tCtrl+B|A\tCtrl+B|");
    box.send("append 6 21 (Rock & Roll");
    EXPECT_EQ(menu(3), "Rock && Roll?|");

    EXPECT_EQ(choose(box, "Play It"), "[1] 3");
    EXPECT_EQ(choose(box, "Bell"), "[4] 10");
    EXPECT_EQ(choose(box, "My Piece"), "[0] 1");
    box.send("open 5");
    EXPECT_EQ(choose(box, "Open..."), "[1] 5");
    box.send("enableitem 6 1 1; checkitem 5 2 1");
    EXPECT_EQ(menu(3), "Rock && Roll|");

    std::thread([&] { box.send("enableitem 6 1 0; append 6 22 Jazz"); }).join();
    EXPECT_EQ(menu(3), "Rock && Roll|") << "menus change on the main thread";
    sched_servicequeue();
    EXPECT_EQ(menu(3), "Rock && Roll?|Jazz|");

    box.send("1; 0");
    EXPECT_EQ(bar(), programs);
    EXPECT_EQ(saved_sysmenu_bar, nullptr);
}

TEST(MenubarBox, GreysCommandsThatWouldDoNothing)
{
    start_core();
    Box box("menubar");
    box.send("1");
    auto is_grey = [](const char* label) {
        jmenu_update(jmenu_lookup(sym::customfilemenu), nullptr);
        auto& items = jmenu_lookup(sym::customfilemenu)->items;
        return !is_enabled(**std::ranges::find(items, gensym(label), &t_jmenuitem::text));
    };
    EXPECT_TRUE(is_grey("New Patcher"));
    EXPECT_TRUE(is_grey("Save"));
    EXPECT_FALSE(is_grey("Open..."));
    box.send("newitem 1; saveas 3");
    EXPECT_FALSE(is_grey("New Patcher"));
    EXPECT_FALSE(is_grey("Save"));
    box.send("enableitem 1 1 0");
    EXPECT_TRUE(is_grey("New Patcher"));
    box.send("enableitem 1 1 1");
}

TEST(MenubarBox, WritesItsScript)
{
    start_core();
    Box box("menubar 6 2");
    box.send(script);
    EXPECT_EQ(posted(), std::vector<std::string> {});
    auto* messages = binbuf_new();
    object_method(box.x, sym::save, messages);
    auto text = sysmem_newhandle(0);
    int32_t size;
    binbuf_totext(messages, text, &size);
    std::string lines(text->data, size_t(size));
    std::erase(lines, '\r');
    EXPECT_EQ(lines,
        "#N menubar 6 2;\n#X about My Piece;\n#X closeitem;\n#X file 3 Play It;\n#X file 4 (Stop/.;\n#X edit 1 -;\n"
        "#X menutitle 5 Sounds;\n#X item 5 10 Bell/B;\n#X item 5 11 A/B;\n#X menutitle 6 More;\n#X end;\n");
    sysmem_freehandle(text);
    object_free(messages);
}

TEST(MenubarBox, ComplainsOfWrongScripts)
{
    start_core();
    Box box("menubar 6");
    struct Case {
        const char *message, *complaint;
    };
    for (auto& c : { Case { "item 5 1 a", "item: not reading a script" }, { "about", "about: bad or missing arguments" },
             { "menutitle 4 x", "menutitle: index must be >= 5 (was 4)" },
             { "menutitle 7 x", "menutitle: index must be <= 6 (was 7)" },
             { "item 5 1 a", "item: menu 5 not initialized with menutitle message" },
             { "item 9 1 a", "item: 9 illegal as item number" }, { "append 5 1 a", "append: menu 5 not initialized" },
             { "file x", "file: bad or missing arguments" } }) {
        posted();
        box.send(c.message);
        auto lines = posted();
        ASSERT_EQ(lines.size(), 1u) << c.message;
        EXPECT_NE(lines[0].find(c.complaint), std::string::npos) << lines[0];
    }
}

}
