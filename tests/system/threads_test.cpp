// Threads, the locks between them, and semaphores shared with other processes.
#include <gtest/gtest.h>
#include <kiv/asyncfile.h>
#include <kiv/memory.h>
#include <kiv/object.h>
#include <kiv/sysprocess.h>
#include <sys/wait.h>
#include <unistd.h>
#include <xmmintrin.h>

#include <atomic>
#include <chrono>
#include <csignal>
#include <semaphore>
#include <thread>
#include <vector>

#include "core/base/critical.h"
#include "support/file_tree.h"
#include "support/support.h"
#include "system/threads/threads.h"

namespace {

const auto any_region = reinterpret_cast<t_critical>(-1);

// What a call answers on another thread.
template<typename Call> auto elsewhere(Call call)
{
    decltype(call()) result;
    std::thread([&] { result = call(); }).join();
    return result;
}

// Whether another thread could enter; it leaves again.
bool is_free(t_critical region)
{
    return elsewhere([=] {
        if (critical_tryenter(region) != 0)
            return false;
        critical_exit(region);
        return true;
    });
}

// The name of a semaphore that no other run of the tests uses.
std::string own_name(const char* text) { return text + std::to_string(getpid()); }

}

TEST(Threads, TheGlobalRegionHasTwoNames)
{
    CriticalRegion other;
    critical_enter(nullptr);
    EXPECT_EQ(critical_tryenter(any_region), 0);      // the same, entered again
    EXPECT_FALSE(is_free(nullptr));
    EXPECT_TRUE(is_free(&other));
    critical_exit(any_region);
    EXPECT_FALSE(is_free(any_region));
    systhread_mutex_unlock(nullptr);
    EXPECT_TRUE(is_free(any_region));
    critical_free(nullptr);
}

TEST(Threads, AMutexMadeByManyIsOne)
{
    for (int round = 0; round < 100; ++round) {
        t_systhread_mutex slot = nullptr;
        int count = 0;
        {
            std::vector<std::jthread> threads;
            for (int i = 0; i < 4; ++i)
                threads.emplace_back([&] {
                    for (int k = 0; k < 20; ++k) {
                        systhread_mutex_newlock(&slot, 0);
                        ++count;
                        systhread_mutex_unlock(slot);
                    }
                });
        }
        EXPECT_EQ(count, 80);
        systhread_mutex_free(slot);
    }
}

TEST(Threads, EverySignalWakesOne)
{
    t_systhread_cond condition;
    t_systhread_mutex mutex;
    systhread_cond_new(&condition, 0);
    systhread_mutex_new(&mutex, 0);
    int waiting = 0, awake = 0;
    auto wait_for = [&](int& count, int wanted) {
        for (;; std::this_thread::yield()) {
            Locked lock(mutex);
            if (count == wanted)
                return;
        }
    };
    std::vector<std::jthread> threads;
    for (int i = 0; i < 5; ++i)
        threads.emplace_back([&] {
            Locked lock(mutex);
            ++waiting;
            systhread_cond_wait(condition, mutex);
            ++awake;
        });
    wait_for(waiting, 5);
    {
        Locked lock(mutex);      // nobody can wake before both have been given
        systhread_cond_signal(condition);
        systhread_cond_signal(condition);
    }
    wait_for(awake, 2);
    systhread_cond_broadcast(condition);
    wait_for(awake, 5);
    threads.clear();
    systhread_cond_free(condition);
    systhread_mutex_free(mutex);
}

