// The folders that a project looks in, and the messages and the window that edit them.
#pragma once

#include "docs/projects/project.h"

// Adds an entry at the index, or at the end, and answers its place; -1 when the name is no folder's. The cache stays as it is.
int32_t project_addsearchpath(t_project* x, t_symbol* folder, bool is_recursive, int32_t index, bool is_enabled, t_symbol* label);

void project_addfolderentry(t_project* x);      // the fixed one, for the project folder
void project_rebuildcache(t_project* x);

void project_showsearchpaths(t_project* x);
void project_endsearchpathedits(t_project* x);      // when that window has closed

void project_addsearchmessages(kiv::Class<t_project>& c);
