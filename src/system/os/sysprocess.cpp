#include <kiv/box.h>
#include <kiv/memory.h>
#include <kiv/sysprocess.h>

#include <elf.h>
#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <climits>
#include <csignal>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <memory>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "system/desktop/other_windows.h"
#include "system/os/process.h"
#include "system/threads/threads.h"

static std::string file_of(int32_t id, const char* name) { return "/proc/" + std::to_string(id) + '/' + name; }

// ---- child processes -----------------------------------------------------------------------------------------------------

// A child that has ended stays in the system's table until somebody asks for it.
static void reap_when_ended(pid_t id)
{
    try {
        std::thread([=] {
            while (waitpid(id, nullptr, 0) < 0 && errno == EINTR) { }
        }).detach();
    } catch (const std::system_error&) {      // it stays in the table until this program ends
    }
}

// Splits a command line at blanks, but not within double quotes, which are removed.
static std::vector<std::string> split(const char* arguments)
{
    std::vector<std::string> all;
    bool is_quoted = false, is_within = false;
    for (; *arguments; ++arguments) {
        bool is_blank = !is_quoted && (*arguments == ' ' || *arguments == '\t');
        if (!is_blank && !is_within)
            all.emplace_back();
        is_within = !is_blank;
        if (*arguments == '"')
            is_quoted = !is_quoted;
        else if (!is_blank)
            all.back() += *arguments;
    }
    return all;
}

// How a new process starts: nothing of ours is open in it but the standard streams, or else its channel, and no signal is
// held back or ignored.
namespace {
class SpawnSettings {
public:
    explicit SpawnSettings(int channel)
    {
        posix_spawn_file_actions_init(&files);
        if (channel >= 0) {
            posix_spawn_file_actions_adddup2(&files, channel, process_channel);
            for (int stream : { STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO })
                posix_spawn_file_actions_addopen(&files, stream, "/dev/null", O_RDWR, 0);
        }
        posix_spawn_file_actions_addclosefrom_np(&files, channel >= 0 ? process_channel + 1 : STDERR_FILENO + 1);
        posix_spawnattr_init(&attributes);
        posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
        sigset_t none, all;
        sigemptyset(&none);
        sigfillset(&all);
        posix_spawnattr_setsigmask(&attributes, &none);
        posix_spawnattr_setsigdefault(&attributes, &all);
    }
    ~SpawnSettings()
    {
        posix_spawn_file_actions_destroy(&files);
        posix_spawnattr_destroy(&attributes);
    }
    SpawnSettings(const SpawnSettings&) = delete;
    SpawnSettings& operator=(const SpawnSettings&) = delete;

    posix_spawn_file_actions_t files;
    posix_spawnattr_t attributes;
};
}

static int spawn(std::vector<std::string> texts, int channel, int32_t* started)
{
    std::vector<char*> words;
    for (auto& text : texts)
        words.push_back(text.data());
    words.push_back(nullptr);
    SpawnSettings settings(channel);
    pid_t id = 0;
    int failure = posix_spawnp(&id, words[0], &settings.files, &settings.attributes, words.data(), environ);
    if (failure == 0)
        reap_when_ended(id);
    if (started)
        *started = id;
    return failure;
}

int start_process(std::vector<std::string> words, int32_t* id) { return spawn(std::move(words), -1, id); }

int start_process_with_channel(std::vector<std::string> words, int* channel)
{
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
        return errno;
    int failure = spawn(std::move(words), ends[1], nullptr);
    close(ends[1]);
    if (failure)
        close(ends[0]);
    else
        *channel = ends[0];
    return failure;
}

int32_t sysprocess_launch(const char* path, const char* arguments) noexcept
{
    if (!path || !*path)
        return 0;
    auto words = split(arguments ? arguments : "");
    words.insert(words.begin(), std::strchr(path, '/') ? path : std::string("./") + path);
    int32_t id = 0;
    return start_process(std::move(words), &id) == 0 ? id : 0;
}

// ---- any process ---------------------------------------------------------------------------------------------------------

int32_t sysprocess_getcurrentid() noexcept { return getpid(); }

