// The folders in which new projects and those of devices lie. They are made when they are first needed, and removed at the end
// when they are empty.
#pragma once

#include <kiv/path.h>

#include <string>

struct t_project;

enum class DefaultFolder { PROJECTS, DEVICES };

std::string project_getprojectsfolder(DefaultFolder which);                // its full name; it need not be there
void project_getdevicesfolder(const char* name, DefaultFolder which);      // sets it, from the text of a preference
t_pathid project_defaultfolder(t_project* x);                              // for this kind of project; null: an ordinary one

void project_definepreferences();
void project_removeemptydefaultfolders();
