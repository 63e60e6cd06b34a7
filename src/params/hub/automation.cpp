// Values between a hub and its host: automation and modulation that arrive, on any thread, and the changes that are reported back.
#include <kiv/post.h>

#include <algorithm>

#include "params/hub/hub.h"
#include "params/model/values.h"
#include "system/events/event_context.h"

static_assert(sizeof(t_automation_record) == 32 && sizeof(t_automation_notice) == 32);

// ---- from the host --------------------------------------------------------------------------------------------------

static void add_to_ramp_list(t_param_hub* hub, t_param_object* p)
{
    std::lock_guard hold(hub->lock);
    if (p->hub == hub && !p->is_on_ramp_list.exchange(true))
        hub->ramp_list.push_back(p);
}

// A jump whose time has not passed is applied at once. Everything else waits for a tick.
static void begin_ramp(t_param_hub* hub, t_param_object* p, Ramp& ramp, double target, double time, double duration)
{
    {
        std::lock_guard hold(p->lock);
        ramp.begin(target, time, duration);
    }
    if (duration == 0 && time >= parameter_time(p))
        param_object_update(p, false, time);
    add_to_ramp_list(hub, p);
}

void set_automation_value(t_param_hub* hub, int32_t index, double value, double time, double ramp, t_word extra)
{
    EventContext context(EVENTCONTEXT_REMOTE, hub);
    auto* p = hub->indexed(index);
    if (!p || std::isnan(value) || !std::isfinite(time) || !std::isfinite(ramp))
        return;
    value = p->range().constrain(value);
    if (hub->is_restoring() && collect_for_restore(hub, p, keep_value(atoms_of(value))))
        return;
    begin_ramp(hub, p, p->automation, value, time, ramp);
    t_automation_notice notice { time, index, float(value), ramp, extra };
    notify_automation_clients(p, &notice);
}

static void set_modulation_value(t_param_hub* hub, int32_t index, double target, double time, double ramp, t_word extra)
{
    EventContext context(EVENTCONTEXT_REMOTE, hub);
    auto* p = hub->indexed(index);
    if (!p || hub->is_restoring() || !std::isfinite(float(target)) || !std::isfinite(time) || !std::isfinite(ramp))
        return;
    begin_ramp(hub, p, p->modulation, target, time, ramp);
    t_modulation_notice notice { time, target, ramp, index, extra };
    notify_modulation_clients(p, &notice);
}

static std::vector<t_param_object*> take_ramp_list(t_param_hub* hub)
{
    std::lock_guard hold(hub->lock);
    auto taken = hub->ramp_list;
    hub->ramp_list.clear();      // keeps its capacity, so that automating allocates nothing
    for (auto* p : taken)
        p->is_on_ramp_list = false;
    return taken;
}

static bool has_running_ramp(t_param_object* p)
{
    std::lock_guard hold(p->lock);
    return !p->is_placeholder() && (p->automation.is_running() || p->modulation.is_running());
}

static void tick(t_param_hub* hub)
{
    EventContext context(EVENTCONTEXT_REMOTE, hub);
    std::vector<std::pair<RestoringPlace, t_param_object*>> ramping;      // the main thread may change the places meanwhile
    for (auto* p : take_ramp_list(hub))
        ramping.push_back({ restoring_place(p), p });
    if (ramping.empty())
        return;
    std::ranges::stable_sort(ramping, {}, [](auto& entry) { return entry.first; });
    double time = parameter_time(ramping.front().second);
    for (auto& [place, p] : ramping) {
        param_object_update(p, false, time);
        if (has_running_ramp(p))
            add_to_ramp_list(hub, p);
    }
}

// ---- to the host ----------------------------------------------------------------------------------------------------

static int32_t create_param_automation(t_param_hub* hub, int32_t index, double value)
{
    auto ask = [&](t_symbol* question) { return reinterpret_cast<t_object*>(object_method(hub->plug_interface, question)); };
    auto* buffer = is_object(hub->plug_interface) ? ask(sym::automationoutput) : nullptr;
    if (!buffer)
        return -1;
    t_automation_record record { 0, index, float(value), {} };
    if (auto* audio = ask(sym::audiobuffer))
        object_method(audio, sym::server_getschedtime, &record.time);
    if (int32_t(object_method(buffer, sym::write, 1, 1, &record)) != 0)
        return 0;
    cpost("create_param_automation: parambuffer is full!\n");
    return -1;
}

int32_t report_to_host(t_param_hub* hub, t_param_object* p)
{
    int32_t index = p->index;
    if (!hub->plug_interface || hub->indexed(index) != p)
        return -1;
    return create_param_automation(hub, index, p->read(&t_param_object::automation).value);
}

template<int Mark> static void mark_gesture(t_param_hub* hub)
{
    if (is_host_ostrin())
        create_param_automation(hub, AUTOMATION_GESTURE_INDEX, Mark);
}

void add_automation_messages(HubClass& c)
{
    c.raw<set_automation_value>("setautomationvalue")
        .raw<set_modulation_value>("setmodulationvalue")
        .raw<tick>("tick")
        .raw<mark_gesture<1>>("begingesture")
        .raw<mark_gesture<0>>("endgesture");
}
