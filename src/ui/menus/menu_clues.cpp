#include "ui/menus/menu_clues.h"

#include "app/menus/menu_dispatch.h"
#include "app/services/clues.h"
#include "ui/menus/popup_menu.h"

static void show_clue(void*, const char*, int32_t id, char, char, char, juce::Component*)
{
    if (jcommand_fromid(id))
        jcommand_showcluebyid(id);
    else
        jclue_settext("", 0, "");      // a submenu, or the name of a file or window
}

void MenuClues::menuBarActivated(juce::MenuBarModel*, bool is_open)
{
    jpopupmenu_sethighlightcallback(is_open ? show_clue : nullptr, nullptr);
    jclue_settext("", 0, "");
}

MenuClues& MenuClues::instance()
{
    static MenuClues clues;
    return clues;
}
