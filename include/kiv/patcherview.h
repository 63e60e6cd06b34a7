// Drawing in a patcher's view. A view has a drawing context while it calls a box's "paint" or "paintoverchildren", and only
// then; the box's top-left corner is its origin. What is costly to draw goes into a layer, an image that each view keeps for
// the box under a name:
//
//     if (t_jgraphics* g = jbox_start_layer(this, view, gensym("dial"), 0, 0)) {      // a width of 0 is the box's own
//         …
//         jbox_end_layer(this, view, gensym("dial"));
//     }
//     jbox_paint_layer(this, view, gensym("dial"), 0, 0);
//
// jbox_start_layer answers null while the layer still shows what it should: until it is invalidated, or its size in pixels
// changes. All of it belongs to the main thread.
#pragma once

#include <kiv/jbox.h>
#include <kiv/jgraphics.h>

KIV_BEGIN

t_jgraphics* patcherview_get_jgraphics(void* view) noexcept;
int32_t patcherview_set_jgraphics(void* view, t_jgraphics* g) noexcept;
t_object* patcherview_findpatcherview(int32_t x, int32_t y) noexcept;      // under a point of the screen

// The view's attributes; setters answer -1 without a view.
int32_t patcherview_get_rect(void* view, t_rect* rect) noexcept;
char patcherview_get_visible(void* view) noexcept;
int32_t patcherview_set_visible(void* view, char flag) noexcept;
char patcherview_get_locked(void* view) noexcept;
int32_t patcherview_set_locked(void* view, char flag) noexcept;
int32_t patcherview_canvas_to_screen(void* view, double x, double y, int32_t* screen_x, int32_t* screen_y) noexcept;

t_jgraphics* jbox_start_layer(t_jbox* b, void* view, t_symbol* name, double width, double height) noexcept;
int32_t jbox_end_layer(t_jbox* b, void* view, t_symbol* name) noexcept;
int32_t jbox_paint_layer(t_jbox* b, void* view, t_symbol* name, double x, double y) noexcept;

// Invalidates a layer: in all views of the box's patcher when `view` is null, and all layers of the box when `name` is.
int32_t jbox_invalidate_layer(t_jbox* b, void* view, t_symbol* name) noexcept;
int32_t jbox_remove_layer(t_jbox* b, void* view, t_symbol* name) noexcept;

KIV_END
