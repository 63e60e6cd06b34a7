// The object that decides what the drawer of a patcher's window shows ("drawercontroller", made with the view and freed by it).
// The view of each tab is made when that is first chosen, and kept.
#pragma once

void drawercontroller_initclass();
