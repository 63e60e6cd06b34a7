// Native menus as plain data. Whoever shows windows sets the hooks and reads the menus; without a display they are kept all
// the same. A menu belongs to who made it: items only refer to their submenus, and forget one that is gone. Main thread only.
#pragma once

#include <kiv/sysmenu.h>

#include <memory>
#include <string>
#include <vector>

struct SysmenuItem {
    std::string text;      // "&&" shows as "&", a single one marks the letter that chooses the item
    int32_t id = 0;        // what choosing it answers; in the menu bar, its menu's own id
    std::weak_ptr<t_sysmenu> submenu;
    bool is_separator = false;
    bool is_checked = false;
    bool is_enabled = true;
};

struct t_sysmenu {
    t_sysmenu_record record = {};
    std::string title;
    std::vector<SysmenuItem> items;
};

struct SysmenuHooks {
    // Shows a pop-up menu, waits for the choice and answers its id, or 0. The item with the id `at_point`, if any, lies at the point's
    // height.
    int32_t (*show)(const t_sysmenu& menu, int32_t x, int32_t y, int32_t at_point) = [](const t_sysmenu&, int32_t, int32_t,
                                                                                         int32_t) { return 0; };
    void (*show_bar)(const t_sysmenu& bar) = [](const t_sysmenu&) {};      // in every window that has one
    t_sysmenu* (*help_menu)() = []() -> t_sysmenu* { return nullptr; };
};

inline SysmenuHooks sysmenu_hooks;

int32_t sysmenu_popup_over_item(t_sysmenu* menu, int32_t id, int32_t x, int32_t y);
t_sysmenu* sysmenu_bar();                 // the shared menu bar
inline t_sysmenu* saved_sysmenu_bar;      // the source of sysmenu_menubar_rebuild, saved when the bar is emptied; or null
