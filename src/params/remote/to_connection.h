// What the remote control asks a connection, and what a listening one tells its handler.
#pragma once

#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

// An answer of 0 means that it went well, but for "read" and "write".
namespace to_connection {

using kiv::Message;

inline constexpr Message<int32_t(t_symbol* address)> connect { sym::connect };
inline constexpr Message<int32_t()> disconnect { sym::disconnect };
inline constexpr Message<int32_t()> stoplistening { sym::stoplistening };

// Both answer how many bytes went through, or -1.
inline constexpr Message<int32_t(char* bytes, int32_t count)> read { sym::read };
inline constexpr Message<int32_t(const char* bytes, int32_t count)> write { sym::write };

inline constexpr Message<int32_t(char** text, int32_t* length)> readline { sym::readline };      // the caller frees the text
inline constexpr Message<void()> deferwrites { sym::deferwrites };      // until "flush", writing never waits for the peer
inline constexpr Message<int32_t()> flush { sym::flush };
inline constexpr Message<void()> waitforclientdisconnect { sym::waitforclientdisconnect };

}

namespace to_connection_handler {

// On the peer's own thread. The handler frees the connection.
inline constexpr kiv::Message<int32_t(t_object* connection)> handleconnection { sym::handleconnection };

}
