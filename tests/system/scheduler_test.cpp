// Schedulers and clocks, driven with invented times.
#include <gtest/gtest.h>
#include <kiv/box.h>
#include <kiv/classic.h>
#include <kiv/clock.h>
#include <kiv/linklist.h>

#include <atomic>
#include <cmath>
#include <functional>
#include <limits>
#include <map>
#include <semaphore>
#include <string>
#include <thread>

#include "core/atoms/known_symbols.h"
#include "core/base/collector.h"
#include "core/base/critical.h"
#include "patcher/model/edit.h"
#include "support/support.h"
#include "system/scheduler/scheduler.h"
#include "system/scheduler/systimer.h"

namespace {

constexpr double infinity = std::numeric_limits<double>::infinity();

std::string heard;

// A box with a clock that does what the test says.
class Timed : public kiv::Object {
public:
    static Timed* create() { return kiv::make<Timed>(); }
    explicit Timed(const char* name = "", std::function<void()> action = {})
        : name(name)
        , action(std::move(action))
    {
    }

    void tick()
    {
        heard += name + " ";
        if (action)
            action();
    }
    std::string name;
    std::function<void()> action;
    kiv::Clock clock { this, kiv::method<&Timed::tick> };
};

class Schedulers : public testing::Test {
protected:
    Schedulers()
    {
        start_core();
        if (!kiv::class_of<Timed>)
            kiv::Class<Timed>("test.timed").on<&Timed::tick>("loadbang");
        posted();
        heard.clear();
        sched_tick(now = clock_gettime() + 10000);
    }
    std::string tick_at(double time)
    {
        heard.clear();
        sched_tick(now + time);
        return heard;
    }
    double now;
};

TEST_F(Schedulers, CallClocksInTheOrderOfTheirTimes)
{
    auto *a = kiv::make<Timed>("a"), *b = kiv::make<Timed>("b"), *c = kiv::make<Timed>("c"), *d = kiv::make<Timed>("d");
    for (auto* x : { a, b, c })
        x->clock.delay(5);
    d->clock.delay(3);
    a->clock.delay(5);      // goes behind the others
    EXPECT_EQ("", tick_at(2.9));
    EXPECT_EQ("d b c a ", tick_at(5));
    EXPECT_EQ("", tick_at(100));

    b->clock.delay(1);
    b->clock.unset();
    b->clock.unset();
    a->clock.set(now - 50);
    c->clock.delay(-5);
    EXPECT_EQ("a c ", tick_at(100));
}

TEST_F(Schedulers, KeepTheOrderOfThousands)
{
    std::vector<double> called;
    struct Clock {
        t_clock* clock;
        double due;
        std::vector<double>* called;
    };
    std::vector<Clock> clocks(5000);
    uint32_t random = 1;
    auto next = [&] { return (random = random * 1664525 + 1013904223) >> 20; };
    for (auto& each : clocks) {
        each.called = &called;
        each.clock = clock_new(&each, [](void* x) { static_cast<Clock*>(x)->called->push_back(static_cast<Clock*>(x)->due); });
        clock_fset(each.clock, each.due = now + next());
    }
    size_t left = 0;
    for (auto& each : clocks)
        switch (next() % 3) {
        case 0: clock_unset(each.clock); break;
        case 1: clock_fset(each.clock, each.due = now + next()); [[fallthrough]];
        case 2: ++left;
        }
    for (int i = 0; i < 200; ++i)
        sched_tick(now + 5000);
    EXPECT_EQ(left, called.size());
    EXPECT_TRUE(std::is_sorted(called.begin(), called.end()));
    for (auto& each : clocks)
        object_free(each.clock);
}

TEST_F(Schedulers, ShowAClockItsOwnTimeUnlessItIsLate)
{
    double seen = 0;
    auto* x = kiv::make<Timed>("x", [&] { seen = clock_gettime() - now; });
    struct Case {
        double delay, offset, tick, expected;
    };
    for (auto& each : { Case { 10, 0, 20, 10 }, { 10, 0, 900, 10 }, { 10, 0, 1100, 1100 }, { 10, 3, 13, 10 }, { -5, 0, 0, -5 },
             { -50, 0, 0, 0 }, { -20, 0, 10, 10 } }) {
        sched_tick(now);
        auto* c = clock_new(x, kiv::method<&Timed::tick>);
        clock_fdelay2(c, each.delay, each.offset);
        EXPECT_EQ("", each.delay > 0 ? tick_at(each.offset ? each.delay : 0) : "");
        EXPECT_EQ("x ", tick_at(each.tick));
        EXPECT_DOUBLE_EQ(each.expected, seen);
        EXPECT_DOUBLE_EQ(now + each.tick, clock_gettime());
        object_free(c);
    }
}

// What is set during a hold-up counts from then, and when the first is late all come as much later.
TEST_F(Schedulers, MakeUpOnlyForHoldUps)
{
    constexpr int work = 60;
    double seen = 0;
    auto* busy = kiv::make<Timed>("busy", [=] { std::this_thread::sleep_for(std::chrono::milliseconds(work)); });
    auto* x = kiv::make<Timed>("x", [&] { seen = clock_gettime() - now; });
    busy->clock.delay(1);
    x->clock.delay(2);
    EXPECT_EQ("", tick_at(0));
    EXPECT_EQ("busy ", tick_at(300));
    EXPECT_EQ("x ", tick_at(300 + work));
    EXPECT_EQ(2, seen);      // what is due together stays together

    auto* y = kiv::make<Timed>("y");
    struct Case {
        double set_at, hold_up, x_delay, y_delay, x_called, y_called;
    };
    double begin = 1000;
    for (auto& each : { Case { 0, 80, 100, 150, 100, 150 }, { 0, 300, 100, 150, 300, 350 }, { 200, 300, 150, 170, 350, 370 } }) {
        EXPECT_EQ("", tick_at(begin));
        systimer_settime(now + begin + each.set_at);
        x->clock.delay(each.x_delay);
        y->clock.delay(each.y_delay);
        std::vector<double> called;
        for (double time = each.hold_up; time < 500; ++time)
            if (!tick_at(begin + time).empty())
                called.push_back(time);
        EXPECT_EQ(called, (std::vector { each.x_called, each.y_called }));
        begin += 500;
    }

    x->clock.delay(0);
    EXPECT_EQ("x ", tick_at(begin));
    systimer_settime(now + begin + 200);
    x->clock.delay(220);      // what the last tick called goes on
    EXPECT_EQ("x ", tick_at(begin += 300));

    auto* voice = kiv::make<Timed>("voice");
    // What a document starts, begins when that is open, also when it is a part of this one and starts after its box is there. What plays goes on.
    auto* part = kiv::make<Timed>("part", [=] {
        x->clock.delay(0);
        y->clock.delay(50);
        busy->action();
    });
    auto open = [=] {
        Loading document;
        part->action();
    };
    auto start = [=] {
        object_retain(part);
        serve_loadbangs({ part });
    };
    for (auto& [expected, opens] : { std::pair("song ", std::function<void()>(open)), { "song part ", start } }) {
        auto* song = kiv::make<Timed>("song", [=] {
            opens();
            voice->clock.delay(work / 2);
        });
        song->clock.delay(1);
        EXPECT_EQ(expected, tick_at(begin += 1));
        EXPECT_EQ("voice x ", tick_at(begin += work));
        EXPECT_EQ("", tick_at(begin + 49));
        EXPECT_EQ("y ", tick_at(begin += 50));
    }

    auto* each_time = kiv::make<Timed>("each", [=] { x->clock.delay(10); });
    auto* polled = clock_new(each_time, kiv::method<&Timed::tick>);
    clock_everytime_set(polled);
    EXPECT_EQ("each ", tick_at(begin));
    clock_unset(polled);
    EXPECT_EQ("x ", tick_at(begin + 90));
    EXPECT_EQ(begin + 10, seen);
}

// What one long call has held up catches up. What ticks take again and again makes late.
TEST_F(Schedulers, AreLateForLastingWorkAlone)
{
    constexpr int work = 60;
    std::vector<double> seen;
    auto busy = [=] { std::this_thread::sleep_for(std::chrono::milliseconds(work)); };
    auto note = [&] { seen.push_back(clock_gettime() - now); };
    for (auto [name, due, action] :
        { std::tuple("busy", 1, std::function<void()>(busy)), { "busy too", 6, busy }, { "x", 10, note }, { "y", 70, note } })
        kiv::make<Timed>(name, action)->clock.delay(due);
    EXPECT_EQ("busy ", tick_at(1));
    EXPECT_EQ("busy too ", tick_at(1 + work));
    EXPECT_EQ("x ", tick_at(1 + 2 * work));
    EXPECT_EQ("y ", tick_at(2 + 2 * work));
    EXPECT_EQ(seen, (std::vector<double> { 10, 2 + 2 * work }));
}

TEST_F(Schedulers, KeepManyClocksTogetherThatTakeLong)
{
    constexpr int count = 40;
    std::vector<double> seen;
    for (int i = 0; i < count; ++i)
        kiv::make<Timed>("", [&] {
            seen.push_back(clock_gettime() - now);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        })->clock.delay(1);
    for (double time = 1; seen.size() < count; time += 30) {
        tick_at(time);
        EXPECT_EQ(clock_gettime(), now + time) << "for a click in between";
    }
    EXPECT_EQ(seen, std::vector<double>(count, 1));
}

// Clocks of other times soon get their turn, and aren't late: beside a loop that begins while they catch up, one that takes long, one that has a
// new clock for each round, and one that goes back in time.
TEST_F(Schedulers, GoOnBesideALoopThatLastsNoTime)
{
    struct Case {
        double begin;
        int work;
        bool has_new_clocks;
        double delay;
    };
    for (auto& each : { Case { 100, 0, false, 0 }, { 1, 5, false, 0 }, { 100, 0, true, 0 }, { 100, 0, false, -1 } }) {
        double seen = 0;
        auto* beat = kiv::make<Timed>("beat", [&] { seen = clock_gettime() - now; });
        Timed* loop = nullptr;
        loop = kiv::make<Timed>("", [&] {
            if (each.has_new_clocks)
                clock_delay(clock_new(loop, kiv::method<&Timed::tick>), 0);
            else
                loop->clock.delay(each.delay);
            std::this_thread::sleep_for(std::chrono::milliseconds(each.work));
        });
        loop->clock.delay(each.begin);
        beat->clock.delay(each.begin + 20);
        tick_at(0);
        for (int i = 0; i < 5; ++i)
            tick_at(each.begin + i * 30 + (each.work ? 0 : 100));
        EXPECT_EQ(seen, each.begin + 20);
        object_free(loop);
        object_free(beat);
        sched_tick(now += 10'000);
    }
}

// Such as through a list, or chords of many tracks, also while a busy machine lets ticks come slowly, or when a window opens meanwhile.
TEST_F(Schedulers, KeepTheTimeOfManyStepsThatLastNone)
{
    for (auto [steps, tick, hold_up] : { std::tuple(200, 1, 0), { 300, 4, 0 }, { 200, 1, 60 } }) {
        int left = steps, ticks = 0;
        double seen = 0;
        Timed* x = nullptr;
        x = kiv::make<Timed>("", [&] {
            x->clock.delay(--left > 0 ? 0 : 100);
            seen = clock_gettime() - now;
        });
        x->clock.delay(10);
        for (double time = 10; left > 0; time += tick + (++ticks == 3 ? hold_up : 0))
            tick_at(time);
        EXPECT_EQ("", tick_at(109));
        tick_at(110);
        EXPECT_EQ(seen, 110) << steps;
        object_free(x);
        sched_tick(now += 10'000);
    }
}

// Each track plays its notes one after another by delays of 0, and waits for the next chord.
TEST_F(Schedulers, KeepTheTimeOfChordsThatWereHeldUp)
{
    constexpr int in_chord = 6, step = 250;
    std::map<double, size_t> played;
    std::vector<Timed*> notes(12 * in_chord);
    for (auto*& x : notes)
        x = kiv::make<Timed>();
    for (size_t i = 0; i < notes.size(); ++i) {
        bool is_last = i % in_chord == in_chord - 1;
        auto* next = notes[is_last ? i + 1 - in_chord : i + 1];
        notes[i]->action = [&played, next, is_last] {
            ++played[clock_gettime()];
            std::this_thread::sleep_for(std::chrono::microseconds(200));
            next->clock.delay(is_last ? step : 0);
        };
        if (i % in_chord == 0)
            notes[i]->clock.delay(step);
    }
    for (double time = 0; time <= 2600; time += time == 600 ? 900 : 10)
        tick_at(time);
    EXPECT_EQ(played.size(), 10u);
    for (auto& [time, count] : played)
        EXPECT_EQ(count, notes.size()) << time - now;
    for (auto* x : notes)
        object_free(x);
}

// As while a clock's call waits for the user.
TEST_F(Schedulers, NeverGoBackToATickThatOthersHaveOvertaken)
{
    kiv::make<Timed>("asks", [&] { sched_tick(now + 500); })->clock.delay(1);
    EXPECT_EQ("asks ", tick_at(1));
    EXPECT_EQ(clock_gettime(), now + 500);
}

TEST_F(Schedulers, DoNotDriftWhateverTheTicksDo)
{
    int beats = 0;
    double last = 0;
    Timed* x = nullptr;
    x = kiv::make<Timed>("", [&] {
        ++beats;
        last = clock_gettime();
        x->clock.delay(10);
    });
    x->clock.delay(10);
    constexpr double hour = 3600'000;
    uint32_t random = 7;
    for (double time = 0; time < hour; time += 1 + double((random = random * 1664525 + 1013904223) >> 8) / (1 << 24) * 23)
        sched_tick(now + time);
    sched_tick(now + hour);
    EXPECT_EQ(360'000, beats);
    EXPECT_EQ(now + hour, last);
    object_free(x);
}

TEST_F(Schedulers, CallThirtyClocksATick)
{
    std::vector<Timed*> all;
    for (int i = 0; i < 40; ++i)
        all.push_back(kiv::make<Timed>(std::to_string(i).c_str()));
    for (auto* x : all)
        x->clock.delay(1);
    EXPECT_TRUE(tick_at(1).ends_with(" 28 29 "));
    EXPECT_EQ("30 31 32 33 34 35 36 37 38 39 ", tick_at(1));
    EXPECT_EQ("", tick_at(1));
}

TEST_F(Schedulers, TakeAnyTimeForAClock)
{
    struct Case {
        double time;
        const char* expected;
    };
    auto* x = kiv::make<Timed>("x");
    for (auto& each : { Case { -infinity, "x " }, { -1e300, "x " }, { 0, "x " }, { NAN, "" }, { infinity, "" }, { 1e300, "" } }) {
        x->clock.set(now);
        x->clock.set(each.time);
        EXPECT_EQ(each.expected, tick_at(0)) << each.time;
        x->clock.delay(each.time == 0 ? 0 : each.time);
        EXPECT_EQ(each.expected, tick_at(0)) << each.time;
        EXPECT_EQ("", tick_at(0));
    }
    auto* other = kiv::make<Timed>("other");      // those that never fire don't stand in the way
    other->clock.delay(1);
    EXPECT_EQ("other ", tick_at(1));
    scheduler_settime(nullptr, NAN);
    EXPECT_EQ(now + 1, clock_gettime());
}

TEST_F(Schedulers, LetAClockFreeAnything)
{
    auto* x = kiv::make<Timed>("x");
    auto* neighbour = kiv::make<Timed>("neighbour");
    x->action = [&] {
        object_free(neighbour);
        neighbour->clock.delay(0);      // it is too late for that
        object_free(x);
        x->clock.delay(0);
        clock_delay(clock_new(x, kiv::method<&Timed::tick>), 0);
    };
    x->clock.delay(1);
    neighbour->clock.delay(1);
    EXPECT_EQ("x ", tick_at(1));
    EXPECT_EQ("", tick_at(2));
    object_collect();
    object_collect();

    static t_clock* own = nullptr;
    own = clock_new(nullptr, [](void*) {
        object_free(own);
        clock_delay(own, 0);
    });
    clock_delay(own, 0);
    tick_at(3);
    tick_at(4);
}

TEST_F(Schedulers, PollClocksUntilTheyAreUnset)
{
    std::vector<Timed*> all { kiv::make<Timed>("a"), kiv::make<Timed>("b"), kiv::make<Timed>("c") };
    std::vector<t_clock*> clocks;
    for (auto* x : all) {
        clocks.push_back(clock_new(x, kiv::method<&Timed::tick>));
        clock_delay(clocks.back(), 1);
        clock_everytime_set(clocks.back());
    }
    EXPECT_EQ("c b a ", tick_at(1));
    all[2]->action = [&] {
        object_free(clocks[1]);
        clock_everytime_set(clocks[0]);
    };
    EXPECT_EQ("c ", tick_at(1));      // a was set anew, behind those of this tick
    all[2]->action = {};
    EXPECT_EQ("a c ", tick_at(1));
    clock_delay(clocks[0], 1);
    clock_unset(clocks[2]);
    EXPECT_EQ("a ", tick_at(2));
    EXPECT_EQ("", tick_at(3));
}

TEST_F(Schedulers, WaitWhileTheGlobalRegionIsHeld)
{
    auto* x = kiv::make<Timed>("x");
    x->clock.delay(1);
    std::binary_semaphore is_held(0), may_leave(0);
    std::thread holder([&] {
        critical_enter(nullptr);
        is_held.release();
        may_leave.acquire();
        critical_exit(nullptr);
    });
    is_held.acquire();
    EXPECT_EQ("", tick_at(1));
    may_leave.release();
    holder.join();
    EXPECT_EQ("x ", tick_at(1));
}

TEST_F(Schedulers, DropTheirClocksWhileStopped)
{
    auto* x = kiv::make<Timed>("x");
    auto call = [](void*, t_symbol*, int32_t, t_atom*) { heard += "call "; };
    x->clock.delay(1);
    schedule_delay(x, call, 1, nullptr, 0, nullptr);
    scheduler_stop();
    x->clock.delay(1);
    EXPECT_EQ("", tick_at(2));
    is_scheduler_stopped = false;
    EXPECT_EQ("", tick_at(2));
    x->clock.delay(1);
    EXPECT_EQ("x ", tick_at(3));
}

// ---- schedulers beside the main one --------------------------------------------------------------------------------------

TEST_F(Schedulers, HaveTheirOwnTime)
{
    auto* own = scheduler_new();
    double time = 0;
    scheduler_gettime(own, &time);
    EXPECT_EQ(now, time);
    sched_tick(now + 1);
    scheduler_gettime(own, &time);
    EXPECT_EQ(now, time);      // it stands still until it is run
    scheduler_settime(own, 100);

    auto* patcher = kiv::make<Timed>("patcher");
    auto* x = kiv::make<Timed>("x");
    object_obex_storeflags(patcher, sym::hash_S, own, OBJPTR_KEEP);
    object_obex_storeflags(x, sym::hash_P, patcher, OBJPTR_KEEP);
    EXPECT_EQ(own, scheduler_fromobject(x));
    EXPECT_EQ(main_scheduler, scheduler_fromobject(&time));
    auto* misled = kiv::make<Timed>("misled");      // by a scheduler that went and whose memory another object has taken
    object_obex_storeflags(misled, sym::hash_S, x, OBJPTR_KEEP);
    EXPECT_EQ(main_scheduler, scheduler_fromobject(misled));
    auto* c = clock_new(x, kiv::method<&Timed::tick>);
    auto fires_at = [&](double time) {
        heard.clear();
        scheduler_run(own, time);
        return !heard.empty();
    };
    clock_delay(c, 10);
    EXPECT_EQ("", tick_at(1000));
    EXPECT_FALSE(fires_at(109));
    EXPECT_TRUE(fires_at(110));

    clock_delay(c, 10);
    scheduler_shift(own, 1000);
    EXPECT_FALSE(fires_at(1119));
    EXPECT_TRUE(fires_at(1120));
    EXPECT_FALSE(fires_at(500));      // back, as a timeline that goes round
    clock_delay(c, 10);
    EXPECT_FALSE(fires_at(509));
    EXPECT_TRUE(fires_at(510));
    EXPECT_FALSE(fires_at(1120));

    clock_fset2(c, now + 2000, 5);
    object_attr_setlong(own, gensym("chaintoglobal"), 1);
    EXPECT_FALSE(fires_at(now + 5000));
    EXPECT_EQ("x ", tick_at(2000));      // without the offset
    clock_delay(c, 10);
    scheduler_shift(own, 5);
    EXPECT_EQ("", tick_at(2014));
    object_attr_setlong(own, gensym("chaintoglobal"), 0);
    EXPECT_EQ("", tick_at(2015));
    EXPECT_TRUE(fires_at(now + 2015));

    auto* polled = clock_new(nullptr, [](void*) {});
    polled->scheduler = own;
    clock_everytime_set(polled);
    x->action = [&] {
        object_free(own);
        object_free(polled);
        clock_delay(c, 0);
    };      // the main scheduler takes over
    clock_fset(c, 0);
    EXPECT_TRUE(fires_at(now + 3000));
    EXPECT_EQ(main_scheduler, scheduler_fromobject(x));
    EXPECT_EQ(main_scheduler, scheduler_get());
    x->action = {};
    EXPECT_EQ("x ", tick_at(3000));
    EXPECT_FALSE(sched_ismultithreaded());
}

// ---- one call ------------------------------------------------------------------------------------------------------------

TEST_F(Schedulers, CallAFunctionOnceWithItsAtoms)
{
    auto call = [](void* x, t_symbol* s, int32_t argc, t_atom* argv) {
        heard +=
            (x ? static_cast<Timed*>(x)->name : "nobody") + "." + s->name + std::to_string(argc ? argv[argc - 1].l : argc) + " ";
    };
    auto *x = kiv::make<Timed>("x"), *gone = kiv::make<Timed>("gone");
    t_atom atoms[] { { ATOM_LONG, { .l = 1 } }, { ATOM_LONG, { .l = 2 } } };
    schedulef(x, call, now + 3, gensym("f"), 2, atoms);
    schedule(x, call, -5, gensym("past"), 1, atoms);
    schedule_delay(nullptr, call, 2, gensym("delay"), 0, nullptr);
    schedule_fdefer(x, call, NAN, gensym("nan"), 1, atoms);
    schedule_fdelay(gone, call, 1, gensym("never"), 1, atoms);
    object_free(gone);
    schedule_fdelay(gone, call, 1, gensym("never"), 1, atoms);
    atoms[1].l = 3;
    EXPECT_EQ("x.past1 x.nan1 nobody.delay0 x.f2 ", tick_at(3));
    EXPECT_EQ("", tick_at(10));
}

// ---- threads -------------------------------------------------------------------------------------------------------------

TEST_F(Schedulers, RunOnTheTimersThreadWithOverdrive)
{
    std::binary_semaphore is_over(0);
    int32_t was_marked = 0, beats = 0;
    Timed* x = nullptr;
    x = kiv::make<Timed>("x", [&] {
        was_marked = isr() && sched_isinpoll() && !systhread_ismainthread();
        if (++beats < 5)
            return x->clock.delay(1);
        systimer_stop();      // from its own thread
        is_over.release();
    });
    systimer_settime(now);
    x->clock.delay(1);
    sched_setoverdrive(true);
    sched_start();
    sched_start();
    is_over.acquire();
    sched_setoverdrive(false);
    EXPECT_EQ(5, beats);
    EXPECT_TRUE(was_marked);
    EXPECT_FALSE(isr());
    EXPECT_GE(timer_time(), now + 5);
    double time = timer_time();
    sched_start();
    systimer_stop();
    EXPECT_GE(timer_time(), time);
    EXPECT_LT(timer_time(), time + 1000);      // goes on where it was
}

// As the main thread does while it deletes thousands of boxes, each under the run lock.
TEST_F(Schedulers, RunBetweenThoseWhoTakeTheRunLockAgainAndAgain)
{
    constexpr int enough = 30;
    auto* engine = reinterpret_cast<t_takeover*>(gensym("__takeover")->thing);
    for (bool has_engine : { false, true }) {
        std::atomic<int> beats = 0;
        Timed* x = nullptr;
        x = kiv::make<Timed>("x", [&] {
            ++beats;
            x->clock.delay(1);
        });
        systimer_settime(now);
        x->clock.delay(1);
        sched_setoverdrive(true);
        sched_start();
        engine->set_takeover(has_engine);
        std::atomic<bool> is_over = !has_engine;
        std::thread audio([&] {
            for (; !is_over; std::this_thread::sleep_for(std::chrono::milliseconds(1))) {
                std::atomic_ref(engine->time) += 1;
                engine->tick();
            }
        });
        for (double end = raw_time() + 5000; beats < enough && raw_time() < end;) {
            Locked busy(nullptr);
            for (double until = raw_time() + 0.2; raw_time() < until;)
                ;
        }
        is_over = true;
        audio.join();
        engine->set_takeover(0);
        systimer_stop();
        sched_setoverdrive(false);
        object_free(x);
        EXPECT_GE(beats, enough) << (has_engine ? "with" : "without") << " an engine";
    }
}

TEST_F(Schedulers, FollowTheAudioEngine)
{
    auto* engine = reinterpret_cast<t_takeover*>(gensym("__takeover")->thing);
    auto* x = kiv::make<Timed>("x");
    double began = raw_time();
    systimer_settime(now);
    engine->set_takeover(1);
    EXPECT_EQ(now, engine->time);
    x->clock.delay(5);
    engine->time = now + 10;
    engine->tick();      // overdrive is off
    EXPECT_EQ("", heard);
    sched_setoverdrive(true);
    EXPECT_TRUE(*engine->overdrive);
    engine->time = NAN;
    engine->tick();
    EXPECT_EQ(now, clock_gettime());
    engine->time = now + 10;
    engine->tick();
    EXPECT_EQ("x ", heard);
    double own_time = systimer_gettime();      // so small a difference from the engine's doesn't move it
    EXPECT_LT(own_time, now + 5 + raw_time() - began);
    engine->time = now + 5000;
    engine->tick();
    EXPECT_GE(systimer_gettime(), now + 5000);
    sched_setoverdrive(false);
    systimer_stop();
    EXPECT_GE(timer_time(), now + 5000);
    engine->set_takeover(0);
}

// Objects that are no boxes are destroyed at once, so whoever frees one waits for its clock. None is called once it is closed.
TEST_F(Schedulers, SurviveObjectsThatGoOnAnotherThread)
{
    struct Plain : kiv::Object {
        void tick()
        {
            EXPECT_FALSE(is_closed);
            value = value + 1;
            clock.delay(0);
        }
        void closed()
        {
            is_closed = true;
            std::this_thread::sleep_for(std::chrono::microseconds(100));      // many ticks
        }
        std::atomic<int> value = 1;
        std::atomic<bool> is_closed = false;
        kiv::Clock clock { this, kiv::method<&Plain::tick> };
        ~Plain() { value = -1000; }
    };
    kiv::Class<Plain>("test.plain", sym::nobox);
    std::atomic<bool> is_over = false;
    std::thread ticking([&] {
        for (double time = now; !is_over; ++time)
            sched_tick(time);
    });
    for (int i = 0; i < 300; ++i) {
        auto* x = kiv::make<Plain>();
        x->clock.delay(0);
        for (int k = 0; k < 100 && x->value < 3; ++k)
            std::this_thread::yield();
        object_free(x);
    }
    is_over = true;
    ticking.join();
}

TEST_F(Schedulers, NumberTheirEvents)
{
    auto before = evnum_get();
    sched_tick(now);
    EXPECT_EQ(before + 1, evnum_get());
    std::thread([] { EXPECT_GE(evnum_get(), 100000); }).join();
    EXPECT_EQ(int32_t(now), gettime());
}

}
