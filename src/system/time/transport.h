// Transports, and the events that wait in them. One short lock covers what threads share: the lists, and the line from time to
// position. It is never held while an event's task, a clock source or a listener is called.
#pragma once

#include <kiv/clock.h>
#include <kiv/time.h>

#include <atomic>
#include <map>
#include <set>
#include <vector>

#include "core/base/critical.h"
#include "system/events/owned.h"
#include "system/time/musical_time.h"

extern CriticalRegion& transport_region;

// Events in the order of their positions, those of equal ones in the order in which they were set.
struct t_itm_eventlist {
    struct Entry {
        double position;
        uint64_t order;
        t_itmclock* event;
        bool operator<(const Entry& other) const
        {
            return position < other.position || (position == other.position && order < other.order);
        }
    };
    std::set<Entry> entries;
};

struct t_itmclock : t_object {
    void closed();

    t_time* time;      // whose event it is, or null
    void (*task)(void* owner);
    void* owner;
    bool is_permanent;
    int32_t interval = 0;      // a seek moves it to a multiple of this

    t_itm* transport = nullptr;      // while it is set; then the node that holds it in the list stays with it
    t_itm_eventlist* list = nullptr;
    std::set<t_itm_eventlist::Entry>::iterator place;
    std::set<t_itm_eventlist::Entry>::node_type node;
    bool was_running = false;      // whether the transport ran when the event was set
    uint64_t last_run = 0;

    Owned<t_itmclock> owned;
    bool is_silent = false;      // its owner was freed: it can't be set any more
};

struct t_itm : t_object {
    static t_itm* create(t_symbol* name) { return itm_new(name, nullptr, nullptr); }
    t_itm(t_symbol* name, t_scheduler* scheduler, t_itm_clocksource* source);
    void closed();

    void notify(t_symbol* sender_name, t_symbol* message, void* sender, void* data);
    void run_regular_events();
    void run_permanent_events();

    t_symbol* name;
    t_scheduler* scheduler;
    std::atomic<int32_t> references = 0;
    std::atomic<t_itm_clocksource*> source;
    t_symbol* source_name;

    // What the internal source answers.
    std::atomic<int32_t> is_running = 0;
    double tempo = 120;
    int32_t numerator = 4;
    int32_t denominator = 4;

    // The line from time to position, under the lock: at `time` it was there, and goes on at this rate while it runs.
    struct Anchor {
        double time = 0;
        double position = 0;
        double ticks_per_ms = 0;
    } anchor;
    BarOrigin origin;
    char resetbarcount = 0;
    std::atomic<bool> has_new_signature = false;      // until the next seek
    double last_tempo_set = 120;

    bool is_closed = false;      // nothing can be set in it any more
    t_itm_eventlist regular;
    t_itm_eventlist permanent;
    std::map<t_symbol*, t_itm_eventlist> named;
    t_itm_eventlist* current_list = nullptr;
    double permanent_due = -1;                 // where the permanent clock is set for; -1: it is not set
    t_itmclock* last_permanent = nullptr;      // only compared
    std::atomic<bool> was_moved = false;       // by a seek, which ends the run that is under way

    kiv::Clock regular_clock;
    kiv::Clock permanent_clock;
    t_plugsync sync;
};

// ---- time and position ---------------------------------------------------------------------------------------------------
double transport_now(const t_itm* x);                      // its own scheduler's time
double transport_due_time(t_itm* x, double position);      // when the transport reaches, or reached, a position
double transport_tempo(t_itm* x);
Meter transport_meter(t_itm* x);
double ticks_to_samples(t_itm* x, double ticks);      // whole samples

// While an event runs, its position is the transport's for that thread.
class EventPosition {
public:
    EventPosition(t_itm* x, double position);
    ~EventPosition();
    EventPosition(const EventPosition&) = delete;
    EventPosition& operator=(const EventPosition&) = delete;

private:
    t_itm* m_outer;
    double m_outer_position;
};

// ---- clock sources -------------------------------------------------------------------------------------------------------
void set_up_clock_sources();
t_itm_clocksource* source_of(const t_itm* x);      // the internal one when its own has gone
bool has_internal_source(const t_itm* x);
t_itm_clocksource* find_source(t_symbol* name);      // made if new; the empty symbol and "default" mean the internal one

// ---- events --------------------------------------------------------------------------------------------------------------
void set_up_transport_events();
void arm_events(t_itm* x);      // both clocks, for what comes next
void move_regular_events(t_itm* x, double from, double to);
void rederive_permanent_events(t_itm* x);      // after the time signature changed
void forget_events(t_itm* x);                  // the transport goes: its events are not set any more
void unset_events(t_object* owner);            // the owner goes
