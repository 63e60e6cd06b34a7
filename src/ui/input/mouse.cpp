// The mouse pointer's place and shape, and the rectangles of the displays.
#include <kiv/jbox.h>
#include <kiv/patcherview.h>
#include <kiv/screen.h>

#include "graphics/drawing/convert.h"
#include "graphics/drawing/display.h"
#include "graphics/images/surface.h"
#include "patcher/model/patcher.h"
#include "patcher/model/to_view.h"

#include <juce_gui_basics/juce_gui_basics.h>

static juce::Desktop& desktop()
{
    display_init();
    return juce::Desktop::getInstance();
}

// ---- the pointer's place --------------------------------------------------------------------------------------------------

void jmouse_getposition_global(int32_t* x, int32_t* y) noexcept
{
    auto place = desktop().getMousePosition();
    if (x)
        *x = place.x;
    if (y)
        *y = place.y;
}

void jmouse_setposition_global(int32_t x, int32_t y) noexcept
{
    desktop();
    juce::Desktop::setMousePosition({ x, y });
}

int32_t jmouse_setposition_view(t_object* view, double x, double y) noexcept
{
    if (!view)
        return 0;
    int32_t screen_x = 0, screen_y = 0;
    patcherview_canvas_to_screen(view, x, y, &screen_x, &screen_y);
    jmouse_setposition_global(screen_x, screen_y);
    return 0;
}

int32_t jmouse_setposition_box(t_object* view, t_object* box, double x, double y) noexcept
{
    t_rect rect {};
    jbox_get_rect_for_view(reinterpret_cast<t_jbox*>(box), view, &rect);
    return jmouse_setposition_view(view, rect.x + x, rect.y + y);
}

// ---- its shape ------------------------------------------------------------------------------------------------------------

static void set_cursor_on(t_object* view, t_object* box, const juce::MouseCursor& cursor)
{
    juce::Component* component = nullptr;
    if (box)
        to_view::boxcomponent(view, box, &component);
    else
        to_view::patchercontentcomponent(view, &component);
    if (component)
        component->setMouseCursor(cursor);
    if (component && !box)
        desktop().getMainMouseSource().forceMouseCursorUpdate();
}

static void apply_cursor(t_object* view, t_object* box, const juce::MouseCursor& cursor)
{
    if (view)
        return set_cursor_on(view, box, cursor);
    auto* patcher = box ? jbox_get_patcher(reinterpret_cast<t_jbox*>(box)) : nullptr;
    for (int32_t i = 0; patcher && i < patcher->view_count(); ++i)
        set_cursor_on(patcher->nth_view(i), box, cursor);
}

void jmouse_setcursor(t_object* view, t_object* box, int32_t type) noexcept
{
    using Cursor = juce::MouseCursor;
    constexpr int32_t last_type = 18;
    bool is_known = type >= 0 && type <= last_type;
    apply_cursor(view, box, is_known ? Cursor::StandardCursorType(Cursor::NoCursor + type) : Cursor::NormalCursor);
}

void jmouse_setcursor_surface(t_object* view, t_object* box, t_jsurface* surface, int32_t xhotspot, int32_t yhotspot) noexcept
{
    if (surface && surface->image.isValid())
        apply_cursor(view, box, juce::MouseCursor(surface->image, xhotspot, yhotspot));
}

// ---- displays -------------------------------------------------------------------------------------------------------------

static juce::Rectangle<int> area_of(const juce::Displays::Display* display, int32_t is_work_area)
{
    return !display ? juce::Rectangle<int>() : is_work_area ? display->userArea : display->totalArea;
}

int32_t jmonitor_getnumdisplays() noexcept { return desktop().getDisplays().displays.size(); }

void jmonitor_getdisplayrect(int32_t workarea, int32_t index, t_rect* rect) noexcept
{
    auto& displays = desktop().getDisplays().displays;
    *rect = rect_of(
        index >= 0 && index < displays.size() ? area_of(&displays.getReference(index), workarea) : juce::Rectangle<int>());
}

void jmonitor_getdisplayrect_foralldisplays(int32_t workarea, t_rect* rect) noexcept
{
    *rect = rect_of(desktop().getDisplays().getTotalBounds(workarea != 0));
}

void jmonitor_getdisplayrect_forpoint(int32_t workarea, t_pt pt, t_rect* rect) noexcept
{
    *rect = rect_of(area_of(desktop().getDisplays().getDisplayForPoint({ int(pt.x), int(pt.y) }), workarea));
}
