// The blocks in which outlets keep their connections (outlet.h), and the one way to change them. Whoever changes an outlet's
// connections, or the list of what enters a receiver, holds the lock.
#pragma once

#include <mutex>

#include "core/messages/outlet.h"

extern std::mutex& cord_lock;      // a leaf: nothing foreign is called
using CordGuard = std::lock_guard<std::mutex>;

extern Connections no_connections;      // shared by all outlets without a cord

bool append_connection(t_outlet* o, const Connection& connection);
bool remove_connection(t_outlet* o, const t_object* receiver);      // the one served first; false when there is none
void remove_all_connections(t_outlet* o);

bool is_connected(const t_outlet* o, const void* receiver);      // the caller holds the lock

std::vector<t_object*> receivers_of(const t_outlet* o);      // the first is served first; takes the lock itself
