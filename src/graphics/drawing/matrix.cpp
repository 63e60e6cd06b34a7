#include "graphics/drawing/convert.h"

void jgraphics_matrix_init(t_jmatrix* m, double xx, double yx, double xy, double yy, double x0, double y0) noexcept
{
    *m = { xx, yx, xy, yy, x0, y0 };
}

void jgraphics_matrix_init_identity(t_jmatrix* m) noexcept { *m = { 1, 0, 0, 1, 0, 0 }; }
void jgraphics_matrix_init_translate(t_jmatrix* m, double tx, double ty) noexcept { *m = { 1, 0, 0, 1, tx, ty }; }
void jgraphics_matrix_init_scale(t_jmatrix* m, double sx, double sy) noexcept { *m = { sx, 0, 0, sy, 0, 0 }; }

void jgraphics_matrix_init_rotate(t_jmatrix* m, double radians) noexcept
{
    double c = std::cos(radians), s = std::sin(radians);
    *m = { c, s, -s, c, 0, 0 };
}

void jgraphics_matrix_translate(t_jmatrix* m, double tx, double ty) noexcept
{
    *m = matrix_of(transform_of(*m).translated(float(tx), float(ty)));
}

void jgraphics_matrix_scale(t_jmatrix* m, double sx, double sy) noexcept
{
    *m = matrix_of(transform_of(*m).scaled(float(sx), float(sy)));
}

void jgraphics_matrix_rotate(t_jmatrix* m, double radians) noexcept { *m = matrix_of(transform_of(*m).rotated(float(radians))); }

void jgraphics_matrix_multiply(t_jmatrix* result, const t_jmatrix* a, const t_jmatrix* b) noexcept
{
    *result = matrix_of(transform_of(*a).followedBy(transform_of(*b)));
}

void jgraphics_matrix_invert(t_jmatrix* m) noexcept
{
    auto t = transform_of(*m);
    if (!t.isSingularity())
        *m = matrix_of(t.inverted());
}

void jgraphics_matrix_transform_point(const t_jmatrix* m, double* x, double* y) noexcept
{
    auto fx = static_cast<float>(*x), fy = static_cast<float>(*y);
    transform_of(*m).transformPoint(fx, fy);
    *x = fx;
    *y = fy;
}
