#pragma once

#include <kiv/object.h>

void pvar_initclass();

// The patcher tells of every name that a box gets, or is about to lose.
void pvar_boxnamed(t_object* pvar, t_symbol* name);
void pvar_boxunnamed(t_object* pvar, t_symbol* name);
