#include "system/time/transport.h"

#include <kiv/box.h>
#include <kiv/post.h>

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/classes/class.h"
#include "core/object/extra.h"
#include "core/object/object_range.h"
#include "system/scheduler/scheduler.h"
#include "system/time/time_value.h"

CriticalRegion& transport_region = *new CriticalRegion;

static std::atomic<double> resolution = 480;
static auto& transports = *new std::map<t_symbol*, std::vector<t_itm*>>;      // those of one name: one for each scheduler
static t_itm* global_transport;

// The event that this thread is running.
static constinit thread_local t_itm* event_transport = nullptr;
static constinit thread_local double event_position = 0;

EventPosition::EventPosition(t_itm* x, double position)
    : m_outer(std::exchange(event_transport, x))
    , m_outer_position(std::exchange(event_position, position))
{
}

EventPosition::~EventPosition()
{
    event_transport = m_outer;
    event_position = m_outer_position;
}

// ---- what the source says ------------------------------------------------------------------------------------------------

int32_t itm_getstate(t_itm* x) noexcept
{
    auto* source = source_of(x);
    return source->cs_getstate(source, x);
}

double itm_getticks(t_itm* x) noexcept
{
    if (event_transport == x)
        return event_position;
    auto* source = source_of(x);
    double ticks = 0;
    source->cs_getticks(source, x, &ticks);
    return std::isfinite(ticks) ? ticks : 0;
}

static bool is_tempo(double value) { return value > 0 && std::isfinite(value); }

double transport_tempo(t_itm* x)
{
    auto* source = source_of(x);
    double tempo = 0;
    source->cs_gettempo(source, x, &tempo);
    return is_tempo(tempo) ? tempo : 120;
}

static double sample_rate(t_itm* x)
{
    auto* source = source_of(x);
    double samples_per_second = 0;
    if (source->cs_getsr)
        source->cs_getsr(source, x, &samples_per_second);
    return samples_per_second > 0 && std::isfinite(samples_per_second) ? samples_per_second : 44100;
}

void itm_gettimesignature(t_itm* x, int32_t* numerator, int32_t* denominator) noexcept
{
    auto* source = source_of(x);
    source->cs_gettimesig(source, x, numerator, denominator);
}

Meter transport_meter(t_itm* x)
{
    int32_t numerator = 4, denominator = 4;
    itm_gettimesignature(x, &numerator, &denominator);
    return Meter(numerator, denominator, resolution);
}

double transport_now(const t_itm* x) { return (is_object(x->scheduler) ? x->scheduler : main_scheduler)->current_time(); }
double itm_gettime() noexcept { return clock_gettime(); }

double transport_due_time(t_itm* x, double position)
{
    bool is_internal = has_internal_source(x);
    double current = is_internal ? 0 : itm_getticks(x);
    Locked lock(transport_region);
    auto& from = x->anchor;
    return is_internal ? from.time + (position - from.position) / from.ticks_per_ms
                       : transport_now(x) + (position - current) / from.ticks_per_ms;
}

// ---- conversions ---------------------------------------------------------------------------------------------------------

double itm_getresolution() noexcept { return resolution; }

double itm_tickstoms(t_itm* x, double ticks) noexcept { return 60000 / transport_tempo(x) * ticks / resolution; }
double itm_mstoticks(t_itm* x, double milliseconds) noexcept { return transport_tempo(x) / 60000 * milliseconds * resolution; }
double itm_mstosamps(t_itm* x, double milliseconds) noexcept { return sample_rate(x) * milliseconds * 0.001; }
double itm_sampstoms(t_itm* x, double samples) noexcept { return samples / (sample_rate(x) * 0.001); }

double ticks_to_samples(t_itm* x, double ticks)
{
    return std::trunc(itm_tickstoms(x, ticks) / 1000 * std::trunc(sample_rate(x)));
}

static BarOrigin origin_of(const t_itm* x)
{
    Locked lock(transport_region);
    return x->origin;
}

static void hand_over(const BarBeatUnits& result, int32_t* bars, int32_t* beats, double* units)
{
    *bars = result.bars;
    *beats = result.beats;
    *units = result.units;
}

void itm_tickstobarbeatunits(t_itm* x, double ticks, int32_t* bars, int32_t* beats, double* units, int32_t is_position) noexcept
{
    auto meter = transport_meter(x);
    auto result = is_position & 0xff ? position_from_ticks(meter, origin_of(x), ticks) : duration_from_ticks(meter, ticks);
    hand_over(result, bars, beats, units);
}

