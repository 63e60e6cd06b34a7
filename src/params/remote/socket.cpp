#include "params/remote/socket.h"

#include <fcntl.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <pwd.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

namespace {

constexpr int connect_timeout = 100;      // milliseconds

SharedSocket adopt(int descriptor) { return descriptor < 0 ? nullptr : std::make_shared<Socket>(descriptor); }
SharedSocket new_socket(int family, int flags = 0) { return adopt(socket(family, SOCK_STREAM | SOCK_CLOEXEC | flags, 0)); }

bool is_port(int32_t port) { return port >= 1 && port <= 65535; }

void switch_on(const Socket& socket, int level, int option)
{
    int on = 1;
    setsockopt(socket.descriptor(), level, option, &on, sizeof on);
}

bool connect_in_time(int descriptor, const addrinfo& address)
{
    if (connect(descriptor, address.ai_addr, address.ai_addrlen) == 0)
        return true;
    pollfd writable { descriptor, POLLOUT, 0 };
    int failure = 0;
    socklen_t size = sizeof failure;
    return errno == EINPROGRESS && poll(&writable, 1, connect_timeout) == 1
        && getsockopt(descriptor, SOL_SOCKET, SO_ERROR, &failure, &size) == 0 && failure == 0;
}

std::string read_user_name()
{
    passwd entry, *found = nullptr;
    char buffer[4096];
    getpwuid_r(getuid(), &entry, buffer, sizeof buffer, &found);
    return found ? found->pw_name : "";
}

// Whether the address holds a socket that nobody listens on.
bool is_dead_pipe(const LocalAddress& address)
{
    struct stat found;
    if (lstat(address.path.c_str(), &found) != 0 || !S_ISSOCK(found.st_mode))
        return false;
    auto probe = new_socket(AF_UNIX, SOCK_NONBLOCK);
    return probe && connect(probe->descriptor(), address.get(), sizeof address.socket) != 0 && errno == ECONNREFUSED;
}

SharedSocket make_pipe(const LocalAddress& address)
{
    if (is_dead_pipe(address))
        unlink(address.path.c_str());
    auto made = new_socket(AF_UNIX);
    if (!made || bind(made->descriptor(), address.get(), sizeof address.socket) != 0)
        return nullptr;
    made->own_file(address.path);
    if (chmod(address.path.c_str(), 0600) == 0 && listen(made->descriptor(), SOMAXCONN) == 0)
        return made;
    made->shut();
    return nullptr;
}

}

Socket::~Socket() { close(m_descriptor); }

// The file goes first: once the socket is shut, another process may put its own there.
void Socket::shut()
{
    if (!m_file.empty())
        unlink(std::exchange(m_file, {}).c_str());
    shutdown(m_descriptor, SHUT_RDWR);
}

LocalAddress pipe_address(const char* name)
{
    static const auto& user = *new std::string(read_user_name());
    return LocalAddress(user + name);
}

SharedSocket connect_to_port(const char* host, int32_t port)
{
    addrinfo wanted {}, *found = nullptr;
    wanted.ai_socktype = SOCK_STREAM;
    wanted.ai_flags = AI_NUMERICSERV;
    if (!is_port(port) || getaddrinfo(host, std::to_string(port).c_str(), &wanted, &found) != 0)
        return nullptr;
    std::unique_ptr<addrinfo, void (*)(addrinfo*)> addresses(found, freeaddrinfo);
    for (auto* address = found; address; address = address->ai_next) {
        auto made = new_socket(address->ai_family, SOCK_NONBLOCK);
        if (!made || !connect_in_time(made->descriptor(), *address))
            continue;
        fcntl(made->descriptor(), F_SETFL, 0);
        switch_on(*made, IPPROTO_TCP, TCP_NODELAY);
        return made;
    }
    return nullptr;
}

SharedSocket connect_to_pipe(const LocalAddress& address)
{
    auto made = address.is_good ? new_socket(AF_UNIX) : nullptr;
    bool is_connected =
        made && connect(made->descriptor(), address.get(), sizeof address.socket) == 0 && is_own_user(made->descriptor());
    return is_connected ? made : nullptr;
}

SharedSocket listen_on_port(int32_t port)
{
    errno = EINVAL;
    auto made = is_port(port) ? new_socket(AF_INET) : nullptr;
    if (!made)
        return nullptr;
    switch_on(*made, SOL_SOCKET, SO_REUSEADDR);
    switch_on(*made, IPPROTO_TCP, TCP_NODELAY);      // accepted sockets inherit it
    sockaddr_in address { AF_INET, htons(uint16_t(port)), { htonl(INADDR_LOOPBACK) }, {} };
    bool is_listening = bind(made->descriptor(), reinterpret_cast<sockaddr*>(&address), sizeof address) == 0
        && listen(made->descriptor(), SOMAXCONN) == 0;
    return is_listening ? made : nullptr;
}

// The folder is locked meanwhile, because a pipe that another process has bound looks dead until that process listens.
SharedSocket listen_on_pipe(const LocalAddress& address)
{
    int folder = open(address.folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (folder < 0)
        return nullptr;
    auto made = flock(folder, LOCK_EX | LOCK_NB) == 0 ? make_pipe(address) : nullptr;
    close(folder);
    return made;
}

SharedSocket accept_peer(const Socket& listening)
{
    sockaddr_storage address {};
    socklen_t size = sizeof address;
    auto peer = adopt(accept4(listening.descriptor(), reinterpret_cast<sockaddr*>(&address), &size, SOCK_CLOEXEC));
    return peer && (address.ss_family == AF_INET || is_own_user(peer->descriptor())) ? peer : nullptr;
}
