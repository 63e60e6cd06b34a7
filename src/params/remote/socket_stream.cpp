#include "params/remote/socket_stream.h"

#include <algorithm>
#include <cerrno>
#include <utility>

// ---- reading ---------------------------------------------------------------------------------------------------------------

ptrdiff_t SocketStream::receive(char* bytes, size_t count)
{
    for (;;)
        if (auto received = recv(m_socket->descriptor(), bytes, count, 0); received >= 0 || errno != EINTR)
            return received;
}

bool SocketStream::refill()
{
    m_unread = { m_buffer, size_t(std::max<ptrdiff_t>(receive(m_buffer, sizeof m_buffer), 0)) };
    return !m_unread.empty();
}

ptrdiff_t SocketStream::read(char* bytes, size_t count)
{
    size_t done = m_unread.copy(bytes, count);
    m_unread.remove_prefix(done);
    while (done < count) {
        auto received = receive(bytes + done, count - done);
        if (received <= 0)
            return done > 0 ? ptrdiff_t(done) : received;
        done += size_t(received);
    }
    return ptrdiff_t(done);
}

bool SocketStream::read_line(std::string& line)
{
    line.clear();
    while (!m_unread.empty() || refill()) {
        size_t end = m_unread.find('\n');
        auto begin = ptrdiff_t(line.size());
        line += m_unread.substr(0, end);
        line.erase(std::remove(line.begin() + begin, line.end(), '\r'), line.end());
        m_unread.remove_prefix(end == m_unread.npos ? m_unread.size() : end + 1);
        if (line.size() > longest_line)
            return false;
        if (end != m_unread.npos)
            return true;
    }
    return false;
}

void SocketStream::wait_for_end()
{
    while (refill()) { }
}

// ---- writing ---------------------------------------------------------------------------------------------------------------

// Takes what was sent off the front of `bytes`. False when the peer is gone.
bool SocketStream::send_some(std::string_view& bytes, int flags)
{
    while (!bytes.empty()) {
        auto sent = send(m_socket->descriptor(), bytes.data(), bytes.size(), flags | MSG_NOSIGNAL);
        if (sent >= 0)
            bytes.remove_prefix(size_t(sent));
        else if (errno != EINTR)
            return errno == EAGAIN;
    }
    return true;
}

bool SocketStream::write(std::string_view bytes)
{
    if (!m_defers_writes)
        return send_some(bytes, 0) && bytes.empty();
    if (m_unsent.empty() && !send_some(bytes, MSG_DONTWAIT))
        return false;
    m_unsent += bytes;
    return true;
}

bool SocketStream::flush()
{
    m_defers_writes = false;
    return write(std::exchange(m_unsent, {}));
}
