// Drawing: a context puts paths, text and surfaces onto a surface or a window. It keeps a path and a state (matrix,
// source, lines, font), and a stack of saved states. The matrix applies to a point when it enters the path, so changing
// it later does not move what is there. Calls with a null context, or with numbers that are not finite, do nothing.
#pragma once

#include <kiv/font.h>
#include <kiv/pattern.h>

typedef struct t_jgraphics t_jgraphics;

enum { CAP_BUTT, CAP_ROUND, CAP_SQUARE };
enum { JOIN_MITER, JOIN_ROUND, JOIN_BEVEL };
enum { FILL_WINDING, FILL_EVEN_ODD };

KIV_BEGIN

// A context holds its surface. Without one it draws on a surface of one pixel.
t_jgraphics* jgraphics_create(t_jsurface* surface) noexcept;
t_jgraphics* jgraphics_create_zoomed(t_jsurface* surface, double zoom) noexcept;
t_jgraphics* jgraphics_reference(t_jgraphics* g) noexcept;
void jgraphics_destroy(t_jgraphics* g) noexcept;
t_jsurface* jgraphics_get_target(t_jgraphics* g) noexcept;
t_jsurface* jgraphics_get_group_target(t_jgraphics* g) noexcept;

void jgraphics_save(t_jgraphics* g) noexcept;
void jgraphics_restore(t_jgraphics* g) noexcept;

// Ending a group answers what was drawn since it began, as a pattern or a surface that the caller releases.
t_jpattern* jgraphics_pop_group(t_jgraphics* g) noexcept;
t_jsurface* jgraphics_pop_group_surface(t_jgraphics* g) noexcept;

// ---- what is drawn with ------------------------------------------------------------------------------------------
void jgraphics_set_source(t_jgraphics* g, t_jpattern* source) noexcept;
void jgraphics_set_source_rgba(t_jgraphics* g, double red, double green, double blue, double alpha) noexcept;
void jgraphics_set_source_rgb(t_jgraphics* g, double red, double green, double blue) noexcept;
void jgraphics_set_source_jrgba(t_jgraphics* g, const t_jrgba* color) noexcept;
void jgraphics_set_source_surface(t_jgraphics* g, t_jsurface* surface, double x, double y) noexcept;
void jgraphics_set_source_shared(t_jgraphics* g, int32_t number) noexcept;      // 0 is a fine checkerboard

// Scaling and translating the source changes the colours that are set from now on.
void jgraphics_scale_source_rgba(t_jgraphics* g, double red, double green, double blue, double alpha) noexcept;
void jgraphics_translate_source_rgba(t_jgraphics* g, double red, double green, double blue, double alpha) noexcept;

double jgraphics_get_line_width(const t_jgraphics* g) noexcept;
void jgraphics_set_line_width(t_jgraphics* g, double width) noexcept;
int32_t jgraphics_get_line_cap(const t_jgraphics* g) noexcept;
void jgraphics_set_line_cap(t_jgraphics* g, int32_t cap) noexcept;
int32_t jgraphics_get_line_join(const t_jgraphics* g) noexcept;
void jgraphics_set_line_join(t_jgraphics* g, int32_t join) noexcept;
int32_t jgraphics_get_fill_rule(const t_jgraphics* g) noexcept;
void jgraphics_set_fill_rule(t_jgraphics* g, int32_t rule) noexcept;
void jgraphics_set_dash(t_jgraphics* g, const double* dashes, int32_t count, double offset) noexcept;      // 0: none

// ---- transforms --------------------------------------------------------------------------------------------------
// A transform comes before what the matrix does already: after scale (2, 2) and translate (10, 0) the origin lies at (20, 0).
void jgraphics_translate(t_jgraphics* g, double tx, double ty) noexcept;
void jgraphics_scale(t_jgraphics* g, double sx, double sy) noexcept;
void jgraphics_rotate(t_jgraphics* g, double angle) noexcept;
void jgraphics_transform(t_jgraphics* g, const t_jmatrix* matrix) noexcept;
void jgraphics_set_matrix(t_jgraphics* g, const t_jmatrix* matrix) noexcept;
void jgraphics_get_matrix(const t_jgraphics* g, t_jmatrix* matrix) noexcept;
void jgraphics_identity_matrix(t_jgraphics* g) noexcept;
void jgraphics_user_to_device(const t_jgraphics* g, double* x, double* y) noexcept;
void jgraphics_device_to_user(const t_jgraphics* g, double* x, double* y) noexcept;

// ---- paths -------------------------------------------------------------------------------------------------------
void jgraphics_new_path(t_jgraphics* g) noexcept;
void jgraphics_move_to(t_jgraphics* g, double x, double y) noexcept;
void jgraphics_line_to(t_jgraphics* g, double x, double y) noexcept;
void jgraphics_curve_to(t_jgraphics* g, double x1, double y1, double x2, double y2, double x3, double y3) noexcept;
void jgraphics_rel_move_to(t_jgraphics* g, double dx, double dy) noexcept;
void jgraphics_rel_line_to(t_jgraphics* g, double dx, double dy) noexcept;
void jgraphics_rel_curve_to(t_jgraphics* g, double dx1, double dy1, double dx2, double dy2, double dx3, double dy3) noexcept;
void jgraphics_close_path(t_jgraphics* g) noexcept;

