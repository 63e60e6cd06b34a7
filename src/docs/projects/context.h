// The project that a thread works for: that of the innermost event context whose object is a project, or lies in a patcher of one.
#pragma once

#include "files/hooks.h"

class t_project;

t_project* project_getcontextproject();      // null without one; for any thread

// Where an object in a patcher, a patcher or a project finds its files. `renewals` is what take_folder_reports answered.
Asker asker_of(t_object* x, uint32_t renewals);
