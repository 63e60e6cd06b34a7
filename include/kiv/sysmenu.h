// Native menus: pop-up menus, and the menu bar that all windows share. Items are numbered from 1. All of this is for
// the main thread only.
#pragma once

#include <kiv/api.h>

typedef struct t_sysmenu t_sysmenu;

// What a menu carries for whoever made it.
typedef struct t_sysmenu_record {
    int32_t id;
    char* title;
    t_word reference;
} t_sysmenu_record;

KIV_BEGIN

t_sysmenu* sysmenu_new(int32_t id, const char* title) noexcept;
void sysmenu_dispose(t_sysmenu* menu) noexcept;
int16_t sysmenu_getid(t_sysmenu* menu) noexcept;
void sysmenu_gettitle(t_sysmenu* menu, char* title) noexcept;      // the buffer must hold the whole title
void sysmenu_setreference(t_sysmenu* menu, t_word unused, t_word reference) noexcept;

int32_t sysmenu_itemcount(t_sysmenu* menu) noexcept;
void sysmenu_appenditem(t_sysmenu* menu, const char* text) noexcept;
void sysmenu_appendrawitem(t_sysmenu* menu, const char* text) noexcept;      // "&" marks the letter that chooses it
void sysmenu_appendseparator(t_sysmenu* menu) noexcept;
void sysmenu_deleteitem(t_sysmenu* menu, int32_t item) noexcept;      // submenus live on
void sysmenu_deleteallitems(t_sysmenu* menu) noexcept;
void sysmenu_copyitems(t_sysmenu* source, int32_t first, int32_t count, t_sysmenu* destination, int32_t after) noexcept;

void sysmenu_settext(t_sysmenu* menu, int32_t item, const char* text) noexcept;
int32_t sysmenu_gettext(t_sysmenu* menu, int32_t item, char* text) noexcept;      // into a buffer of 1534 bytes
void sysmenu_checkitem(t_sysmenu* menu, int32_t item, int32_t on) noexcept;
int32_t sysmenu_getcheck(t_sysmenu* menu, int32_t item, int32_t* on) noexcept;
void sysmenu_setitem(t_sysmenu* menu, int32_t item, int32_t enable) noexcept;
void sysmenu_cmdid_set(t_sysmenu* menu, int32_t item, int32_t id) noexcept;      // at most 65535
void sysmenu_assignsubmenu(t_sysmenu* menu, int32_t item, t_sysmenu* submenu) noexcept;

// Waits for the choice and answers its command id, or 0. The vertical place on the screen comes first.
int32_t sysmenu_cmdid_popup(t_sysmenu* menu, int32_t y, int32_t x, int32_t unused) noexcept;

// The shared menu bar. A menu goes before the one with the id `before`, or last when that is 0.
void sysmenu_insert(t_sysmenu* menu, int32_t before) noexcept;
void sysmenu_menubar_apply(void) noexcept;
void sysmenu_menubar_clear(void) noexcept;
void sysmenu_menubar_rebuild(void) noexcept;
int32_t sysmenu_gethelp(t_sysmenu** menu) noexcept;

int32_t sysmenu_fromhmenu(t_sysmenu* menu, t_sysmenu_record** record) noexcept;
void sysmenu_copyhmenuitems(t_sysmenu* source, t_sysmenu* destination) noexcept;      // with ids and submenus
void sysmenu_destroyhmenu(t_sysmenu* menu) noexcept;

// Kept for old plug-ins; they do nothing, or say that they can't.
void sysmenu_delete(t_sysmenu* menu) noexcept;
void sysmenu_deletemh(t_sysmenu* menu) noexcept;
int32_t sysmenu_popup(void) noexcept;
int32_t sysmenu_menufromid(void) noexcept;
void sysmenu_setfont(void) noexcept;
void sysmenu_setshortcut(void) noexcept;
void sysmenu_insertsubmenu(void) noexcept;

KIV_END
