// The clue object, its listeners and its window.
#include <gtest/gtest.h>
#include <kiv/box.h>
#include <kiv/clue.h>
#include <kiv/window.h>

#include <string>

#include "app/menus/menubar.h"
#include "app/services/clues.h"
#include "graphics/drawing/display.h"
#include "support/events.h"
#include "support/support.h"
#include "ui/look/look_and_feel.h"
#include "ui/menus/menu_clues.h"

namespace {

// Listens as a status bar does, and notes each attribute with its new value.
struct ClueListener : kiv::Object {
    void notify(t_symbol*, t_symbol* message, void* sender, t_object* attribute)
    {
        if (message != gensym("attr_modified"))
            return;
        auto* name = reinterpret_cast<t_symbol*>(object_method(attribute, gensym("getname")));
        heard += std::string(name->name) + '=' + object_attr_getsym(sender, name)->name + ';';
    }
    std::string heard;
};

t_object* clue_window()
{
    for (int32_t i = 0; i < jwind_getcount(); ++i)
        if (auto* window = jwind_getat(i); object_attr_getsym(window, gensym("title")) == gensym("Clue"))
            return window;
    return nullptr;
}

TEST(Clue, EveryListenerHearsItBeforeWhileAndAfterTheWindowIsOpen)
{
    start_core();
    display_init();
    kiv::Class<ClueListener>("testcluelistener", sym::nobox).raw<&ClueListener::notify>("notify");
    auto* clue = jclue_get();
    ClueListener* listeners[] = { kiv::make<ClueListener>(), kiv::make<ClueListener>() };
    for (auto* listener : listeners)
        object_attach_byptr_register(listener, clue, sym::nobox);
    auto expect_heard = [&](const std::string& text) {
        for (auto* listener : listeners)
            listener->heard.clear();
        jclue_settext("gate", 0, text.c_str());
        for (auto* listener : listeners)
            EXPECT_EQ("headline=gate;text=" + text + ';', listener->heard);
    };

    expect_heard("before");
    EXPECT_FALSE(clue_window());
    for (int round = 0; round < 2; ++round) {
        jclue_show();
        ASSERT_TRUE(clue_window());
        expect_heard("while");
        object_method(object_attr_getobj(clue_window(), gensym("assoc")), gensym("close"));
        EXPECT_FALSE(clue_window());
        EXPECT_EQ(clue, jclue_get());
        expect_heard("after");
    }
    EXPECT_NE(0, object_attr_setsym(clue, gensym("text"), gensym("other")));
    EXPECT_STREQ("after", object_attr_getsym(clue, gensym("text"))->name);
    for (auto* listener : listeners)
        object_free(listener);
    EXPECT_TRUE(posted().empty());
}

TEST(Clue, ASubmenuIsNotExplainedAsTheCommandBeforeIt)
{
    start_core();
    display_init();
    juce::MenuBarModel::Listener& menu_bar = MenuClues::instance();
    menu_bar.menuBarActivated(nullptr, true);
    jclue_settext("Close", 0, "Closes this window.");
    KivLookAndFeel::menu_item_drawn(juce::PopupMenu::Item("Project"), true);
    EXPECT_TRUE(comes_about([] { return current_clue().text.empty(); }));
    menu_bar.menuBarActivated(nullptr, false);
}

TEST(Clue, TheNextMenuOpensWithoutTheExplanationOfTheLast)
{
    start_core();
    display_init();
    WindowMenuBar bar(nullptr);
    bar.addListener(&MenuClues::instance());
    jclue_settext("Close", 0, "Closes this window.");
    bar.getMenuForIndex(1, "Edit");
    EXPECT_EQ("", current_clue().text);
    bar.handleMenuBarActivate(false);
}

}
