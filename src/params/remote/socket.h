// The stream sockets under the remote control's connections: TCP, and Unix sockets for pipes. A socket is shared between
// the thread that uses it and whoever may have to wake that thread, so its descriptor is closed only when both are done.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "system/os/local_socket.h"

class Socket {
public:
    explicit Socket(int descriptor)
        : m_descriptor(descriptor)
    {
    }
    ~Socket();
    Socket(const Socket&) = delete;
    Socket& operator=(const Socket&) = delete;

    int descriptor() const { return m_descriptor; }
    void own_file(std::string path) { m_file = std::move(path); }      // of a listening pipe; shut() removes it
    void shut();                                                       // wakes every thread that waits on the socket

private:
    int m_descriptor;
    std::string m_file;
};

using SharedSocket = std::shared_ptr<Socket>;

LocalAddress pipe_address(const char* name);      // the user's name stands in front of the pipe's

// These answer null when they fail. Ports are listened on at 127.0.0.1 only; pipes take only the same user.
SharedSocket connect_to_port(const char* host, int32_t port);
SharedSocket connect_to_pipe(const LocalAddress& address);
SharedSocket listen_on_port(int32_t port);                     // errno tells why it can't
SharedSocket listen_on_pipe(const LocalAddress& address);      // replaces a dead pipe, never a live one
SharedSocket accept_peer(const Socket& listening);             // waits for one
