// The console's window, which shows the posted lines, and the way from a line back to the object that posted it.
#pragma once

#include <kiv/jpatcher.h>

KIV_BEGIN

// The view that shows an object's patcher, or null. With `show` its window is opened, or brought to the front.
t_object* object_reveal(void* x, int32_t show) noexcept;

// Opens the first object's patcher and marks all the objects there. The text, if any, says why.
void object_show(int32_t count, void** objects, t_string* text) noexcept;
void object_tingeobjects(int32_t count, void** objects, t_object* view, t_object* text) noexcept;
void object_inspect(int32_t count, void** objects) noexcept;

void jkivwindow_show(void) noexcept;
int32_t jkivwindow_isvisible(void) noexcept;
void jkivwindow_showfromactivewindow(void) noexcept;      // in the drawer of a patcher's window, where that has one

// A further patcher that shows the console, and a view of it, for the drawer.
t_jpatcher* jkivwindow_newpatcher(void) noexcept;
t_object* jkivwindow_makeview(t_jpatcher* p, t_symbol* window_kind) noexcept;

void jkivwindow_savepreferences(void) noexcept;      // when the program quits: the console is gone afterwards

KIV_END
