#include "system/time/time_value.h"

#include <kiv/box.h>

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "core/attributes/attribute.h"
#include "core/base/number.h"
#include "core/classes/class.h"
#include "core/object/object_range.h"
#include "system/scheduler/scheduler.h"
#include "system/scheduler/setclock.h"
#include "system/time/transport.h"

static bool is_time(const t_time* x) { return is_object(x) && class_of(x) == kiv::class_of<t_time>; }

// ---- owners --------------------------------------------------------------------------------------------------------------

TimeInterface* time_interface(void* owner)
{
    t_object* found = nullptr;
    object_obex_lookup(owner, sym::time, &found);
    return is_object(found) && class_of(found) == kiv::class_of<TimeInterface> ? static_cast<TimeInterface*>(found) : nullptr;
}

static TimeInterface* make_interface(void* owner, t_symbol* transport)
{
    auto* made = kiv::make<TimeInterface>(itm_getfromarg(owner, transport));
    if (made)
        object_obex_store(owner, sym::time, made);
    return made;
}

void TimeInterface::closed()
{
    for (auto& [name, time] : std::exchange(times, {}))
        object_free(time);
    itm_dereference(transport);
}

t_time* time_getnamed(void* owner, t_symbol* name) noexcept
{
    auto* all = time_interface(owner);
    if (!all)
        return nullptr;
    auto found = all->times.find(name);
    return found == all->times.end() ? nullptr : found->second;
}

t_itm* time_getitm(t_time* x) noexcept
{
    auto* all = is_time(x) ? time_interface(x->owner) : nullptr;
    return all ? all->transport : nullptr;
}

static void listen_to(t_time* x, t_itm* transport)
{
    if (x->listening_to)
        object_detach_byptr(x, x->listening_to);
    x->listening_to = transport;
    if (transport)
        object_attach_byptr(x, transport);
}

void change_transport(t_object* owner, t_symbol* name)
{
    auto* all = time_interface(owner);
    if (!all) {
        make_interface(owner, name);
        return;
    }
    auto* transport = itm_reference(itm_getfromarg(owner, name));
    if (!transport || transport == all->transport)
        return itm_dereference(transport);
    auto* old = std::exchange(all->transport, transport);
    for (auto& [attribute, time] : std::map(all->times)) {
        if (!is_time(time))
            continue;
        if (time->listening_to)
            listen_to(time, transport);
        if (time->event) {
            itmclock_unset(time->event);
            object_method(owner, sym::reschedule, time);
        }
    }
    itm_dereference(old);
}

// ---- making and freeing --------------------------------------------------------------------------------------------------

t_time::t_time(void* owner, t_symbol* name, t_method tick, int32_t flags)
    : unit(flags & TIMEVALUE_TICKSONLY ? sym::ticks : sym::ms)
    , name(name)
    , flags(flags & TIMEVALUE_TICKSONLY ? flags & ~TIMEVALUE_FIXEDUNIT : flags | TIMEVALUE_FIXEDUNIT)
    , owner(static_cast<t_object*>(owner))
    , tick(tick)
    , event_list(sym::empty)
    , setclock(sym::empty)
{
}

t_time* time_new(void* owner, t_symbol* name, t_method tick, int32_t flags) noexcept
{
    auto* all = time_interface(owner);
    if (!all)
        all = make_interface(owner, sym::empty);
    auto* x = all ? kiv::make<t_time>(owner, name, tick, flags) : nullptr;
    if (!x)
        return nullptr;
    object_free(std::exchange(all->times[name], x));
    object_obex_storeflags(x, sym::hash_S, scheduler_fromobject(owner), OBJPTR_DATA);
    if (flags & TIMEVALUE_CLOCKS) {
        bool is_own = flags & TIMEVALUE_OWNTICK;
        void* target = is_own ? x : owner;
        auto task = is_own ? [](void* x) { time_tick(static_cast<t_time*>(x)); } : reinterpret_cast<void (*)(void*)>(tick);
        x->clock = clock_new(target, task);
        x->event = itmclock_new(target, x, task, nullptr, flags & TIMEVALUE_PERMANENT);
    }
    return x;
}

void t_time::closed()
{
    if (auto* all = time_interface(owner)) {
        auto found = all->times.find(name);
        if (found != all->times.end() && found->second == this)
            all->times.erase(found);
    }
    object_free(std::exchange(clock, nullptr));
    object_free(std::exchange(event, nullptr));
}

// ---- values --------------------------------------------------------------------------------------------------------------

static double fixed_ms(const t_time* x, t_itm* transport)
{
    return x->unit == sym::samples ? itm_sampstoms(transport, x->samples) : x->milliseconds;
}

double time_getms(t_time* x) noexcept
{
    auto* transport = time_getitm(x);
    if (!transport)
        return 0;
    return x->is_fixed() ? fixed_ms(x, transport) : itm_tickstoms(transport, x->ticks);
}

