// Named connections between one server and its clients; either may come first. A client answers "newserver",
// "freeserver" and the server's messages with a function (void* client, void* server, t_word argument).
#pragma once

#include <kiv/api.h>

// Clients are chained through a field of their own, null at first. The function answers the next client and the field's address.
typedef void* (*t_connection_chain)(void* client, void*** link);

KIV_BEGIN

void connection_server(void* server, t_symbol* name) noexcept;
// Adds a client and answers the server or null; (void*)-1 when the server is of another class, and the client was not added.
void* connection_client(void* client, t_symbol* name, t_symbol* server_class, t_connection_chain chain) noexcept;
void connection_send(void* server, t_symbol* name, t_symbol* message, t_word argument) noexcept;
void connection_delete(void* x, t_symbol* name) noexcept;      // server and clients call it before they are freed

KIV_END
