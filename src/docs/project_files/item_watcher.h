// Sends a project "filechanged" with an item's name when that item's file has changed. There is one file watcher for each folder
// that holds items, since a project may have thousands of them.
#pragma once

#include "docs/projects/project.h"

// Locates the item and watches its file from then on. One that is not found, or lies in no folder, is not watched.
void project_watchitem(t_project* x, t_projectitem* item);
void project_unwatchitem(t_project* x, t_projectitem* item);
void project_freeitemwatcher(t_project* x);

void project_itemwatcher_initclass();
