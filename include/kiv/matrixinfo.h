// What the program needs to know of a matrix of the video extension, to copy pixels to and from it. A matrix answers these
// messages, sent with bare words through the extension's own entry point:
//
//     "getinfo" (t_matrix_info*)      "lock" (int32_t state), answers the state before
//     "setinfo" (t_matrix_info*)      "getdata" (void** cells)
#pragma once

#include <kiv/api.h>

enum { MATRIX_MOST_DIMENSIONS = 32 };

typedef struct t_matrix_info {
    int32_t dimcount;
    int32_t dim[MATRIX_MOST_DIMENSIONS];      // the width first, then the height
    t_symbol* type;                           // of a plane of a cell: "char" for pixels
    int32_t planecount;                       // 4 for pixels: alpha, red, green, blue
    int32_t rowstride;                        // in bytes
} t_matrix_info;
