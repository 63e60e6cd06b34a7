#include "core/base/critical.h"

#include <ctime>
#include <new>

#include "core/base/thread_rules.h"
#include "core/base/waiting_in_line.h"

namespace {

constexpr int spins = 200;

#ifdef KIV_CHECK_THREADS
constexpr bool checks_order = true;
#else
constexpr bool checks_order = false;
#endif

// The global region exists before any static object and is never destroyed, since threads may outlive those.
constinit t_critical_region global_region = { PTHREAD_RECURSIVE_MUTEX_INITIALIZER_NP, LockRank::MAIN_RUN };
int32_t global_depth;      // how often the thread that is in it has entered it

void count(const t_critical_region& region, int32_t change)
{
    if (&region == &global_region)
        global_depth += change;
}

// Whoever holds the lock runs at the priority of the most urgent thread waiting for it, where the kernel can do that.
void make_mutex(pthread_mutex_t& mutex)
{
    pthread_mutexattr_t kind;
    pthread_mutexattr_init(&kind);
    pthread_mutexattr_settype(&kind, PTHREAD_MUTEX_RECURSIVE);
    pthread_mutexattr_setprotocol(&kind, PTHREAD_PRIO_INHERIT);
    if (pthread_mutex_init(&mutex, &kind) != 0) {
        pthread_mutexattr_setprotocol(&kind, PTHREAD_PRIO_NONE);
        pthread_mutex_init(&mutex, &kind);
    }
    pthread_mutexattr_destroy(&kind);
}

[[gnu::constructor(101)]] void make_global_region()
{
    pthread_mutex_destroy(&global_region.mutex);
    make_mutex(global_region.mutex);
}

}

CriticalRegion::CriticalRegion(LockRank rank)
{
    this->rank = rank;
    make_mutex(mutex);
}

CriticalRegion::~CriticalRegion() { pthread_mutex_destroy(&mutex); }

t_critical_region& region_of(t_critical slot) { return reinterpret_cast<uintptr_t>(slot) + 1 <= 1 ? global_region : *slot; }

void critical_new(t_critical* region) noexcept
{
    if (region)
        *region = new (std::nothrow) CriticalRegion(LockRank::UNKNOWN);
}

static void lock(pthread_mutex_t& mutex)
{
    for (int i = 0; i < spins; ++i) {
        if (pthread_mutex_trylock(&mutex) == 0)
            return;
        __builtin_ia32_pause();
    }
    pthread_mutex_lock(&mutex);
}

void critical_enter(t_critical region) noexcept
{
    if constexpr (checks_order) {
        assert_may_wait_for(region_of(region));
        note_lock_taken(region_of(region));
    }
    lock(region_of(region).mutex);
    count(region_of(region), 1);
}

void critical_exit(t_critical region) noexcept
{
    if constexpr (checks_order)
        note_lock_released(region_of(region));
    count(region_of(region), -1);
    pthread_mutex_unlock(&region_of(region).mutex);
}

int16_t critical_tryenter(t_critical region) noexcept
{
    if (pthread_mutex_trylock(&region_of(region).mutex) != 0)
        return 1;
    if constexpr (checks_order)
        note_lock_taken(region_of(region));
    count(region_of(region), 1);
    return 0;
}

bool critical_enter_within(t_critical region, double longest)
{
#ifdef __SANITIZE_THREAD__      // it knows no pthread_mutex_clocklock
    constexpr auto clock = CLOCK_REALTIME;
    auto lock = [](pthread_mutex_t* mutex, clockid_t, const timespec* end) { return pthread_mutex_timedlock(mutex, end); };
#else
    constexpr auto clock = CLOCK_MONOTONIC;
    constexpr auto lock = pthread_mutex_clocklock;
#endif
    timespec end;
    ::clock_gettime(clock, &end);
    auto nanoseconds = end.tv_nsec + int64_t(longest * 1e6);
    end.tv_sec += nanoseconds / 1'000'000'000;
    end.tv_nsec = nanoseconds % 1'000'000'000;
    if constexpr (checks_order)
        assert_may_wait_for(region_of(region));
    if (lock(&region_of(region).mutex, clock, &end) != 0)
        return false;
    if constexpr (checks_order)
        note_lock_taken(region_of(region));
    count(region_of(region), 1);
    return true;
}

GlobalRegionLeft::GlobalRegionLeft()
{
    if (critical_tryenter(nullptr) != 0)      // another thread is in it
        return;
    m_depth = global_depth - 1;
    for (int32_t i = 0; i <= m_depth; ++i)
        critical_exit(nullptr);
}

GlobalRegionLeft::~GlobalRegionLeft()
{
    for (int32_t i = 0; i < m_depth; ++i)
        critical_enter(nullptr);
}

void critical_free(t_critical region) noexcept
{
    if (&region_of(region) != &global_region)
        delete static_cast<CriticalRegion*>(region);
}
