// Names of folders and files as seen from another folder, as in "../lib" or "./media".
#pragma once

#include <kiv/path.h>

// The way from the base folder to the target, both by their full names, into 2048 bytes. -1 when there is none; for a target on
// another volume the result is its full name then.
int32_t project_relativepath(const char* base, const char* target, char* result);

// Follows such a way from the base folder, and answers as path_frompathname does.
int32_t project_resolverelativepath(const char* relative, t_pathid base, char* name, t_pathid* path);
