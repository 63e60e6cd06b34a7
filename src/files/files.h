// How the room is started: after the core, before anybody looks for a file.
#pragma once

// The classes, the table of file types, the path table; plug-ins are found from then on. Packages, preferences and the
// search path's cache follow in steps of their own (searchpath.h, preferences.h).
void files_init();
