#include "system/scheduler/scheduler.h"

#include <kiv/box.h>
#include <kiv/classic.h>
#include <kiv/post.h>
#include <kiv/thrown.h>

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/classes/class.h"
#include "core/object/extra.h"
#include "core/object/object_range.h"
#include "system/events/event_context.h"
#include "system/events/waiting_calls.h"
#include "system/midi/midi.h"
#include "system/scheduler/systimer.h"
#include "system/system.h"
#include "system/threads/threads.h"

t_scheduler_globals scheduler_globals;
t_scheduler* main_scheduler;

static std::atomic<int32_t> poll_throttle = 30;
constinit thread_local bool is_in_tick = false;

static constinit thread_local t_scheduler* current_scheduler = nullptr;      // null: the main one

static void drop_all(ClockQueue& queue, const t_scheduler* scheduler = nullptr)
{
    critical_enter(&queue.region);
    auto clocks = queue.take_all(scheduler);
    critical_exit(&queue.region);
    drop_clocks(clocks);
}

// ---- the record ------------------------------------------------------------------------------------------------------

t_scheduler& t_scheduler::runner() { return chaintoglobal ? *main_scheduler : *this; }

t_critical t_scheduler::run_region() { return this == main_scheduler || chaintoglobal ? nullptr : &own_run_region; }

double t_scheduler::current_time()
{
    if (chaintoglobal)
        return main_scheduler->time;
    double now = time;
    if (now == 0 && time.compare_exchange_strong(now, main_scheduler->time))
        now = time;
    return now;
}

static void count(int32_t& counter, int32_t change) { std::atomic_ref(counter) += change; }

t_scheduler* scheduler_new() noexcept
{
    auto* x = kiv::make<t_scheduler>();
    if (x)
        count(scheduler_globals.count, 1);
    return x;
}

void t_scheduler::closed()
{
    if (current_scheduler == this)
        current_scheduler = nullptr;
    drop_all(queue(), this);
    {
        Locked lock(own_queue.region);
        for (size_t i = own_queue.begin_walk(); i-- > 0;)
            if (auto* c = own_queue.polled(i))
                own_queue.remove(c);
        own_queue.end_walk();
    }
    count(scheduler_globals.chained_count, chaintoglobal ? -1 : 0);
    count(scheduler_globals.count, -1);
}

// Moves the clocks that wait along. Only here are two queues locked at once, the main scheduler's last.
static void chain_to_global(t_scheduler* x, kiv::Atoms flag)
{
    bool is_chained = is_on(flag);
    if (is_chained == (x->chaintoglobal != 0) || x == main_scheduler)
        return;
    Locked own(x->own_queue.region);
    Locked global(main_scheduler->own_queue.region);
    auto clocks = x->queue().take_all(x);
    x->chaintoglobal = is_chained;
    count(scheduler_globals.chained_count, is_chained ? 1 : -1);
    for (auto* c : clocks)
        x->queue().insert(c, c->time);
}

t_scheduler* second_scheduler()
{
    if (!scheduler_globals.second)
        scheduler_globals.second = scheduler_new();
    return scheduler_globals.second;
}

// ---- which scheduler -------------------------------------------------------------------------------------------------

t_scheduler* scheduler_get() noexcept { return is_scheduler(current_scheduler) ? current_scheduler : main_scheduler; }

t_scheduler* scheduler_set(t_scheduler* x) noexcept
{
    auto* before = scheduler_get();
    current_scheduler = x;
    return before;
}

static t_scheduler* scheduler_in(const Extra* extra)
{
    if (!extra)
        return nullptr;
    auto* found = extra->scheduler.load();
    return is_scheduler(found) ? static_cast<t_scheduler*>(found) : nullptr;
}

