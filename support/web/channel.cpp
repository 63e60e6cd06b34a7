#include "channel.h"

#include <glib-unix.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <utility>

#include "system/os/process.h"

namespace {

std::function<void(const web::Packet&)> obey_command;
web::PacketReader reader;
uint32_t current_visit = 0;

// WebKit's processes are in our process group. One whose page loops for ever would not end by itself.
[[noreturn]] void end_with_all_processes()
{
    kill(-getpid(), SIGKILL);
    _exit(0);
}

gboolean read_commands(int, GIOCondition, void*)
{
    char bytes[16384];
    ssize_t count = read(process_channel, bytes, sizeof bytes);
    if (count < 0 && errno == EINTR)
        return G_SOURCE_CONTINUE;
    if (count <= 0 || reader.is_broken())
        end_with_all_processes();
    reader.add({ bytes, size_t(count) });
    while (auto command = reader.take()) {
        current_visit = command->visit;
        obey_command(*command);
    }
    return G_SOURCE_CONTINUE;
}

}

void listen_to_commands(std::function<void(const web::Packet&)> obey)
{
    obey_command = std::move(obey);
    g_unix_fd_add_full(
        G_PRIORITY_HIGH, process_channel, GIOCondition(G_IO_IN | G_IO_HUP | G_IO_ERR), read_commands, nullptr, nullptr);
}

void send_event(web::Kind kind, int32_t value, std::string text)
{
    if (text.size() > web::longest_text)
        return;
    auto bytes = web::bytes_of({ kind, value, std::move(text), current_visit });
    for (size_t sent = 0; sent < bytes.size();) {
        ssize_t count = send(process_channel, bytes.data() + sent, bytes.size() - sent, MSG_NOSIGNAL);
        if (count < 0 && errno != EINTR)
            end_with_all_processes();
        sent += count < 0 ? 0 : size_t(count);
    }
}
