// Named connections between one server and its clients; either may come first. A client answers "newserver",
// "freeserver" and the server's messages with a function (void* client, void* server, t_word argument).
#pragma once

#include <kiv/api.h>

// Clients hang in a chain through a field of their own, null at first. This answers the next and the field's address.
typedef void* (*t_connection_chain)(void* client, void*** link);

KIV_BEGIN

void connection_server(void* server, t_symbol* name) noexcept;
// The server or null; (void*)-1 when it is of another class, and the client was not added.
void* connection_client(void* client, t_symbol* name, t_symbol* server_class, t_connection_chain chain) noexcept;
void connection_send(void* server, t_symbol* name, t_symbol* message, t_word argument) noexcept;
void connection_delete(void* x, t_symbol* name) noexcept;      // for both sides, before they go

KIV_END
