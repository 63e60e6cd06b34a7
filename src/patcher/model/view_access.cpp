#include <kiv/patcherview.h>

#include <kiv/attribute.h>

#include "core/atoms/known_symbols.h"
#include "patcher/model/to_view.h"

int32_t patcherview_get_rect(void* view, t_rect* rect) noexcept { return object_attr_get_rect(view, sym::rect, rect); }
char patcherview_get_visible(void* view) noexcept { return view ? object_attr_getchar(view, sym::visible) : 0; }
char patcherview_get_locked(void* view) noexcept { return view ? object_attr_getchar(view, sym::locked) : 0; }

int32_t patcherview_set_visible(void* view, char flag) noexcept
{
    return view ? object_attr_setchar(view, sym::visible, flag) : -1;
}

int32_t patcherview_set_locked(void* view, char flag) noexcept
{
    return view ? object_attr_setchar(view, sym::locked, flag) : -1;
}

int32_t patcherview_canvas_to_screen(void* view, double x, double y, int32_t* screen_x, int32_t* screen_y) noexcept
{
    if (!view || !screen_x || !screen_y)
        return -1;
    to_view::canvastoscreen(view, x, y, screen_x, screen_y);
    return 0;
}
