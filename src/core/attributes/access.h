// Attributes by name: what the program does beyond the interface. An object's own attributes come before its class's.
#pragma once

#include "core/attributes/attribute.h"

// Where an attribute was found, and on which object its accessors run.
struct FoundAttribute {
    t_attribute* attribute = nullptr;
    t_object* owner = nullptr;      // the object itself, or the one in the object box
    t_object* target = nullptr;
};
FoundAttribute find_attribute(void* x, t_symbol* name);

t_object* object_attr_gettarget(void* x, t_symbol* name);

// The name of the attribute that a notification reports as changed; null for any other notification.
t_symbol* changed_attribute(t_symbol* message, void* data);

// A frozen attribute keeps, in an attribute of its own, the value that is saved in place of the present one.
int32_t object_attr_freeze(void* x, t_symbol* name, int32_t flag);
int32_t object_attr_getvalueof_frozen(t_symbol* name, void* x, int32_t frozen, int32_t* argc, t_atom** argv);

int32_t object_attr_attr_getlong(t_symbol* attribute, void* x, t_symbol* name);
