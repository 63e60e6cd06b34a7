// A number for any key, the same in every run: symbols count by the order in which they were made, objects by their place
// in the object range, anything else by its value. Tables are walked in the order of these numbers.
#pragma once

#include <cstddef>

size_t key_number(const void* key);
