// Threads and locks. A lock may be entered again by the thread that holds it. Where a lock is null or -1, the global
// region is meant: the main scheduler's run lock, so whoever holds it keeps the clocks from firing.
#pragma once

#include <kiv/api.h>

typedef int32_t t_systhread;      // 0 is no thread
typedef t_critical t_systhread_mutex;
typedef struct t_systhread_condition* t_systhread_cond;
typedef struct t_systhread_readwrite* t_systhread_rwlock;
typedef struct t_systhread_slot* t_systhread_key;
typedef struct t_semaphore* t_syssem;

KIV_BEGIN

void critical_new(t_critical* region) noexcept;
void critical_enter(t_critical region) noexcept;
void critical_exit(t_critical region) noexcept;
int16_t critical_tryenter(t_critical region) noexcept;      // 0 when entered
void critical_free(t_critical region) noexcept;

int32_t systhread_create(void* (*function)(void* argument), void* argument, int32_t stack_size, int32_t priority, int32_t flags,
    t_systhread* thread) noexcept;
t_systhread systhread_self(void) noexcept;
// Unwinds the stack, so it is called from the thread's own function only, never from inside a message.
void systhread_exit(int32_t status);
int32_t systhread_join(t_systhread thread, int32_t* status) noexcept;
int32_t systhread_terminate(t_systhread thread) noexcept;      // -1: a thread can't be ended safely from outside
int32_t systhread_sleep(int32_t milliseconds) noexcept;
int32_t systhread_getpriority(t_systhread thread) noexcept;      // -30 to 30
int32_t systhread_setpriority(t_systhread thread, int32_t priority) noexcept;
int32_t systhread_ismainthread(void) noexcept;
int32_t systhread_istimerthread(void) noexcept;
void systhread_eliminatedenormals(void) noexcept;

int32_t systhread_mutex_new(t_systhread_mutex* mutex, int32_t flags) noexcept;
int32_t systhread_mutex_free(t_systhread_mutex mutex) noexcept;
int32_t systhread_mutex_lock(t_systhread_mutex mutex) noexcept;
int32_t systhread_mutex_unlock(t_systhread_mutex mutex) noexcept;
int32_t systhread_mutex_trylock(t_systhread_mutex mutex) noexcept;                      // 0 when entered
int32_t systhread_mutex_newlock(t_systhread_mutex* mutex, int32_t flags) noexcept;      // makes it when it is null, and locks

int32_t systhread_cond_new(t_systhread_cond* condition, int32_t flags) noexcept;
int32_t systhread_cond_free(t_systhread_cond condition) noexcept;
int32_t systhread_cond_wait(t_systhread_cond condition, t_systhread_mutex mutex) noexcept;
int32_t systhread_cond_signal(t_systhread_cond condition) noexcept;
int32_t systhread_cond_broadcast(t_systhread_cond condition) noexcept;

// Many readers or one writer; a reader may read again. With a spin time above 0, waiting ends after it with -1.
int32_t systhread_rwlock_new(t_systhread_rwlock* lock, int32_t flags) noexcept;
int32_t systhread_rwlock_free(t_systhread_rwlock lock) noexcept;
int32_t systhread_rwlock_rdlock(t_systhread_rwlock lock) noexcept;
int32_t systhread_rwlock_tryrdlock(t_systhread_rwlock lock) noexcept;
int32_t systhread_rwlock_rdunlock(t_systhread_rwlock lock) noexcept;
int32_t systhread_rwlock_wrlock(t_systhread_rwlock lock) noexcept;
int32_t systhread_rwlock_trywrlock(t_systhread_rwlock lock) noexcept;
int32_t systhread_rwlock_wrunlock(t_systhread_rwlock lock) noexcept;
int32_t systhread_rwlock_setspintime(t_systhread_rwlock lock, double milliseconds) noexcept;
int32_t systhread_rwlock_getspintime(t_systhread_rwlock lock, double* milliseconds) noexcept;

int32_t systhread_key_create(t_systhread_key* key, void (*destructor)(void*)) noexcept;      // no destructor is taken
int32_t systhread_key_delete(t_systhread_key key) noexcept;
int32_t systhread_setspecific(t_systhread_key key, const void* value) noexcept;
void* systhread_getspecific(t_systhread_key key) noexcept;

// Semaphores by name, shared with other processes of the same user.
int32_t syssem_create(t_syssem* semaphore, const char* name, int32_t flags, int32_t count) noexcept;
int32_t syssem_open(t_syssem* semaphore, const char* name) noexcept;
int32_t syssem_post(t_syssem semaphore) noexcept;
int32_t syssem_wait(t_syssem semaphore) noexcept;
int32_t syssem_trywait(t_syssem semaphore) noexcept;
int32_t syssem_close(t_syssem semaphore) noexcept;

KIV_END