t_scheduler* scheduler_fromobject(void* x) noexcept
{
    auto* extra = extra_of(x);
    if (!extra)
        return main_scheduler;
    if (auto* own = scheduler_in(extra))
        return own;
    auto* patchers = scheduler_in(extra_of(extra->patcher));
    if (!patchers)
        return main_scheduler;
    extra->scheduler = patchers;
    return patchers;
}

void free_own_scheduler(t_object* x)
{
    if (auto* own = scheduler_in(extra_of(x)); own && own->owner == x)
        object_free(own);
}

bool sched_ismultithreaded()
{
    auto& globals = scheduler_globals;
    return is_overdrive_on()
        || std::atomic_ref(globals.count) - 1 - (globals.second != nullptr) != std::atomic_ref(globals.chained_count);
}

// ---- time ------------------------------------------------------------------------------------------------------------

void scheduler_gettime(t_scheduler* x, double* time) noexcept { *time = (x ? x : main_scheduler)->current_time(); }

void scheduler_settime(t_scheduler* x, double time) noexcept
{
    if (!std::isfinite(time))
        return;
    (x ? x : main_scheduler)->time = time;
    if (!x)
        std::atomic_ref(takeover.time) = time;
}

void scheduler_shift(t_scheduler* x, double milliseconds) noexcept
{
    if (!x || !std::isfinite(milliseconds))
        return;
    auto& queue = x->queue();
    Locked lock(queue.region);
    x->time = x->time + milliseconds;
    queue.shift(milliseconds, [x](auto& c) { return c.scheduler == x; });
}

// ---- running clocks --------------------------------------------------------------------------------------------------

namespace {

// A clock that is being called. It is made while the queue is locked; after that the clock itself may go. Until the call is
// over, whoever frees the clock's owner on another thread waits.
class ClockCall : CallInProgress {
public:
    ClockCall(t_scheduler* x, const t_clock* c)
        : CallInProgress(c->argument, c->function)
        , m_scheduler(x)
        , m_outer_owner(x->called_owner.load(std::memory_order_relaxed))
        , m_is_for_object(c->is_for_object)
    {
        x->called_owner.store(c->owner, std::memory_order_relaxed);
    }
    ~ClockCall() { m_scheduler->called_owner.store(m_outer_owner, std::memory_order_release); }
    ClockCall(const ClockCall&) = delete;
    ClockCall& operator=(const ClockCall&) = delete;

    void operator()() const
    {
        if (m_is_for_object && !is_object(m_argument))
            return;
        EventContext context(EVENTCONTEXT_SCHEDULER, m_argument);
        kiv::call_watched([this] { return object_classname(m_argument); }, [this] { m_function(m_argument); });
    }

private:
    t_scheduler* m_scheduler;
    t_object* m_outer_owner;
    bool m_is_for_object;
};

void show_time(t_scheduler* x, double time) { x->time.store(time, std::memory_order_relaxed); }

// A clock whose last call waits for the user tries again a little later, as if it had been set for then.
bool put_off(ClockQueue& queue, t_clock* c)
{
    constexpr double pause = 10;
    if (!call_waits(c->argument, c->function))
        return false;
    double due = queue.first_time() + pause;
    queue.remove(c);
    queue.insert(c, due);
    c->time += pause;
    return true;
}

// Calls the first clock of a queue when `time_seen` answers what is shown as the time meanwhile, and not nothing.
template<class TimeSeen> bool call_first(t_scheduler* x, ClockQueue& queue, std::atomic<double>& shown, TimeSeen time_seen)
{
    std::optional<ClockCall> call;
    {
        Locked lock(queue.region);
        auto* c = queue.first();
        std::optional<double> time = c ? time_seen(queue.first_time(), *c) : std::nullopt;
        if (!time)
            return false;
        if (put_off(queue, c))
            return true;
        shown.store(*time, std::memory_order_relaxed);
        call.emplace(x, c);
        c->rounds = c->time == c->called_for ? c->rounds + (c->called_in != tick_number) : 0;
        c->called_in = tick_number;
        c->called_for = *time;
        x->called_for = c->time;
        queue.remove(c);
    }
    (*call)();
    return true;
}

void call_polled(t_scheduler* x)
{
    auto& queue = x->own_queue;
    if (!queue.has_polled())
        return;
    critical_enter(&queue.region);
    for (size_t i = queue.begin_walk(); i-- > 0;)
        if (auto* c = queue.polled(i); c && !call_waits(c->argument, c->function)) {
            ClockCall call(x, c);
            critical_exit(&queue.region);
            call();
            critical_enter(&queue.region);
        }
    queue.end_walk();
    critical_exit(&queue.region);
}

// A run of a scheduler. While a clock's call waits for the user others come on the same thread, and the time is theirs then.
class Run {
public:
    explicit Run(const t_scheduler* x)
        : m_scheduler(x)
        , m_outer(std::exchange(s_innermost, this))
    {
    }
    ~Run()
    {
        s_innermost = m_outer;
        for (auto* run = m_outer; run; run = run->m_outer)
            run->m_is_overtaken |= run->m_scheduler == m_scheduler;
    }
    Run(const Run&) = delete;
    Run& operator=(const Run&) = delete;

