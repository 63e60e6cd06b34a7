// Applying a prototype (patcher/settings/prototypes.h): the box is replaced by the prototype's, which takes over its place and
// its cords. That is one step to undo.
#pragma once

#include "patcherview/editing/controller.h"

int32_t jpatchercontroller_applyprototype(t_jpatchercontroller* c, t_jbox* b, t_symbol* name);      // -1: it can't be read
