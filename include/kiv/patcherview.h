// Views of a patcher: objects of the class "patcherview" in "nobox", on the main thread. These functions stand for the
// attributes and messages that are used most; setters answer -1 without a view.
#pragma once

#include <kiv/geometry.h>

KIV_BEGIN

int32_t patcherview_get_rect(void* view, t_rect* rect) noexcept;
char patcherview_get_visible(void* view) noexcept;
int32_t patcherview_set_visible(void* view, char flag) noexcept;
char patcherview_get_locked(void* view) noexcept;
int32_t patcherview_set_locked(void* view, char flag) noexcept;
int32_t patcherview_canvas_to_screen(void* view, double x, double y, int32_t* screen_x, int32_t* screen_y) noexcept;

KIV_END
