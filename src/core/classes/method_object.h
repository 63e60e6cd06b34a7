// The classes "method_object" and "object_reference".
#pragma once

#include <kiv/object.h>

void set_up_method_objects();
void set_up_object_references();

void* object_reference_new(t_object* referred);      // every message that it does not answer goes to the other object
