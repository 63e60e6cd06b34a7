// The sixteen colours that older boxes name by number, which the user may change, and a fixed palette of 48.
#pragma once

#include <kiv/api.h>

typedef struct RGBColor {
    uint16_t red;
    uint16_t green;
    uint16_t blue;
} RGBColor;

KIV_BEGIN

int32_t boxcolor_rgb2index(const RGBColor* color) noexcept;                          // -1 when it is no box colour
void boxcolor_set(int32_t index, const RGBColor* color, int32_t save) noexcept;      // 1 to 15; the first one stays
void boxcolor_save(void) noexcept;

// An index outside of the table gives black.
void box_getcolor(void* unused, int32_t index, RGBColor* color) noexcept;
void palette_getcolor(void* unused, int32_t index, RGBColor* color) noexcept;

KIV_END
