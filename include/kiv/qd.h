// An older way of drawing that plug-ins may keep: rectangles in whole numbers, a pen, and colours of 16 bits a channel. All
// of it ends in jgraphics.h. Whoever draws makes a state over a context for as long as that is there.
#pragma once

#include <kiv/boxcolor.h>
#include <kiv/jgraphics.h>
#include <kiv/object.h>

typedef struct Rect {
    int16_t top, left, bottom, right;
} Rect;

enum { QD_DRAWING, QD_RECORDING_POLYGON, QD_RECORDING_REGION };

typedef struct t_qd {
    t_object ob;
    double x, y;         // where the pen is
    t_jgraphics* g;      // not counted
    t_jrgba fore, back;
    double pen_width, pen_height;      // the height is only kept
    int16_t recording;                 // QD_…
} t_qd;

KIV_BEGIN

t_qd* qd_new(t_jgraphics* g) noexcept;      // free it with freeobject
t_qd* qd_initialize(t_qd* x, t_jgraphics* g) noexcept;
void qd_copystate(t_qd* destination, const t_qd* source) noexcept;      // all but the context

// ---- rectangles ----------------------------------------------------------------------------------------------------
void qd_TRectToRectZero(const t_rect* r, Rect* result) noexcept;      // its size only
void qd_TRectToRect(const t_rect* r, Rect* result) noexcept;
void qd_RectToTRect(const Rect* r, t_rect* result) noexcept;
void qd_SetRect(Rect* r, int16_t left, int16_t top, int16_t right, int16_t bottom) noexcept;
void qd_OffsetRect(Rect* r, int16_t dh, int16_t dv) noexcept;
void qd_InsetRect(Rect* r, int16_t dh, int16_t dv) noexcept;
void qd_OffsetTRect(t_rect* r, double dx, double dy) noexcept;
void qd_InsetTRect(t_rect* r, double dx, double dy) noexcept;
int32_t qd_EqualTRect(const t_rect* a, const t_rect* b) noexcept;
int32_t qd_TPtInTRect(double px, double py, const t_rect* r) noexcept;      // with all four edges

// ---- colours -------------------------------------------------------------------------------------------------------
void qd_RGBColorToJRGBA(const RGBColor* color, t_jrgba* result) noexcept;
void qd_JRGBAToRGBColor(const t_jrgba* color, RGBColor* result) noexcept;
void qd_GetForeColor(const t_qd* x, RGBColor* color) noexcept;
void qd_GetBackColor(const t_qd* x, RGBColor* color) noexcept;
void qd_GetForeJColor(const t_qd* x, t_jrgba* color) noexcept;
void qd_GetBackJColor(const t_qd* x, t_jrgba* color) noexcept;

// The foreground is the context's source from then on.
void qd_RGBForeColor(t_qd* x, const RGBColor* color) noexcept;
void qd_SetForeJColor(t_qd* x, const t_jrgba* color) noexcept;
void qd_White(t_qd* x) noexcept;
void qd_Black(t_qd* x) noexcept;
void qd_BoxcolorIndexForeColor(t_qd* x, int32_t index) noexcept;      // 1 to 16
void qd_RGBBackColor(t_qd* x, const RGBColor* color) noexcept;
void qd_SetBackJColor(t_qd* x, const t_jrgba* color) noexcept;

// ---- the pen: lines are drawn, or recorded while a region or polygon is open -----------------------------------------
void qd_GetPenLoc(const t_qd* x, double* h, double* v) noexcept;
void qd_PenSize(t_qd* x, double width, double height) noexcept;
void qd_PenNormal(t_qd* x) noexcept;
void qd_MoveTo(t_qd* x, double h, double v) noexcept;
void qd_Move(t_qd* x, double dh, double dv) noexcept;
void qd_LineTo(t_qd* x, double h, double v) noexcept;
void qd_Line(t_qd* x, double dh, double dv) noexcept;
void qd_LineSegment(t_qd* x, double x1, double y1, double x2, double y2) noexcept;      // leaves the pen where it is

// ---- regions and polygons: the caller owns the path that closing one answers -----------------------------------------
void qd_OpenRgn(t_qd* x) noexcept;
void qd_OpenPoly(t_qd* x) noexcept;
t_jpath* qd_CloseRgn(t_qd* x) noexcept;
t_jpath* qd_ClosePoly(t_qd* x) noexcept;
void qd_DisposeRgn(t_qd* x, t_jpath* region) noexcept;
void qd_KillPoly(t_qd* x, t_jpath* polygon) noexcept;
void qd_PaintRgn(t_qd* x, const t_jpath* region) noexcept;
void qd_PaintPoly(t_qd* x, const t_jpath* polygon) noexcept;
void qd_FrameRgn(t_qd* x, const t_jpath* region) noexcept;      // with the context's line width
void qd_FramePoly(t_qd* x, const t_jpath* polygon) noexcept;

// ---- shapes ----------------------------------------------------------------------------------------------------------
void qd_FrameRect(t_qd* x, const Rect* r) noexcept;
void qd_PaintRect(t_qd* x, const Rect* r) noexcept;
void qd_PaintTRect(t_qd* x, const t_rect* r) noexcept;
void qd_EraseRect(t_qd* x, const Rect* r) noexcept;      // with the background
void qd_FrameOval(t_qd* x, const Rect* r) noexcept;
void qd_PaintOval(t_qd* x, const Rect* r) noexcept;
void qd_FrameRoundRect(t_qd* x, const Rect* r, int16_t ovalwidth, int16_t ovalheight) noexcept;
void qd_PaintRoundRect(t_qd* x, const Rect* r, int16_t ovalwidth, int16_t ovalheight) noexcept;

// In degrees, clockwise from 12 o'clock.
void qd_FrameArc(t_qd* x, const Rect* r, double start, double arc) noexcept;
void qd_PaintArc(t_qd* x, const Rect* r, double start, double arc) noexcept;

// ---- pixels ----------------------------------------------------------------------------------------------------------
void qd_GetCPixel(const t_jsurface* s, double x, double y, RGBColor* color) noexcept;
void qd_SetCPixel(t_jsurface* s, int16_t x, int16_t y, const RGBColor* color) noexcept;

KIV_END