TEST(Threads, ReadersAndWriters)
{
    t_systhread_rwlock lock;
    EXPECT_EQ(systhread_rwlock_new(&lock, 2), -1);
    ASSERT_EQ(systhread_rwlock_new(&lock, 0), 0);

    systhread_rwlock_rdlock(lock);
    EXPECT_EQ(elsewhere([&] { return systhread_rwlock_trywrlock(lock); }), -1);
    std::atomic<bool> has_written = false;
    std::jthread writer([&] {
        systhread_rwlock_wrlock(lock);
        has_written = true;
        systhread_rwlock_wrlock(lock);      // again, and reading meanwhile
        systhread_rwlock_rdlock(lock);
        systhread_rwlock_rdunlock(lock);
        systhread_rwlock_wrunlock(lock);
        EXPECT_EQ(elsewhere([&] { return systhread_rwlock_tryrdlock(lock); }), -1);
        systhread_rwlock_wrunlock(lock);
    });
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
    EXPECT_EQ(systhread_rwlock_rdlock(lock), 0);      // although somebody waits to write
    systhread_rwlock_rdunlock(lock);
    EXPECT_FALSE(has_written);
    systhread_rwlock_rdunlock(lock);
    writer.join();
    EXPECT_TRUE(has_written);

    systhread_rwlock_setspintime(lock, 5);
    systhread_rwlock_rdlock(lock);
    auto begin = std::chrono::steady_clock::now();
    EXPECT_EQ(elsewhere([&] { return systhread_rwlock_wrlock(lock); }), -1);
    EXPECT_GE(std::chrono::steady_clock::now() - begin, std::chrono::milliseconds(5));
    systhread_rwlock_rdunlock(lock);
    EXPECT_EQ(systhread_rwlock_trywrlock(lock), 0);      // who gave up left nothing behind
    systhread_rwlock_wrunlock(lock);
    systhread_rwlock_free(lock);
}

// A thread's own data are freed once it has been joined, and its result is kept until then.
TEST(Threads, JoiningAThread)
{
    start_core();
    static std::atomic<int> remains;
    struct Remains {
        Remains() { ++remains; }
        ~Remains()
        {
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
            --remains;
        }
    };
    auto work = [](void* result) -> void* {
        static thread_local Remains own;
        (void)&own;
        sysmem_freeptr(sysmem_newptr(100));
        EXPECT_FALSE(systhread_ismainthread());
        EXPECT_EQ(_mm_getcsr() & 0x8040, 0x8040u);
        if (result)
            return result;
        systhread_exit(-3);
        return nullptr;
    };
    t_systhread first = 0, second = 0;
    ASSERT_EQ(systhread_create(work, reinterpret_cast<void*>(7), 4096, 0, 0, &first), 0);
    ASSERT_EQ(systhread_create(work, nullptr, 0, 0, 0, &second), 0);
    EXPECT_NE(first, second);
    int32_t status = 0;
    EXPECT_EQ(systhread_join(second, &status), 0);
    EXPECT_EQ(status, -3);
    EXPECT_EQ(systhread_join(first, &status), 0);
    EXPECT_EQ(status, 7);
    EXPECT_EQ(remains, 0);
    for (t_systhread nobody : { first, 0, systhread_self() })
        EXPECT_EQ(systhread_join(nobody, nullptr), -1);
    EXPECT_TRUE(systhread_ismainthread());
}

TEST(Threads, OfAllWorkersFlushDenormalsAndCanReportACrash)
{
    start_core();
    struct Look {
        void at_this_thread()
        {
            stack_t crash_stack;
            sigaltstack(nullptr, &crash_stack);
            EXPECT_EQ(_mm_getcsr() & 0x8040, 0x8040u);
            EXPECT_EQ(crash_stack.ss_flags & SS_DISABLE, 0);
            is_done.release();
        }
        std::binary_semaphore is_done { 0 };
    };
    Look of_systhread, of_file, of_process;
    t_systhread thread = 0;
    auto work = [](void* look) -> void* { return static_cast<Look*>(look)->at_this_thread(), nullptr; };
    systhread_create(work, &of_systhread, 0, 0, 0, &thread);
    of_systhread.is_done.acquire();
    systhread_join(thread, nullptr);

    FileTree files;
    t_asyncfile* file;
    asyncfile_create("file", files.path(""), 2, 0, &file, 0);
    t_asyncfile_params request { .file = file, .count = 1, .buffer = &file, .user_data = &of_file };
    request.callback = [](auto* request) { static_cast<Look*>(request->user_data)->at_this_thread(); };
    asyncfile_write(&request);
    of_file.is_done.acquire();
    asyncfile_close(file);

    auto* watcher = sysprocesswatcher_new(
        0, [](void* look) { static_cast<Look*>(look)->at_this_thread(); }, &of_process);
    of_process.is_done.acquire();
    object_free(watcher);
}

TEST(Threads, SchedulersMarkAllThreadsButMain)
{
    start_core();
    mark_scheduler_thread();
    EXPECT_FALSE(systhread_istimerthread());
    EXPECT_TRUE(elsewhere([] {
        mark_scheduler_thread();
        return systhread_istimerthread();
    }));
}

