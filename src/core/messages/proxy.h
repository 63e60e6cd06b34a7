// A proxy is its owner's to free: it does not go with its inlet.
#pragma once

#include <kiv/object.h>

// Frees the proxies behind all of an object's inlets. For the closed() of a class that keeps no pointers to them.
void free_proxies(t_object* owner);