void itm_barbeatunitstoticks(t_itm* x, int32_t bars, int32_t beats, double units, double* ticks, int32_t is_position) noexcept
{
    auto meter = transport_meter(x);
    BarBeatUnits given = { bars, beats, units };
    *ticks = is_position & 0xff ? ticks_from_position(meter, origin_of(x), given) : ticks_from_duration(meter, given);
}

void itm_tickstobarbeatunits_timesig(int32_t numerator, int32_t denominator, double ticks, int32_t* bars, int32_t* beats,
    double* units, int32_t is_position) noexcept
{
    Meter meter(numerator, denominator, resolution);
    hand_over(is_position & 0xff ? position_from_ticks(meter, ticks) : duration_from_ticks(meter, ticks), bars, beats, units);
}

void itm_barbeatunitstoticks_timesig(int32_t numerator, int32_t denominator, int32_t bars, int32_t beats, double units,
    double* ticks, int32_t is_position) noexcept
{
    Meter meter(numerator, denominator, resolution);
    BarBeatUnits given = { bars, beats, units };
    *ticks = is_position & 0xff ? ticks_from_position(meter, given) : ticks_from_duration(meter, given);
}

double itm_nextunit(t_itm* x, double unit) noexcept { return ticks_to_next(itm_getticks(x), unit); }
double itm_nextbeat(t_itm* x) noexcept { return itm_nextunit(x, transport_meter(x).beat()); }

int32_t itm_isunitfixed(t_symbol* unit) noexcept
{
    return unit == sym::ms || unit == sym::hz || unit == sym::hh_mm_ss || unit == sym::samples;
}

// ---- running -------------------------------------------------------------------------------------------------------------

// Goes on from where it is, at the source's tempo. An event that asks for it may run a little before or after its time, so
// the line is then drawn anew through the event's position at the time that belongs to it, and no tempo change costs a tick.
static void draw_line(t_itm* x)
{
    bool is_internal = has_internal_source(x);
    std::optional<Locked> lock;
    if (is_internal)      // an external source must not be called with the lock held
        lock.emplace(transport_region);
    double rate = resolution * transport_tempo(x) / 60000;
    double position = itm_getticks(x);
    bool is_in_event = event_transport == x && is_internal && x->is_running;
    double time = is_in_event ? transport_due_time(x, position) : transport_now(x);
    if (!lock)
        lock.emplace(transport_region);
    x->anchor = { time, position, rate };
}

void itm_sync(t_itm* x) noexcept { draw_line(x); }

static void halt(t_itm* x)
{
    draw_line(x);
    x->is_running = 0;
    x->regular_clock.unset();
}

static void go(t_itm* x)
{
    draw_line(x);
    x->is_running = 1;
    double position = itm_getticks(x);
    itm_seek(x, position, position);
}

void itm_pause(t_itm* x) noexcept
{
    if (has_internal_source(x))
        halt(x);
}

void itm_resume(t_itm* x) noexcept
{
    if (has_internal_source(x))
        go(x);
}

void itm_setresolution(double ticks) noexcept
{
    if (!(ticks > 0) || !std::isfinite(ticks))
        return;
    resolution = ticks;
    std::vector<t_itm*> all;
    {
        Locked lock(transport_region);
        for (auto& [name, siblings] : transports)
            all.insert(all.end(), siblings.begin(), siblings.end());
    }
    for (auto* x : all) {
        if (!is_object(x))
            continue;
        draw_line(x);
        if (itm_getstate(x))
            arm_events(x);
    }
}

static void set_tempo(t_itm* x, double value)
{
    if (!is_tempo(value))
        return error("cannot set master clock tempo negative or zero");
    {
        Locked lock(transport_region);
        if (value == x->last_tempo_set)
            return;
        x->last_tempo_set = value;
        if (has_internal_source(x))
            x->tempo = value;
    }
    draw_line(x);
    if (itm_getstate(x))
        arm_events(x);
}

// ---- counting bars -------------------------------------------------------------------------------------------------------

// Bars are counted on from `to`. With "resetbarcount" a bar begins there.
static void restart_count(t_itm* x, double from, double to)
{
    if (!has_internal_source(x) || to < 0)
        return;
    auto meter = transport_meter(x);
    Locked lock(transport_region);
    BarBeatUnits at;
    if (from > to) {
        at = duration_from_ticks(meter, to);
        ++at.bars;
        ++at.beats;
        if (x->resetbarcount)
            at = { at.bars, 1, 0 };
    } else {
        at = position_from_ticks(meter, x->origin, to);
        if (x->resetbarcount)
            at = { at.beats > 1 || at.units > 240 ? at.bars + 1 : at.bars, 1, 0 };
    }
    x->origin = { to, at };
}