    bool is_overtaken() const { return m_is_overtaken; }

private:
    const t_scheduler* m_scheduler;
    Run* m_outer;
    bool m_is_overtaken = false;
    static inline constinit thread_local Run* s_innermost = nullptr;
};

constexpr double longest_hold_up = 1000;      // a longer one is a pause, for which nobody makes up

void count_pause(t_scheduler* x, double from, double until)
{
    if (until - from > longest_hold_up)
        x->pauses += until - from;
}

bool drop_when_stopped(t_scheduler* x)
{
    if (!is_scheduler_stopped) [[likely]]
        return false;
    drop_all(x->own_queue);
    return true;
}

// A clock that is only a little late does not know it, so chains of delays keep their time.
bool is_on_time(double now, double due) { return now - due < scheduler_slop.load(std::memory_order_relaxed); }

// The main scheduler's tick: all clocks that were due when it began. When they take long, or are more than 30 beside those that were held up,
// it makes a pause, in which others get their turn, and goes on.
struct {
    double now = 0;                      // when it began: others come while a clock's call waits for the user
    double work = 0, last_work = 0;      // what its calls take, and those of the one before
    double lag = 0;
    bool is_over = true;
    bool is_in_loop = false;      // that lasts no time

    void begin(t_scheduler* x, double time)
    {
        bool is_pause = time - now > longest_hold_up;      // then clocks see the present, and sequencers go on where they were
        double worked = std::exchange(work, 0);
        if (!std::exchange(is_in_loop, false) || is_pause) {      // who waits for a loop isn't late
            m_known = is_pause ? time : std::min(now + std::min(worked, last_work), time);
            m_last = now;
            last_work = worked;
            m_moment = -1;
        } else if (now - m_last < longest_hold_up) {
            constexpr double longest_gap = 5;      // between the ticks of a loop that ends: a longer one is a hold-up
            m_moment_began += std::max(0., time - now - worked - longest_gap);
        }
        now = time;
        m_rounds = 0;
        constexpr double longest_lag = 100;      // when it goes on growing there is too much work, and music gives way
        double last_lag = std::exchange(lag, is_pause ? 0 : m_known - x->own_queue.first_time());
        if (last_lag > longest_lag && lag > last_lag)
            x->pauses += lag;
    }
    // A clock that was due while no tick could come, or while one call took long, sees its own time: whatever counts on from there catches up.
    // It is late when ticks take long again and again, or when it was set for a time that had passed. A loop that lasts no time can't catch up:
    // unless it ends soon, it goes on in the present, whether a clock comes again and again or each round has another one.
    double time_for(double due, const t_clock& c)
    {
        if (c.time > m_moment) {
            m_moment = c.time;
            m_moment_began = now;
            m_rounds = 0;
        }
        m_rounds += c.is_at_once;
        bool comes_again = c.time == c.called_for, has_many_rounds = m_rounds > 100 && work > 0;      // and has made a pause
        is_in_loop = comes_again || has_many_rounds;
        bool is_endless = c.is_at_once && (has_many_rounds || (comes_again && c.rounds > 1));
        constexpr int32_t longest_loop = 28;      // in ticks; from then on it stays in the present, and holds up nobody
        constexpr double longest_wait = 50;       // for a loop that ends: on a busy machine its ticks come slowly
        bool is_soon_over = has_many_rounds ? c.time >= m_moment && is_on_time(now, m_moment_began)
                                            : c.rounds <= longest_loop && now - m_moment_began < longest_wait;
        bool is_in_time = is_endless ? is_soon_over : is_on_time(due >= m_last ? m_known : now, due);
        return is_in_time ? c.time : now;
    }

private:
    double m_moment = -1;           // the latest time that a clock was set for
    double m_moment_began = 0;      // when the first of that time was called
    int32_t m_rounds = 0;           // how many were called since that others, or they themselves, had set for at once
    double m_last = 0;              // when the one before began
    double m_known = 0;             // up to when clocks learn that they are late
} tick;

// What began with a delay while no tick could run counts from when the first of it did. When a clock of these is late even so, all of them
// come as much later: a song that takes long to open begins when it is there. A clock that the last tick called goes on instead, such as that
// of a box which draws each time.
void begin_with_tick(t_scheduler* x, double time)
{
    auto begins = [tick = tick_number++](auto& c) { return c.begins_after == tick; };
    double passed = time - x->time, began = std::clamp(first_begin.exchange(0) - x->time, 0., std::max(passed, 0.));
    if (passed < scheduler_slop)
        return;
    Locked lock(x->own_queue.region);
    x->own_queue.shift(std::max(began, time - x->own_queue.first_time_of(begins)), begins);
}

constexpr double longest_work = 25;      // of a tick: then it makes a pause

}

