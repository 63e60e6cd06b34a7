// Files that the program was asked to open and does not open itself.
#pragma once

#include <kiv/path.h>

// Hands a file to the "opened" boxes that wait for its type; false when there are none.
bool opened_notifyfile(const char* name, t_pathid path, uint32_t type);
