// The classes "method_object" and "object_reference".
#pragma once

void set_up_method_objects();
void set_up_object_references();
