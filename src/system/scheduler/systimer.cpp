#include "system/scheduler/systimer.h"

#include <sys/timerfd.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cmath>
#include <memory>
#include <utility>

#include "core/base/critical.h"
#include "core/base/waiting_in_line.h"
#include "system/scheduler/late_ticks.h"
#include "system/scheduler/scheduler.h"
#include "system/threads/threads.h"

// ---- clocks ------------------------------------------------------------------------------------------------------------

double raw_time()
{
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

namespace {

// A base is where the raw clock stood when the other one showed 0.
std::atomic<double> elapsed_base = NAN;      // until its first use

CriticalRegion timer_time_region;      // for changing the next two; else a time from before it was set could come after
double timer_base = 0;
std::atomic<double> last_timer_time = 0;

double elapsed_time()
{
    double now = raw_time();
    if (std::isnan(elapsed_base))
        elapsed_base = now;
    return now - elapsed_base;
}

void set_clocks(double time)
{
    Locked lock(timer_time_region);
    double base = raw_time() - time;
    elapsed_base = base;
    timer_base = base;
    last_timer_time = time;
}

}

double timer_time() { return last_timer_time; }
double systimer_gettime() noexcept { return elapsed_time(); }

void systimer_settime(double time) noexcept
{
    if (std::isfinite(time))
        set_clocks(time);
}

// ---- the timer's thread ------------------------------------------------------------------------------------------------

namespace {

// One run of the timer, from a start to the next stop. A thread stops ticking when its run is over.
struct TimerRun {
    ~TimerRun() { close(timer); }

    void arm()
    {
        double wanted = timer_period;
        if (wanted == 0)
            timer_period = wanted = 1;
        if (std::exchange(period, wanted) != wanted)
            set_timer(std::max<int64_t>(int64_t(std::min(wanted, 1e9)), 1));
    }
    void end()
    {
        is_over = true;
        set_timer(1);      // wakes a thread that waits for longer
    }
    void set_timer(int64_t milliseconds) const
    {
        timespec time { milliseconds / 1000, milliseconds % 1000 * 1'000'000 };
        itimerspec periodic { time, time };
        timerfd_settime(timer, 0, &periodic, nullptr);
    }

    int timer = timerfd_create(CLOCK_MONOTONIC, TFD_CLOEXEC);
    double period = 0;
    std::atomic<bool> is_over = false;
};

CriticalRegion timer_region;      // for the next two
std::shared_ptr<TimerRun> current_run;
t_systhread timer_thread;

// A tick is skipped while the run lock is busy, and the main thread takes that again and again, such as for each of the boxes that it
// deletes. Who waits in line gets it in between. Whoever holds it may also be waiting for this thread to end.
void tick_between_others(double time)
{
    constexpr double longest_wait = 10;      // milliseconds
    bool is_in_line = critical_enter_within(nullptr, longest_wait);
    sched_tick(time);
    if (is_in_line)
        critical_exit(nullptr);
}

void call_timer(const TimerRun& run, bool& is_urgent)
{
    bool is_overdriven = is_overdrive_on();
    if (std::exchange(is_urgent, is_overdriven) != is_overdriven)
        systhread_setpriority(systhread_self(), is_overdriven ? 30 : 0);      // the least of the real-time ones
    double time;
    {
        Locked lock(timer_time_region);
        if (run.is_over)
            return;
        last_timer_time = time = raw_time() - timer_base;
    }
    if (is_overdriven)
        tick_between_others(time);
}

void* run_timer(void* given)
{
    std::unique_ptr<std::shared_ptr<TimerRun>> holder(static_cast<std::shared_ptr<TimerRun>*>(given));
    auto& run = **holder;
    bool is_urgent = false;
    uint64_t periods;      // one call, however many have passed
    while (!run.is_over && (read(run.timer, &periods, sizeof periods) > 0 || errno == EINTR)) {
        if (run.is_over)
            break;
        call_timer(run, is_urgent);
        run.arm();
    }
    return nullptr;
}

}

void systimer_start() noexcept
{
    Locked lock(timer_region);
    if (current_run)
        return;
    auto run = std::make_shared<TimerRun>();
    if (run->timer < 0)
        return;
    elapsed_time();
    {
        Locked time_lock(timer_time_region);
        timer_base = raw_time() - last_timer_time;      // goes on where it stopped
    }
    run->arm();
    auto* given = new std::shared_ptr(run);
    if (systhread_create(run_timer, given, 0, 0, 0, &timer_thread) == 0)
        current_run = run;
    else
        delete given;
}

void systimer_stop() noexcept
{
    t_systhread thread;
    {
        Locked lock(timer_region);
        if (!current_run)
            return;
        std::exchange(current_run, nullptr)->end();
        thread = timer_thread;
    }
    systhread_join(thread, nullptr);      // does not wait for itself, when a clock stops the timer
}

void sched_start() noexcept { systimer_start(); }

// ---- the audio engine's ticks ------------------------------------------------------------------------------------------

namespace {

char overdrive = 0;
std::atomic<bool> is_taken_over;

std::atomic_ref<double> engine_time() { return std::atomic_ref(takeover.time); }

void tick_late()
{
    if (is_taken_over && is_overdrive_on())
        sched_tick(engine_time());
}

void tick_for_engine()
{
    double time = engine_time();
    if (!is_overdrive_on() || !std::isfinite(time))
        return;
    if (std::abs(elapsed_time() - time) > 100)
        set_clocks(time);
    if (critical_tryenter(nullptr) != 0)
        return ask_for_late_tick();
    sched_tick(time);
    critical_exit(nullptr);
}

void give_time_to_engine()
{
    double time = last_timer_time;
    set_clocks(time);
    engine_time() = time;
}

void take_time_from_engine()
{
    systimer_settime(engine_time());
    systimer_start();
}

}

t_takeover takeover { tick_for_engine, sched_set_takeover, 0, { { 44.1, 1 / 44.1 }, { 44.1, 1 / 44.1 } }, &scheduler_globals, 0,
    &overdrive };

void sched_set_takeover(int32_t on) noexcept
{
    if (is_taken_over.exchange(on != 0) == (on != 0))
        return;
    if (on)
        start_late_ticks(tick_late);
    else
        stop_late_ticks();
    if (on && is_overdrive_on())
        systimer_stop();
    if (on)
        give_time_to_engine();
    else if (is_overdrive_on())
        take_time_from_engine();
}

bool is_overdrive_on() { return std::atomic_ref(overdrive).load(std::memory_order_relaxed); }

void sched_setoverdrive(bool is_on)
{
    if (is_taken_over && is_on && !is_overdrive_on()) {
        systimer_stop();
        give_time_to_engine();
    } else if (is_taken_over && !is_on && is_overdrive_on())
        take_time_from_engine();
    std::atomic_ref(overdrive).store(is_on);
}
