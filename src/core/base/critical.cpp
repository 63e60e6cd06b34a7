#include "core/base/critical.h"

#include <new>

namespace {

constexpr int spins = 200;

// The global region exists before any static object and is never destroyed, since threads may outlive those.
constinit t_critical_region global_region = { PTHREAD_RECURSIVE_MUTEX_INITIALIZER_NP };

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

CriticalRegion::CriticalRegion() { make_mutex(mutex); }

CriticalRegion::~CriticalRegion() { pthread_mutex_destroy(&mutex); }

t_critical_region& region_of(t_critical slot) { return reinterpret_cast<uintptr_t>(slot) + 1 <= 1 ? global_region : *slot; }

void critical_new(t_critical* region) noexcept
{
    if (region)
        *region = new (std::nothrow) CriticalRegion;
}

void critical_enter(t_critical region) noexcept
{
    auto* mutex = &region_of(region).mutex;
    for (int i = 0; i < spins; ++i) {
        if (pthread_mutex_trylock(mutex) == 0)
            return;
        __builtin_ia32_pause();
    }
    pthread_mutex_lock(mutex);
}

void critical_exit(t_critical region) noexcept { pthread_mutex_unlock(&region_of(region).mutex); }

int16_t critical_tryenter(t_critical region) noexcept { return pthread_mutex_trylock(&region_of(region).mutex) != 0; }

void critical_free(t_critical region) noexcept
{
    if (&region_of(region) != &global_region)
        delete static_cast<CriticalRegion*>(region);
}
