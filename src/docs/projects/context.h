// The project that a thread works for: that of the innermost event context whose object is a project, or lies in a patcher of one.
#pragma once

struct t_project;

t_project* project_getcontextproject();      // null without one; for any thread
