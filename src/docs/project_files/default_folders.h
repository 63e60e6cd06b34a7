// The folders in which new projects and those of devices lie. They are made when they are first needed, and removed at the end
// when they are empty.
#pragma once

#include <kiv/path.h>

#include <string>

enum class DefaultFolder { PROJECTS, DEVICES };

std::string project_getprojectsfolder(DefaultFolder which);                // its full name; it need not be there. For any thread
void project_getdevicesfolder(const char* name, DefaultFolder which);      // sets it, from the text of a preference
t_pathid project_defaultfolder(DefaultFolder which);                       // made when it is missing; 0 when that fails

void project_definepreferences();
void project_removeemptydefaultfolders();