TEST(Threads, PrioritiesAreKeptOnTheirScale)
{
    t_syssem go;
    ASSERT_EQ(syssem_create(&go, own_name("priorities").c_str(), 0, 0), 0);
    auto wait = [](void* semaphore) -> void* {
        t_systhread self = systhread_self();
        syssem_wait(static_cast<t_syssem>(semaphore));
        return reinterpret_cast<void*>(intptr_t(systhread_getpriority(self)));
    };
    t_systhread thread;
    ASSERT_EQ(systhread_create(wait, go, 0, -3, 0, &thread), 0);
    std::pair<int32_t, int32_t> cases[] = { { 1, 0 }, { 3, 2 }, { 10, 8 }, { -4, -4 }, { 15, 13 }, { 30, 30 }, { -30, -30 },
        { 1000, -30 } };
    for (auto [given, kept] : cases) {
        EXPECT_NE(systhread_setpriority(thread, given), 0);
        EXPECT_EQ(systhread_getpriority(thread), kept) << given;
    }
    syssem_post(go);
    int32_t last;
    systhread_join(thread, &last);
    EXPECT_EQ(last, -30);
    EXPECT_EQ(systhread_setpriority(0, 30), 0);
    syssem_close(go);
}

TEST(Threads, KeysHoldAValueForEachThread)
{
    start_core();
    posted();
    t_systhread_key key = nullptr;
    EXPECT_EQ(systhread_key_create(&key, free), -1);
    EXPECT_EQ(posted(), std::vector<std::string> { "systhread_key_create: destructor must be NULL!" });
    ASSERT_EQ(systhread_key_create(&key, nullptr), 0);
    EXPECT_EQ(systhread_setspecific(key, &key), 0);
    EXPECT_EQ(elsewhere([=] { return systhread_getspecific(key); }), nullptr);
    EXPECT_EQ(systhread_getspecific(key), &key);
    EXPECT_EQ(systhread_key_delete(key), 0);
    EXPECT_EQ(systhread_key_delete(nullptr), -1);
}

TEST(Semaphores, EndWithTheirLastHolder)
{
    auto name = own_name("a/b%");
    t_syssem first, second;
    EXPECT_EQ(syssem_create(&first, nullptr, 0, 0), -1);
    EXPECT_EQ(syssem_open(&first, name.c_str()), -1);
    ASSERT_EQ(syssem_create(&first, name.c_str(), 0, 2), 0);
    ASSERT_EQ(syssem_create(&second, name.c_str(), 0, 9), 0);      // is there: its count stays
    EXPECT_EQ(syssem_trywait(second), 0);
    EXPECT_EQ(syssem_close(first), 0);
    ASSERT_EQ(syssem_open(&first, name.c_str()), 0);
    EXPECT_EQ(syssem_wait(first), 0);
    EXPECT_EQ(syssem_trywait(second), -1);
    syssem_close(first);
    syssem_close(second);

    EXPECT_EQ(syssem_open(&first, name.c_str()), -1);
    ASSERT_EQ(syssem_create(&first, name.c_str(), 0, 32767), 0);
    EXPECT_EQ(syssem_post(first), 0);
    EXPECT_EQ(syssem_post(first), -1);
    syssem_close(first);
}

TEST(Semaphores, ReachOtherProcesses)
{
    auto ping = own_name("ping"), pong = own_name("pong");
    t_syssem mine, theirs;
    ASSERT_EQ(syssem_create(&mine, ping.c_str(), 0, 0), 0);
    pid_t child = fork();
    if (child == 0) {
        t_syssem in, out;
        syssem_create(&out, pong.c_str(), 0, 0);
        if (syssem_open(&in, ping.c_str()) == 0 && syssem_post(in) == 0)
            pause();      // and is killed: what it alone held must not stay
        _exit(1);
    }
    EXPECT_EQ(syssem_wait(mine), 0);
    EXPECT_EQ(syssem_open(&theirs, pong.c_str()), 0);
    syssem_close(theirs);
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
    EXPECT_EQ(syssem_open(&theirs, pong.c_str()), -1);
    syssem_close(mine);
}
