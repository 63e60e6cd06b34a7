#include "system/events/event_service.h"

#include <cmath>
#include <utility>

#include "core/base/collector.h"
#include "core/base/memory.h"
#include "core/base/post.h"
#include "core/base/thread_state.h"
#include "core/hooks.h"
#include "core/messages/message_stack.h"
#include "system/events/main_queue.h"
#include "system/scheduler/scheduler.h"
#include "system/scheduler/systimer.h"
#include "system/system.h"

uint32_t event_pass;

// ---- posted lines ------------------------------------------------------------------------------------------------------

static constexpr double post_interval = 200;

static PostReader* post_reader;
static std::atomic<bool> has_posts = false;

void set_post_reader(PostReader* reader) { post_reader = reader; }

static void show_posts()
{
    static double last_time = -INFINITY;
    if (!post_reader || !has_posts || raw_time() - last_time < post_interval)
        return;
    has_posts = false;
    if (drain_posts(*post_reader))
        has_posts = true;
    last_time = raw_time();
}

void watch_posts()
{
    hooks.lines_posted = [] { has_posts = true; };
}

// ---- the service -------------------------------------------------------------------------------------------------------

// The second scheduler's clocks are called on the main thread, whatever drives the main scheduler.
static void run_second_scheduler()
{
    auto* x = scheduler_globals.second;
    if (x && std::isinf(x->own_queue.first_time()))
        scheduler_settime(x, main_scheduler->time);
    else if (x)
        scheduler_run(x, main_scheduler->time);
}

void milf_idle() noexcept
{
    if (!on_main_thread() || std::exchange(is_in_service, true))
        return;
    ++event_pass;
    if (!is_message_held())
        sched_servicequeue();
    sysqelem_service();
    show_posts();
    sysmem_pool_idle();
    object_collect();
    run_second_scheduler();
    if (!is_overdrive_on() && !is_message_held())
        sched_tick(timer_time());
    is_in_service = false;
}
