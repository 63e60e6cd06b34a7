// The menu bar as windows show it, and the keys that choose from it.
#include "app/menus/menubar.h"

#include <gtest/gtest.h>

#include <string>

#include "app/keys/accelerators.h"
#include "app/kiv/kiv_menus.h"
#include "app/menus/menu_model.h"
#include "graphics/drawing/display.h"
#include "support/support.h"

namespace {

std::string chosen;

struct Chooser : kiv::Object {
    void anything(t_symbol* s, kiv::Atoms atoms) { chosen += s->name + std::string(atoms.size(), '.'); }
    t_word updatecommand(t_symbol* s, int32_t*) { return s != gensym("mb_never"); }
    t_object* getassoc() { return this; }
};

class MenuBar : public testing::Test {
protected:
    MenuBar()
    {
        start_core();
        display_init();
        sysmenu_init();
        sysmenu_menubar_clear();
        if (!kiv::class_of<Chooser>)
            kiv::Class<Chooser>("menuchooser", sym::nobox)
                .on<&Chooser::anything>("anything")
                .raw<&Chooser::updatecommand>("updatecommand")
                .raw<&Chooser::getassoc>("getassoc");
        window = kiv::make<Chooser>();
        jcommand_new({ .name = gensym("mb_often"),
            .label = gensym("Often"),
            .target = sym::owner,
            .shortcut_text = gensym("cmd+shift+o") });
        jcommand_new({ .name = gensym("mb_never"),
            .label = gensym("Never & Nowhere"),
            .target = sym::owner,
            .shortcut_text = gensym("F2"),
            .navigation_key = 'e' });
        add_menu("Last", { "mb_never" });
        add_menu("First", { "mb_often", "-", "mb_never", "Last" });
    }
    ~MenuBar()
    {
        sysmenu_menubar_clear();
        for (auto* menu : menus)
            object_free(menu);
        object_free(window);
    }
    void add_menu(const char* name, std::initializer_list<const char*> words)
    {
        std::vector<t_atom> atoms;
        for (auto* word : words)
            atoms.push_back({ ATOM_SYMBOL, { .s = gensym(word) } });
        auto* label = gensym(name);
        menus.push_back(jmenu_new(
            label, label, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 'L', int32_t(atoms.size()), atoms.data()));
        sysmenu_insert(menus.back()->native, 0);
        jcommand_buildaccelerators();
    }
    static std::string text(const juce::PopupMenu& menu)
    {
        std::string all;
        for (juce::PopupMenu::MenuItemIterator items(menu); items.next();) {
            auto& item = items.getItem();
            all += item.isSeparator
                ? "-"
                : item.text.toStdString() + (item.isEnabled ? "" : "?") + item.shortcutKeyDescription.toStdString();
            all += item.subMenu ? "(" + text(*item.subMenu) + ")|" : "|";
        }
        return all;
    }

    t_object* window;
    std::vector<t_jmenu*> menus;
};

TEST_F(MenuBar, ShowsTheMenusForItsWindow)
{
    WindowMenuBar bar(window);
    EXPECT_EQ(bar.getMenuBarNames().joinIntoString(","), "Last,First");
    EXPECT_EQ(text(bar.getMenuForIndex(1, "First")), "OftenCtrl+Shift+o|-|Never & Nowhere?F2|Last(Never & Nowhere?F2|)|");
    EXPECT_EQ(text(bar.getMenuForIndex(2, "")), "");
    add_menu("Empty", {});
    EXPECT_EQ(text(bar.getMenuForIndex(2, "Empty")), "(empty)?|") << "the bar hangs when nothing opens";
    add_menu("Around", { "Empty" });
    EXPECT_EQ(text(bar.getMenuForIndex(3, "Around")), "Empty?()|");
    sysmenu_menubar_clear();
    for (auto* menu : { menus[0], menus[1] })
        sysmenu_insert(menu->native, 0);
    bar.menuItemSelected(menus[1]->items[0]->id, 1);
    EXPECT_EQ(std::exchange(chosen, {}), "mb_often.");

    juce::MenuBarComponent shown(&bar);
    shown.setSize(1000, 24);
    bar.fit(shown);
    EXPECT_EQ(bar.getMenuBarNames().size(), 2);
    auto width = [&](const char* name) { return shown.getLookAndFeel().getMenuBarItemWidth(shown, 0, name); };
    shown.setSize(width("Last") + width(">>"), 24);
    bar.fit(shown);
    EXPECT_EQ(bar.getMenuBarNames().joinIntoString(","), "Last,>>");
    EXPECT_EQ(text(bar.getMenuForIndex(1, ">>")).substr(0, 12), "First(OftenC");
    shown.setSize(width("Last") + width("First"), 24);
    bar.fit(shown);
    EXPECT_EQ(bar.getMenuBarNames().joinIntoString(","), "Last,First");
    add_menu("More", {});
    EXPECT_EQ(bar.getMenuBarNames().joinIntoString(","), "Last,>>");
}

TEST_F(MenuBar, IsChosenFromByKey)
{
    auto press = [&](int code, int modifiers) { return choose_by_key(window, { code, juce::ModifierKeys(modifiers), 0 }); };
    constexpr int shift = juce::ModifierKeys::shiftModifier, control = juce::ModifierKeys::ctrlModifier;
    EXPECT_TRUE(press('O', shift | control));
    EXPECT_EQ(std::exchange(chosen, {}), "mb_often.");
    EXPECT_FALSE(press('O', control | juce::ModifierKeys::altModifier));
    EXPECT_FALSE(press(juce::KeyPress::F2Key, 0)) << "it can't be chosen now";
    EXPECT_EQ(chosen, "");

    add_menu("Short", { "mb_often" });
    int32_t id = menus.back()->items[0]->id;
    object_free(menus.back());
    menus.pop_back();
    auto* other = jcommand_new({ .name = gensym("mb_other"), .label = gensym("Other"), .target = sym::owner });
    while (other->id != id)      // ids are used again
        append_entry(other, menus[0], "Other");
    object_free(menus[1]);
    menus.pop_back();
    EXPECT_FALSE(press('O', shift | control));
    EXPECT_EQ(chosen, "");
}

}
