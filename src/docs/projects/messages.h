// The messages and small classes of projects that have files of their own. The class "project" is described in project_class.cpp.
#pragma once

#include "docs/projects/project.h"

void project_addsearchmessages(kiv::Class<t_project>& c);      // what edits the folders in which it looks
void project_addcopymessages(kiv::Class<t_project>& c);        // those of a dependency list, which copy files into the project
void project_cx_initclass();                                   // "project_cx" takes the latter too, and only lists the files
void project_itemwatcher_initclass();
