// Copies of files in a project's category folders. A file of the same name that lies there already goes to "_DeletedItems",
// unless the user chose to overwrite it.
#pragma once

#include "docs/projects/project.h"

// Made when it is missing; 0 when that fails, or without a project folder.
t_pathid project_categoryfolder(const t_projectcategory& category, t_project* x);

// Answers the category's folder, or 0 with an error posted.
t_pathid project_copyintocategory(
    const t_projectcategory& category, t_project* x, const char* name, t_pathid folder, bool overwrites = false);

// Makes a local item global, or a global one local. The latter is copied when the project has no such file.
void project_switchscope(t_project* x, t_projectitem* item);

// Copies the item's file into the project. It overwrites only the project's own version of a global item.
void project_makelocalcopy(t_project* x, t_projectitem* item);

// The messages of a dependency list, which copy files into the project, and the class "project_cx", which only lists them.
void project_addcopymessages(kiv::Class<t_project>& c);
void project_cx_initclass();