double time_getticks(t_time* x) noexcept { return is_time(x) ? x->ticks : 0; }
int32_t time_isfixedunit(t_time* x) noexcept { return is_time(x) && x->is_fixed(); }

void t_time::changed()
{
    if (listener)
        object_attr_setfloat(owner, listener, float(time_getms(this)));
}

void t_time::schedule_when_permanent()
{
    if (!(flags & TIMEVALUE_PERMANENT))
        return;
    if (flags & TIMEVALUE_ASKSCHEDULE && !object_method(owner, sym::canschedule, name))
        return;
    time_schedule(this, nullptr);
}

void t_time::set(int32_t argc, const t_atom* argv)
{
    auto* transport = time_getitm(this);
    ParsedTime given;
    if (!transport || !parse_time(transport, argc, argv, flags, given))
        return;
    if (flags & TIMEVALUE_POSITION && (given.ticks < 0 || given.milliseconds < 0))      // no transport ever gets there
        return;
    ticks = given.ticks;
    milliseconds = given.milliseconds;
    unit = given.unit;
    bbu = given.bbu;
    if (unit == sym::samples)
        samples = itm_mstosamps(transport, milliseconds);
    flags &= ~(TIMEVALUE_FIXEDUNIT | TIMEVALUE_BBUVALUE);
    flags |= (itm_isunitfixed(unit) ? TIMEVALUE_FIXEDUNIT : 0) | (given.has_bbu ? TIMEVALUE_BBUVALUE : 0);
    schedule_when_permanent();
    changed();
}

void time_setvalue(t_time* x, t_symbol* selector, int32_t argc, t_atom* argv) noexcept
{
    if (!is_time(x))
        return;
    std::vector<t_atom> atoms(argv, argv + std::max(argc, 0));
    if (selector && selector != sym::list && selector != sym::int_ && selector != sym::float_)
        atoms.insert(atoms.begin(), { ATOM_SYMBOL, { .s = selector } });
    x->set(int32_t(atoms.size()), atoms.data());
}

static bool is_before(const BarBeatUnits& a, const BarBeatUnits& b)
{
    if (a.bars != b.bars)
        return a.bars < b.bars;
    if (a.beats != b.beats)
        return a.beats < b.beats;
    return a.units < b.units;
}

void t_time::rederive()
{
    auto* transport = time_getitm(this);
    if (!transport || !(flags & TIMEVALUE_BBUVALUE))
        return;
    int32_t is_position = flags & TIMEVALUE_POSITION;
    if (is_position) {
        BarBeatUnits now;
        itm_tickstobarbeatunits(transport, itm_getticks(transport), &now.bars, &now.beats, &now.units, 1);
        if (is_before(bbu, now))
            return;
    }
    double old_ticks = ticks;
    itm_barbeatunitstoticks(transport, bbu.bars, bbu.beats, bbu.units, &ticks, is_position);
    if (is_position && ticks == old_ticks)
        return;      // its event stays where it is, and does not run twice when it is the place of the change
    milliseconds = itm_tickstoms(transport, ticks);
    if (is_fixed())
        changed();
    schedule_when_permanent();
}

void time_getphase(t_time* x, double* phase, double* slope, double* ticks) noexcept
{
    *phase = 0;
    auto* transport = time_getitm(x);
    if (!transport || x->is_fixed())
        return;
    double position = itm_getticks(transport), length = x->ticks;
    if (ticks)
        *ticks = position;
    if (length != 0)
        *phase = std::fmod(position, length) / length;
    if (slope) {
        double samples = ticks_to_samples(transport, length);
        *slope = itm_getstate(transport) && samples != 0 ? 1 / samples : 0;
    }
}

// ---- hearing of the transport --------------------------------------------------------------------------------------------

void time_listen(t_time* x, t_symbol* attribute, int32_t flags) noexcept
{
    auto* transport = time_getitm(x);
    if (!attribute || !transport)
        return;
    x->listener = attribute;
    if (!x->listening_to && !(flags & TIMEVALUE_NOLISTENFIXED && x->is_fixed()))
        listen_to(x, transport);
    x->changed();
}

void t_time::notify(t_symbol*, t_symbol* message, void* sender, t_attribute* attribute)
{
    if (message == sym::attr_modified && sender == listening_to && is_object(attribute) && attribute->name == sym::tempo)
        changed();
    else if (message == sym::timesigchanged)
        rederive();
}

void time_enable_attributes(t_time* x) noexcept
{
    if (!is_time(x))
        return;
    object_attr_setdisabled(x->owner, sym::quantize, x->is_fixed());
    object_attr_setdisabled(x->owner, sym::transport, x->is_fixed());
}

// ---- clocks --------------------------------------------------------------------------------------------------------------

static void delay_clock(const t_time* x, double milliseconds)
{
    if (x->clock)
        setclock_fdelay(x->setclock->thing, x->clock, milliseconds);
}