// Angles are in radians and grow clockwise from 3 o'clock. An arc is joined to what the path has already by a line.
void jgraphics_arc(t_jgraphics* g, double xc, double yc, double radius, double angle1, double angle2) noexcept;
void jgraphics_arc_negative(t_jgraphics* g, double xc, double yc, double radius, double angle1, double angle2) noexcept;
void jgraphics_ovalarc(
    t_jgraphics* g, double xc, double yc, double radiusx, double radiusy, double angle1, double angle2) noexcept;

void jgraphics_rectangle(t_jgraphics* g, double x, double y, double width, double height) noexcept;
void jgraphics_ellipse(t_jgraphics* g, double x, double y, double width, double height) noexcept;
void jgraphics_oval(t_jgraphics* g, double x, double y, double width, double height) noexcept;      // no matrix

// The oval is the one that four corners make together: twice as wide as a corner.
void jgraphics_rectangle_rounded(
    t_jgraphics* g, double x, double y, double width, double height, double ovalwidth, double ovalheight) noexcept;

// A rounded body with an arrow on one side: 0 top, 1 left, 2 bottom, 3 right; at `arrowedgeprop` (0 to 1) of that side.
void jgraphics_bubble(t_jgraphics* g, double bodyx, double bodyy, double bodywidth, double bodyheight, double cornersize,
    double arrowtipx, double arrowtipy, int32_t whichside, double arrowedgeprop, double arrowwidth) noexcept;

void jgraphics_path_roundcorners(t_jgraphics* g, double radius) noexcept;
void jgraphics_append_path(t_jgraphics* g, const t_jpath* path) noexcept;
t_jpath* jgraphics_copy_path(const t_jgraphics* g) noexcept;
void jgraphics_path_destroy(t_jpath* path) noexcept;

void jgraphics_get_current_point(const t_jgraphics* g, double* x, double* y) noexcept;
void jgraphics_fill_extents(const t_jgraphics* g, double* x1, double* y1, double* x2, double* y2) noexcept;
int32_t jgraphics_in_fill(const t_jgraphics* g, double x, double y) noexcept;
int32_t jgraphics_path_intersects_line(const t_jgraphics* g, double x1, double y1, double x2, double y2) noexcept;

// ---- drawing -----------------------------------------------------------------------------------------------------
// Filling and stroking clear the path, unless they preserve it. Painting fills everything.
void jgraphics_fill(t_jgraphics* g) noexcept;
void jgraphics_fill_preserve(t_jgraphics* g) noexcept;
void jgraphics_stroke(t_jgraphics* g) noexcept;
void jgraphics_stroke_preserve(t_jgraphics* g) noexcept;
void jgraphics_paint(t_jgraphics* g) noexcept;
void jgraphics_paint_with_alpha(t_jgraphics* g, double alpha) noexcept;

// The fast functions draw in the last colour that was set, whatever the source, and except for the line on whole pixels.
void jgraphics_line_draw_fast(t_jgraphics* g, double x1, double y1, double x2, double y2, double linewidth) noexcept;
void jgraphics_rectangle_draw_fast(t_jgraphics* g, double x, double y, double width, double height, double linewidth) noexcept;
void jgraphics_rectangle_fill_fast(t_jgraphics* g, double x, double y, double width, double height) noexcept;
void jgraphics_diagonal_line_fill(t_jgraphics* g, double weight, t_rect rect) noexcept;

void jgraphics_image_surface_draw(t_jgraphics* g, t_jsurface* s, t_rect srcrect, t_rect destrect) noexcept;
void jgraphics_image_surface_draw_fast(t_jgraphics* g, t_jsurface* s) noexcept;      // at the origin, not scaled

// ---- text --------------------------------------------------------------------------------------------------------
void jgraphics_select_font_face(t_jgraphics* g, const char* name, int32_t slant, int32_t weight) noexcept;
void jgraphics_select_jfont(t_jgraphics* g, const t_jfont* f) noexcept;
void jgraphics_set_font_size(t_jgraphics* g, double size) noexcept;
void jgraphics_set_underline(t_jgraphics* g, int32_t flag) noexcept;
void jgraphics_font_extents(const t_jgraphics* g, t_jfont_extents* extents) noexcept;
void jgraphics_text_measure(const t_jgraphics* g, const char* text, double* width, double* height) noexcept;
void jgraphics_text_measuretext_wrapped(const t_jgraphics* g, const char* text, double wrapwidth, int32_t includewhitespace,
    double* width, double* height, int32_t* numlines) noexcept;

// Text begins at the current point, which lies on the baseline, and moves that point to the text's end.
void jgraphics_show_text(t_jgraphics* g, const char* text) noexcept;

KIV_END
