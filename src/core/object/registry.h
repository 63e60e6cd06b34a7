// Who is registered under which name, and who listens to whom: what the core itself needs of it.
#pragma once

#include <kiv/object.h>

struct Extra;

// Finds and retains in one step, so that nobody can free the object in between.
t_object* retain_registered(t_symbol* name_space, t_symbol* name);

// A dying object leaves all that it listens to.
void detach_from_all(t_object* x, Extra* extra);

// Ends the registration of an object whose last reference went, whoever else had registered it, and its subscriptions.
void end_registration(t_object* x);

bool make_registry();
void set_up_registration();
