// The source of completions for object boxes (kiv/completion.h): class names, then the class's arguments and attributes.
#pragma once

#include <kiv/object.h>

t_object* object_box_completion(t_symbol* name_space);      // brought up to date for one edit; the caller doesn't own it
void completion_source_initclass();
