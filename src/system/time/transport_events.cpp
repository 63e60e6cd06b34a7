// What waits in transports. A regular event leaves its list to run; permanent ones stay, and run whenever the transport passes
// them. For each kind a clock is set for the next.
#include <kiv/box.h>
#include <kiv/post.h>

#include <algorithm>
#include <cmath>
#include <string>

#include "core/atoms/known_symbols.h"
#include "core/classes/class.h"
#include "core/object/extra.h"
#include "core/object/object_range.h"
#include "system/events/event_context.h"
#include "system/scheduler/scheduler.h"
#include "system/time/transport.h"

namespace {

using Entry = t_itm_eventlist::Entry;

constexpr int32_t most_events = 300;      // that one call of the regular clock runs
constexpr double together = 3;            // ticks: what is no further ahead than this runs at once

uint64_t next_order = 0;
uint64_t last_run = 0;

bool is_event(const t_itmclock* event) { return is_object(event) && class_of(event) == kiv::class_of<t_itmclock>; }

// ---- lists, all under the lock -------------------------------------------------------------------------------------------

void insert(t_itm_eventlist& list, t_itmclock* event, double position)
{
    Entry entry = { position, next_order++, event };
    if (event->node) {
        event->node.value() = entry;
        event->place = list.entries.insert(std::move(event->node)).position;
    } else {
        event->place = list.entries.insert(entry).first;
    }
    event->list = &list;
}

void take_out(t_itmclock* event)
{
    if (event->list)
        event->node = event->list->entries.extract(event->place);
    event->list = nullptr;
    event->transport = nullptr;
}

void unset_all(t_itm_eventlist& list)
{
    while (!list.entries.empty())
        take_out(list.entries.begin()->event);
}

auto first_at(t_itm_eventlist& list, double position) { return list.entries.lower_bound({ position, 0, nullptr }); }

t_itm_eventlist& permanent_list(t_itm* x, t_symbol* name) { return name && name != sym::empty ? x->named[name] : x->permanent; }

// ---- clocks --------------------------------------------------------------------------------------------------------------

void arm(t_itm* x, kiv::Clock& clock, double position) { clock.set(std::max(transport_due_time(x, position), transport_now(x))); }

void arm_regular(t_itm* x)
{
    double position;
    {
        Locked lock(transport_region);
        if (x->regular.entries.empty())
            return;
        position = x->regular.entries.begin()->position;
    }
    arm(x, x->regular_clock, position);
}

// For the first event at the position or after it.
void arm_permanent(t_itm* x, double position, const t_itmclock* but = nullptr)
{
    {
        Locked lock(transport_region);
        auto next = first_at(x->permanent, position);
        if (next == x->permanent.entries.end() || next->event == but)
            return;
        x->permanent_due = position = next->position;
    }
    arm(x, x->permanent_clock, position);
}

// ---- running -------------------------------------------------------------------------------------------------------------

// One call of an event's task. The scheduler shows the event's own time meanwhile, as it does for clocks that are a little
// late, so what the task sets a clock for keeps its distance. It is made under the lock, and from then on whoever frees the
// owner on another thread waits; the event itself may go.
class TaskCall {
public:
    TaskCall(t_itm* x, const Entry& entry)
        : m_transport(x)
        , m_scheduler(!is_object(x->scheduler) || x->scheduler->chaintoglobal ? main_scheduler : x->scheduler)
        , m_outer_owner(m_scheduler->called_owner)
        , m_position(entry.position)
        , m_task(entry.event->task)
        , m_owner(entry.event->owner)
    {
        if (is_object(m_owner))
            m_scheduler->called_owner = static_cast<t_object*>(m_owner);
    }
    ~TaskCall() { m_scheduler->called_owner = m_outer_owner; }
    TaskCall(const TaskCall&) = delete;
    TaskCall& operator=(const TaskCall&) = delete;

