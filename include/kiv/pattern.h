// Patterns: what a drawing is filled with: a colour, a gradient or a surface that repeats; and the matrices that place
// them and whole drawings. Patterns are counted like surfaces and may be shared between contexts.
#pragma once

#include <kiv/surface.h>

// x' = xx x + xy y + x0, y' = yx x + yy y + y0
typedef struct t_jmatrix {
    double xx, yx, xy, yy, x0, y0;
} t_jmatrix;

typedef struct t_jpattern t_jpattern;

enum { PATTERN_SOLID, PATTERN_SURFACE, PATTERN_LINEAR, PATTERN_RADIAL };

KIV_BEGIN

void jgraphics_matrix_init(t_jmatrix* m, double xx, double yx, double xy, double yy, double x0, double y0) noexcept;
void jgraphics_matrix_init_identity(t_jmatrix* m) noexcept;
void jgraphics_matrix_init_translate(t_jmatrix* m, double tx, double ty) noexcept;
void jgraphics_matrix_init_scale(t_jmatrix* m, double sx, double sy) noexcept;
void jgraphics_matrix_init_rotate(t_jmatrix* m, double radians) noexcept;

// These transforms come after what the matrix does already, unlike those of a context. They compute in single precision.
void jgraphics_matrix_translate(t_jmatrix* m, double tx, double ty) noexcept;
void jgraphics_matrix_scale(t_jmatrix* m, double sx, double sy) noexcept;
void jgraphics_matrix_rotate(t_jmatrix* m, double radians) noexcept;
void jgraphics_matrix_multiply(t_jmatrix* result, const t_jmatrix* a, const t_jmatrix* b) noexcept;      // a, then b
void jgraphics_matrix_invert(t_jmatrix* m) noexcept;      // stays as it is when it has no inverse
void jgraphics_matrix_transform_point(const t_jmatrix* m, double* x, double* y) noexcept;

t_jpattern* jgraphics_pattern_create_rgba(double red, double green, double blue, double alpha) noexcept;
t_jpattern* jgraphics_pattern_create_linear(double x1, double y1, double x2, double y2) noexcept;
t_jpattern* jgraphics_pattern_create_for_surface(t_jsurface* surface) noexcept;

// A radial gradient goes out from the first point and ends at the distance of the second; the radii are not used.
t_jpattern* jgraphics_pattern_create_radial(double cx0, double cy0, double r0, double cx1, double cy1, double r1) noexcept;

t_jpattern* jgraphics_pattern_reference(t_jpattern* p) noexcept;
void jgraphics_pattern_destroy(t_jpattern* p) noexcept;

// Adds a colour stop to a gradient; other patterns ignore it. Stops may come in any order.
void jgraphics_pattern_add_color_stop_rgba(
    t_jpattern* p, double offset, double red, double green, double blue, double alpha) noexcept;

int32_t jgraphics_pattern_get_type(const t_jpattern* p) noexcept;               // PATTERN_…
void jgraphics_pattern_set_extend(t_jpattern* p, int32_t extend) noexcept;      // only remembered
int32_t jgraphics_pattern_get_extend(const t_jpattern* p) noexcept;

// The matrix leads from the user's space to the pattern's: a translation by 10 moves the picture 10 to the left.
void jgraphics_pattern_set_matrix(t_jpattern* p, const t_jmatrix* matrix) noexcept;
void jgraphics_pattern_get_matrix(const t_jpattern* p, t_jmatrix* matrix) noexcept;

KIV_END
