// The box "menubar": while it is on, the program shows the menus that the box describes, in place of its own. A choice leaves
// the outlet of its menu.
#pragma once

void menubar_initclass();
