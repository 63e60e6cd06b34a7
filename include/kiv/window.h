// Windows. An owner (a patcher's view, a text editor, the console) opens one by making an object of the class "jwind" in
// "nobox" with itself as the argument:
//
//     t_object* window = (t_object*)object_new(sym::nobox, sym::jwind, owner);
//     object_method(window, sym::vis);
//
// The window never knows what it shows. It asks the owner by messages, sent with bare words: "getcomponent" and
// "patchercomponent" (each with the address of a juce::Component*), "okclose", "saveto" and others; and it reads the owner's
// attributes "windowrect", "title", "dirty", "visible", "filepath" and so on. An owner leaves out what it has no answer to.
// When the user closes the window the owner gets "close", and then frees the window's object. The menu bar stands outside of
// the rectangles that a window takes and reports. All of this is for the main thread only.
#pragma once

#include <kiv/api.h>

KIV_BEGIN

// Every top-level window in the order in which they were made, alerts and dialogs too. What has no object of the class
// "jwind" gives null.
int32_t jwind_getcount(void) noexcept;
t_object* jwind_getat(int32_t index) noexcept;
t_object* jwind_getactive(void) noexcept;

// The ends of the order in which windows lie on the screen; their attributes "next" and "prev" lead down and up. Null
// without windows.
t_object* jwind_gettopmost(void) noexcept;
t_object* jwind_getbottommost(void) noexcept;

// "Untitled1", "Untitled2" …: one count for all kinds of documents.
t_symbol* jwind_nextuntitled(void) noexcept;

// While the flag is set, windows that are shown don't take the keyboard from the one that has it.
void jwind_suppressfocus(int32_t flag) noexcept;

KIV_END
