// The files that a project's patchers need, as the "dependency_cache" of their documents names them. They are listed as implicit
// items for as long as an explicit one leads to them.
#pragma once

#include <vector>

#include "docs/projects/project.h"

void project_scandependencies(t_project* x, t_projectitem* item);
void project_rescandependencies(t_project* x, t_projectitem* item);      // also drops those that it no longer has
void project_showdependencies(t_project* x, bool are_shown);

// Closes the item's patcher, scans it again and reopens it. No file changes.
void project_updatedependencies(t_project* x, t_projectitem* item);

// The item is nobody's parent any more. Answers those that it was a parent of.
std::vector<t_projectitem*> projectitem_releasedependencies(t_projectitem* item);

// Frees the implicit ones of these items, and of all that they need, unless another item leads to them.
void project_dropunneeded(t_project* x, std::vector<t_projectitem*> doubtful);
