// A component that floats on the screen without a frame, drawn and driven by an owner through messages with bare words:
// "paint" (ui); "hittest" (ui, int32_t x, y); "mousemove", "mouseenter", "mouseleave", "mousedown", "mousedrag", "mouseup" and
// "mousedoubleclick" (ui, double x, y, int32_t modifiers); "mousewheel" with two doubles more. Main thread only.
#pragma once

#include <kiv/jgraphics.h>

typedef struct t_jdesktopui t_jdesktopui;

KIV_BEGIN

t_jdesktopui* jdesktopui_new(t_object* owner, int32_t flags, double x, double y, double width, double height) noexcept;
void jdesktopui_destroy(t_jdesktopui* ui) noexcept;
void jdesktopui_setvisible(t_jdesktopui* ui, int32_t visible) noexcept;
void jdesktopui_setalwaysontop(t_jdesktopui* ui, int32_t flag) noexcept;
void jdesktopui_setrect(t_jdesktopui* ui, double x, double y, double width, double height) noexcept;
void jdesktopui_setposition(t_jdesktopui* ui, double x, double y) noexcept;
void jdesktopui_getrect(t_jdesktopui* ui, t_rect* rect) noexcept;
void jdesktopui_setfadetimes(t_jdesktopui* ui, int32_t fadein, int32_t fadeout) noexcept;      // milliseconds

t_jgraphics* jdesktopui_get_jgraphics(t_jdesktopui* ui) noexcept;      // while the owner paints, else null
void jdesktopui_redraw(t_jdesktopui* ui) noexcept;
void jdesktopui_redrawrect(t_jdesktopui* ui, double x, double y, double width, double height) noexcept;

KIV_END
