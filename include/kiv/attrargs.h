// Attributes given among an object's arguments, as in "1 2 @size 10 20 @name one": behind the ordinary arguments, an
// "@" begins the name of an attribute, and what follows is its value. Dictionaries of attribute values work alike.
#pragma once

#include <kiv/atom.h>

KIV_BEGIN

int32_t attr_args_offset(int32_t argc, const t_atom* argv) noexcept;      // how many ordinary arguments there are
void attr_args_process(void* x, int32_t argc, t_atom* argv) noexcept;
void attr_args_dictionary(t_dictionary* d, int32_t argc, const t_atom* argv) noexcept;

int32_t attr_dictionary_process(void* x, t_dictionary* d) noexcept;
int32_t attr_dictionary_check(void* x, t_dictionary* d) noexcept;      // posts the keys that x cannot take

KIV_END
