#include <kiv/thread.h>

#include <atomic>
#include <chrono>
#include <new>
#include <thread>

#include "core/base/critical.h"

// ---- mutexes -------------------------------------------------------------------------------------------------------
int32_t systhread_mutex_new(t_systhread_mutex* mutex, int32_t) noexcept
{
    critical_new(mutex);
    return !mutex || !*mutex;
}

int32_t systhread_mutex_free(t_systhread_mutex mutex) noexcept
{
    critical_free(mutex);
    return 0;
}

int32_t systhread_mutex_lock(t_systhread_mutex mutex) noexcept
{
    critical_enter(mutex);
    return 0;
}

int32_t systhread_mutex_unlock(t_systhread_mutex mutex) noexcept
{
    critical_exit(mutex);
    return 0;
}

int32_t systhread_mutex_trylock(t_systhread_mutex mutex) noexcept { return critical_tryenter(mutex); }

int32_t systhread_mutex_newlock(t_systhread_mutex* mutex, int32_t) noexcept
{
    static CriticalRegion creation;
    std::atomic_ref slot(*mutex);
    if (!slot.load(std::memory_order_acquire)) {
        Locked lock(creation);
        if (!slot.load(std::memory_order_relaxed)) {
            t_systhread_mutex made;
            if (systhread_mutex_new(&made, 0) != 0)
                return 1;
            slot.store(made, std::memory_order_release);
        }
    }
    return systhread_mutex_lock(slot.load(std::memory_order_relaxed));
}

// ---- conditions ----------------------------------------------------------------------------------------------------
struct t_systhread_condition {
    pthread_cond_t condition = PTHREAD_COND_INITIALIZER;

    ~t_systhread_condition() { pthread_cond_destroy(&condition); }
};

int32_t systhread_cond_new(t_systhread_cond* condition, int32_t) noexcept
{
    if (!condition)
        return -1;
    *condition = new (std::nothrow) t_systhread_condition;
    return *condition ? 0 : -1;
}

int32_t systhread_cond_free(t_systhread_cond condition) noexcept
{
    delete condition;
    return 0;
}

int32_t systhread_cond_wait(t_systhread_cond condition, t_systhread_mutex mutex) noexcept
{
    return condition && pthread_cond_wait(&condition->condition, &region_of(mutex).mutex) == 0 ? 0 : -1;
}

int32_t systhread_cond_signal(t_systhread_cond condition) noexcept
{
    return condition && pthread_cond_signal(&condition->condition) == 0 ? 0 : -1;
}

int32_t systhread_cond_broadcast(t_systhread_cond condition) noexcept
{
    return condition && pthread_cond_broadcast(&condition->condition) == 0 ? 0 : -1;
}

// ---- many readers or one writer ------------------------------------------------------------------------------------
// Readers go first, so one may read again while a writer waits. The writer may also write and read again.
struct t_systhread_readwrite {
    pthread_rwlock_t lock = PTHREAD_RWLOCK_INITIALIZER;
    std::atomic<t_systhread> writer = 0;
    int32_t entered_again = 0;      // by the writer
    std::atomic<double> spin_time = 0;

    ~t_systhread_readwrite() { pthread_rwlock_destroy(&lock); }

    bool enter_again()
    {
        if (writer.load(std::memory_order_relaxed) != systhread_self())
            return false;
        ++entered_again;
        return true;
    }
};

namespace {

// With a spin time, waiting is trying again and again until it is over; without one the system wakes us.
int32_t enter(t_systhread_rwlock x, int (*try_once)(pthread_rwlock_t*), int (*wait)(pthread_rwlock_t*) = nullptr)
{
    using namespace std::chrono;
    if (!x)
        return -1;
    if (x->enter_again() || try_once(&x->lock) == 0)
        return 0;
    double spin_time = x->spin_time;
    if (!wait || spin_time <= 0)
        return wait && wait(&x->lock) == 0 ? 0 : -1;
    auto end = steady_clock::now() + duration<double, std::milli>(spin_time);
    while (steady_clock::now() <= end) {
        std::this_thread::sleep_for(50us);
        if (try_once(&x->lock) == 0)
            return 0;
    }
    return -1;
}

int32_t enter_to_write(t_systhread_rwlock x, int (*wait)(pthread_rwlock_t*) = nullptr)
{
    int32_t result = enter(x, pthread_rwlock_trywrlock, wait);
    if (result == 0)
        x->writer = systhread_self();
    return result;
}

int32_t leave(t_systhread_rwlock x)
{
    if (!x)
        return -1;
    if (x->writer == systhread_self()) {
        if (x->entered_again > 0) {
            --x->entered_again;
            return 0;
        }
        x->writer = 0;
    }
    return pthread_rwlock_unlock(&x->lock) == 0 ? 0 : -1;
}

}

int32_t systhread_rwlock_new(t_systhread_rwlock* lock, int32_t flags) noexcept
{
    if (!lock || (flags != 0 && flags != 1))
        return -1;
    *lock = new (std::nothrow) t_systhread_readwrite;
    return *lock ? 0 : -1;
}

int32_t systhread_rwlock_free(t_systhread_rwlock lock) noexcept
{
    if (!lock)
        return -1;
    delete lock;
    return 0;
}

int32_t systhread_rwlock_rdlock(t_systhread_rwlock lock) noexcept
{
    return enter(lock, pthread_rwlock_tryrdlock, pthread_rwlock_rdlock);
}

int32_t systhread_rwlock_tryrdlock(t_systhread_rwlock lock) noexcept { return enter(lock, pthread_rwlock_tryrdlock); }

int32_t systhread_rwlock_rdunlock(t_systhread_rwlock lock) noexcept { return leave(lock); }

int32_t systhread_rwlock_wrlock(t_systhread_rwlock lock) noexcept { return enter_to_write(lock, pthread_rwlock_wrlock); }

int32_t systhread_rwlock_trywrlock(t_systhread_rwlock lock) noexcept { return enter_to_write(lock); }

int32_t systhread_rwlock_wrunlock(t_systhread_rwlock lock) noexcept { return leave(lock); }

int32_t systhread_rwlock_setspintime(t_systhread_rwlock lock, double milliseconds) noexcept
{
    if (!lock)
        return -1;
    lock->spin_time = milliseconds;
    return 0;
}

int32_t systhread_rwlock_getspintime(t_systhread_rwlock lock, double* milliseconds) noexcept
{
    if (!lock || !milliseconds)
        return -1;
    *milliseconds = lock->spin_time;
    return 0;
}