    void operator()() const
    {
        double now = m_scheduler->current_time();
        double due = transport_due_time(m_transport, m_position);
        if (std::abs(now - due) < scheduler_slop)
            m_scheduler->time = due;
        {
            EventPosition running(m_transport, m_position);
            EventContext context(EVENTCONTEXT_SCHEDULER, m_owner);
            m_task(m_owner);
        }
        m_scheduler->time = now;
    }

private:
    t_itm* m_transport;
    t_scheduler* m_scheduler;
    t_object* m_outer_owner;
    double m_position;
    void (*m_task)(void*);
    void* m_owner;
};

// Runs the head of the regular list unless it lies beyond that position.
bool run_first(t_itm* x, double last_position)
{
    critical_enter(&transport_region);
    auto first = x->regular.entries.begin();
    if (first == x->regular.entries.end() || first->position > last_position) {
        critical_exit(&transport_region);
        return false;
    }
    TaskCall call(x, *first);
    take_out(first->event);
    critical_exit(&transport_region);
    call();
    return true;
}

// Runs the next permanent event from `place` on, and moves that behind it. None runs twice, not even one that sets itself
// anew.
bool run_next(t_itm* x, Entry& place, double last_position, uint64_t run)
{
    critical_enter(&transport_region);
    auto next = x->permanent.entries.lower_bound(place);
    while (next != x->permanent.entries.end() && next->event->last_run == run)
        ++next;
    if (next == x->permanent.entries.end() || next->position > last_position) {
        critical_exit(&transport_region);
        return false;
    }
    place = { next->position, next->order + 1, nullptr };
    next->event->last_run = run;
    x->last_permanent = next->event;
    TaskCall call(x, *next);
    critical_exit(&transport_region);
    call();
    return true;
}

}

void t_itm::run_regular_events()
{
    if (!itm_getstate(this))
        return;
    double position = itm_getticks(this);
    was_moved = false;
    for (int32_t i = 0; i < most_events && run_first(this, position + together); ++i)
        if (!is_object(this) || was_moved || !itm_getstate(this))
            return;
    arm_regular(this);
}

void t_itm::run_permanent_events()
{
    if (!itm_getstate(this))
        return;
    double position = itm_getticks(this);
    // A source that moves on once for each audio buffer steps over an event's position, and the event is due all the same.
    double most_late = has_internal_source(this) ? 5 : itm_getresolution();
    uint64_t run;
    {
        Locked lock(transport_region);
        last_permanent = nullptr;
        if (permanent_due >= 0 && permanent_due <= position && position - permanent_due <= most_late)
            position = permanent_due;
        permanent_due = -1;
        run = ++::last_run;
    }
    was_moved = false;
    Entry place = { position - 1, 0, nullptr };
    while (run_next(this, place, position + 1, run))
        if (!is_object(this) || was_moved || !itm_getstate(this))
            break;
    if (!is_object(this) || !itm_getstate(this))
        return;
    permanent_clock.unset();      // a task may have set it for an event that just ran
    arm_permanent(this, was_moved ? itm_getticks(this) : std::nextafter(position + 1, INFINITY));
}

void arm_events(t_itm* x)
{
    arm_regular(x);
    arm_permanent(x, itm_getticks(x));
}

void itm_poke(t_itm* x, double ticks) noexcept
{
    if (std::isfinite(ticks))
        arm(x, x->regular_clock, ticks);
}

// ---- setting -------------------------------------------------------------------------------------------------------------

static void set_event(t_itmclock* event, t_itm* x, t_symbol* name, double position, int32_t interval)
{
    if (!is_event(event) || !is_object(x))
        return;
    int32_t state = itm_getstate(x);
    t_itm_eventlist* list;
    {
        Locked lock(transport_region);
        take_out(event);
        if (event->is_silent || x->is_closed || !std::isfinite(position))
            return;
        list = event->is_permanent ? &permanent_list(x, name) : &x->regular;
        insert(*list, event, position);
        event->transport = x;
        event->interval = interval;
        event->was_running = state > 0;
    }
    if (list == &x->regular)
        arm_regular(x);
    else if (list == &x->permanent)      // lists with names are not played
        arm_permanent(x, itm_getticks(x));
}

void itmclock_set(t_itmclock* event, t_itm* x, t_symbol* list, double ticks) noexcept
{
    set_event(event, x, list, ticks, is_event(event) ? event->interval : 0);
}

void itmclock_delay(t_itmclock* event, t_itm* x, t_symbol* list, double ticks, int32_t interval) noexcept
{
    if (is_object(x))
        set_event(event, x, list, itm_getticks(x) + ticks, interval);
}

void itmclock_unset(t_itmclock* event) noexcept
{
    if (!is_event(event))
        return;
    Locked lock(transport_region);
    take_out(event);
}

// ---- seeking -------------------------------------------------------------------------------------------------------------

// An event keeps its distance, or goes to a multiple of its interval.
static double moved(const Entry& entry, double from, double to)
{
    if (double interval = entry.event->interval; interval != 0) {
        if (to >= entry.position && to - entry.position <= together)
            return entry.position;
        double position = interval * std::trunc(to / interval);
        return to > position ? position + interval : position;
    }
    double distance = entry.position - from;
    return to + (distance < 0 && !entry.event->was_running ? 0 : distance);
}

