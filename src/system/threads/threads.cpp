#include "system/threads/threads.h"

#include <immintrin.h>
#include <sched.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <memory>
#include <thread>
#include <unordered_map>

#include <kiv/post.h>

#include "core/base/critical.h"
#include "core/base/thread_state.h"
#include "system/os/crash_report.h"

namespace {

constexpr size_t least_stack = 1 << 20;

struct Thread {
    void* (*function)(void* argument);
    void* argument;
    int32_t first_priority;

    std::atomic<t_systhread> id = 0;               // set once it runs
    std::atomic<int32_t> system_priority = 0;      // -15 to 15
    std::atomic<bool> has_ended = false;
    int32_t status = 0;
};

// The threads that were started here, until joined, and others whose priority was set. Never destroyed: some may still run
// when the program ends.
CriticalRegion& threads_region = *new CriticalRegion;
auto& threads = *new std::unordered_map<t_systhread, std::shared_ptr<Thread>>;

constinit thread_local Thread* own_thread = nullptr;
constinit thread_local bool runs_scheduler = false;

std::shared_ptr<Thread> find_thread(t_systhread id)
{
    Locked lock(threads_region);
    auto entry = threads.find(id);
    return entry == threads.end() ? nullptr : entry->second;
}

bool is_running(t_systhread id) { return id > 0 && syscall(SYS_tgkill, getpid(), id, 0) == 0; }

// A thread's first thread-local object, so the last that goes: once the thread is joined, nothing of it runs.
struct ThreadEnd {
    std::shared_ptr<Thread> thread;

    ~ThreadEnd()
    {
        thread->has_ended = true;
        thread->has_ended.notify_all();
    }
};

void* run_thread(void* given)
{
    static thread_local ThreadEnd end { *static_cast<std::shared_ptr<Thread>*>(given) };
    prepare_thread();
    Thread& thread = *end.thread;
    t_systhread id = systhread_self();
    {
        Locked lock(threads_region);
        threads[id] = end.thread;
    }
    if (thread.first_priority != 0)
        systhread_setpriority(id, thread.first_priority);
    thread.id = id;      // lets systhread_create return
    thread.id.notify_one();
    own_thread = &thread;
    thread.status = int32_t(reinterpret_cast<intptr_t>(thread.function(thread.argument)));
    return nullptr;
}

// ---- priorities: -15 (idle) to 15 (time critical), -30 to 30 for callers -------------------------------------------
constexpr int32_t time_critical = 15;

// Computed in just this order: some results are one off the even number that one would expect.
int32_t scaled(double fraction, double most) { return int32_t(most * fraction - most * (1 - fraction)); }

// Sets a priority as far as the system allows: an ordinary user may not raise it, nor come back from below.
void apply_priority(t_systhread id, int32_t priority)
{
    sched_param none = {}, lowest = { sched_get_priority_min(SCHED_RR) };
    if (priority == time_critical && sched_setscheduler(id, SCHED_RR | SCHED_RESET_ON_FORK, &lowest) == 0)
        return;
    int policy = sched_getscheduler(id);
    if ((policy & ~SCHED_RESET_ON_FORK) != SCHED_OTHER)
        sched_setscheduler(id, SCHED_OTHER | (policy & SCHED_RESET_ON_FORK), &none);
    setpriority(PRIO_PROCESS, id, -priority);
}

}

void prepare_thread()
{
    static thread_local CrashStack crash_stack;
    systhread_eliminatedenormals();
}

int32_t systhread_create(
    void* (*function)(void*), void* argument, int32_t stack_size, int32_t priority, int32_t, t_systhread* thread) noexcept
{
    std::shared_ptr<Thread> started(new Thread { function, argument, priority });
    pthread_attr_t kind;
    pthread_attr_init(&kind);
    pthread_attr_setdetachstate(&kind, PTHREAD_CREATE_DETACHED);
    if (stack_size > 0)
        pthread_attr_setstacksize(&kind, std::max<size_t>(stack_size, least_stack));
    pthread_t handle;
    int result = pthread_create(&handle, &kind, run_thread, &started);
    pthread_attr_destroy(&kind);
    if (result == 0)
        started->id.wait(0);
    if (thread)
        *thread = started->id;
    return result;
}

t_systhread systhread_self(void) noexcept
{
    static constinit thread_local t_systhread id = 0;
    if (id == 0)
        id = gettid();
    return id;
}

void systhread_exit(int32_t status)
{
    if (own_thread)
        own_thread->status = status;
    pthread_exit(nullptr);
}

int32_t systhread_join(t_systhread id, int32_t* status) noexcept
{
    auto thread = find_thread(id);
    if (!thread || !thread->function || id == systhread_self())
        return -1;
    thread->has_ended.wait(false);
    if (status)
        *status = thread->status;
    Locked lock(threads_region);
    auto entry = threads.find(id);
    if (entry != threads.end() && entry->second == thread)
        threads.erase(entry);
    return 0;
}

int32_t systhread_terminate(t_systhread) noexcept { return -1; }

int32_t systhread_sleep(int32_t milliseconds) noexcept
{
    std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
    return 0;
}

int32_t systhread_getpriority(t_systhread id) noexcept
{
    auto thread = find_thread(id);
    return thread && is_running(id) ? scaled((thread->system_priority + 15) / 30.0, 30) : 0;
}

int32_t systhread_setpriority(t_systhread id, int32_t priority) noexcept
{
    if (!is_running(id))
        return 0;
    int32_t wanted = scaled((priority + 30) / 60.0, 15);
    if (std::abs(wanted) > time_critical)
        return 1;
    {
        Locked lock(threads_region);
        auto& thread = threads[id];
        if (!thread)
            thread = std::make_shared<Thread>();
        thread->system_priority = wanted;
    }
    apply_priority(id, wanted);
    return 1;
}

int32_t systhread_ismainthread(void) noexcept { return on_main_thread(); }

int32_t systhread_istimerthread(void) noexcept { return runs_scheduler; }

void mark_scheduler_thread() { runs_scheduler = !on_main_thread(); }

void systhread_eliminatedenormals(void) noexcept
{
    constexpr unsigned flush_to_zero = 0x8000, denormals_are_zero = 0x40;
    _mm_setcsr(_mm_getcsr() | flush_to_zero | denormals_are_zero);
}

// ---- values that each thread has for itself ------------------------------------------------------------------------
struct t_systhread_slot {
    pthread_key_t key;
};

int32_t systhread_key_create(t_systhread_key* key, void (*destructor)(void*)) noexcept
{
    if (destructor) {
        post("systhread_key_create: destructor must be NULL!");
        return -1;
    }
    if (!key)
        return -1;
    pthread_key_t made;
    *key = nullptr;
    if (pthread_key_create(&made, nullptr) != 0)
        return -1;
    *key = new t_systhread_slot { made };
    return 0;
}

int32_t systhread_key_delete(t_systhread_key key) noexcept
{
    if (!key || pthread_key_delete(key->key) != 0)
        return -1;
    delete key;
    return 0;
}

int32_t systhread_setspecific(t_systhread_key key, const void* value) noexcept
{
    return key && pthread_setspecific(key->key, value) == 0 ? 0 : -1;
}

void* systhread_getspecific(t_systhread_key key) noexcept { return key ? pthread_getspecific(key->key) : nullptr; }
