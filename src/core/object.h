// Making and freeing objects: what other rooms do with them besides the interface.
#pragma once

#include <kiv/object.h>

// The object system's start-up step: the containers, the tables of names, then the classes that the rooms bring, each by
// its set-up function. -1 when there is no memory for a table.
int32_t obex_init(const struct ClassSetup* begin, const struct ClassSetup* end);

struct ClassSetup {
    const char* name;
    void (*set_up)();
};

// As object_new_typed; the flag's bit 0 passes attribute arguments on to a dictionary class's "stdargs" as well.
void* object_new_typed_ex(t_symbol* name, t_symbol* name_space, int32_t argc, t_atom* argv, int32_t flag);

// Set by an object box while it makes its object: the next box object made belongs to the thing of "#B".
extern bool object_box_is_waiting;

int32_t object_frees_in_progress();
