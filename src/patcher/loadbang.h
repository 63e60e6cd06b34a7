// Patchers that wait for their "loadbang": they get it when everything that belongs to a load is there.
#pragma once

#include <kiv/jpatcher.h>

inline bool is_loadbang_always_sent = false;      // whatever keys are down

void loadbang_unqueueobject(t_object* x);
void loadbang_clearqueue();
int32_t loadbang_sendtopatcher(t_jpatcher* p);      // to the patchers in it first
