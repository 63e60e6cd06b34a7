// Making and freeing objects: the functions that other layers use besides the exported ones.
#pragma once

#include <kiv/object.h>

#include <span>

struct ClassSetup {
    const char* name;
    void (*set_up)();
};

// The object system's start-up step: the containers, the tables of names, its own classes, then those that the caller hands
// over. -1 when there is no memory for a table; a second call does nothing.
int32_t obex_init(std::span<const ClassSetup> classes);
inline bool has_object_system = false;      // set when obex_init begins

// As object_new_typed; the flag's bit 0 passes attribute arguments on to a dictionary class's "stdargs" as well.
void* object_new_typed_ex(t_symbol* name, t_symbol* name_space, int32_t argc, t_atom* argv, int32_t flag);

// Set by an object box while it makes its object: the next box object made belongs to the thing of "#B".
extern bool object_box_is_waiting;

int32_t object_frees_in_progress();