int32_t sysprocess_isrunning(int32_t id) noexcept
{
    if (id <= 0)
        return 0;
    std::ifstream file(file_of(id, "stat"));
    std::string line;
    std::getline(file, line);
    size_t name_end = line.rfind(')');      // the process's name before it may hold anything
    if (name_end == std::string::npos || name_end + 2 >= line.size())
        return 0;
    char state = line[name_end + 2];
    return state != 'Z' && state != 'X';
}

int32_t sysprocess_activate(int32_t id) noexcept { return bring_process_to_front(id) ? 0 : -1; }

int32_t sysprocess_getpath(int32_t id, char** path) noexcept
{
    *path = nullptr;
    char text[PATH_MAX];
    ssize_t length = readlink(file_of(id, "exe").c_str(), text, sizeof text);
    if (length <= 0 || length == sizeof text)
        return -1;
    *path = static_cast<char*>(sysmem_newptr(size_t(length) + 1));
    if (!*path)
        return -1;
    std::memcpy(*path, text, size_t(length));
    (*path)[length] = 0;
    return 0;
}

int32_t sysprocess_getid(const char* path) noexcept
{
    struct stat wanted, found;
    if (!path || stat(path, &wanted) != 0)
        return 0;
    std::error_code error;
    std::vector<int32_t> ids;
    for (auto& entry : std::filesystem::directory_iterator("/proc", error)) {
        auto name = entry.path().filename().string();
        int32_t id = 0;
        if (std::from_chars(name.data(), name.data() + name.size(), id).ptr == name.data() + name.size())
            ids.push_back(id);
    }
    std::sort(ids.begin(), ids.end());
    for (int32_t id : ids)
        if (stat(file_of(id, "exe").c_str(), &found) == 0 && found.st_dev == wanted.st_dev && found.st_ino == wanted.st_ino)
            return id;
    return 0;
}

int32_t sysprocess_fitsarch(int32_t id) noexcept
{
    for (int attempt = 0; attempt < 50 && sysprocess_isrunning(id); ++attempt) {
        Elf64_Ehdr header = {};
        std::ifstream file(file_of(id, "exe"), std::ios::binary);
        if (file.read(reinterpret_cast<char*>(&header), sizeof header))
            return std::memcmp(header.e_ident, ELFMAG, SELFMAG) == 0 && header.e_ident[EI_CLASS] == ELFCLASS64
                && header.e_machine == EM_X86_64;
        usleep(100'000);
    }
    return 0;
}

// ---- watching ------------------------------------------------------------------------------------------------------------

namespace {

struct ProcessWatcher : kiv::Object {
    explicit ProcessWatcher(int32_t pid)
        : pid(pid)
    {
    }
    void closed();

    int32_t pid;
    static void close_event(int* file)
    {
        close(*file);
        delete file;
    }
    std::shared_ptr<int> stop { new int(eventfd(0, EFD_CLOEXEC)), close_event };
    std::thread thread;      // uses nothing of the object, which its function may free
};

// Waits for a process: true when it ended, false when `stop` was signalled first.
bool wait_for_end(int32_t id, int stop)
{
    int process = int(syscall(SYS_pidfd_open, id, 0));
    pollfd events[] = { { stop, POLLIN, 0 }, { process, POLLIN, 0 } };
    while (!events[0].revents && !events[1].revents && sysprocess_isrunning(id))
        poll(events, 2, process < 0 ? 100 : -1);
    if (process >= 0)
        close(process);
    return !events[0].revents;
}

void ProcessWatcher::closed()
{
    if (thread.get_id() == std::this_thread::get_id())
        return thread.detach();
    eventfd_write(*stop, 1);
    if (thread.joinable())
        thread.join();
}

}

t_object* sysprocesswatcher_new(int32_t id, void (*function)(void*), void* argument) noexcept
{
    constexpr int32_t read_only = ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOSET;
    if (!kiv::class_of<ProcessWatcher>)
        kiv::Class<ProcessWatcher>("sysprocesswatcher", sym::nobox).attribute<&ProcessWatcher::pid>("pid", read_only);
    auto* x = function ? kiv::make<ProcessWatcher>(id) : nullptr;
    if (!x)
        return nullptr;
    try {
        x->thread = start_thread([=, stop = x->stop] {
            if (wait_for_end(id, *stop))
                function(argument);
        });
    } catch (const std::system_error&) {
        object_free(x);
        return nullptr;
    }
    return x;
}
