// The project that a thread works for: that of the innermost event context whose object is a project, or lies in a patcher of one.
#pragma once

#include "files/hooks.h"

struct t_project;

t_project* project_getcontextproject();      // null without one; for any thread

Asker document_around(t_object* x);      // the project and the folder of the document that an object is in
