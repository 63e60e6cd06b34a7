// Reading and writing on a connected socket, by one thread at a time. Reads go through a buffer. Writes wait until all is
// sent, unless they are deferred: then what the socket doesn't take at once is kept for flush().
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "params/remote/socket.h"

class SocketStream {
public:
    static constexpr size_t longest_line = 1 << 20;

    explicit SocketStream(SharedSocket socket)
        : m_socket(std::move(socket))
    {
    }

    ptrdiff_t read(char* bytes, size_t count);      // fewer when the peer closes; -1 when it fails before the first byte
    bool read_line(std::string& line);              // without carriage returns; false unless a line feed ended it
    void wait_for_end();                            // drops what arrives until the peer closes

    bool write(std::string_view bytes);
    void defer_writes() { m_defers_writes = true; }
    bool flush();      // sends what was kept, and ends the deferring

private:
    ptrdiff_t receive(char* bytes, size_t count);
    bool refill();
    bool send_some(std::string_view& bytes, int flags);

    SharedSocket m_socket;
    char m_buffer[16 << 10];
    std::string_view m_unread;      // in the buffer
    bool m_defers_writes = false;
    std::string m_unsent;
};
