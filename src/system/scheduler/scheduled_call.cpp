// One call of a function at a time, or after a delay. The clock belongs to the object that is called.
#include <cmath>

#include "core/base/thread_state.h"
#include "system/events/stored_call.h"
#include "system/scheduler/clock.h"
#include "system/scheduler/scheduler.h"

namespace {

enum class Thread { SCHEDULER, MAIN };

struct ScheduledCall : StoredCall {
    t_clock* clock;
    Thread thread;
};

void drop_scheduled(void* argument)
{
    auto* call = static_cast<ScheduledCall*>(argument);
    object_free(call->clock);
    sysmem_freeptr(call);
}

void call_scheduled(void* argument)
{
    auto* call = static_cast<ScheduledCall*>(argument);
    WorkingFor work(call->asker);
    if (call->thread == Thread::MAIN && !on_main_thread())
        defer_low(call->x, call->function, call->selector, call->argc, call->argv);
    else
        call->call();
    drop_scheduled(call);
}

void schedule_call(
    void* x, t_gimme_function function, double delay, Thread thread, t_symbol* selector, int32_t argc, const t_atom* argv)
{
    auto* call = store_call<ScheduledCall>(x, function, selector, argc, argv);
    if (!call)
        return;
    auto* scheduler = scheduler_fromobject(x);
    call->thread = thread;
    call->clock = clock_new_withscheduler(call, call_scheduled, scheduler);
    if (!call->clock) {
        sysmem_freeptr(call);
        return;
    }
    call->clock->drop = drop_scheduled;
    clock_setowner(call->clock, x);
    clock_fdelay(call->clock, std::isnan(delay) ? 0 : delay);
}

double delay_until(double time) { return std::max(0.0, time - clock_gettime()); }

}

void schedule(void* x, t_gimme_function function, int32_t time, t_symbol* s, int32_t argc, const t_atom* argv) noexcept
{
    schedule_call(x, function, delay_until(time), Thread::SCHEDULER, s, argc, argv);
}

void schedulef(void* x, t_gimme_function function, double time, t_symbol* s, int32_t argc, const t_atom* argv) noexcept
{
    schedule_call(x, function, delay_until(time), Thread::SCHEDULER, s, argc, argv);
}

void schedule_delay(
    void* x, t_gimme_function function, int32_t milliseconds, t_symbol* s, int32_t argc, const t_atom* argv) noexcept
{
    schedule_call(x, function, std::max(milliseconds, 0), Thread::SCHEDULER, s, argc, argv);
}

void schedule_fdelay(
    void* x, t_gimme_function function, double milliseconds, t_symbol* s, int32_t argc, const t_atom* argv) noexcept
{
    schedule_call(x, function, milliseconds, Thread::SCHEDULER, s, argc, argv);
}

void schedule_defer(
    void* x, t_gimme_function function, int32_t milliseconds, t_symbol* s, int32_t argc, const t_atom* argv) noexcept
{
    schedule_call(x, function, std::max(milliseconds, 0), Thread::MAIN, s, argc, argv);
}

void schedule_fdefer(
    void* x, t_gimme_function function, double milliseconds, t_symbol* s, int32_t argc, const t_atom* argv) noexcept
{
    schedule_call(x, function, milliseconds, Thread::MAIN, s, argc, argv);
}
