// What a project answers as the client of a project view (view.h). A category's reference is its row in the table, and an item's
// index its place in that category; for any other there is no answer and no action.
#pragma once

#include "docs/projects/project.h"

void project_addviewanswers(kiv::Members<t_project>& c);

// The parts of the above that have files of their own.
void project_addviewmenus(kiv::Members<t_project>& c);
void project_addviewdrops(kiv::Members<t_project>& c);

bool is_project_category(const t_projectcategory* reference);
t_projectitem* project_itemat(t_project* x, const t_projectcategory* reference, int32_t index);      // or null
