// What an outlet calls for a receiver whose own method can't be called as it is.
#pragma once

#include "core/classes/class.h"

extern const DirectMethods converting_methods;      // the method declares other types
extern const DirectMethods missing_methods;         // no method: a list is spread over the inlets, the rest is an error
