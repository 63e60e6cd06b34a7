#include "system/scheduler/late_ticks.h"

#include <atomic>

#include "core/base/critical.h"
#include "core/base/waiting_in_line.h"

namespace {

constinit std::atomic<uint32_t> news = 0;      // changes with each wish and each end
constinit std::atomic<uint32_t> current_run = 0;
void (*tick_now)();      // is there before the thread
CriticalRegion region;
t_systhread thread = 0;      // changes within the region

void tick_in_line()
{
    constexpr double longest_wait = 10;      // milliseconds: whoever holds the lock may be waiting for this thread to end
    if (!critical_enter_within(nullptr, longest_wait))
        return;
    tick_now();
    critical_exit(nullptr);
}

void* run(void* number)
{
    constexpr int32_t real_time = 30;      // the timer's
    systhread_setpriority(systhread_self(), real_time);
    auto is_over = [=] { return current_run != uint32_t(reinterpret_cast<uintptr_t>(number)); };
    for (uint32_t seen = news; !is_over();) {
        news.wait(seen);
        seen = news;      // whoever asks during a tick gets another
        if (!is_over())
            tick_in_line();
    }
    return nullptr;
}

}

void start_late_ticks(void (*tick)())
{
    Locked lock(region);
    tick_now = tick;
    auto number = ++current_run;
    systhread_create(run, reinterpret_cast<void*>(uintptr_t(number)), 0, 0, 0, &thread);
}

void stop_late_ticks()
{
    ++current_run;
    ++news;
    news.notify_all();
    t_systhread ending;
    {
        Locked lock(region);
        ending = thread;
    }
    systhread_join(ending, nullptr);
}

void ask_for_late_tick()
{
    ++news;
    news.notify_all();
}
