#include "system/os/local_socket.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>

// The folder of the sockets. It must be this user's own, or another user could read along.
static std::string meeting_folder()
{
    const char* given = getenv("XDG_RUNTIME_DIR");
    std::string folder = given && *given == '/' ? given : "/tmp/kivrt-" + std::to_string(getuid());
    mkdir(folder.c_str(), 0700);
    struct stat found;
    bool is_ours =
        lstat(folder.c_str(), &found) == 0 && S_ISDIR(found.st_mode) && found.st_uid == getuid() && (found.st_mode & 022) == 0;
    return is_ours ? folder : std::string();
}

LocalAddress::LocalAddress(std::string_view name)
    : folder(meeting_folder())
    , path((folder + '/').append(name))
    , is_good(!folder.empty() && name.find('/') == name.npos && path.size() < sizeof socket.sun_path)
{
    socket.sun_family = AF_UNIX;
    if (is_good)
        path.copy(socket.sun_path, path.size());
}

bool is_own_user(int connection)
{
    ucred peer;
    socklen_t size = sizeof peer;
    return getsockopt(connection, SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 && peer.uid == getuid();
}
