// What a plug-in's file says of itself: JSON in a section named "VANDRELOBJECTPROPERTIES". It is read, never run. Those that
// come with the program say so, and their version should be the program's.
#pragma once

#include <kiv/path.h>

// The path id 0 looks the file up. Null when it doesn't have the property, or no text as its value.
t_symbol* versioninfo_getvalue(t_symbol* file_name, t_pathid path, t_symbol* key);

// Compares the version of a plug-in that came with the program: 0, or -1 when it is older and 1 when it is newer.
int32_t external_checkversion(t_pathid path, const char* file_name, const char* shown_name, bool posts);
