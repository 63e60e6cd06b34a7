#include "system/scheduler/clock.h"

#include <kiv/box.h>
#include <kiv/classic.h>

#include <cmath>

#include "core/base/number.h"
#include "core/classes/class.h"
#include "core/object/extra.h"
#include "core/object/object_range.h"
#include "system/scheduler/scheduler.h"
#include "system/scheduler/systimer.h"
#include "system/time/transport.h"

static CriticalRegion& owners_region =
    *new CriticalRegion(LockRank::CLOCK_OWNERS);      // for the lists of clocks that objects own

static bool is_clock(const t_clock* c) { return is_object(c) && class_of(c) == kiv::class_of<t_clock>; }

// ---- waiting -------------------------------------------------------------------------------------------------------------

static ClockQueue& queue_for(const t_clock* c)
{
    return is_scheduler(c->scheduler) ? c->scheduler->queue() : main_scheduler->own_queue;
}

static double time_for(const t_clock* c)
{
    return is_scheduler(c->scheduler) ? c->scheduler->current_time() : main_scheduler->current_time();
}

bool clock_take_out(t_clock* c)
{
    while (auto* queue = c->queue.load()) {
        Locked lock(queue->region);
        if (c->queue == queue) {
            queue->remove(c);
            return true;
        }
    }
    return false;
}

// Whoever frees the owner marks the clock first and takes it out then, so one of the two sees the other.
static void leave_when_silent(t_clock* c)
{
    if (c->is_silent && clock_take_out(c))
        drop_clocks({ c });
}

void clock_enqueue(t_clock* c, double time, double offset, bool is_delay)
{
    if (!is_clock(c))
        return;
    double due = time + offset;
    bool is_waiting = false;
    while (!is_waiting) {
        auto& queue = queue_for(c);
        if (std::isnan(due) || (c->queue && c->queue != &queue))
            clock_take_out(c);
        if (std::isnan(due))
            return;
        Locked lock(queue.region);
        if (&queue_for(c) != &queue)      // the scheduler has just been chained or unchained
            continue;
        if (c->queue == &queue)
            queue.remove(c);
        is_waiting = queue.insert(c, due);
        if (is_waiting) {
            c->time = time;
            c->is_at_once = is_in_tick && time <= main_scheduler->called_for;
            c->begins_after = is_delay && c->called_in != tick_number && is_held_up ? tick_number.load() : 0;
            if (double none = 0; c->begins_after != 0 && !is_in_tick)
                first_begin.compare_exchange_strong(none, timer_time());
        }
    }
    leave_when_silent(c);
}

void clock_set(t_clock* c, int32_t time) noexcept { clock_enqueue(c, time, 0); }
void clock_fset(t_clock* c, double time) noexcept { clock_enqueue(c, time, 0); }
void clock_fset2(t_clock* c, double time, double offset) noexcept { clock_enqueue(c, time, offset); }

void clock_fdelay2(t_clock* c, double milliseconds, double offset) noexcept
{
    if (is_clock(c))
        clock_enqueue(c, time_for(c) + milliseconds, offset, true);
}

void clock_delay(t_clock* c, int32_t milliseconds) noexcept { clock_fdelay2(c, std::max(milliseconds, 0), 0); }
void clock_fdelay(t_clock* c, double milliseconds) noexcept { clock_fdelay2(c, milliseconds, 0); }

void clock_xset(t_clock* c, int32_t time) noexcept { clock_set(c, time); }
void clock_xdelay(t_clock* c, int32_t milliseconds) noexcept { clock_delay(c, milliseconds); }
void clock_xunset(t_clock* c) noexcept { clock_unset(c); }

void clock_unset(t_clock* c) noexcept
{
    if (is_clock(c))
        clock_take_out(c);
}

void clock_enter(ClockQueue& queue, t_clock* c, double time)
{
    if (!is_clock(c))
        return;
    for (bool is_waiting = false; !is_waiting;) {
        clock_take_out(c);
        if (std::isnan(time))
            return;
        Locked lock(queue.region);
        is_waiting = queue.insert(c, time);
        if (is_waiting)
            c->time = time;
    }
    leave_when_silent(c);
}

void clock_everytime_set(t_clock* c) noexcept
{
    if (!is_clock(c))
        return;
    auto& queue = is_scheduler(c->scheduler) ? c->scheduler->own_queue : main_scheduler->own_queue;
    for (bool is_waiting = false; !is_waiting;) {
        clock_take_out(c);
        Locked lock(queue.region);
        is_waiting = queue.insert_polled(c);
    }
    leave_when_silent(c);
}

double clock_gettime() noexcept { return static_cast<t_scheduler*>(scheduler_get())->current_time(); }
void clock_getftime(double* time) noexcept { *time = clock_gettime(); }
int32_t gettime() noexcept { return to_int(clock_gettime()); }
int32_t getschedtime() noexcept { return gettime(); }

// External time and the lockout are not supported: these functions answer 0.
int32_t getexttime() noexcept { return 0; }
int32_t clock_getextfmt() noexcept { return 0; }
int32_t lockout_set(int32_t) noexcept { return 0; }

// ---- making and freeing --------------------------------------------------------------------------------------------------

t_clock::t_clock(void* argument, void (*function)(void*), t_scheduler* scheduler)
    : argument(argument)
    , function(function)
    , scheduler(scheduler)
    , is_for_object(is_object(argument))
{
}

t_clock* clock_new(void* x, void (*function)(void*)) noexcept
{
    return clock_new_withscheduler(x, function, scheduler_fromobject(x));
}

t_clock* clock_new_withscheduler(void* x, void (*function)(void*), t_scheduler* scheduler) noexcept
{
    auto* c = kiv::make<t_clock>(x, function, scheduler);
    if (c && object_range.contains(x))
        clock_setowner(c, x);
    return c;
}

void clock_setowner(t_clock* c, void* owner)
{
    auto* extra = make_extra(owner);
    Locked lock(owners_region);
    c->owned.leave();
    c->owner = static_cast<t_object*>(owner);
    c->is_silent = extra ? extra->flags & Extra::DYING : is_gone(owner);
    if (!extra || c->is_silent)
        return;
    c->owned.enter(extra->clocks, c);
    extra->flags |= Extra::OWNS_CLOCKS;
}

void t_clock::closed()
{
    is_silent = true;
    clock_take_out(this);
    Locked lock(owners_region);
    owned.leave();
}

void drop_clocks(const std::vector<t_clock*>& clocks)
{
    for (auto* c : clocks)
        if (c->drop)
            c->drop(c->argument);
}

void unset_clocks(t_object* owner)
{
    std::vector<t_clock*> taken;
    {
        Locked lock(owners_region);
        auto* extra = extra_of(owner);
        while (auto* c = extra->clocks) {
            c->owned.leave();
            c->is_silent = true;
            if (clock_take_out(c) && c->drop)
                taken.push_back(c);
        }
    }
    drop_clocks(taken);
    unset_events(owner);
    wait_for_clocks_of(owner);
}

void set_up_clocks()
{
    auto* c = kiv::Class<t_clock>("clock", sym::nobox).get();
    static_cast<Class*>(c)->is_old_style = true;
    gensym("clock_setowner")->thing = reinterpret_cast<t_object*>(clock_setowner);
}
