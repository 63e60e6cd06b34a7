// Fonts that patchers name: what stands in for one that the machine lacks, and the numbers that older files use.
#pragma once

#include <kiv/api.h>

KIV_BEGIN

t_symbol* fontmap_getmapping(t_symbol* font, char* found) noexcept;      // the font itself when it has no mapping

t_symbol* fontinfo_getname(int16_t number) noexcept;      // "Arial" for an unknown number
int32_t fontinfo_getnumber(t_symbol* font) noexcept;      // -1 for an unknown name
double fontinfo_getsize(int32_t size) noexcept;           // its low 16 bits, signed

KIV_END
