// Rebuilding a project's folder so that it holds its items and nothing else. What it has no use for goes to "_DeletedItems".
#pragma once

#include "docs/projects/project.h"

enum class Consolidation {
    LOCAL,      // every item gets its file in its category folder
    GLOBAL      // only those that can't be found elsewhere keep one
};

// False when it was refused, or when a file could not be copied or moved; an error has said which.
bool project_consolidate(t_project* x, Consolidation aim);