bool call_due_clock(t_scheduler* x, ClockQueue& queue, double now, std::atomic<double>& shown)
{
    return call_first(x, queue, shown, [now](double due, auto&) { return due <= now ? std::optional(due) : std::nullopt; });
}

void scheduler_stop()
{
    is_scheduler_stopped = true;
    drop_all(main_scheduler->own_queue);
}

void sched_tick(double until)
{
    auto* x = main_scheduler;
    if (drop_when_stopped(x))
        return;
    mark_scheduler_thread();
    if (critical_tryenter(nullptr) != 0)
        return;
    list_this_thread();
    Busy calling(this_thread.contexts);      // what a clock calls is not reclaimed once the clock has left its queue
    Run run(x);
    double begin = raw_time(), work = 0;
    begin_with_tick(x, until);
    if (tick.is_over || x->own_queue.first_time() > tick.now || until - tick.now > longest_hold_up) {
        count_pause(x, tick.now, until);
        tick.begin(x, until);
    }
    auto& now = tick.now;
    show_time(x, now);
    evnum_incr();
    is_in_tick = true;
    is_held_up = false;
    call_polled(x);
    bool had_any = true;
    for (int32_t calls = poll_throttle; had_any && calls > 0 && work < longest_work; work = raw_time() - begin) {
        calls -= is_on_time(until, x->own_queue.first_time());
        show_time(x, now);
        had_any = deliver_midi_packet(now);
        if (had_any && raw_time() - begin > longest_work)
            continue;      // what a document has begun that was opened comes later
        show_time(x, now);
        had_any |= x->own_queue.first_time() <= now && call_first(x, x->own_queue, x->time, [](double due, auto& c) {
            return due <= tick.now ? std::optional(tick.time_for(due, c)) : std::nullopt;
        });
    }
    tick.is_over = !had_any || tick.is_in_loop;
    tick.work += work;
    show_time(x, std::max(now, until));      // others may have come meanwhile
    is_in_tick = false;
    is_held_up = true;
    critical_exit(nullptr);
}

