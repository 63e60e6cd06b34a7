// The picture import: draws a PNG, JPEG, GIF, BMP, TIFF or TGA file, or one frame of an animated GIF, into an offscreen.
// It runs on the calling thread and needs no display.
//
//     t_qti_offscreen* offscreen = NULL;
//     if (qtimage_open(name, path, &offscreen, NULL) == 0) {
//         int32_t rowbytes;
//         uint8_t* pixels = qti_offscreen_pixels(offscreen, &rowbytes);
//         …
//         qti_offscreen_free(offscreen);
//     }
#pragma once

#include <kiv/path.h>
#include <kiv/qd.h>

// Pixel formats, by the order of their four bytes. Colours are not multiplied by alpha.
enum { QTI_ARGB = 32, QTI_BGRA = 0x42475241 };

// Where the picture lands in the offscreen.
enum {
    QTI_SCALE_NONE,          // at (0, 0), in its own size
    QTI_SCALE_MATRIX,        // where the matrix takes it
    QTI_SCALE_RECT,          // stretched over the rectangle
    QTI_SCALE_OFFSCREEN      // stretched over the offscreen that the caller passes in
};

enum { QTI_NO_MEMORY = -108 };

// A point (x, y, 1) is multiplied from the left, so the third row moves it. Fixed point: 16.16, the third column 2.30.
typedef struct t_qti_matrix {
    int32_t matrix[3][3];
} t_qti_matrix;

// The options of an import.
typedef struct t_qti_extra {
    int32_t scalemode;
    t_qti_matrix* matrix;
    Rect* rect;
    double time;        // of the frame, in milliseconds
    int32_t flags;      // for the caller's own use
    int32_t pixelformat;
} t_qti_extra;

typedef struct t_qti_offscreen t_qti_offscreen;

KIV_BEGIN

// Draws into *offscreen; when that is null, into a new one that reaches from (0, 0) to the picture's far corner, and that the
// caller frees. `extra` may be null. A picture whose alpha is 0 everywhere comes out opaque. Answers 0 or an error code.
int32_t qtimage_open(const char* name, t_pathid path, t_qti_offscreen** offscreen, const t_qti_extra* extra) noexcept;

// Makes an offscreen whose bytes are all 0. -1 for empty bounds or an unknown format, QTI_NO_MEMORY when it is too large.
int32_t qti_offscreen_new(t_qti_offscreen** offscreen, int32_t pixelformat, const Rect* bounds) noexcept;
int32_t qti_offscreen_bounds(const t_qti_offscreen* offscreen, Rect* bounds) noexcept;
uint8_t* qti_offscreen_pixels(t_qti_offscreen* offscreen, int32_t* rowbytes) noexcept;      // the top row comes first
void qti_offscreen_free(t_qti_offscreen* offscreen) noexcept;

// New options: no scaling, the identity matrix, time 0, QTI_ARGB. The accessors answer -1 when a pointer is null.
t_qti_extra* qti_extra_new(void) noexcept;
void qti_extra_free(t_qti_extra* extra) noexcept;
int32_t qti_extra_flags_set(t_qti_extra* extra, int32_t flags) noexcept;
int32_t qti_extra_flags_get(const t_qti_extra* extra, int32_t* flags) noexcept;
int32_t qti_extra_time_set(t_qti_extra* extra, double time) noexcept;
int32_t qti_extra_time_get(const t_qti_extra* extra, double* time) noexcept;
int32_t qti_extra_scalemode_set(t_qti_extra* extra, int32_t scalemode) noexcept;
int32_t qti_extra_scalemode_get(const t_qti_extra* extra, int32_t* scalemode) noexcept;
int32_t qti_extra_rect_set(t_qti_extra* extra, const Rect* rect) noexcept;
int32_t qti_extra_rect_get(const t_qti_extra* extra, Rect* rect) noexcept;
int32_t qti_extra_matrix_set(t_qti_extra* extra, const t_qti_matrix* matrix) noexcept;
int32_t qti_extra_matrix_get(const t_qti_extra* extra, t_qti_matrix* matrix) noexcept;
int32_t qti_extra_pixelformat_set(t_qti_extra* extra, int32_t pixelformat) noexcept;      // refuses 0
int32_t qti_extra_pixelformat_get(const t_qti_extra* extra, int32_t* pixelformat) noexcept;

// Kept for old plug-ins; they post a line and answer -1.
int32_t qtimage_getrect(void) noexcept;
int32_t handle2tempfile(void) noexcept;

KIV_END