void time_setclock(t_time* x, t_symbol* name) noexcept
{
    if (!is_time(x))
        return;
    auto* old = as_setclock(x->setclock->thing);
    x->setclock = name ? name : sym::empty;
    if (!x->clock || !x->clock->queue)
        return;
    double now = old ? setclock_fgettime(old) : scheduler_fromobject(x->owner)->current_time();
    double left = x->clock->time - now;
    clock_unset(x->clock);
    if (left >= 0)
        delay_clock(x, left);
}

static int32_t interval_of(const t_time* quantize) { return is_time(quantize) ? to_int(quantize->ticks) : 0; }

// Only one of the clock and the event waits at a time, also when the unit has changed since it was set.
static void wait(t_time* x, t_itm* transport, double ticks, t_time* quantize)
{
    clock_unset(x->clock);
    itmclock_delay(x->event, transport, nullptr, ticks, interval_of(quantize));
}

static void wait(t_time* x, double milliseconds)
{
    itmclock_unset(x->event);
    delay_clock(x, milliseconds);
}

static bool is_at_position(const t_time* x)
{
    return (x->flags & (TIMEVALUE_PERMANENT | TIMEVALUE_POSITION)) == (TIMEVALUE_PERMANENT | TIMEVALUE_POSITION);
}

void time_schedule(t_time* x, t_time* quantize) noexcept
{
    auto* transport = time_getitm(x);
    if (!transport)
        return;
    if (x->is_fixed())
        wait(x, fixed_ms(x, transport));
    else if (is_at_position(x))
        itmclock_set(x->event, transport, nullptr, x->ticks);
    else
        wait(x, transport, time_calcquantize(x, transport, quantize), quantize);
}

static double quantized(t_itm* transport, double ticks, const t_time* quantize)
{
    double unit = is_time(quantize) ? quantize->ticks : 0;
    if (unit == 0)
        return ticks;
    double position = itm_getticks(transport);
    double count = (position + ticks) / unit, whole = std::trunc(count);
    if (count - whole > 0.49 || (count - whole > 0 && unit > ticks))
        ++whole;
    double delay = whole * unit - position;
    return delay < 0 ? 2 * ticks - delay : delay;
}

double time_calcquantize(t_time* x, t_itm* transport, t_time* quantize) noexcept
{
    return is_time(x) ? quantized(transport, x->ticks, quantize) : 0;
}

void time_now(t_time* x, t_time* quantize) noexcept
{
    auto* transport = time_getitm(x);
    if (!transport)
        return;
    if (x->is_fixed())
        wait(x, 0);
    else if (is_at_position(x))
        itmclock_set(x->event, transport, nullptr, 0);
    else
        wait(x, transport, quantized(transport, 0, quantize), quantize);
}

void time_stop(t_time* x) noexcept
{
    if (!is_time(x))
        return;
    clock_unset(x->clock);
    itmclock_unset(x->event);
}

static bool waits(const t_time* x) { return (x->clock && x->clock->queue) || (x->event && x->event->transport); }

// Ticks at once when the last tick is long enough ago, else when it will be. A time that went back since then does not count.
void time_schedule_limit(t_time* x, t_time* quantize) noexcept
{
    auto* transport = time_getitm(x);
    if (!transport || (x->is_scheduled && (x->is_ticking || waits(x))))
        return;
    x->is_scheduled = false;
    x->quantize = quantize;
    bool is_fixed = x->is_fixed();
    double now = is_fixed ? scheduler_fromobject(x->owner)->current_time() : itm_getticks(transport);
    double delay = is_fixed ? fixed_ms(x, transport) : x->delay_ticks(transport);
    if (x->next_due - now > delay)
        x->next_due = now;
    if (x->next_due <= now) {
        x->next_due = now + delay;
        x->call_owner();
        return;
    }
    x->is_scheduled = true;
    if (is_fixed)
        wait(x, x->next_due - now);
    else
        wait(x, transport, x->next_due - now, quantize);
}

void time_tick(t_time* x) noexcept
{
    if (!is_time(x))
        return;
    bool was_ticking = std::exchange(x->is_ticking, true);
    x->call_owner();
    x->is_ticking = was_ticking;
    auto* transport = time_getitm(x);
    if (!transport || !std::exchange(x->is_scheduled, false))
        return;
    if (x->is_fixed())
        x->next_due = scheduler_fromobject(x->owner)->current_time() + fixed_ms(x, transport);
    else
        x->next_due = itm_getticks(transport) + x->delay_ticks(transport);
}

// ---- start ---------------------------------------------------------------------------------------------------------------

void set_up_time_values()
{
    kiv::Class<TimeInterface>("itm_interface", sym::nobox);
    kiv::Class<t_time> c("time", sym::nobox);
    c.raw<&t_time::notify>("notify");
    static_cast<Class*>(c.get())->is_kept_for_senders = true;
}