void scheduler_run(t_scheduler* x, double until) noexcept
{
    if (!is_scheduler(x) || !std::isfinite(until) || drop_when_stopped(x))
        return;
    mark_scheduler_thread();
    auto run_region = x->run_region();
    if (critical_tryenter(run_region) != 0)
        return;
    list_this_thread();
    Busy calling(this_thread.contexts);      // this keeps the scheduler, too, when one of its clocks frees it
    Run run(x);
    evnum_incr();
    count_pause(x, x->time, until);
    auto* outer = scheduler_set(x);
    call_polled(x);
    for (int32_t i = poll_throttle; i > 0; --i) {
        bool had_clock = call_first(x, x->own_queue, x->time, [x, until](double due, auto& c) -> std::optional<double> {
            if (!(c.time <= until))
                return std::nullopt;
            return is_on_time(x->time, due) ? c.time : until;
        });
        if (!had_clock)
            break;
    }
    if (!run.is_overtaken())
        show_time(x, until);      // which may be an earlier one, as when a timeline goes round
    scheduler_set(outer);
    critical_exit(run_region);
}

// Only for the main scheduler: the others are run by whoever frees their objects, too.
void wait_for_clocks_of(t_object* owner)
{
    if (main_scheduler->called_owner.load(std::memory_order_acquire) == owner)
        Locked waiting(nullptr);
}

int32_t sched_isinpoll() noexcept { return sched_ismultithreaded() ? systhread_istimerthread() : is_in_tick; }

int32_t isr() noexcept { return systhread_istimerthread(); }

int32_t isr_set(int32_t) noexcept
{
    post("isr_set: not supported!");
    return 0;
}

int32_t inisr_set(int32_t) noexcept
{
    post("inisr_set: not supported!");
    return 0;
}

void sched_setpollthrottle(int32_t value, int32_t* old_value) noexcept
{
    *old_value = poll_throttle;
    if (value != -1)
        poll_throttle = value;
}

// ---- event numbers -----------------------------------------------------------------------------------------------------

static std::atomic<int32_t> main_event_number = 0;
static std::atomic<int32_t> other_event_number = 100000;

static std::atomic<int32_t>& event_number() { return on_main_thread() ? main_event_number : other_event_number; }

int32_t evnum_get() noexcept { return event_number().load(std::memory_order_relaxed); }

void evnum_incr() noexcept
{
    event_number().fetch_add(1, std::memory_order_relaxed);
    __atomic_store_n(&sym::empty->thing, nullptr, __ATOMIC_RELAXED);
}

// ---- what the user can look at -------------------------------------------------------------------------------------------

void sched_dumpqueue()
{
    auto& queue = main_scheduler->own_queue;
    std::vector<ClockQueue::Times> times;
    {
        Locked lock(queue.region);
        times = queue.times();
    }
    post("time %.4f", main_scheduler->time.load());
    for (size_t i = 0; i < times.size(); ++i)
        post("%3ld: t %8.2f %8.2f %5ld", long(i + 1), times[i].due, times[i].seen, 0L);
}

// ---- start -------------------------------------------------------------------------------------------------------------

void scheduler_init()
{
    set_up_clocks();
    auto* c = kiv::Class<t_scheduler>("scheduler", sym::nobox)
                  .attribute<&t_scheduler::owner>("owner", ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOSET)
                  .attribute<&t_scheduler::chaintoglobal, chain_to_global>("chaintoglobal")
                  .get();
    static_cast<Class*>(c)->is_kept_for_senders = true;      // it may be running
    scheduler_globals.scheduler_class = c;
    scheduler_globals.key = sym::hash_S;
    main_scheduler = scheduler_new();
    set_core_hooks();
}
