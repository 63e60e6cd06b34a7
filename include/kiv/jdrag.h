// What the user drags from one place of the program to another: objects, each with a name ("getname") and the roles that it
// can play ("dragrole"). A target that is asked "acceptsdrag" looks at the roles and adds what it could do with them; one of
// these actions is a message to the target when the user lets go. Main thread only.
#pragma once

#include <kiv/dictionary.h>
#include <kiv/jbox.h>

typedef struct t_jdrag t_jdrag;

KIV_BEGIN

t_object* jdrag_getobject(t_jdrag* drag, int32_t index) noexcept;
// An item's name, valid until the next is asked for. With `quote` it is quoted as by quotestring_tobuf.
const char* jdrag_getitemstring(t_jdrag* drag, int32_t index, int32_t quote, int32_t mode) noexcept;
// 1 when all items have the role, or with flag 1 when some item has it.
int32_t jdrag_matchdragrole(t_jdrag* drag, t_symbol* role, int32_t flags) noexcept;

// The description has one "%s" for the item's name, or none. The action's message gets (drag, 0, view, data).
void jdrag_add(t_jdrag* drag, t_jbox* box, t_symbol* action, const char* description, void* data) noexcept;
// Adds the actions for a file: sending it to the box with this message, at once or from a message box.
void jdrag_box_add(t_jdrag* drag, t_jbox* box, t_symbol* message) noexcept;
void jdrag_object_add(t_jdrag* drag, void* x, t_symbol* message) noexcept;

// Where the items were dropped. A box made by the drop may instead stand above another one.
void jdrag_getlocation(t_jdrag* drag, void* unused, double* x, double* y) noexcept;
t_jbox* jdrag_setboxlocation(t_jdrag* drag, t_jbox* box) noexcept;

// These functions make a box at the place of the drop, or answer null.
t_jbox* jdrag_createobject(t_jdrag* drag, void* view, t_dictionary* d, int32_t index) noexcept;
t_jbox* jdrag_createmessage(t_jdrag* drag, void* view, t_symbol* selector, int32_t argc, const t_atom* argv) noexcept;
t_jbox* jdrag_createnewobj(t_jdrag* drag, void* view, const char* class_name, const char* arguments) noexcept;

KIV_END
