// Musical time: the arithmetic of bars and beats, transports and their events, driven with invented times.
#include <gtest/gtest.h>
#include <kiv/attribute.h>
#include <kiv/box.h>
#include <kiv/itm.h>
#include <kiv/memory.h>

#include <atomic>
#include <cmath>
#include <functional>
#include <random>
#include <string>
#include <thread>

#include "core/atoms/known_symbols.h"
#include "core/base/collector.h"
#include "support/support.h"
#include "system/scheduler/scheduler.h"
#include "system/time/musical_time.h"

namespace {

std::string written(const BarBeatUnits& at)
{
    char text[100];
    snprintf(text, sizeof text, "%d.%d.%g", at.bars, at.beats, at.units);
    return text;
}

TEST(MusicalTime, CountsBarsAndBeats)
{
    struct Case {
        int32_t numerator, denominator;
        double resolution, ticks;
        const char *duration, *position;
    };
    for (auto& each : std::initializer_list<Case> {
             { 4, 4, 480, 0, "0.0.0", "1.1.0" },
             { 4, 4, 480, 1920, "1.0.0", "2.1.0" },
             { 4, 4, 480, 2405.5, "1.1.5", "2.2.5" },
             { 3, 8, 480, 1000, "1.1.40", "2.2.40" },
             { 4, 4, 960, 1920, "0.2.0", "1.3.0" },
             { 4, 4, 480, -480, "0.3.0", "-1.4.0" },
             { 4, 4, 480, -1, "0.3.479", "-1.4.479" },
             { 0, 0, 480, 1921, "1.0.1", "2.1.1" },      // as 1/1
             { -3, -8, 480, 1921, "1.0.1", "2.1.1" },
             { 4, 2000000000, 480, 1, "260416.2.0", "260417.3.0" },
         }) {
        Meter meter(each.numerator, each.denominator, each.resolution);
        EXPECT_EQ(each.duration, written(duration_from_ticks(meter, each.ticks)));
        EXPECT_EQ(each.position, written(position_from_ticks(meter, each.ticks)));
    }
    for (double ticks : { double(NAN), double(INFINITY), -double(INFINITY), 1e300, -1e300 })
        duration_from_ticks(Meter(4, 4, 480), ticks);      // whatever comes out, nothing breaks
}

TEST(MusicalTime, FindsItsWayBack)
{
    std::mt19937 random(1);
    auto one_of = [&](int least, int most) { return std::uniform_int_distribution(least, most)(random); };
    for (int i = 0; i < 200'000; ++i) {
        Meter meter(one_of(1, 13), 1 << one_of(0, 5), 480);
        int beat = int(meter.beat());
        BarBeatUnits counted = { one_of(1, 20), one_of(1, meter.numerator()), double(one_of(0, beat - 1)) };
        BarOrigin origin = { double(one_of(0, 9999)), counted };
        double ticks = origin.position + one_of(0, 99999) + one_of(0, 3) * 0.25;
        EXPECT_DOUBLE_EQ(ticks, ticks_from_position(meter, origin, position_from_ticks(meter, origin, ticks)));
        double whole = one_of(-99999, 99999);
        EXPECT_DOUBLE_EQ(whole, ticks_from_position(meter, position_from_ticks(meter, whole)));
        if (HasFailure())
            return;
    }
}

TEST(MusicalTime, FindsTheNextMultiple)
{
    struct Case {
        double position, unit, expected;
    };
    for (auto& each : { Case { 0, 480, 0 }, { 1, 480, 479 }, { 960, 480, 0 }, { 100, 0, 0 }, { 100, NAN, 0 }, { 100, -5, 0 } })
        EXPECT_EQ(each.expected, ticks_to_next(each.position, each.unit));
}

// ---- transports ----------------------------------------------------------------------------------------------------------

std::string heard;

// An event that records its name when it runs, and does what the test says.
struct Timed : kiv::Object {
    Timed(const char* name, int32_t is_permanent, std::function<void()> action)
        : name(name)
        , action(std::move(action))
    {
        event = itmclock_new(this, nullptr, kiv::method<&Timed::run>, nullptr, is_permanent);
    }
    void closed() { object_free(event); }
    void run()
    {
        heard += name + " ";
        if (action)
            action();
    }
    std::string name;
    std::function<void()> action;
    t_itmclock* event;
};

class Transports : public testing::Test {
protected:
    Transports()
    {
        start_core();
        if (!kiv::class_of<Timed>)
            kiv::Class<Timed>("test.musical", sym::nobox);
        sched_tick(now = clock_gettime() + 10000);
        x = itm_reference(itm_new(symbol_unique(), nullptr, nullptr));
        heard.clear();
    }
    ~Transports()
    {
        itm_dereference(x);
        object_collect();
        object_collect();
    }

