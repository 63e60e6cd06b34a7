// Making objects in a patcher whose class namespace has a maker of its own.
#pragma once

#include <kiv/object.h>

#include <span>

// What the maker of a class namespace makes of these words; null without one.
t_object* make_in_domain(t_symbol* name_space, t_symbol* name, std::span<t_atom> arguments);

void classfactory_initclass();
