// Schedulers and their ticks. The main scheduler's run lock is the global region, so nothing fires while somebody holds
// that. A clock's function runs with the run lock held and without the lock of the queue: it may set and free what it likes,
// even the scheduler.
#pragma once

#include <kiv/scheduler.h>

#include <utility>

#include "core/classes/class.h"
#include "core/object/object_range.h"
#include "system/scheduler/clock.h"

struct t_scheduler : t_object {
    void closed();

    t_scheduler& runner();      // whose time and queue it uses: with chaintoglobal the main scheduler's
    ClockQueue& queue() { return runner().own_queue; }
    t_critical run_region();
    double current_time();      // begins to count where the main scheduler is

    t_object* owner;
    int32_t chaintoglobal;
    std::atomic<double> time;
    std::atomic<double> pauses;               // what sequencers don't make up for, in all
    std::atomic<t_object*> called_owner;      // whose clock is being called
    std::atomic<double> called_for;           // the time that this clock was set for

    ClockQueue own_queue;
    CriticalRegion own_run_region { LockRank::PRIVATE_RUN };
};

extern t_scheduler_globals scheduler_globals;

// False for a freed scheduler, also when another object has taken its place.
inline bool is_scheduler(const t_object* x) { return is_object(x) && class_of(x) == scheduler_globals.scheduler_class; }

extern t_scheduler* main_scheduler;
t_scheduler* second_scheduler();      // made at the first call

inline std::atomic<bool> is_scheduler_stopped = false;      // by the user, with Ctrl and the period: clocks are dropped
void scheduler_stop();
inline std::atomic<bool> is_scheduler_suspended = false;      // the application is not the active one
inline std::atomic<double> scheduler_slop = 25;               // a clock that is less late than this sees its own time

void sched_tick(double now);
inline std::atomic<uint32_t> tick_number = 1;      // of the newest; one that goes on after a pause has another
inline std::atomic<double> first_begin = 0;        // when a clock was first set for a delay since the last tick; 0: none was
extern constinit thread_local bool is_in_tick;
// Whether a tick is held up by what this thread does. Clocks hold up none while they are called, unless one opens a document.
inline constinit thread_local bool is_held_up = true;

// A scope in which a document is opened or starts.
class HoldUp {
public:
    HoldUp()
        : m_was_held_up(std::exchange(is_held_up, true))
    {
    }
    ~HoldUp() { is_held_up = m_was_held_up; }
    HoldUp(const HoldUp&) = delete;
    HoldUp& operator=(const HoldUp&) = delete;

private:
    bool m_was_held_up;
};

// For queues that keep a time of their own: calls the first clock, when it is due, and shows its time meanwhile. The
// scheduler's run lock must be held.
bool call_due_clock(t_scheduler* x, ClockQueue& queue, double now, std::atomic<double>& shown);
void sched_dumpqueue();

// Whether messages may run on several threads at once.
bool sched_ismultithreaded();

// Waits until the main scheduler, on another thread, is in no call of the object's clocks.
void wait_for_clocks_of(t_object* owner);

void free_own_scheduler(t_object* owner);
