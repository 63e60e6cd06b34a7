// What objects of a class begin with: the class's prototype, a dictionary of its attributes' defaults, and the dictionary
// that some constructors take in place of atoms.
#pragma once

#include <kiv/dictionary.h>

void store_prototype(t_class* c);      // from the attributes that the class has now
t_word construct_from_dictionary(t_class* c, int32_t argc, t_atom* argv, int32_t flag);
