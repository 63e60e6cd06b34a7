// Times as users write them, and objects that wait for them.
#include <gtest/gtest.h>
#include <kiv/atomtext.h>
#include <kiv/attribute.h>
#include <kiv/box.h>
#include <kiv/convenience.h>
#include <kiv/memory.h>
#include <kiv/time.h>

#include <cmath>
#include <functional>
#include <string>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/base/collector.h"
#include "support/support.h"
#include "system/scheduler/scheduler.h"

namespace {

std::string text_of(int32_t argc, t_atom* argv)
{
    int32_t size = 0;
    char* text = nullptr;
    atom_gettext(argc, argv, &size, &text, 0);
    std::string result = text ? text : "";
    sysmem_freeptr(text);
    return result;
}

ReceivedAtoms parsed(const char* text)
{
    return ReceivedAtoms([=](int32_t* argc, t_atom** argv) { atom_setparse(argc, argv, text); });
}

TEST(TimeNotation, ReadsWhatUsersWrite)
{
    start_core();
    auto* x = itm_getglobal();
    constexpr int32_t ticks_only = TIMEVALUE_TICKSONLY, fixed_only = TIMEVALUE_FIXEDONLY;
    struct Case {
        const char* text;
        int32_t flags;
        double ticks, milliseconds;
        const char* unit;
    };
    for (auto& each : std::initializer_list<Case> {
             { "250", 0, 0, 250, "ms" },
             { "250", ticks_only, 250, 0, "ticks" },
             { "-250", TIMEVALUE_POSITIVE, 0, 0, "ms" },
             { "4n", 0, 480, 0, "notevalues" },
             { "4n", fixed_only, 0, 500, "ms" },
             { "4n ms", 0, 0, 500, "ms" },
             { "5n", 0, 0, 0, "notevalues" },
             { "1:30", 0, 5184000, 5400000, "hh:mm:ss" },
             { "0:0:1.500", ticks_only, 1440, 0, "ticks" },
             { "2.1.0", TIMEVALUE_POSITION, 1920, 0, "bbu" },
             { "2.1.0", 0, 4320, 0, "bbu" },
             { "2 1 0", 0, 4320, 0, "bars.beats.units" },
             { "1 30", 0, 510, 0, "bars.beats.units" },
             { "1 30 hh:mm:ss", 0, 0, 90000, "hh:mm:ss" },
             { "1 30 hh:mm:ss", ticks_only, 86400, 0, "ticks" },
             { "1 2 3 4", fixed_only, 0, 3723004, "hh:mm:ss" },
             { "0 hz", 0, 0, 0, "hz" },
             { "4 hz", 0, 0, 250, "hz" },
             { "4 hz", ticks_only, 240, 0, "ticks" },
             { "44100 samples", 0, 0, 1000, "samples" },
             { "480 ticks", fixed_only, 0, 500, "ms" },
             { "480 ticks", 0, 480, 0, "ticks" },
             { "x ms", 0, 0, 0, "ms" },
             { "99999999999:1", 0, 0, 0, nullptr },
         }) {
        double ticks = -1, milliseconds = -1;
        t_symbol* unit = nullptr;
        int32_t bbu[3];
        char has_bbu;
        auto atoms = parsed(each.text);
        EXPECT_EQ(0, itm_parse(x, atoms.argc, atoms.argv, each.flags, &ticks, &milliseconds, &unit, bbu, &has_bbu)) << each.text;
        if (!each.unit)
            continue;      // any number will do
        EXPECT_DOUBLE_EQ(each.ticks, ticks) << each.text;
        EXPECT_DOUBLE_EQ(each.milliseconds, milliseconds) << each.text;
        EXPECT_EQ(gensym(each.unit), unit) << each.text;
    }
    double ticks, milliseconds;
    t_symbol* unit;
    char has_bbu;
    auto word = as_atom(gensym("hello"));
    EXPECT_EQ(-1, itm_parse(x, 1, &word, 0, &ticks, &milliseconds, &unit, nullptr, &has_bbu));
    EXPECT_EQ(-1, itm_parse(x, 0, nullptr, 0, &ticks, &milliseconds, &unit, nullptr, &has_bbu));
}

TEST(TimeNotation, WritesWhatItReads)
{
    start_core();
    auto* x = itm_getglobal();
    struct Case {
        double milliseconds, ticks;
        int32_t flags;
        const char *unit, *expected;
    };
    for (auto& each : std::initializer_list<Case> {
             { 3723004, 0, 0, "hh:mm:ss", "1 2 3 4 hh:mm:ss" },
             { 0, 1920, TIMEVALUE_POSITION, "bbu", "2 1 0 bbu" },
             { 0, 1920, TIMEVALUE_NOUNITS, "bars.beats.units", "1 0 0" },
             { 0, 240, 0, "notevalues", "8n notevalues" },
             { 0, 241, 0, "notevalues", "0. notevalues" },
             { 250, 0, 0, "hz", "4. hz" },
             { 0, 0, 0, "hz", "0. hz" },
             { 1000, 0, 0, "samples", "44100. samples" },
             { 1.5, 0, 0, "ms", "1.5 ms" },
         }) {
        ReceivedAtoms atoms([&](int32_t* argc, t_atom** argv) {
            itm_format(x, each.milliseconds, each.ticks, each.flags, gensym(each.unit), argc, argv);
        });
        EXPECT_EQ(each.expected, text_of(atoms.argc, atoms.argv));
    }
    itm_setresolution(960);
    auto note = parsed("4n");
    double ticks, milliseconds;
    t_symbol* unit;
    char has_bbu;
    itm_parse(x, 1, note.argv, 0, &ticks, &milliseconds, &unit, nullptr, &has_bbu);
    EXPECT_EQ(960, ticks);
    ReceivedAtoms atoms([&](int32_t* argc, t_atom** argv) { itm_format(x, 0, ticks, TIMEVALUE_NOUNITS, unit, argc, argv); });
    EXPECT_EQ("4n", text_of(atoms.argc, atoms.argv));
    itm_setresolution(480);
}

// ---- objects -------------------------------------------------------------------------------------------------------------

constexpr int32_t interval_flags =
    TIMEVALUE_CLOCKS | TIMEVALUE_OWNTICK | TIMEVALUE_TRANSPORT | TIMEVALUE_LOOKAHEAD | TIMEVALUE_EVENTLIST;
constexpr int32_t place_flags = TIMEVALUE_CLOCKS | TIMEVALUE_POSITION | TIMEVALUE_PERMANENT | TIMEVALUE_TICKSONLY;

// An object that ticks at an interval, or when the transport passes a place.
class Beater : public kiv::Object {
public:
    static Beater* create() { return kiv::make<Beater>(); }
    explicit Beater(bool has_times = true)
    {
        if (has_times)
            make_times();
    }
    void make_times()
    {
        auto tick = +[](void* x, int32_t) { static_cast<Beater*>(x)->beat(); };
        auto pass = +[](void* x) { ++calls, ++static_cast<Beater*>(x)->passed; };
        interval = time_new(this, sym::interval, reinterpret_cast<t_method>(tick), interval_flags);
        quantize = time_new(this, sym::quantize, nullptr, TIMEVALUE_TICKSONLY);
        place = time_new(this, sym::position, reinterpret_cast<t_method>(pass), place_flags);
    }
    void beat()
    {
        ++calls;
        ++beats;
        if (is_metro)
            time_schedule(interval, nullptr);
        if (is_last) {
            object_free(this);
            time_schedule(interval, nullptr);
            time_stop(interval);
        }
    }
    void reschedule(t_time*) { ++reschedules; }

