// What a patcher calls in its pvar objects.
#pragma once

#include <kiv/object.h>

void pvar_initclass();

// The patcher calls these for a named box that comes, or is about to go, and the last when names have changed.
void pvar_boxnamed(t_object* pvar, t_symbol* name);
void pvar_boxunnamed(t_object* pvar, t_symbol* name);
void pvar_findtarget(t_object* pvar);
