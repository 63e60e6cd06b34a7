// Dictionaries by name: what the program does with them beyond the interface.
#pragma once

#include <kiv/dictobj.h>
#include <kiv/outlet.h>

// As dictobj_outlet_atoms, as the message of this selector.
t_word dictobj_outlet_anything(t_outlet* o, t_symbol* selector, int32_t argc, t_atom* argv);
