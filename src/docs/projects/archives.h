// A project as one file: a ".kivzip" of its folder, or for a device project a ".zip" of the device. The class "kivzlib" packs and
// unpacks them, and posts why it fails.
#pragma once

#include "docs/projects/project.h"

void project_removeunfinished();      // snapshots and unpacked archives of programs that were ended by force

// Unpacks an archive into a new folder in the default projects folder, and opens it unless kiv's "openkivzip" is off.
t_project* project_openzip(const char* name, t_pathid path);