    t_time *interval, *quantize, *place;
    int beats = 0, passed = 0, reschedules = 0;
    static inline int calls = 0;      // of all, also of those that are freed
    bool is_metro = false, is_last = false;
    double milliseconds = 0;
};

class TimeValues : public testing::Test {
protected:
    TimeValues()
    {
        start_core();
        if (!kiv::class_of<Beater>) {
            kiv::Class<Beater> c("test.beater");
            c.attribute<&Beater::milliseconds>("milliseconds").raw<&Beater::reschedule>("reschedule");
            class_time_addattr(c.get(), "interval", "Interval", interval_flags);
            class_time_addattr(c.get(), "quantize", "Quantize", TIMEVALUE_TICKSONLY);
            class_time_addattr(c.get(), "position", nullptr, place_flags);
        }
        sched_tick(now = clock_gettime() + 10000);
        x = kiv::make<Beater>();
        transport = time_getitm(x->interval);
        itm_resume(transport);
    }
    ~TimeValues()
    {
        itm_pause(transport);
        itm_seek(transport, 0, 0);
        itm_settimesignature(transport, 4, 4);
        itm_seek(transport, 0, 0);
        object_attr_setfloat(transport, sym::tempo, 120);
        if (x)
            object_free(x);
        object_collect();
        object_collect();
    }
    void set(t_symbol* name, const char* text)
    {
        auto atoms = parsed(text);
        object_attr_setvalueof(x, name, atoms.argc, atoms.argv);
    }
    std::string get(const char* name)
    {
        ReceivedAtoms atoms([&](int32_t* argc, t_atom** argv) { object_attr_getvalueof(x, gensym(name), argc, argv); });
        return text_of(atoms.argc, atoms.argv);
    }
    int pass(double milliseconds)
    {
        x->beats = 0;
        for (double end = now + milliseconds; now < end;)
            sched_tick(now = std::min(now + 1, end));
        return x->beats;
    }

