// Schedulers call clocks (clock.h) when their time has come. All times are in milliseconds. The main scheduler runs on
// the main thread; with overdrive on it runs on the system timer's thread, or on the audio engine's once that has taken
// over. While its run lock, the global region, is held elsewhere, nothing fires.
#pragma once

#include <kiv/api.h>

typedef struct t_scheduler_globals {
    t_word reserved;
    int32_t queue_disabled;
    t_class* scheduler_class;
    t_scheduler* second;      // runs on the main thread whatever overdrive says; null until it is needed
    int32_t count;
    int32_t chained_count;      // of these, how many keep their clocks in the main scheduler's queue
    t_symbol* key;              // "#S": under it an object's extra data hold its scheduler
} t_scheduler_globals;

// How the audio engine drives the main scheduler from its own thread: the thing of the symbol "__takeover". The engine
// writes `time`, then calls `tick`, which does nothing while overdrive is off.
typedef struct t_takeover {
    void (*tick)(void);
    void (*set_takeover)(int32_t on);
    double time;
    double rates[2][2];      // samples in a millisecond and the inverse, twice: the engine's own
    t_scheduler_globals* globals;
    int32_t reserved;
    const char* overdrive;      // points to a byte that is not 0 while overdrive is on
} t_takeover;

KIV_BEGIN

// Free a scheduler with object_free. Null stands for the main one in scheduler_set, _gettime and _settime.
t_scheduler* scheduler_new(void) noexcept;
t_scheduler* scheduler_fromobject(void* x) noexcept;      // its own, else its patcher's, else the main one
t_scheduler* scheduler_get(void) noexcept;                // the calling thread's current one
t_scheduler* scheduler_set(t_scheduler* x) noexcept;      // answers the one before

void scheduler_run(t_scheduler* x, double until) noexcept;      // at most 30 clocks, unless the throttle was changed
void scheduler_gettime(t_scheduler* x, double* time) noexcept;
void scheduler_settime(t_scheduler* x, double time) noexcept;
void scheduler_shift(t_scheduler* x, double milliseconds) noexcept;      // moves its time and its clocks alike

// How many clocks a tick, and how many queue elements (queue.h) a pass runs at most. -1 only asks.
void sched_setpollthrottle(int32_t value, int32_t* old_value) noexcept;
void sched_setqueuethrottle(int32_t value, int32_t* old_value) noexcept;

// The event service: runs what waits for the main thread, and the clocks while overdrive is off. The program calls it all
// the time; code that keeps the main thread busy for long may call it too.
void milf_idle(void) noexcept;

void sched_suspend(void) noexcept;      // the application is no longer the active one: changes no timing
void sched_resume(void) noexcept;
int32_t sched_isinqueue(void) noexcept;      // 1 within a queue element's function
int32_t sched_isinpoll(void) noexcept;       // 1 within a scheduler's tick
int32_t isr(void) noexcept;                  // 1 on a thread other than the main one that runs a scheduler
int32_t isr_set(int32_t flag) noexcept;      // isr_set and inisr_set only post that they are not supported
int32_t inisr_set(int32_t flag) noexcept;

// The system timer. Its time may be set by anybody, so it can jump.
double systimer_gettime(void) noexcept;
void systimer_settime(double time) noexcept;
void systimer_start(void) noexcept;
void systimer_stop(void) noexcept;
void sched_start(void) noexcept;      // starts the system timer, once
void sched_set_takeover(int32_t on) noexcept;

KIV_END
