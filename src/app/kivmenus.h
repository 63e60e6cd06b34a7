// What the program's menus ask of the object "kiv": whether commands can be chosen, lists that fill menus, windows in order.
#pragma once

void interface_init();      // reads the commands and menus