    static Timed* regular(const char* name, std::function<void()> action = {}) { return kiv::make<Timed>(name, 0, action); }
    static Timed* permanent(const char* name, std::function<void()> action = {}) { return kiv::make<Timed>(name, 1, action); }
    Timed* set(Timed* timed, double ticks)
    {
        itmclock_set(timed->event, x, nullptr, ticks);
        return timed;
    }

    // Lets that many milliseconds pass, one tick in each, and returns the names of the events that ran.
    std::string pass(double milliseconds)
    {
        heard.clear();
        for (double end = now + milliseconds; now < end;)
            sched_tick(now = std::min(now + 1, end));
        return heard;
    }
    std::string place()
    {
        int32_t bars, beats;
        double units;
        itm_tickstobarbeatunits(x, itm_getticks(x), &bars, &beats, &units, 1);
        return written({ bars, beats, std::round(units) });
    }
    void set_tempo(double tempo) { object_attr_setfloat(x, sym::tempo, float(tempo)); }

    double now;
    t_itm* x;
};

TEST_F(Transports, AdvanceAtTheirTempo)
{
    EXPECT_EQ("1.1.0", place());
    EXPECT_EQ(120, object_attr_getfloat(x, sym::tempo));
    EXPECT_EQ(960, itm_mstoticks(x, 1000));
    EXPECT_EQ(500, itm_tickstoms(x, 480));
    EXPECT_DOUBLE_EQ(44100, itm_mstosamps(x, 1000));
    pass(500);
    EXPECT_EQ(0, itm_getticks(x));
    itm_resume(x);
    pass(500);
    EXPECT_DOUBLE_EQ(480, itm_getticks(x));
    set_tempo(60);
    pass(500);
    EXPECT_DOUBLE_EQ(720, itm_getticks(x));
    itm_setresolution(960);
    EXPECT_EQ(960, itm_mstoticks(x, 1000));
    pass(500);
    EXPECT_DOUBLE_EQ(1200, itm_getticks(x));
    itm_setresolution(480);
    itm_pause(x);
    pass(500);
    EXPECT_DOUBLE_EQ(1200, itm_getticks(x));
    EXPECT_EQ(0, itm_getstate(x));
}

TEST_F(Transports, RefuseWhatIsNoNumber)
{
    itm_resume(x);
    for (double tempo : { 0.0, -5.0, double(NAN), double(INFINITY) }) {
        posted();
        set_tempo(tempo);
        EXPECT_EQ(std::vector<std::string> { "cannot set master clock tempo negative or zero" }, posted());
    }
    for (double resolution : { 0.0, -1.0, double(NAN), double(INFINITY) })
        itm_setresolution(resolution);
    itm_seek(x, 0, NAN);
    itm_settimesignature(x, 0, 0);
    set(regular("nan"), NAN);
    EXPECT_EQ("", pass(500));
    EXPECT_DOUBLE_EQ(480, itm_getticks(x));
    EXPECT_EQ("1.1.480", place());
}

TEST_F(Transports, CountOnWhenTheSignatureChanges)
{
    for (bool is_reset : { false, true }) {
        itm_settimesignature(x, 4, 4);
        itm_seek(x, itm_getticks(x), 0);
        object_attr_setchar(x, gensym("resetbarcount"), is_reset);
        itm_seek(x, 0, 960);
        EXPECT_EQ("1.3.0", place());
        itm_settimesignature(x, 3, 4);
        EXPECT_EQ(is_reset ? "2.1.0" : "1.3.0", place());
        itm_resume(x);
        pass(3 * 500);
        itm_pause(x);
        EXPECT_EQ(is_reset ? "3.1.0" : "2.3.0", place());
    }
}

TEST_F(Transports, CountFromTheStartBeforeTheLastChangeOfMetre)
{
    itm_seek(x, 0, 960);
    itm_settimesignature(x, 3, 4);
    itm_seek(x, 960, 2000);
    itm_seek(x, 2000, 0);
    EXPECT_EQ("1.1.0", place());
    for (double ticks = 0; ticks < 4000; ticks += 0.25) {
        int32_t bars, beats;
        double units, again;
        itm_tickstobarbeatunits(x, ticks, &bars, &beats, &units, 1);
        itm_barbeatunitstoticks(x, bars, beats, units, &again, 1);
        ASSERT_DOUBLE_EQ(ticks, again);
    }
}

TEST_F(Transports, HaveOneForEachNameAndScheduler)
{
    auto* name = itm_getname(x);
    EXPECT_EQ(x, itm_getnamed(name, nullptr, nullptr, 0));
    auto* own = scheduler_new();
    scheduler_settime(own, 50);
    EXPECT_EQ(nullptr, itm_getnamed(name, own, nullptr, 0));
    auto* sibling = itm_reference(itm_getnamed(name, own, nullptr, 1));
    EXPECT_EQ(sibling, itm_getnamed(name, own, nullptr, 0));
    itm_resume(sibling);
    set(regular("main"), 10);
    auto* timed = regular("own");
    itmclock_set(timed->event, sibling, nullptr, 10);
    EXPECT_EQ("", pass(100));
    scheduler_run(own, 150);
    EXPECT_EQ("own ", heard);
    EXPECT_DOUBLE_EQ(96, itm_getticks(sibling));
    itm_dereference(sibling);
    object_free(own);
    EXPECT_EQ(x, itm_getnamed(name, nullptr, nullptr, 0));
    EXPECT_EQ(itm_getglobal(), itm_getnamed(sym::default_mark, nullptr, nullptr, 0));
}

TEST_F(Transports, FollowASourceFromOutside)
{
    static double ticks, tempo;
    ticks = 100;
    tempo = 60;
    auto* source = itm_clocksource_getnamed(gensym("test.source"), 1);
    source->cs_getticks = [](t_itm_clocksource*, t_itm*, double* out) { *out = ticks; };
    source->cs_getstate = [](t_itm_clocksource*, t_itm*) { return 1; };
    source->cs_gettempo = [](t_itm_clocksource*, t_itm*, double* out) { *out = tempo; };
    object_attr_setsym(x, sym::clocksource, gensym("test.source"));
    EXPECT_EQ(100, itm_getticks(x));
    EXPECT_EQ(60, object_attr_getfloat(x, sym::tempo));
    EXPECT_EQ(1, object_attr_getchar(x, gensym("externalsync")));

    set(regular("a"), 148);      // 100 ms away
    EXPECT_EQ("", pass(99));
    ticks = 148;
    EXPECT_EQ("a ", pass(1));
    set(regular("b"), 148 + 480);
    double positions[] = { 148, 600 };
    ticks = 600;
    object_notify(source, sym::seek, positions);      // the event keeps its distance, 480
    tempo = 120;
    object_notify(source, sym::tempo, &tempo);
    EXPECT_EQ("", pass(499));
    ticks = 1080;
    EXPECT_EQ("b ", pass(1));
    tempo = NAN;
    ticks = NAN;
    EXPECT_EQ(0, itm_getticks(x));
    EXPECT_EQ(500, itm_tickstoms(x, 480));
    object_free(source);
    EXPECT_EQ(0, object_attr_getchar(x, gensym("externalsync")));
}

TEST_F(Transports, TellPlugInHosts)
{
    auto* sync = reinterpret_cast<t_plugsync*>(gensym("##plugsync_host##")->thing);
    itm_seek(sync->transport, 0, 1920 + 600);
    EXPECT_EQ(0, sync->flags);
    sync->update(sync);
    EXPECT_EQ(0x1e, sync->flags);
    EXPECT_DOUBLE_EQ(5.25, sync->quarters);
    EXPECT_DOUBLE_EQ(0.25, sync->quarters_in_beat);
    EXPECT_EQ(2, sync->bar);
    EXPECT_EQ(2, sync->beat);
    EXPECT_DOUBLE_EQ(22050, sync->samples_per_quarter);
    itm_seek(sync->transport, 0, 0);
}

// ---- events --------------------------------------------------------------------------------------------------------------

TEST_F(Transports, RunEventsAtTheirPositions)
{
    set(regular("c"), 480);
    set(regular("a"), 240);
    set(regular("b"), 240);
    set(regular("near"), 482);
    set(regular("far"), 484);
    set(regular("past"), -100);
    EXPECT_EQ("", pass(1000));
    itm_resume(x);
    EXPECT_EQ("past ", pass(249));
    EXPECT_EQ("a b ", pass(1));
    EXPECT_EQ("", pass(249));
    EXPECT_EQ("c near ", pass(1));
    set_tempo(60);
    EXPECT_EQ("", pass(8));
    EXPECT_EQ("far ", pass(1));
    EXPECT_EQ("", pass(1000));
}

TEST_F(Transports, MoveEventsWithASeek)
{
    itm_seek(x, 0, 1000);
    itm_resume(x);
    auto* plain = set(regular("plain"), 1500);
    auto* even = regular("even");
    itmclock_delay(even->event, x, nullptr, 440, 480);
    itm_seek(x, 1000, 0);
    EXPECT_EQ("even ", pass(500));
    EXPECT_EQ("plain ", pass(25));
    itmclock_delay(even->event, x, nullptr, 1, 480);
    itm_seek(x, 504, 700);
    EXPECT_EQ("", pass(270));
    EXPECT_EQ("even ", pass(1));
    object_free(plain);
}

TEST_F(Transports, RunPermanentEventsAtEachPassing)
{
    auto* again = set(permanent("again"), 100);
    again->action = [=, this] { itmclock_set(again->event, x, nullptr, 100); };
    set(permanent("next"), 200);
    auto* named = permanent("named");
    itmclock_set(named->event, x, gensym("list"), 150);
    itm_resume(x);
    EXPECT_EQ("again next ", pass(500));
    itm_seek(x, 480, 0);
    EXPECT_EQ("again next ", pass(500));
    itm_seek(x, 480, 150);
    EXPECT_EQ("next ", pass(500));
    int32_t count = 0;
    t_symbol** names = nullptr;
    itm_geteventlistnames(x, &count, &names);
    ASSERT_EQ(1, count);
    EXPECT_EQ(gensym("list"), names[0]);
    sysmem_freeptr(names);
    itm_switcheventlist(x, gensym("list"));
    itm_deleteeventlist(x, gensym("list"));
    EXPECT_EQ(nullptr, itm_switcheventlist(x, gensym("list")));
    itmclock_unset(named->event);
    object_free(named);
}

TEST_F(Transports, StopTheRunWhenATaskSeeks)
{
    auto* back = set(regular("back"), 100);
    back->action = [this] { itm_seek(x, 100, 50); };
    set(regular("after"), 101);
    itm_resume(x);
    EXPECT_EQ("back ", pass(105));
    EXPECT_EQ("after ", pass(1));      // one tick later still, from the new position
    auto* stop = set(regular("stop"), 200);
    stop->action = [this] { itm_pause(x); };
    set(regular("never"), 201);
    EXPECT_EQ("stop ", pass(1000));
    EXPECT_EQ(200, itm_getticks(x));
}

TEST_F(Transports, RunHundredsAtOnce)
{
    int ran = 0;
    for (int i = 0; i < 1000; ++i)
        set(regular("", [&] { ++ran; }), 10);
    itm_resume(x);
    pass(20);
    EXPECT_EQ(1000, ran);
}

TEST_F(Transports, LetAnythingGo)
{
    auto* gone = set(regular("gone"), 10);
    object_free(gone->event);
    gone->event = nullptr;
    struct Plain : kiv::Object { };      // frees nothing that was made for it
    kiv::Class<Plain>("test.musical.plain", sym::nobox);
    auto* owner = kiv::make<Plain>();
    auto* event = itmclock_new(
        owner, nullptr, [](void*) { heard += "dead "; }, nullptr, 0);
    itmclock_set(event, x, nullptr, 10);
    object_free(owner);
    itmclock_set(event, x, nullptr, 10);
    auto* last = set(regular("last"), 20);
    auto* left = set(regular("left"), 20);
    auto* permanent_left = set(permanent("left"), 500);
    last->action = [this] {
        itm_dereference(x);
        x = nullptr;
    };
    itm_resume(x);
    EXPECT_EQ("last ", pass(100));
    itmclock_unset(left->event);
    itmclock_unset(left->event);
    object_free(event);
    object_free(left);
    object_free(permanent_left);
}

// With overdrive the events run on one thread while the user works on another.
TEST_F(Transports, ServeTwoThreads)
{
    std::atomic<bool> is_over = false;
    std::atomic<int> ran = 0;
    std::thread ticking([&] {
        for (double time = now; !is_over; ++time)
            sched_tick(time);
    });
    itm_resume(x);
    for (int i = 0; i < 1000 || (ran == 0 && i < 1'000'000); ++i) {      // a busy machine lets the other thread wait
        auto* timed = kiv::make<Timed>("", i % 2, [&] { ++ran; });
        itmclock_delay(timed->event, x, nullptr, i % 3, 0);
        set_tempo(60 + i % 100);
        if (i % 10 == 0)
            itm_seek(x, itm_getticks(x), i);
        if (i % 50 == 0)
            itm_settimesignature(x, 3 + i % 4, 4);
        EXPECT_TRUE(std::isfinite(itm_getticks(x)));
        for (int k = 0, before = ran; k < 3 && ran == before; ++k)
            std::this_thread::yield();
        object_free(timed);      // nothing of it is left, so no event may run any more
    }
    is_over = true;
    ticking.join();
    EXPECT_GT(ran, 0);
}

TEST_F(Transports, PostTheirEvents)
{
    set(regular("a"), 12.345);
    auto* nobodys = itmclock_new(
        nullptr, nullptr, [](void*) {}, nullptr, 1);
    itmclock_set(nobodys, x, nullptr, 7);
    posted();
    itm_dump(x);
    std::string name = itm_getname(x)->name;
    std::vector<std::string> expected {
        name + " regular list:",
        "test.musical 12.35",
        name + " permanent list:",
        "<no owner> 7.00",
    };
    EXPECT_EQ(expected, posted());
    object_free(nobodys);
}

// What a long piece must keep: every event within a tick of where it belongs, whatever the tempo does.
TEST_F(Transports, KeepTheirPlaceForAnHour)
{
    constexpr double hour = 3600'000;
    constexpr int count = 100'000, changes = 50;
    struct Stretch {
        double start, ticks, rate;
    };      // the tempos, reckoned apart from the transport
    std::vector<Stretch> stretches { { 0, 0, 0.96 } };
    std::mt19937 random(3);
    std::uniform_real_distribution<double> tempos(40, 240);
    std::vector<float> tempo { 120 };
    for (int i = 1; i <= changes; ++i) {
        auto& last = stretches.back();
        double start = std::floor(i * hour / (changes + 1));
        tempo.push_back(float(tempos(random)));
        stretches.push_back({ start, last.ticks + (start - last.start) * last.rate, 480 * double(tempo.back()) / 60000 });
    }
    double end = stretches.back().ticks + (hour - stretches.back().start) * stretches.back().rate;

    struct Event {
        double position, beginning;
        const std::vector<Stretch>* stretches;
        double* worst;
        int* ran;
    };
    double worst = 0, beginning = now;
    int ran = 0;
    std::vector<Event> events(count);
    std::vector<t_itmclock*> clocks;
    for (auto& each : events) {
        each = { std::uniform_real_distribution<double>(0, end - 1)(random), beginning, &stretches, &worst, &ran };
        clocks.push_back(itmclock_new(
            &each, nullptr,
            [](void* x) {
                auto& event = *static_cast<Event*>(x);
                double time = clock_gettime() - event.beginning;
                auto stretch = std::find_if(
                    event.stretches->rbegin(), event.stretches->rend() - 1, [&](auto& stretch) { return stretch.start <= time; });
                double position = stretch->ticks + (time - stretch->start) * stretch->rate;
                *event.worst = std::max(*event.worst, std::abs(position - event.position));
                ++*event.ran;
            },
            nullptr, 0));
        itmclock_set(clocks.back(), x, nullptr, each.position);
    }
    itm_resume(x);
    for (int i = 0; i <= changes; ++i) {
        double until = beginning + (i < changes ? stretches[i + 1].start : hour);
        while (now < until)
            sched_tick(now = std::min(now + std::uniform_real_distribution<double>(0.5, 20)(random), until));
        if (i < changes)
            set_tempo(tempo[i + 1]);
    }
    EXPECT_EQ(count, ran);
    EXPECT_LT(worst, 1);
    for (auto* each : clocks)
        object_free(each);
}

}
