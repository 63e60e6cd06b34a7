// Editing a patcher so that the user can undo it: through the object in the patcher's attribute "controller". Each edit is a
// message to it; these functions stand for what needs more than that.
#pragma once

#include <kiv/dictionary.h>
#include <kiv/jpatcher.h>

KIV_BEGIN

// Sets the view that hears of the transactions and shows what is inserted, or null for none. Answers that view.
void* jpatchercontroller_setpatcherview(void* controller, void* view) noexcept;

int32_t jpatchercontroller_connectobjects(void* controller, t_jbox* source, int32_t outlet, t_jbox* destination,
    int32_t inlet) noexcept;      // can't be undone

// The dictionary holds the box's attributes and is freed. Null when no box was made. Of the flags, 1 brings it to the front, 16
// selects it, and 32 moves it aside when others are in its place.
t_jbox* jpatchercontroller_createobject(void* controller, t_dictionary* d, int32_t flags) noexcept;

// Pastes a file's contents with their corner at the point; pasted into an object, they go to the origin of each patcher in it.
int32_t jpatchercontroller_pastefileat(void* controller, t_symbol* name, double x, double y) noexcept;
void* jpatchercontroller_pastefileintoobject(void* unused, void* x, t_symbol* name) noexcept;

KIV_END
