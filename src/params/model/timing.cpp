// When a parameter's value reaches its box: ramps are advanced, automation and modulation are combined, the update limit holds
// values back, and "parameter_defer" moves them to the main thread.
#include "core/base/thread_state.h"
#include "params/model/values.h"
#include "system/events/event_context.h"
#include "system/scheduler/scheduler.h"

double parameter_time(t_param_object* p) { return scheduler_fromobject(p)->current_time(); }

static double modulated(const t_param_object* p, double value, double amount)
{
    ParameterRange limits { p->lmin, p->lmax };
    switch (p->modmode) {
    case MODULATION_UNIPOLAR: return value * (0.5 * amount + 0.5) + (0.5 - 0.5 * amount) * limits.low;
    case MODULATION_BIPOLAR: {
        bool is_in_lower_half = value <= (limits.high + limits.low) / 2;
        return limits.clip(value + amount * (is_in_lower_half ? value - limits.low : limits.high - value));
    }
    case MODULATION_ADDITIVE: return limits.clip(value + (limits.high - limits.low) * 0.5 * amount);
    case MODULATION_ABSOLUTE: return limits.clip(value + amount);
    default: return value;
    }
}

static void param_object_combine(t_param_object* p, double time)
{
    std::unique_lock hold(p->lock);
    p->last_update_time = time;
    p->pending_update = false;
    double value = modulated(p, p->automation.value, p->modulation.value);
    hold.unlock();
    EventContext context(EVENTCONTEXT_REMOTE, p, parameter_context(p));      // keeps the parameter readable
    Updating updating(p);
    apply_value(p, value);
}

// Advances the ramps. Returns the time since the last update, or nothing when the box needs no new value.
static std::optional<double> advance(t_param_object* p, bool force, double time)
{
    std::lock_guard hold(p->lock);
    double elapsed = p->last_update_time ? time - *p->last_update_time : HUGE_VAL;
    if (elapsed == 0 && !force)
        return std::nullopt;
    if (elapsed <= -1)
        p->last_update_time = 0;
    p->pending_update |= p->automation.advance(time);
    p->pending_update |= p->modulation.advance(time);
    p->pending_update |= force;
    return p->pending_update ? std::optional(elapsed) : std::nullopt;
}

void param_object_update(t_param_object* p, bool force, double time)
{
    bool is_from_box = ValueSetting::comes_from_box(p);
    if (!p->initialized || (p->busy && !is_from_box))
        return;
    auto elapsed = advance(p, force, time);
    if (!elapsed)
        return;
    clock_unset(p->update_clock);
    if (double limit = p->speedlim; !is_from_box && *elapsed < limit)
        clock_fdelay(p->update_clock, limit - std::max(*elapsed, 0.0));
    else if (!is_from_box && p->defer && !on_main_thread())
        p->update_qelem.set();
    else
        param_object_combine(p, time);
}

void param_object_deferredupdate(t_param_object* p) { param_object_combine(p, parameter_time(p)); }

void param_object_updateclock(void* x)
{
    auto* p = static_cast<t_param_object*>(static_cast<t_object*>(x));
    if (p->defer)
        p->update_qelem.set();
    else
        param_object_deferredupdate(p);
}

void notify_automation_clients(t_param_object* p, t_automation_notice* notice)
{
    if (p->autoclient_count > 0)
        object_notify(p, sym::param_automate, notice);
}

void notify_modulation_clients(t_param_object* p, t_modulation_notice* notice)
{
    if (p->autoclient_count > 0)
        object_notify(p, sym::param_modulate, notice);
}
