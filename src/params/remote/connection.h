// The classes "tcpconnection" and "namedpipeconnection": one set of messages for both kinds of byte streams, so that the
// protocol never touches a socket. A connection either talks to one peer ("connect", "read", "readline", "write") or
// listens, and then sends its handler "handleconnection" with a new connection for each peer, on that peer's thread. The
// handler frees those.
#pragma once

#include <kiv/symbol.h>

#include <cstdint>

// Either host and port, or a name; the other symbol is empty.
struct ParsedUrl {
    t_symbol* host;
    int32_t port;
    t_symbol* name;
};

ParsedUrl kivremote_parseurl(t_symbol* url);

void tcpconnection_initclass();
void namedpipeconnection_initclass();
