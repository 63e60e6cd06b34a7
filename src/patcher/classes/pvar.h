// What a patcher calls in its pvar objects.
#pragma once

#include <kiv/object.h>

void pvar_initclass();

// The patcher calls these for every name that a box gets, or is about to lose.
void pvar_boxnamed(t_object* pvar, t_symbol* name);
void pvar_boxunnamed(t_object* pvar, t_symbol* name);
