// Plain sockets for talking to a remote-control server, or playing one. Nothing here uses the program's own code.
#pragma once

#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <string>
#include <string_view>
#include <utility>

// A message with atoms as it travels.
inline std::string wire_line(const std::string& text, const std::string& fields = "")
{
    return "remote " + fields + "message " + text + std::string("\0\r\n", 3);
}

class Wire {
public:
    // A port in digits on 127.0.0.1, or the path of a Unix socket. Listening on "0" takes any free port.
    static Wire to(const std::string& address) { return open(address, ::connect); }
    static Wire listening_at(const std::string& address)
    {
        auto wire = open(address, ::bind);
        ::listen(wire.m_socket, 64);
        return wire;
    }

    Wire(Wire&& other)
        : m_socket(std::exchange(other.m_socket, -1))
    {
    }
    ~Wire() { close(); }

    explicit operator bool() const { return m_socket >= 0; }
    int descriptor() const { return m_socket; }
    Wire accept() { return Wire(::accept4(m_socket, nullptr, nullptr, SOCK_CLOEXEC)); }

    std::string port() const
    {
        sockaddr_in address {};
        socklen_t size = sizeof address;
        getsockname(m_socket, reinterpret_cast<sockaddr*>(&address), &size);
        return std::to_string(ntohs(address.sin_port));
    }

    void close()
    {
        if (m_socket >= 0)
            ::close(std::exchange(m_socket, -1));
    }

    Wire& send(std::string_view bytes)
    {
        ::send(m_socket, bytes.data(), bytes.size(), MSG_NOSIGNAL);
        return *this;
    }
    void end_sending() { shutdown(m_socket, SHUT_WR); }

    // Also true when the peer has closed.
    bool is_readable(int milliseconds = 0) const
    {
        pollfd readable { m_socket, POLLIN, 0 };
        return poll(&readable, 1, milliseconds) == 1;
    }

    // Reads until the bytes end with `end` (never, when that is empty) or the peer closes.
    std::string receive(std::string_view end = "\r\n")
    {
        std::string bytes;
        char part[4096];
        while (m_socket >= 0 && (end.empty() || !bytes.ends_with(end))) {
            if (!is_readable(30000))
                return bytes + "<silence>";
            auto count = recv(m_socket, part, sizeof part, 0);
            if (count <= 0)
                break;
            bytes.append(part, size_t(count));
        }
        return bytes;
    }

private:
    explicit Wire(int socket)
        : m_socket(socket)
    {
    }

    static Wire open(const std::string& address, int (*attach)(int, const sockaddr*, socklen_t))
    {
        bool is_path = address.starts_with('/');
        sockaddr_un local { AF_UNIX, {} };
        address.copy(local.sun_path, sizeof local.sun_path - 1);
        sockaddr_in port { AF_INET, htons(uint16_t(is_path ? 0 : std::stoi(address))), { htonl(INADDR_LOOPBACK) }, {} };
        Wire wire(socket(is_path ? AF_UNIX : AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
        if (is_path ? attach(wire.m_socket, reinterpret_cast<sockaddr*>(&local), sizeof local)
                    : attach(wire.m_socket, reinterpret_cast<sockaddr*>(&port), sizeof port))
            wire.close();
        return wire;
    }

    int m_socket;
};

inline std::string free_port() { return Wire::listening_at("0").port(); }
