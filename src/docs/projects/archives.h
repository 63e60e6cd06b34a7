// A project as one file: a ".kivzip" of its folder, or for a device project a ".zip" of the device. The class "kivzlib" packs and
// unpacks them, and posts why it fails.
#pragma once

#include "docs/projects/project.h"

// Unpacks an archive into a new folder in the default projects folder, and opens it unless kiv's "openkivzip" is off.
t_project* project_openzip(const char* name, t_pathid path);

// Asks for a name and writes the archive. The project and its folder stay as they are: a copy is consolidated and packed.
void project_snapshot(t_project* x);
