// What the messages of the kiv object change in the font tables. Only the main thread uses them.
#pragma once

#include <kiv/api.h>

#include <span>

t_symbol* fontinfo_find(int16_t number);      // null when the number has no name
void fontinfo_add(int16_t number, t_symbol* name);
void fontmap_set(t_symbol* font, t_symbol* mapped);

// The names under which fonts are to be saved, in the order in which they were given.
struct FontSaveMapping {
    t_symbol* font;
    t_symbol* mapped;
    bool is_generic;
};
void fontmap_addsave(t_symbol* font, t_symbol* mapped, bool is_generic);
std::span<const FontSaveMapping> fontmap_savemappings();
