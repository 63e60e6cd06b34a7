// The class "workspace", which shows files in the desktop's file browser. Its message "revealinfinder" takes a folder's path id and
// the name of a file or folder in it.
#pragma once

#include <kiv/path.h>

void workspace_initclass();

// Opens the folder that holds the file, or the folder of this name. A failure is posted, and answers -1.
int32_t reveal_file(t_pathid path, const char* name);
