// Native menus, as they are kept for whoever shows them.
#include <gtest/gtest.h>

#include <string>

#include "support/support.h"
#include "system/desktop/sysmenu.h"

namespace {

std::string bar_shown;

class Menus : public testing::Test {
protected:
    Menus()
    {
        start_core();
        m_usual_hooks = sysmenu_hooks;
        m_usual_bar = sysmenu_bar()->items;
        sysmenu_menubar_clear();
        menu = sysmenu_new(300, "File");
        sysmenu_hooks.show_bar = [](const t_sysmenu& bar) {
            bar_shown.clear();
            for (auto& item : bar.items)
                bar_shown += item.text + (item.submenu.expired() ? "! " : " ");
        };
    }
    ~Menus()
    {
        sysmenu_dispose(menu);
        sysmenu_bar()->items = m_usual_bar;
        sysmenu_hooks = m_usual_hooks;
    }
    static std::string text(t_sysmenu* menu, int32_t item)
    {
        char text[1534];
        return sysmenu_gettext(menu, item, text) ? text : "none";
    }
    static std::string texts(t_sysmenu* menu)
    {
        std::string all;
        for (int32_t i = 1; i <= sysmenu_itemcount(menu); ++i)
            all += text(menu, i) + "|";
        return all;
    }
    t_sysmenu* menu;

private:
    SysmenuHooks m_usual_hooks;
    std::vector<SysmenuItem> m_usual_bar;
};

TEST_F(Menus, KeepTheirTexts)
{
    for (auto* text : { "Save/S", "1/2", "Rock & Roll", "R&D/D", "1&/2", "/", "bad \xff" })
        sysmenu_appenditem(menu, text);
    sysmenu_appendrawitem(menu, "&Open");
    sysmenu_appendseparator(menu);
    EXPECT_EQ("Save/S|1/2|Rock && Roll|R&D/D|1&&/2|/|&Open||", texts(menu));

    std::string accents;
    for (int i = 0; i < 600; ++i)
        accents += "\u00e9";
    struct Case {
        std::string given, kept;
    };
    for (auto& each : { Case { std::string(600, 'x'), std::string(511, 'x') }, { accents, accents.substr(0, 510) },
             { std::string(600, '&'), std::string(510, '&') }, { "bad \xff", std::string(510, '&') } }) {
        sysmenu_settext(menu, 1, each.given.c_str());
        EXPECT_EQ(each.kept, text(menu, 1));
    }
    sysmenu_appendrawitem(menu, accents.c_str());
    EXPECT_EQ(accents.substr(0, 2 * 511), text(menu, sysmenu_itemcount(menu)));
    sysmenu_settext(menu, 1, "e\u0301");
    EXPECT_EQ("\u00e9", text(menu, 1));
}

TEST_F(Menus, KnowTheStateOfTheirItems)
{
    sysmenu_appenditem(menu, "a");
    int32_t on = -1;
    sysmenu_checkitem(menu, 1, 1);
    EXPECT_EQ(1, sysmenu_getcheck(menu, 1, &on));
    EXPECT_EQ(1, on);
    sysmenu_checkitem(menu, 1, 0);
    EXPECT_EQ(0, sysmenu_getcheck(menu, 1, &on));
    sysmenu_cmdid_set(menu, 1, 65535);
    posted();
    sysmenu_cmdid_set(menu, 1, 65536);
    EXPECT_EQ(std::vector<std::string> { "sysmenu_cmdid_set: id out of range" }, posted());
    sysmenu_hooks.show = [](const t_sysmenu& menu, int32_t x, int32_t y, int32_t) {
        return x == 7 && y == 5 ? menu.items[0].id : -1;
    };
    EXPECT_EQ(65535, sysmenu_cmdid_popup(menu, 5, 7, 0));

    for (int32_t nowhere : { 0, -1, 2, INT32_MAX, INT32_MIN }) {
        sysmenu_settext(menu, nowhere, "x");
        sysmenu_deleteitem(menu, nowhere);
        sysmenu_checkitem(menu, nowhere, 1);
        EXPECT_EQ(0, sysmenu_getcheck(menu, nowhere, &on));
        EXPECT_EQ("none", text(menu, nowhere));
    }
    EXPECT_EQ(1, sysmenu_itemcount(menu));
}

TEST_F(Menus, CopyItems)
{
    for (auto* text : { "1", "2", "R & B", "4", "5" })
        sysmenu_appenditem(menu, text);
    auto* copy = sysmenu_new(1, "");
    sysmenu_appenditem(copy, "a");
    sysmenu_appenditem(copy, "b");
    sysmenu_copyitems(menu, 3, 10, copy, 1);
    EXPECT_EQ("a|R && B|4|5|b|", texts(copy));
    sysmenu_copyitems(menu, 6, 1, copy, 1);
    sysmenu_copyitems(copy, 1, 1, copy, 100);
    EXPECT_EQ("a|R && B|4|5|b|a|", texts(copy));
    sysmenu_dispose(copy);
    sysmenu_dispose(copy);
    EXPECT_EQ(0, sysmenu_itemcount(copy));
}

TEST_F(Menus, ShareOneBar)
{
    auto *edit = sysmenu_new(301, "Edit"), *help = sysmenu_new(302, "Help");
    sysmenu_insert(menu, 0);
    sysmenu_insert(help, 0);
    sysmenu_insert(edit, 302);
    sysmenu_insert(edit, -1);
    sysmenu_insert(edit, 999);
    EXPECT_EQ("File Edit Help ", bar_shown);
    saved_sysmenu_bar = sysmenu_new(0, "");
    sysmenu_copyhmenuitems(sysmenu_bar(), saved_sysmenu_bar);
    sysmenu_menubar_clear();
    EXPECT_EQ("", bar_shown);
    sysmenu_dispose(edit);
    sysmenu_menubar_rebuild();
    EXPECT_EQ("File Edit! Help ", bar_shown);
    sysmenu_dispose(std::exchange(saved_sysmenu_bar, nullptr));
    sysmenu_dispose(help);

    t_sysmenu_record* record;
    EXPECT_EQ(0, sysmenu_fromhmenu(menu, &record));
    sysmenu_setreference(menu, 0, t_word(&record));
    EXPECT_EQ(t_word(&record), record->reference);
    EXPECT_STREQ("File", record->title);
    EXPECT_EQ(-1, sysmenu_fromhmenu(sysmenu_bar(), &record));
    EXPECT_EQ(nullptr, record);
}

}