static void set_time_signature(t_itm* x, const t_itm_timesig& given)
{
    if (given.origin == -1 && given.origin_bar == -1)
        restart_count(x, 0, itm_getticks(x));
    int32_t numerator = std::max(given.numerator, 1), denominator = std::max(given.denominator, 1);
    {
        Locked lock(transport_region);
        if ((given.origin != -1 || given.origin_bar != -1) && std::isfinite(given.origin))
            x->origin = { given.origin, { given.origin_bar, 1, 0 } };
        if (numerator == x->numerator && denominator == x->denominator)
            return;
        x->numerator = numerator;
        x->denominator = denominator;
    }
    object_notify(x, sym::timesigchanged, nullptr);
    rederive_permanent_events(x);
    x->has_new_signature = true;
}

void itm_settimesignature(t_itm* x, int32_t numerator, int32_t denominator) noexcept
{
    set_time_signature(x, { numerator, denominator, -1, -1 });
}

int32_t itm_seek(t_itm* x, double old_ticks, double new_ticks) noexcept
{
    if (!std::isfinite(old_ticks) || !std::isfinite(new_ticks))
        return itm_getstate(x);
    {
        Locked lock(transport_region);
        x->anchor.time = transport_now(x);
        x->anchor.position = new_ticks;
    }
    if (event_transport == x)
        event_position = new_ticks;
    if (x->has_new_signature.exchange(false)) {
        restart_count(x, old_ticks, new_ticks);
        if (old_ticks > new_ticks)
            rederive_permanent_events(x);
    }
    move_regular_events(x, old_ticks, new_ticks);
    int32_t state = itm_getstate(x);
    if (state) {
        arm_events(x);
        x->was_moved = true;
    }
    return state;
}

// ---- attributes and messages ---------------------------------------------------------------------------------------------

static void set_source(t_itm* x, kiv::Atoms name)
{
    auto* source = find_source(name.empty() ? sym::empty : atom_getsym(&name[0]));
    auto* old_source = source_of(x);
    if (source == old_source)
        return;
    double position = itm_getticks(x);
    if (!has_internal_source(x))
        object_detach_byptr(x, old_source);
    x->source = source;
    x->source_name = source->name;
    if (!has_internal_source(x))
        object_attach_byptr(x, source);
    set_tempo(x, transport_tempo(x));
    draw_line(x);      // the tempo may be the last one that was set, but not the old source's
    itm_seek(x, position, itm_getticks(x));
    object_attr_touch(x, sym::tempo);
}

static void set_tempo_attribute(t_itm* x, kiv::Atoms tempo)
{
    if (!tempo.empty())
        set_tempo(x, atom_getfloat(&tempo[0]));
}

static bool is_synced_from_outside(t_itm* x) { return !has_internal_source(x); }
static bool refuse(t_itm*, kiv::Atoms) { return false; }

void t_itm::notify(t_symbol*, t_symbol* message, void*, void* data)
{
    auto* current = scheduler_get();
    if (current != main_scheduler && current != scheduler)
        return;
    if (message == sym::updatestate)
        return data ? go(this) : halt(this);
    if (!data)
        return;
    if (message == sym::tempo) {
        set_tempo(this, *static_cast<double*>(data));
        object_attr_touch(this, sym::tempo);
    } else if (message == sym::seek) {
        auto* positions = static_cast<double*>(data);
        itm_seek(this, positions[0], positions[1]);
    } else if (message == sym::timesigchanged) {
        set_time_signature(this, *static_cast<t_itm_timesig*>(data));
    }
}

static int32_t update_sync(t_plugsync* sync)
{
    auto* x = sync->transport;
    double ticks = itm_getticks(x), units = 0;
    sync->flags = 0;
    sync->unused[1] = sync->unused[2] = 0;
    sync->running = itm_getstate(x);
    itm_gettimesignature(x, &sync->numerator, &sync->denominator);
    sync->quarters_per_beat = 4.0f / float(std::max(sync->denominator, 1));
    itm_tickstobarbeatunits(x, ticks, &sync->bar, &sync->beat, &units, 1);
    sync->quarters = ticks / resolution;
    sync->quarters_in_beat = units / resolution;
    sync->flags = 0x1e;
    sync->tempo = transport_tempo(x);
    sync->samples_per_quarter = 2646000 / sync->tempo;
    return 0;
}

// ---- making, finding and freeing -----------------------------------------------------------------------------------------

