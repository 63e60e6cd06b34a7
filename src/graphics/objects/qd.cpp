#include <kiv/qd.h>

#include <numbers>

#include "core/base/number.h"
#include "graphics/drawing/context.h"
#include "graphics/graphics.h"
#include "system/desktop/box_color.h"

namespace {

constexpr t_jrgba black = { 0, 0, 0, 1 }, white = { 1, 1, 1, 1 };

t_class* state_class;

int16_t short_of(double value) { return static_cast<int16_t>(to_int(value)); }

t_rect rect_of(const Rect& r) { return { double(r.left), double(r.top), double(r.right - r.left), double(r.bottom - r.top) }; }

// Where a line as wide as the pen stays within the rectangle.
t_rect inset_by_pen(const t_qd* x, const Rect* r)
{
    t_rect inset = rect_of(*r);
    qd_InsetTRect(&inset, x->pen_width / 2, x->pen_width / 2);
    return inset;
}

void fill(t_qd* x) { jgraphics_fill(x->g); }
void stroke(t_qd* x) { jgraphics_stroke(x->g); }

void stroke_with_pen(t_qd* x)
{
    jgraphics_set_line_width(x->g, x->pen_width);
    stroke(x);
}

void set_path(t_qd* x, const t_jpath* path)
{
    jgraphics_new_path(x->g);
    jgraphics_append_path(x->g, path);
}

void add_ellipse(t_qd* x, const t_rect& r) { jgraphics_ellipse(x->g, r.x, r.y, r.width, r.height); }

void add_arc(t_qd* x, const t_rect& r, double start, double arc)
{
    constexpr double degree = std::numbers::pi / 180;
    double from = (start + 270) * degree;
    jgraphics_ovalarc(x->g, r.x + r.width / 2, r.y + r.height / 2, r.width / 2, r.height / 2, from, from + arc * degree);
}

void add_round_rectangle(t_qd* x, const Rect* rect, int16_t ovalwidth, int16_t ovalheight)
{
    t_rect r = inset_by_pen(x, rect);
    jgraphics_rectangle_rounded(x->g, r.x, r.y, r.width, r.height, ovalwidth, ovalheight);
}

void begin_recording(t_qd* x, int16_t kind)
{
    if (x->recording != QD_DRAWING)
        return;
    x->recording = kind;
    jgraphics_new_path(x->g);
}

t_jpath* end_recording(t_qd* x, int16_t kind)
{
    if (x->recording != kind)
        return nullptr;
    x->recording = QD_DRAWING;
    jgraphics_close_path(x->g);
    return jgraphics_copy_path(x->g);
}

}

void qd_initclass()
{
    auto make = [] { return qd_new(nullptr); };
    state_class = class_new("qd", reinterpret_cast<t_method>(+make), nullptr, sizeof(t_qd), nullptr, 0);
    class_register(sym::nobox, state_class);
}

t_qd* qd_new(t_jgraphics* g) noexcept
{
    auto* x = reinterpret_cast<t_qd*>(object_alloc(state_class));
    return x ? qd_initialize(x, g) : nullptr;
}

t_qd* qd_initialize(t_qd* x, t_jgraphics* g) noexcept
{
    x->x = x->y = 0;
    x->g = g;
    x->fore = x->back = black;
    qd_PenNormal(x);
    x->recording = QD_DRAWING;
    return x;
}

void qd_copystate(t_qd* destination, const t_qd* source) noexcept
{
    destination->x = source->x;
    destination->y = source->y;
    destination->fore = source->fore;
    destination->back = source->back;
    destination->pen_width = source->pen_width;
    destination->pen_height = source->pen_height;
    destination->recording = source->recording;
}

// ---- rectangles ----------------------------------------------------------------------------------------------------

void qd_TRectToRectZero(const t_rect* r, Rect* result) noexcept { *result = { 0, 0, short_of(r->height), short_of(r->width) }; }

void qd_TRectToRect(const t_rect* r, Rect* result) noexcept
{
    *result = { short_of(r->y), short_of(r->x), short_of(r->y + r->height), short_of(r->x + r->width) };
}

void qd_RectToTRect(const Rect* r, t_rect* result) noexcept { *result = rect_of(*r); }

void qd_SetRect(Rect* r, int16_t left, int16_t top, int16_t right, int16_t bottom) noexcept { *r = { top, left, bottom, right }; }

void qd_OffsetRect(Rect* r, int16_t dh, int16_t dv) noexcept
{
    r->left += dh;
    r->right += dh;
    r->top += dv;
    r->bottom += dv;
}

void qd_InsetRect(Rect* r, int16_t dh, int16_t dv) noexcept
{
    r->left += dh;
    r->right -= dh;
    r->top += dv;
    r->bottom -= dv;
}

