// Time values inside the program. They belong to their owner's TimeInterface, which stands in the owner's extra data and goes
// with it. Since an owner may still use one in a method in which it was freed, a value stays readable until that is over.
#pragma once

#include <kiv/clock.h>
#include <kiv/time.h>

#include <map>

#include "system/time/musical_time.h"

// A text or message, understood. What it was not given in is 0, or reckoned from the other.
struct ParsedTime {
    double ticks = 0;
    double milliseconds = 0;
    t_symbol* unit = nullptr;
    bool has_bbu = false;
    BarBeatUnits bbu = { 0, 0, 0 };
};

bool parse_time(t_itm* x, int32_t argc, const t_atom* argv, int32_t flags, ParsedTime& result);      // false: it is no time

struct t_time : t_object {
    t_time(void* owner, t_symbol* name, t_method tick, int32_t flags);
    void closed();
    void notify(t_symbol* sender_name, t_symbol* message, void* sender, t_attribute* attribute);

    void set(int32_t argc, const t_atom* argv);
    void rederive();      // after the time signature changed
    void changed();       // notifies the listening attribute
    void schedule_when_permanent();
    void call_owner() { kiv::call(tick, owner, t_word(defer)); }

    bool is_fixed() const { return flags & TIMEVALUE_FIXEDUNIT; }
    double delay_ticks(t_itm* transport) { return time_calcquantize(this, transport, quantize); }

    double ticks = 0;
    double milliseconds = 0;
    double samples = 0;        // of a value in samples, which follows the current sample rate
    double lookahead = 0;      // negative
    t_symbol* unit;
    t_symbol* name;
    int32_t flags;
    t_object* owner;
    t_clock* clock = nullptr;      // for fixed units; the event is for the others
    t_itmclock* event = nullptr;
    t_method tick;
    t_symbol* event_list;
    t_symbol* listener = nullptr;      // the owner's attribute that is kept at the value in milliseconds
    t_itm* listening_to = nullptr;
    double next_due = 0;      // of time_schedule_limit: in milliseconds, or in ticks
    t_time* quantize = nullptr;
    BarBeatUnits bbu = { 0, 0, 0 };
    t_symbol* setclock;
    char defer = 0;
    bool is_scheduled = false;      // by time_schedule_limit; what waits may have been dropped since
    bool is_ticking = false;
};

struct TimeInterface : t_object {
    explicit TimeInterface(t_itm* transport)
        : transport(itm_reference(transport))
    {
    }
    void closed();

    std::map<t_symbol*, t_time*> times;
    t_itm* transport;
};

TimeInterface* time_interface(void* owner);      // null when the owner has none
void change_transport(t_object* owner, t_symbol* name);

void set_up_time_values();
