// The window in which the user chooses folders to look in, such as a project's. The folders are not its own: it is made with a
// client, object_new(sym::nobox, "filepreferences", client), and asks that for each slot, counted from 1, by the messages
// "pathslot_getname" and so on. The client hears "wclose" when the window goes.
#pragma once

#include <kiv/object.h>

void filepreferences_initclass();
void pathviewer_initclass();      // the box in its window; after the data view
void filepreferences_open(t_object* x);