void qd_OffsetTRect(t_rect* r, double dx, double dy) noexcept
{
    r->x += dx;
    r->y += dy;
}

void qd_InsetTRect(t_rect* r, double dx, double dy) noexcept
{
    qd_OffsetTRect(r, dx, dy);
    r->width -= 2 * dx;
    r->height -= 2 * dy;
}

int32_t qd_EqualTRect(const t_rect* a, const t_rect* b) noexcept
{
    return a->x == b->x && a->y == b->y && a->width == b->width && a->height == b->height;
}

int32_t qd_TPtInTRect(double px, double py, const t_rect* r) noexcept
{
    return px >= r->x && px <= r->x + r->width && py >= r->y && py <= r->y + r->height;
}

// ---- colours -------------------------------------------------------------------------------------------------------

void qd_RGBColorToJRGBA(const RGBColor* color, t_jrgba* result) noexcept
{
    *result = { color->red / 65535.0, color->green / 65535.0, color->blue / 65535.0, 1 };
}

void qd_JRGBAToRGBColor(const t_jrgba* color, RGBColor* result) noexcept
{
    t_jrgba c = *color;
    jgraphics_clip_rgba(&c);
    auto channel = [](double value) { return static_cast<uint16_t>(value * 65535 + 0.5); };
    *result = { channel(c.red), channel(c.green), channel(c.blue) };
}

void qd_GetForeColor(const t_qd* x, RGBColor* color) noexcept { qd_JRGBAToRGBColor(&x->fore, color); }
void qd_GetBackColor(const t_qd* x, RGBColor* color) noexcept { qd_JRGBAToRGBColor(&x->back, color); }
void qd_GetForeJColor(const t_qd* x, t_jrgba* color) noexcept { *color = x->fore; }
void qd_GetBackJColor(const t_qd* x, t_jrgba* color) noexcept { *color = x->back; }

void qd_SetForeJColor(t_qd* x, const t_jrgba* color) noexcept
{
    x->fore = *color;
    jgraphics_set_source_jrgba(x->g, &x->fore);
}

void qd_RGBForeColor(t_qd* x, const RGBColor* color) noexcept
{
    t_jrgba fore;
    qd_RGBColorToJRGBA(color, &fore);
    qd_SetForeJColor(x, &fore);
}

void qd_White(t_qd* x) noexcept { qd_SetForeJColor(x, &white); }
void qd_Black(t_qd* x) noexcept { qd_SetForeJColor(x, &black); }

void set_jrgba_from_boxcolor_index(int32_t index, t_jrgba* color)
{
    RGBColor entry = boxcolor_at(index - 1);
    qd_RGBColorToJRGBA(&entry, color);
}

void qd_BoxcolorIndexForeColor(t_qd* x, int32_t index) noexcept
{
    t_jrgba fore;
    set_jrgba_from_boxcolor_index(index, &fore);
    qd_SetForeJColor(x, &fore);
}

void qd_RGBBackColor(t_qd* x, const RGBColor* color) noexcept { qd_RGBColorToJRGBA(color, &x->back); }
void qd_SetBackJColor(t_qd* x, const t_jrgba* color) noexcept { x->back = *color; }

// ---- the pen -------------------------------------------------------------------------------------------------------

void qd_GetPenLoc(const t_qd* x, double* h, double* v) noexcept
{
    *h = x->x;
    *v = x->y;
}

void qd_PenSize(t_qd* x, double width, double height) noexcept
{
    x->pen_width = width;
    x->pen_height = height;
}

void qd_PenNormal(t_qd* x) noexcept { qd_PenSize(x, 1, 1); }

void qd_MoveTo(t_qd* x, double h, double v) noexcept
{
    if (x->recording != QD_DRAWING)
        jgraphics_move_to(x->g, h, v);
    x->x = h;
    x->y = v;
}

void qd_LineTo(t_qd* x, double h, double v) noexcept
{
    if (x->recording != QD_DRAWING)
        jgraphics_line_to(x->g, h, v);
    else
        qd_LineSegment(x, x->x, x->y, h, v);
    x->x = h;
    x->y = v;
}

void qd_Move(t_qd* x, double dh, double dv) noexcept { qd_MoveTo(x, x->x + dh, x->y + dv); }
void qd_Line(t_qd* x, double dh, double dv) noexcept { qd_LineTo(x, x->x + dh, x->y + dv); }