    double now;
    Beater* x;
    t_itm* transport;
};

TEST_F(TimeValues, AreAttributes)
{
    EXPECT_EQ("0. ms", get("interval"));
    for (auto* text : { "8n notevalues", "250. ms", "0 1 30 0 hh:mm:ss", "1 2 3 bars.beats.units" }) {
        set(sym::interval, text);
        EXPECT_EQ(text, get("interval"));
    }
    set(sym::interval, "hello");
    EXPECT_EQ("1 2 3 bars.beats.units", get("interval"));
    time_setvalue(x->interval, gensym("4n"), 0, nullptr);
    EXPECT_DOUBLE_EQ(500, time_getms(x->interval));
    EXPECT_EQ("internal", get("transport"));
    EXPECT_EQ("0", get("defer"));
    set(gensym("lookahead"), "5");
    EXPECT_EQ("5.", get("lookahead"));
    auto* c = object_class(x);
    t_atom value, *atom = &value;
    int32_t count = 1;
    object_attr_attr_getvalueof(x, sym::quantize, sym::units, &count, &atom);
    EXPECT_EQ(gensym("ticks bars.beats.units notevalues"), value.s);
    EXPECT_EQ(nullptr, class_attr_get(c, gensym("lookahead.")));

    set(sym::position, "2.1.0");
    set(sym::position, "-5 ticks");
    EXPECT_EQ("2 1 0 bbu", get("position"));

    auto* typed = kiv::make<Beater>(false);      // its attributes come before its times
    object_attr_setsym(typed, sym::transport, gensym("test.typed"));
    typed->make_times();
    EXPECT_STREQ(object_attr_getsym(typed, sym::transport)->name, "test.typed");
    object_free(typed);
}

TEST_F(TimeValues, BeatInEveryUnit)
{
    x->is_metro = true;
    set(sym::interval, "100 ms");
    time_schedule(x->interval, nullptr);
    EXPECT_EQ(10, pass(1000));
    set(sym::interval, "16n");      // 125 ms from the next beat on
    EXPECT_EQ(8, pass(100 + 7 * 125));
    object_attr_setfloat(transport, sym::tempo, 60);
    EXPECT_EQ(4, pass(1000));
    set(sym::interval, "441 samples");
    time_schedule(x->interval, nullptr);      // takes the place of the event that waits
    EXPECT_EQ(100, pass(1000));
    time_stop(x->interval);
    EXPECT_EQ(0, pass(1000));
}

TEST_F(TimeValues, KeepToAGrid)
{
    struct Case {
        double position;
        const char *interval, *grid;
        double expected;
    };
    for (auto& each : std::initializer_list<Case> {
             { 100, "4n", "4n", 380 },
             { 0, "4n", "4n", 480 },
             { 250, "4n", "4n", 710 },
             { 100, "8n", "1n", 1820 },
             { 7, "8n", "0", 240 },
         }) {
        itm_pause(transport);
        itm_seek(transport, 0, each.position);
        set(sym::interval, each.interval);
        set(sym::quantize, each.grid);
        EXPECT_DOUBLE_EQ(each.expected, time_calcquantize(x->interval, transport, x->quantize)) << each.position;
    }
}

TEST_F(TimeValues, LimitHowOftenTheyTick)
{
    for (auto* interval : { "100 ms", "96 ticks" }) {
        pass(200);
        x->beats = 0;
        set(sym::interval, interval);
        for (int i = 0; i < 3; ++i)
            time_schedule_limit(x->interval, nullptr);
        EXPECT_EQ(1, x->beats) << interval;
        EXPECT_EQ(0, pass(99));
        EXPECT_EQ(1, pass(1));
        time_schedule_limit(x->interval, nullptr);
        EXPECT_EQ(0, pass(99));
        EXPECT_EQ(1, pass(500));

        // What waits may be dropped.
        auto* other = gensym("test.limited");
        for (auto drop : std::initializer_list<std::function<void()>> { [&] { time_stop(x->interval); },
                 [&] { set(sym::transport, other->name), itm_resume(time_getitm(x->interval)); } }) {
            for (int i = 0; i < 2; ++i)
                time_schedule_limit(x->interval, nullptr);
            drop();
            pass(200);
            x->beats = 0;
            time_schedule_limit(x->interval, nullptr);
            EXPECT_EQ(1, x->beats) << interval;
            pass(200);
        }
        set(sym::transport, "internal");
    }
}

TEST_F(TimeValues, FollowTempoAndSignature)
{
    set(sym::interval, "4n");
    time_listen(x->interval, gensym("milliseconds"), 0);
    EXPECT_DOUBLE_EQ(500, x->milliseconds);
    object_attr_setfloat(transport, sym::tempo, 60);
    EXPECT_DOUBLE_EQ(1000, x->milliseconds);
    object_attr_setsym(transport, sym::clocksource, gensym("test.fresh"));      // a new source has the tempo 127
    EXPECT_NEAR(60000 / 127.0, x->milliseconds, 0.001);
    object_attr_setsym(transport, sym::clocksource, sym::empty);
    EXPECT_DOUBLE_EQ(1000, x->milliseconds);

    itm_pause(transport);
    itm_seek(transport, 0, 0);
    itm_resume(transport);
    set(sym::position, "2.1.0");
    EXPECT_EQ(1920, time_getticks(x->place));
    itm_settimesignature(transport, 3, 4);
    EXPECT_EQ(1440, time_getticks(x->place));
    pass(2999);
    EXPECT_EQ(0, x->passed);
    pass(1);
    EXPECT_EQ(1, x->passed);
    itm_settimesignature(transport, 4, 4);
    pass(5000);
    EXPECT_EQ(1, x->passed);
    itm_seek(transport, itm_getticks(transport), 0);
    pass(10000);
    EXPECT_EQ(2, x->passed);
}

TEST_F(TimeValues, MoveToAnotherTransport)
{
    set(sym::interval, "4n");
    time_listen(x->interval, gensym("milliseconds"), 0);
    time_schedule(x->interval, nullptr);
    set(sym::transport, "test.other");
    EXPECT_EQ(2, x->reschedules);      // one for each value that can wait
    EXPECT_EQ(0, pass(1000));
    auto* other = time_getitm(x->interval);
    ASSERT_NE(transport, other);
    object_attr_setfloat(other, sym::tempo, 240);
    EXPECT_DOUBLE_EQ(250, x->milliseconds);
    itm_resume(other);
    time_schedule(x->interval, nullptr);
    EXPECT_EQ(1, pass(1000));
}

TEST_F(TimeValues, GoWithTheirOwner)
{
    auto calls_within = [&](double milliseconds) {
        Beater::calls = 0;
        for (double end = now + milliseconds; now < end;)
            sched_tick(now += 1);
        return Beater::calls;
    };
    auto replace_owner = [&] {
        object_collect();
        object_collect();
        x = kiv::make<Beater>();
    };
    for (auto* interval : { "10 ms", "10 ticks" }) {
        SCOPED_TRACE(interval);
        set(sym::interval, interval);
        time_schedule(x->interval, nullptr);
        x->is_last = true;
        EXPECT_EQ(calls_within(50), 1);
        replace_owner();
        for (bool is_freed : { false, true }) {
            set(sym::interval, interval);
            time_schedule(x->interval, nullptr);
            set(sym::position, (std::to_string(int(itm_getticks(transport)) + 20) + " ticks").c_str());
            if (is_freed)
                object_free(x);
            EXPECT_EQ(calls_within(50), is_freed ? 0 : 2);
        }
        replace_owner();
    }
}

}
