// The names of the box classes that start_core() has registered: those of the program, without any that a test adds.
#pragma once

#include <kiv/symbol.h>

#include <vector>

std::vector<t_symbol*> classes_at_start();
std::vector<t_symbol*> classes_of_the_program();      // with those of its plug-ins, which are loaded for this
