// What the messages of the kiv object change in the font tables. Only the main thread uses them.
#pragma once

#include <kiv/api.h>

t_symbol* fontinfo_find(int16_t number);      // null when the number has no name
void fontinfo_add(int16_t number, t_symbol* name);
void fontmap_set(t_symbol* font, t_symbol* mapped);