void qd_LineSegment(t_qd* x, double x1, double y1, double x2, double y2) noexcept
{
    bool is_drawn = x->recording == QD_DRAWING;
    double offset = is_drawn ? x->pen_width / 2 : 0;
    if (is_drawn)
        jgraphics_new_path(x->g);
    jgraphics_move_to(x->g, x1 + offset, y1 + offset);
    jgraphics_line_to(x->g, x2 + offset, y2 + offset);
    if (is_drawn) {
        jgraphics_set_line_cap(x->g, x1 == x2 || y1 == y2 ? CAP_SQUARE : CAP_ROUND);
        stroke_with_pen(x);
    }
}

// ---- regions and polygons --------------------------------------------------------------------------------------------

void qd_OpenRgn(t_qd* x) noexcept { begin_recording(x, QD_RECORDING_REGION); }
void qd_OpenPoly(t_qd* x) noexcept { begin_recording(x, QD_RECORDING_POLYGON); }
t_jpath* qd_CloseRgn(t_qd* x) noexcept { return end_recording(x, QD_RECORDING_REGION); }
t_jpath* qd_ClosePoly(t_qd* x) noexcept { return end_recording(x, QD_RECORDING_POLYGON); }
void qd_DisposeRgn(t_qd*, t_jpath* region) noexcept { jgraphics_path_destroy(region); }
void qd_KillPoly(t_qd*, t_jpath* polygon) noexcept { jgraphics_path_destroy(polygon); }

void qd_PaintRgn(t_qd* x, const t_jpath* region) noexcept
{
    set_path(x, region);
    fill(x);
}

void qd_PaintPoly(t_qd* x, const t_jpath* polygon) noexcept { qd_PaintRgn(x, polygon); }

void qd_FrameRgn(t_qd* x, const t_jpath* region) noexcept
{
    set_path(x, region);
    stroke(x);
}

void qd_FramePoly(t_qd* x, const t_jpath* polygon) noexcept
{
    set_path(x, polygon);
    stroke_with_pen(x);
}

// ---- shapes ----------------------------------------------------------------------------------------------------------

void qd_FrameRect(t_qd* x, const Rect* rect) noexcept
{
    t_rect r = rect_of(*rect);
    jgraphics_rectangle_draw_fast(x->g, r.x, r.y, r.width, r.height, x->pen_width);
}

void qd_PaintRect(t_qd* x, const Rect* rect) noexcept
{
    t_rect r = rect_of(*rect);
    qd_PaintTRect(x, &r);
}

void qd_PaintTRect(t_qd* x, const t_rect* r) noexcept { jgraphics_rectangle_fill_fast(x->g, r->x, r->y, r->width, r->height); }

void qd_EraseRect(t_qd* x, const Rect* r) noexcept
{
    jgraphics_set_source_jrgba(x->g, &x->back);
    qd_PaintRect(x, r);
    jgraphics_set_source_jrgba(x->g, &x->fore);
}

void qd_FrameOval(t_qd* x, const Rect* r) noexcept
{
    add_ellipse(x, inset_by_pen(x, r));
    stroke_with_pen(x);
}

void qd_PaintOval(t_qd* x, const Rect* r) noexcept
{
    add_ellipse(x, rect_of(*r));
    fill(x);
}

void qd_FrameRoundRect(t_qd* x, const Rect* r, int16_t ovalwidth, int16_t ovalheight) noexcept
{
    add_round_rectangle(x, r, ovalwidth, ovalheight);
    stroke_with_pen(x);
}

void qd_PaintRoundRect(t_qd* x, const Rect* r, int16_t ovalwidth, int16_t ovalheight) noexcept
{
    add_round_rectangle(x, r, ovalwidth, ovalheight);
    jgraphics_fill_preserve(x->g);
    stroke(x);
}

void qd_FrameArc(t_qd* x, const Rect* r, double start, double arc) noexcept
{
    add_arc(x, inset_by_pen(x, r), start, arc);
    stroke_with_pen(x);
}

void qd_PaintArc(t_qd* x, const Rect* rect, double start, double arc) noexcept
{
    t_rect r = rect_of(*rect);
    add_arc(x, r, start, arc);
    jgraphics_line_to(x->g, r.x + r.width / 2, r.y + r.height / 2);
    jgraphics_close_path(x->g);
    fill(x);
}

// ---- pixels ----------------------------------------------------------------------------------------------------------

void qd_GetCPixel(const t_jsurface* s, double x, double y, RGBColor* color) noexcept
{
    t_jrgba pixel;
    jgraphics_image_surface_get_pixel(s, to_int(x), to_int(y), &pixel);
    qd_JRGBAToRGBColor(&pixel, color);
}

void qd_SetCPixel(t_jsurface* s, int16_t x, int16_t y, const RGBColor* color) noexcept
{
    t_jrgba pixel;
    qd_RGBColorToJRGBA(color, &pixel);
    jgraphics_image_surface_set_pixel(s, x, y, pixel);
}
