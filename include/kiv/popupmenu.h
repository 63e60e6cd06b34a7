// Popup menus: items with ids above 0, submenus and separators, shown at a place on the screen until the user has chosen.
// Main thread only.
#pragma once

#include <kiv/font.h>
#include <kiv/surface.h>

typedef struct t_jpopupmenu t_jpopupmenu;

KIV_BEGIN

t_jpopupmenu* jpopupmenu_create(void) noexcept;
void jpopupmenu_destroy(t_jpopupmenu* menu) noexcept;
void jpopupmenu_clear(t_jpopupmenu* menu) noexcept;

// The colour and the icon may be null.
void jpopupmenu_additem(t_jpopupmenu* menu, int32_t itemid, const char* text, const t_jrgba* textcolor, int32_t checked,
    int32_t disabled, t_jsurface* icon) noexcept;
void jpopupmenu_addsubmenu(t_jpopupmenu* menu, const char* text, t_jpopupmenu* submenu, int32_t disabled) noexcept;      // copied
void jpopupmenu_addseperator(t_jpopupmenu* menu) noexcept;
void jpopupmenu_addownerdrawitem(t_jpopupmenu* menu, ...) noexcept;      // does nothing

void jpopupmenu_setfont(t_jpopupmenu* menu, t_jfont* font) noexcept;
void jpopupmenu_setcolors(
    t_jpopupmenu* menu, t_jrgba text, t_jrgba background, t_jrgba highlightedtext, t_jrgba highlightedbackground) noexcept;

// The popup functions wait for the user's choice and answer its id, or 0 when there was none.
int32_t jpopupmenu_popup(t_jpopupmenu* menu, double x, double y, int32_t defitemid) noexcept;
int32_t jpopupmenu_popup_nearbox(t_jpopupmenu* menu, t_object* box, t_object* view, int32_t defitemid) noexcept;

int32_t jpopupmenu_closeall(void) noexcept;      // 1 when one was showing

KIV_END