void move_regular_events(t_itm* x, double from, double to)
{
    Locked lock(transport_region);
    std::vector<Entry> entries(x->regular.entries.begin(), x->regular.entries.end());
    for (auto& entry : entries) {
        take_out(entry.event);
        insert(x->regular, entry.event, moved(entry, from, to));
        entry.event->transport = x;
    }
}

void rederive_permanent_events(t_itm* x)
{
    std::vector<t_time*> times;
    {
        Locked lock(transport_region);
        for (auto& entry : x->permanent.entries)
            if (entry.event->time)
                times.push_back(entry.event->time);
        if (x->permanent.entries.empty())
            return;
    }
    for (auto* time : times)
        object_method(time, sym::notify, sym::empty, sym::timesigchanged, x, nullptr);
    arm_permanent(x, itm_getticks(x), x->last_permanent);
}

// ---- lists by name -------------------------------------------------------------------------------------------------------

t_itm_eventlist* itm_switcheventlist(t_itm* x, t_symbol* name) noexcept
{
    Locked lock(transport_region);
    if (!name || name == sym::empty)
        return x->current_list = &x->permanent;
    auto found = x->named.find(name);
    return x->current_list = found == x->named.end() ? nullptr : &found->second;
}

void itm_deleteeventlist(t_itm* x, t_symbol* name) noexcept
{
    Locked lock(transport_region);
    auto found = x->named.find(name);
    if (found == x->named.end())
        return;
    if (x->current_list == &found->second)
        x->current_list = &x->permanent;
    unset_all(found->second);
    x->named.erase(found);
}

t_itm* itm_eventlistseek(t_itm* x) noexcept { return x; }

int32_t itm_geteventlistnames(t_itm* x, int32_t* count, t_symbol*** names) noexcept
{
    Locked lock(transport_region);
    auto* keys = hashtab_new(0);
    for (auto& [name, list] : x->named)
        hashtab_storeflags(keys, name, name, OBJPTR_DATA);
    int32_t result = hashtab_getkeys(keys, count, names);
    object_free(keys);
    return result;
}

static void post_events(t_itm* x, const char* title, const t_itm_eventlist& list)
{
    std::vector<std::string> lines;
    {
        Locked lock(transport_region);
        for (auto& entry : list.entries) {
            char position[400];
            snprintf(position, sizeof position, " %.2f", entry.position);
            auto* owner = entry.event->owner;
            if (owner && !is_object(owner))
                lines.push_back("BAD OWNER -- this is not good");
            else
                lines.push_back((owner ? object_classname(owner)->name : "<no owner>") + std::string(position));
        }
    }
    post("%s %s:", x->name->name, title);
    for (auto& line : lines)
        post("%s", line.c_str());
}

void itm_dump(t_itm* x) noexcept
{
    post_events(x, "regular list", x->regular);
    post_events(x, "permanent list", x->permanent);
    if (x->current_list)
        post_events(x, "current eventlist", *x->current_list);
}

// ---- making and freeing --------------------------------------------------------------------------------------------------

t_itmclock* itmclock_new(void* owner, t_time* time, void (*task)(void*), t_method, int32_t permanent) noexcept
{
    auto* event = kiv::make<t_itmclock>();
    if (!event)
        return nullptr;
    event->time = time;
    event->task = task;
    event->owner = owner;
    event->is_permanent = permanent != 0;
    if (auto* extra = is_object(owner) ? make_extra(owner) : nullptr) {
        Locked lock(transport_region);
        event->is_silent = extra->flags & Extra::DYING;
        if (!event->is_silent) {
            event->owned.enter(extra->transport_events, event);
            extra->flags |= Extra::OWNS_CLOCKS;
        }
    }
    return event;
}

void t_itmclock::closed()
{
    Locked lock(transport_region);
    take_out(this);
    owned.leave();
}

void unset_events(t_object* owner)
{
    Locked lock(transport_region);
    auto* extra = extra_of(owner);
    while (auto* event = extra->transport_events) {
        event->owned.leave();
        event->is_silent = true;
        take_out(event);
    }
}

void forget_events(t_itm* x)
{
    Locked lock(transport_region);
    x->is_closed = true;
    unset_all(x->regular);
    unset_all(x->permanent);
    for (auto& [name, list] : x->named)
        unset_all(list);
}

void set_up_transport_events() { kiv::Class<t_itmclock>("itmclock", sym::nobox); }
