// The part of the small services that only the program uses.
#pragma once

#include <kiv/services.h>

// Whether a four-character type is among the first `count`; an empty list admits every type.
int16_t typelist_contains(int16_t count, const uint32_t* types, uint32_t type);
