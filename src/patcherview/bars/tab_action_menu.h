// The menu of the tab "?". Its entries are those of the menu "tab_actionmenu" of the interface file.
#pragma once

#include <kiv/object.h>

// A command with an "enummsg" but no "enumtarget" stands for entries that the view, or its owner, supplies when the menu opens.
// That message gets (int32_t* count, t_tabmenuitem** items, t_symbol** header); the items are freed with sysmem_freeptr.
struct t_tabmenuitem {
    t_symbol* name;
    t_symbol* kind;      // of file, for the icon
    t_symbol* label;
};

struct t_patcherview;

// The view gets the chosen command's message: for a supplied entry, with its name and kind.
void patcherview_showtabactionmenu(t_patcherview* view, double x, double y);
