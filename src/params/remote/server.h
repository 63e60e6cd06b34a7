// The remote-control server, of which a process has at most one. It listens on a port or a pipe, reads each request on the
// connection's thread, and runs it on the main thread. Freeing it never waits for a client.
#pragma once

#include <kiv/object.h>

t_object* kivserver_new();                                                       // null when one listens already
void kivserver_start(t_object* server, int32_t argc, t_atom* port_or_name);      // from now on it listens
void kivserver_free();                                                           // frees the server, if there is one

t_symbol* kivserver_remoteurl();      // from any thread; null without a started server

void kivserver_initclass();
