// Unix sockets in the user's private run-time folder, where later starts meet the running copy and where the remote
// control's pipes lie. No other user may be at the other end of one.
#pragma once

#include <sys/socket.h>
#include <sys/un.h>

#include <string>
#include <string_view>

struct LocalAddress {
    explicit LocalAddress(std::string_view name);
    const sockaddr* get() const { return reinterpret_cast<const sockaddr*>(&socket); }

    std::string folder;
    std::string path;
    sockaddr_un socket {};
    bool is_good;      // false without a private folder, and for a name with a "/" or too long for a socket
};

bool is_own_user(int connection);
