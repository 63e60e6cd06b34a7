// What the program's menus ask of the object "kiv": whether commands can be chosen, lists that fill menus, windows in order.
#pragma once

#include <kiv/sysmenu.h>

void sysmenu_init();        // from then on menus are shown
void interface_init();      // reads the commands and menus

// Brings a menu up to date before it opens, for the window of the current MenuTarget or the active one.
void kiv_updatemenu(t_sysmenu* menu);

// Tells the box "menubar" which entry of the Window menu was chosen. Every command that stands there ends with it.
void jmenu_sendwindowmenuindex(int32_t id);

// While an object of this type lives, menus stay as they are.
struct MenusOnHold {
    MenusOnHold() { ++count; }
    ~MenusOnHold() { --count; }
    MenusOnHold(const MenusOnHold&) = delete;
    MenusOnHold& operator=(const MenusOnHold&) = delete;

    static inline int count = 0;
};
