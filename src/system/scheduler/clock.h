// The record behind a clock.
#pragma once

#include <kiv/clock.h>
#include <kiv/object.h>

#include "system/events/owned.h"
#include "system/scheduler/clock_queue.h"

struct t_clock : t_object {
    t_clock(void* argument, void (*function)(void* argument), t_scheduler* scheduler);
    void closed();

    void* argument;
    void (*function)(void* argument);
    void (*drop)(void* argument) = nullptr;      // for a one-shot clock: called when its call will never come
    t_scheduler* scheduler;
    bool is_for_object;      // the argument was an object when the clock was made

    std::atomic<ClockQueue*> queue = nullptr;      // the queue that the clock waits in
    size_t place;                                  // the index in that queue
    bool is_polled;
    double time;                 // what the scheduler shows while the function runs
    double called_for = 0;       // the time that it saw when it was last called
    int32_t rounds = 0;          // how many ticks have called it for that time, but the first
    bool is_at_once;             // it was set while a clock of this time, or of a later one, was called
    uint32_t called_in = 0;      // the number of the tick
    uint32_t begins_after;       // the tick after which it was set for a delay while no other could come, or 0

    t_object* owner = nullptr;
    Owned<t_clock> owned;
    std::atomic<bool> is_silent = false;      // its owner was freed: it can't be set any more
};

// Sets a clock at a time, or for `offset` later than it will then see. A time that is no number means never.
void clock_enqueue(t_clock* c, double time, double offset, bool is_delay = false);
void clock_enter(ClockQueue& queue, t_clock* c, double time);      // for a queue that is no scheduler's
bool clock_take_out(t_clock* c);                                   // whether it was waiting
void clock_setowner(t_clock* c, void* owner);

void unset_clocks(t_object* owner);
void drop_clocks(const std::vector<t_clock*>& clocks);      // for clocks that were taken out for good

void set_up_clocks();
