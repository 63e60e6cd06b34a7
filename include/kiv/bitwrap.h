// Resizing a block of pixels with a filter of one's choice. A filter is any function of one number that is even and 0
// beyond its support.
#pragma once

#include <kiv/api.h>

// Pixels in memory, four bytes each: blue, green, red, alpha.
typedef struct t_sketch_bitmap {
    void* pixels;      // of the top row
    int32_t width, height;
    int32_t rowbytes;       // to the row below: negative where rows go upwards in memory
    int32_t pixelsize;      // 4
    int32_t depth;          // bits of a channel: 8
    int32_t reserved;
    void* handle;      // what owns the pixels, or null
} t_sketch_bitmap;

typedef double (*t_bitwrap_filter)(double x);

KIV_BEGIN

// Resizes the whole source into the whole destination. The filters below bring their own support. -1 when the two bitmaps
// differ in their kind of pixels, or a pixel has not four bytes.
int32_t bitwrap_interp(
    const t_sketch_bitmap* source, const t_sketch_bitmap* destination, t_bitwrap_filter filter, double support) noexcept;

double bitwrap_box_filter(double x) noexcept;
double bitwrap_triangle_filter(double x) noexcept;
double bitwrap_bell_filter(double x) noexcept;
double bitwrap_bspline_filter(double x) noexcept;
double bitwrap_mitchell_filter(double x) noexcept;
double bitwrap_lanczos3_filter(double x) noexcept;
double bitwrap_filter_filter(double x) noexcept;
t_bitwrap_filter bitwrap_filter_default(void) noexcept;

int32_t bitwrap_wrap_gworld(void) noexcept;      // kept for old plug-ins; answers -1

KIV_END
