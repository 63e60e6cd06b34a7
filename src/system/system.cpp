#include "system/system.h"

#include <kiv/outlet.h>

#include "core/base/debug.h"
#include "core/hooks.h"
#include "system/events/event_service.h"
#include "system/events/later.h"
#include "system/events/main_queue.h"
#include "system/scheduler/scheduler.h"
#include "system/scheduler/systimer.h"

static int32_t sched_disablequeue(int32_t is_disabled)
{
    return std::atomic_ref(scheduler_globals.queue_disabled).exchange(is_disabled);
}

// ---- while the application is not the active one -------------------------------------------------------------------------

static t_outlet* suspend_outlet;      // gets 0 on suspending and 1 on resuming; may be null

template<bool is_active> static void send_activity()
{
    if (suspend_outlet)
        outlet_int(suspend_outlet, is_active);
}

static void set_suspended(bool is_suspended, const char* name)
{
    if (is_debugging)
        post("%s", name);
    is_scheduler_suspended = is_suspended;
    is_suspended ? later<send_activity<false>>() : later<send_activity<true>>();
}

void sched_suspend() noexcept { set_suspended(true, "sched_suspend"); }
void sched_resume() noexcept { set_suspended(false, "sched_resume"); }

// ---- start and stop ------------------------------------------------------------------------------------------------------

template<class T> static void bind(const char* name, T* thing) { gensym(name)->thing = reinterpret_cast<t_object*>(thing); }

void set_core_hooks()
{
    hooks.run_lock = [](t_object* x) { return scheduler_fromobject(x)->run_region(); };
    hooks.unset_clocks = unset_clocks;
    hooks.unset_queue_elements = unset_queue_elements;
    hooks.free_own_scheduler = free_own_scheduler;
    hooks.is_multithreaded = sched_ismultithreaded;
    hooks.call_later = [](t_object* x, t_method function, t_symbol* s, int32_t argc, t_atom* argv) {
        defer_low(x, reinterpret_cast<t_gimme_function>(function), s, argc, argv);
    };
    hooks.call_in_order = [](t_object* x, t_method function, t_symbol* s, int32_t argc, t_atom* argv) {
        defer_inorder(x, reinterpret_cast<t_gimme_function>(function), s, argc, argv);
    };
    watch_posts();
}

void sched_init()
{
    set_up_queues();
    bind("##suspend##", &suspend_outlet);
    bind("##_initialenable_##", reinterpret_cast<void*>(1));
    bind("sched_start", sched_start);
    bind("__takeover", &takeover);
    bind("sched_disablequeue", sched_disablequeue);
}

void sched_stop()
{
    systimer_stop();
    system_hooks.stop_midi();
}
