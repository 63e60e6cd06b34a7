// Other processes, the memory shared with them, and what is known of the machine.
#include <gtest/gtest.h>
#include <kiv/memory.h>
#include <kiv/object.h>
#include <kiv/sysinfo.h>
#include <kiv/sysprocess.h>
#include <kiv/sysshmem.h>

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>
#include <xcb/xcb.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <semaphore>
#include <string>

#include "support/support.h"
#include "system/os/shared_segment.h"

namespace {

// Runs an action in a child process, and returns how the child ended.
int in_child(const std::function<void()>& action)
{
    pid_t id = fork();
    if (id == 0) {
        action();
        _exit(0);
    }
    int status = 0;
    waitpid(id, &status, 0);
    return status;
}

std::string unique_name(const char* name) { return "test/" + std::to_string(getpid()) + name; }

TEST(SharedMemory, IsSeenByOtherProcesses)
{
    auto name = unique_name("seen");
    t_sysshmem *memory, *other;
    EXPECT_EQ(-1, sysshmem_open(&memory, name.c_str(), 0));
    EXPECT_EQ(nullptr, memory);
    ASSERT_EQ(0, sysshmem_alloc(&memory, name.c_str(), 4096, 0));
    auto* text = static_cast<char*>(sysshmem_getptr(memory));
    std::strcpy(text, "ping");
    EXPECT_EQ(0, in_child([&] {
        if (sysshmem_open(&other, name.c_str(), 0) != 0 || sysshmem_getsize(other) < 4096)
            _exit(1);
        auto* text = static_cast<char*>(sysshmem_getptr(other));
        if (std::strcmp(text, "ping") != 0)
            _exit(2);
        std::strcpy(text, "pong");
    }));
    EXPECT_STREQ("pong", text);
    EXPECT_EQ(-1, sysshmem_alloc(&other, name.c_str(), 1 << 20, 0));      // it does not grow
    EXPECT_EQ(0, sysshmem_close(memory));
    EXPECT_EQ(-1, sysshmem_open(&memory, name.c_str(), 0));
}

TEST(SharedMemory, IsFreshAfterAProcessThatDied)
{
    auto name = unique_name("left");
    int status = in_child([&] {
        t_sysshmem* memory;
        sysshmem_alloc(&memory, name.c_str(), 100, 0);
        std::strcpy(static_cast<char*>(sysshmem_getptr(memory)), "old");
        raise(SIGKILL);
    });
    EXPECT_TRUE(WIFSIGNALED(status));
    t_sysshmem* memory;
    EXPECT_EQ(-1, sysshmem_open(&memory, name.c_str(), 0));
    ASSERT_EQ(0, sysshmem_alloc(&memory, name.c_str(), 5000, 0));
    EXPECT_STREQ("", static_cast<char*>(sysshmem_getptr(memory)));
    EXPECT_EQ(5000, sysshmem_getsize(memory));
    sysshmem_close(memory);
}

// Who can write into the memory could cut it while it is read, and who holds its lock could do so for ever.
TEST(SharedMemory, OfAnotherUserIsNone)
{
    if (getuid() != 0)
        GTEST_SKIP() << "only root can act as another user";
    constexpr uid_t other_user = 65534;
    auto name = unique_name("foreign");
    auto file = "/kiv." + segment_owner + ".memory.test%2f" + std::to_string(getpid()) + "foreign";
    int ready[2];
    ASSERT_EQ(pipe(ready), 0);
    pid_t id = fork();
    if (id == 0) {
        umask(0);
        int memory = setuid(other_user) == 0 ? shm_open(file.c_str(), O_RDWR | O_CREAT, 0666) : -1;
        struct flock whole = {};
        whole.l_type = F_WRLCK;
        bool is_held = ftruncate(memory, 4096) == 0 && fcntl(memory, F_OFD_SETLK, &whole) == 0;
        if (write(ready[1], is_held ? "1" : "0", 1) == 1)
            pause();
        _exit(0);
    }
    char is_held = 0;
    EXPECT_EQ(read(ready[0], &is_held, 1), 1);
    EXPECT_EQ(is_held, '1');
    t_sysshmem* memory;
    EXPECT_EQ(-1, sysshmem_open(&memory, name.c_str(), 0));
    EXPECT_EQ(-1, sysshmem_alloc(&memory, name.c_str(), 4096, 0));
    kill(id, SIGKILL);
    waitpid(id, nullptr, 0);
    EXPECT_EQ(-1, sysshmem_open(&memory, name.c_str(), 0)) << "also when nobody holds it";
    shm_unlink(file.c_str());
    close(ready[0]);
    close(ready[1]);
}

TEST(SharedMemory, RefusesNonsense)
{
    t_sysshmem* memory;
    EXPECT_EQ(-1, sysshmem_alloc(nullptr, "x", 10, 0));
    EXPECT_EQ(-1, sysshmem_alloc(&memory, nullptr, 10, 0));
    EXPECT_EQ(-1, sysshmem_alloc(&memory, "x", -10, 0));
    EXPECT_EQ(-1, sysshmem_alloc(&memory, std::string(1000, 'x').c_str(), 10, 0));
    EXPECT_EQ(-1, sysshmem_close(nullptr));
    EXPECT_EQ(nullptr, sysshmem_getptr(nullptr));
    EXPECT_EQ(0, sysshmem_getsize(nullptr));
}

// ---- processes -----------------------------------------------------------------------------------------------------------

void release(void* semaphore) { static_cast<std::binary_semaphore*>(semaphore)->release(); }

TEST(Processes, StartWithTheirArgumentsAndEnd)
{
    start_core();
    auto folder = std::filesystem::temp_directory_path() / ("with blanks " + std::to_string(getpid()));
    std::filesystem::create_directory(folder);
    auto program = (folder / "list arguments").string();
    std::ofstream(program) << "#!/bin/sh\nfor each; do printf '%s|' \"$each\"; done > \"$0.out\"\nread wait < \"$0.pipe\"\n";
    chmod(program.c_str(), 0700);
    mkfifo((program + ".pipe").c_str(), 0600);

    int32_t id = sysprocess_launch(program.c_str(), " -x  1 \"a b\"c \"\" $HOME;ls '*' ");
    ASSERT_GT(id, 0);
    std::binary_semaphore has_ended(0);
    auto* watcher = sysprocesswatcher_new(id, release, &has_ended);
    auto* other = sysprocesswatcher_new(
        id, [](void*) { FAIL(); }, nullptr);
    EXPECT_EQ(1, sysprocess_isrunning(id));
    EXPECT_EQ(1, sysprocess_fitsarch(id));
    EXPECT_FALSE(has_ended.try_acquire());
    object_free(other);      // while the process runs
    std::ofstream(program + ".pipe") << "go on\n";
    has_ended.acquire();
    EXPECT_EQ(0, sysprocess_isrunning(id));
    object_free(watcher);
    std::string arguments;
    std::getline(std::ifstream(program + ".out"), arguments);
    EXPECT_EQ("-x|1|a bc||$HOME;ls|'*'|", arguments);
    std::filesystem::remove_all(folder);

    watcher = sysprocesswatcher_new(id, release, &has_ended);      // it has ended already
    has_ended.acquire();
    object_free(watcher);
    EXPECT_EQ(0, sysprocess_launch("/no/such program", nullptr));
    EXPECT_EQ(0, sysprocess_launch(nullptr, "x"));
}

TEST(Processes, LetAWatcherFreeItself)
{
    start_core();
    struct Both {
        t_object* watcher;
        std::binary_semaphore may_free { 0 }, is_freed { 0 };
    } both;
    both.watcher = sysprocesswatcher_new(
        0,
        [](void* x) {
            auto* both = static_cast<Both*>(x);
            both->may_free.acquire();
            object_free(both->watcher);
            both->is_freed.release();
        },
        &both);
    both.may_free.release();
    both.is_freed.acquire();
}

TEST(Processes, AreFoundByTheirProgram)
{
    char* path = nullptr;
    int32_t own = sysprocess_getcurrentid();
    ASSERT_EQ(0, sysprocess_getpath(own, &path));
    EXPECT_TRUE(std::filesystem::equivalent(path, "/proc/self/exe"));
    int32_t found = sysprocess_getid(path);
    EXPECT_TRUE(found > 0 && found <= own);      // another test may have been first
    sysmem_freeptr(path);
    EXPECT_EQ(0, sysprocess_getid("/etc/passwd"));
    EXPECT_EQ(0, sysprocess_getid("/no/such program"));
    for (int32_t nobody : { 0, -1, 0x7fffffff }) {
        EXPECT_EQ(0, sysprocess_isrunning(nobody));
        EXPECT_EQ(0, sysprocess_fitsarch(nobody));
        EXPECT_EQ(-1, sysprocess_getpath(nobody, &path));
        EXPECT_EQ(nullptr, path);
    }
}

// The test is the window manager of a display of its own, and not of ":0", where programs without a display look for one.
TEST(Processes, AreBroughtToTheFront)
{
    FILE* server = popen("exec Xvfb :$((1000 + $$)) -displayfd 1 -screen 0 64x64x8 -nolisten tcp -terminate 2>/dev/null", "r");
    int number = -1;
    if (fscanf(server, "%d", &number) != 1) {
        pclose(server);
        GTEST_SKIP() << "no Xvfb";
    }
    auto* display = xcb_connect((":" + std::to_string(number)).c_str(), nullptr);
    ASSERT_EQ(0, xcb_connection_has_error(display));
    auto atom = [=](const char* name) {
        auto* reply = xcb_intern_atom_reply(display, xcb_intern_atom(display, 0, uint16_t(std::strlen(name)), name), nullptr);
        auto result = reply->atom;
        free(reply);
        return result;
    };
    auto root = xcb_setup_roots_iterator(xcb_get_setup(display)).data->root;
    uint32_t events = XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT, windows[2], ids[] = { 1234, 5678 };
    xcb_change_window_attributes(display, root, XCB_CW_EVENT_MASK, &events);
    for (int i = 0; i < 2; ++i) {
        windows[i] = xcb_generate_id(display);
        xcb_create_window(display, 0, windows[i], root, 0, 0, 9, 9, 0, XCB_WINDOW_CLASS_INPUT_OUTPUT, 0, 0, nullptr);
        xcb_change_property(display, XCB_PROP_MODE_REPLACE, windows[i], atom("_NET_WM_PID"), XCB_ATOM_CARDINAL, 32, 1, ids + i);
    }
    xcb_change_property(display, XCB_PROP_MODE_REPLACE, root, atom("_NET_CLIENT_LIST"), XCB_ATOM_WINDOW, 32, 2, windows);
    atom("");      // waits until all of this is done

    const char* old_display = getenv("DISPLAY");
    std::string kept = old_display ? old_display : "";
    setenv("DISPLAY", (":" + std::to_string(number)).c_str(), 1);
    EXPECT_EQ(-1, sysprocess_activate(99));
    EXPECT_EQ(0, sysprocess_activate(5678));
    auto* event = xcb_wait_for_event(display);
    auto* message = reinterpret_cast<xcb_client_message_event_t*>(event);
    EXPECT_EQ(XCB_CLIENT_MESSAGE, event->response_type & 0x7f);
    EXPECT_EQ(windows[1], message->window);
    EXPECT_EQ(atom("_NET_ACTIVE_WINDOW"), message->type);
    free(event);
    xcb_disconnect(display);
    pclose(server);
    EXPECT_EQ(-1, sysprocess_activate(5678));      // the display is gone
    old_display ? setenv("DISPLAY", kept.c_str(), 1) : unsetenv("DISPLAY");
}

TEST(Machine, TellsItsSystem)
{
    start_core();
    EXPECT_TRUE(std::string(sysinfo_osversionstring()).ends_with(", 64-bit"));
    EXPECT_STREQ("Kiv", reinterpret_cast<const char*>(gensym("__#appname#__")->thing));
    EXPECT_EQ(-1, sysinfo_query());
    EXPECT_EQ(std::vector<std::string> { "sysinfo_query: no longer supported" }, posted());
}

}
