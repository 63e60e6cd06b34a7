// How a chosen command reaches who carries it out, and how menus learn what can be chosen.
#pragma once

#include "app/menus/menu_model.h"

// The window whose menu is open, or whose command is being carried out, and its owner. Both end with the scope; nested ones
// are all right. A window that goes meanwhile is forgotten. It is also the event context in which a command runs.
class MenuTarget {
public:
    explicit MenuTarget(t_object* window);
    ~MenuTarget();
    MenuTarget(const MenuTarget&) = delete;
    MenuTarget& operator=(const MenuTarget&) = delete;

    static t_object* window();      // or null
    static t_object* owner();

private:
    t_object *m_outer_window, *m_outer_owner;
};

t_object* owner_of(t_object* window);      // who gets the commands that are for it, or null

int32_t jcommand_dispatch(t_jcommand* command, int32_t id, t_object* window);      // -1 when nobody is there to get it

// Whether the command can be chosen; -1 when nobody knows. `owner` answers for commands that are for a window's owner.
int32_t jcommand_callupdatecommand(t_object* owner, t_jcommand* command);

void jmenu_popupandprocess(t_jmenu* menu, t_object* window, int32_t x, int32_t y);

// The clue of the command, under this title if it has none of its own; without one no clue is shown.
void jcommand_showclue(const t_jcommand* command, const char* title);
void jcommand_showcluebyid(int32_t id);

void menu_proxy_initclass();
