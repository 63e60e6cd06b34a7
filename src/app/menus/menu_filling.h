// Menus whose entries are made while the program runs: by an object that the command names, which is asked to fill the menu.
#pragma once

#include "app/menus/menu_model.h"

void fill_command(t_jmenu* menu, t_jcommand* command);
void refill_command(t_jcommand* command);      // in every menu that shows it

// The file that an entry stands for.
struct t_jenum : kiv::Object {
    t_symbol* name;
    int16_t path;
    uint32_t type;
    int32_t extra = 0;
};
t_jenum* enumerated_file(t_hashtab* table, int32_t id);      // or null
t_jenum* enumerated_file(t_hashtab* table, t_symbol* name);
