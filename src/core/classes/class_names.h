// Under which names classes can be asked for.
#pragma once

#include <kiv/symbol.h>

#include <vector>

std::vector<t_symbol*> class_names_in_namespace(t_symbol* name_space);      // the classes' own, and their aliases
