#include "app/lifecycle/single_copy.h"

#include <fcntl.h>
#include <juce_events/juce_events.h>
#include <pthread.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>
#include <xcb/xcb.h>

#include <cerrno>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <thread>
#include <utility>

#include "app/kiv/kiv_object.h"
#include "app/lifecycle/event_pump.h"
#include "files/paths/places.h"
#include "system/os/local_socket.h"

namespace {

using namespace std::chrono_literals;

constexpr size_t longest_message = 64 * 1024;
constexpr auto patience = 10s;      // the other copy may be starting or ending

constexpr char taken = 0, please_wait = 1;      // the answers to a message

int lock = -1;      // held until the process ends
int listener = -1;
std::vector<int> waiting;      // the connections of starts that came while the user was asked about quitting
void (*take_arguments)(const Arguments& arguments);

// What opens here can be seen.
bool finds_display()
{
    static const bool is_found = [] {
        auto* display = xcb_connect(nullptr, nullptr);
        bool is_good = xcb_connection_has_error(display) == 0;
        xcb_disconnect(display);
        return is_good;
    }();
    return is_found;
}

// Copies of one home folder meet, those that have a display in one place and those without in another.
LocalAddress meeting_address(bool has_display)
{
    std::error_code problem;
    auto home = std::filesystem::weakly_canonical(home_folder(), problem).string();
    char name[48];
    std::snprintf(
        name, sizeof name, "kivrt-%zx%s", std::hash<std::string>()(program_file() + '\0' + home), has_display ? "" : "-unseen");
    return LocalAddress(name);
}

int new_socket(int flags = 0) { return socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC | flags, 0); }

void set_patience(int connection, std::chrono::milliseconds time)
{
    timeval limit { time.count() / 1000, time.count() % 1000 * 1000 };
    setsockopt(connection, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
}

// Each argument ends with a 0.
std::string packed(const Arguments& arguments)
{
    std::string message;
    for (auto& argument : arguments)
        message.append(argument).push_back(0);
    return message;
}

Arguments unpacked(std::string_view message)
{
    Arguments arguments;
    for (size_t end; (end = message.find('\0')) != message.npos; message.remove_prefix(end + 1))
        arguments.emplace_back(message.substr(0, end));
    return arguments;
}

// False when nobody took the message. `has_waited` tells that the user had to answer first.
bool send_to(const LocalAddress& address, const std::string& message, bool& has_waited)
{
    int connection = new_socket();
    set_patience(connection, patience);
    char answer = please_wait;
    auto hear = [&] { return TEMP_FAILURE_RETRY(recv(connection, &answer, 1, 0)) == 1; };
    bool is_heard = connect(connection, address.get(), sizeof address.socket) == 0 && is_own_user(connection)
        && send(connection, message.data(), message.size(), MSG_NOSIGNAL) == ssize_t(message.size()) && hear();
    has_waited = is_heard && answer == please_wait;
    if (has_waited) {
        std::fprintf(stderr, "KivRT runs already, is about to quit, and waits for your answer in its window\n");
        set_patience(connection, 0ms);      // without a limit
        unblock_quit_signals();
        is_heard = hear();
        block_quit_signals();
    }
    close(connection);
    return is_heard && answer == taken;
}

void take(int connection)
{
    set_patience(connection, 200ms);
    std::string message(longest_message, 0);
    ssize_t length = is_own_user(connection) ? recv(connection, message.data(), message.size(), 0) : -1;
    // A sender that has gone without its answer asks again, or has reported its failure.
    bool is_awaited = length >= 0 && send(connection, &taken, 1, MSG_NOSIGNAL) == 1;
    close(connection);
    if (is_awaited && length > 0)
        take_arguments(unpacked({ message.data(), size_t(length) }));
}

void receive(int listener)
{
    int connection = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC);
    if (connection < 0)
        return;
    if (is_quit_requested)      // the other waits for the end and starts by itself
        close(connection);
    else if (is_quit_asked() && send(connection, &please_wait, 1, MSG_NOSIGNAL) == 1)
        waiting.push_back(connection);
    else
        take(connection);
}

// Hands the message to the copy that holds the lock of this place, and answers the status to end with. When there is none, the lock
// is this process's.
std::optional<int> meet(const LocalAddress& address, const std::string& message, int& lock)
{
    lock = open((address.path + ".lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600);
    if (lock < 0)
        return {};
    for (auto end = std::chrono::steady_clock::now() + patience; flock(lock, LOCK_EX | LOCK_NB) != 0;) {
        bool has_waited = false;
        if (send_to(address, message, has_waited))
            return 0;
        if (has_waited)
            end = std::chrono::steady_clock::now() + patience;
        if (std::chrono::steady_clock::now() > end) {
            std::fprintf(stderr, "KivRT runs already, but doesn't answer\n");
            return 1;
        }
        std::this_thread::sleep_for(10ms);
    }
    return {};
}

}

std::optional<int> hand_to_running_copy(const Arguments& arguments)
{
    auto address = meeting_address(finds_display());
    if (!address.is_good)
        return {};
    auto message = packed(arguments);
    if (message.size() > longest_message) {
        std::fprintf(stderr, "KivRT: too many documents\n");
        return 1;
    }
    if (!finds_display()) {      // a copy that has one can show the documents
        int other_lock = -1;
        if (auto status = meet(meeting_address(true), message, other_lock))
            return status;
        close(other_lock);
    }
    if (auto status = meet(address, message, lock); status || lock < 0)
        return status;
    // Libraries start children, too, and one that doesn't get to be another program would hold the lock after this process.
    pthread_atfork(nullptr, nullptr, [] { close(lock); });
    unlink(address.path.c_str());
    listener = new_socket(SOCK_NONBLOCK);
    bool is_listening = bind(listener, address.get(), sizeof address.socket) == 0 && chmod(address.path.c_str(), 0600) == 0
        && listen(listener, 16) == 0;
    if (!is_listening) {
        stop_listening();
        close(std::exchange(lock, -1));      // or others would wait for an answer
    }
    return {};
}

void listen_to_later_starts(void (*take)(const Arguments& arguments))
{
    take_arguments = take;
    if (listener >= 0)
        juce::LinuxEventLoop::registerFdCallback(listener, receive);
}

void quit_was_cancelled()
{
    for (int connection : std::exchange(waiting, {}))
        take(connection);
}

void stop_listening()
{
    for (int connection : std::exchange(waiting, {}))
        close(connection);
    if (listener < 0)
        return;
    juce::LinuxEventLoop::unregisterFdCallback(listener);
    close(listener);
    listener = -1;
    unlink(meeting_address(finds_display()).path.c_str());
}