t_itm::t_itm(t_symbol* name, t_scheduler* scheduler, t_itm_clocksource* source)
    : name(name)
    , scheduler(scheduler)
    , source(source)
    , source_name(source->name)
    , regular_clock(this, kiv::method<&t_itm::run_regular_events>, scheduler)
    , permanent_clock(this, kiv::method<&t_itm::run_permanent_events>, scheduler)
    , sync { .numerator = 4, .denominator = 4, .quarters_per_beat = 1, .update = update_sync, .transport = this }
{
}

t_itm* itm_new(t_symbol* name, t_scheduler* scheduler, t_symbol* source_name) noexcept
{
    if (!scheduler)
        scheduler = main_scheduler;
    auto* x = kiv::make<t_itm>(name ? name : sym::empty, scheduler, find_source(source_name));
    if (!x)
        return nullptr;
    object_obex_storeflags(x, sym::hash_S, scheduler, OBJPTR_DATA);
    x->anchor.ticks_per_ms = resolution * transport_tempo(x) / 60000;
    {
        Locked lock(transport_region);
        transports[x->name].push_back(x);
    }
    object_register(sym::nobox, symbol_unique(), x);
    if (!has_internal_source(x))
        object_attach_byptr(x, x->source);
    return x;
}

static t_itm* find(t_symbol* name, const t_scheduler* scheduler)
{
    Locked lock(transport_region);
    auto found = transports.find(name);
    if (found != transports.end())
        for (auto* x : found->second)
            if (x->scheduler == scheduler)
                return x;
    return nullptr;
}

t_itm* itm_getnamed(t_symbol* name, t_scheduler* scheduler, t_symbol* source, int32_t create) noexcept
{
    if (!scheduler)
        scheduler = main_scheduler;
    if (!name || name == sym::empty || name == sym::default_mark)
        name = sym::internal;
    auto* x = find(name, scheduler);
    return x || !create ? x : itm_new(name, scheduler, source);
}

// Objects that a plug-in host runs keep the time of their own scheduler.
static t_scheduler* scheduler_for(void* owner)
{
    auto* scheduler = scheduler_fromobject(owner);
    t_object* host = nullptr;
    if (!is_object(scheduler->owner) || object_obex_lookup(scheduler->owner, sym::pluginterface, &host) != 0 || !host)
        return main_scheduler;
    return object_attr_getlong(host, sym::plugcontext) == 1 ? scheduler : main_scheduler;
}

t_itm* itm_getfromarg(void* owner, t_symbol* name) noexcept
{
    auto* scheduler = scheduler_for(owner);
    t_symbol* source = nullptr;
    if (auto* patcher = patcher_around(owner))
        object_obex_lookupsym(patcher, sym::default_clock_source, &source);
    if (source == sym::empty)
        source = nullptr;
    auto* x = itm_getnamed(name, scheduler, source, 1);
    return source && x && x->name == sym::internal ? itm_getnamed(source, scheduler, source, 1) : x;
}

t_itm* itm_getglobal() noexcept { return global_transport; }
t_symbol* itm_getname(t_itm* x) noexcept { return x->name; }

t_itm* itm_reference(t_itm* x) noexcept
{
    if (x)
        ++x->references;
    return x;
}

void itm_dereference(t_itm* x) noexcept
{
    if (x && --x->references == 0)
        object_free(x);
}

void t_itm::closed()
{
    forget_events(this);
    Locked lock(transport_region);
    auto found = transports.find(name);
    if (found != transports.end() && std::erase(found->second, this) && found->second.empty())
        transports.erase(found);
}

// ---- start ---------------------------------------------------------------------------------------------------------------

void itm_initclass() noexcept
{
    if (global_transport)
        return;
    set_up_transport_events();
    set_up_time_values();
    set_up_clock_sources();
    {
        constexpr int32_t read_only = ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOSET;
        kiv::Class<t_itm> c("itm", sym::nobox);
        c.raw<&t_itm::notify>("notify")
            .attribute<&t_itm::tempo, transport_tempo, set_tempo_attribute>("tempo")
            .attribute<&t_itm::source_name, set_source>("clocksource")
            .attribute<&t_itm::resetbarcount>("resetbarcount")
            .attribute<sample_rate, refuse>("sr", read_only)
            .attribute<is_synced_from_outside, refuse>("externalsync", read_only);
        static_cast<Class*>(c.get())->is_kept_for_senders = true;      // one of its events may free it
    }
    global_transport = itm_reference(itm_reference(itm_new(sym::internal, nullptr, nullptr)));
    gensym("##plugsync_host##")->thing = reinterpret_cast<t_object*>(&global_transport->sync);
}
