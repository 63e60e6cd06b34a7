// Time values: a duration or position that the user gives in milliseconds, hours, hertz or samples, or in ticks,
// bars.beats.units or note values, which follow the tempo. The class declares it as an attribute, each object makes its
// own, and the value can then call the object when its time has come.
#pragma once

#include <kiv/itm.h>

enum {
    TIMEVALUE_POSITION = 0x1,      // bars.beats.units name a place, counted from 1
    TIMEVALUE_TICKSONLY = 0x2,
    TIMEVALUE_FIXEDONLY = 0x4,            // held in milliseconds
    TIMEVALUE_LOOKAHEAD = 0x8,            // adds the attribute "lookahead"
    TIMEVALUE_CLOCKS = 0x10,              // can be scheduled
    TIMEVALUE_OWNTICK = 0x20,             // the clocks call time_tick; adds the attribute "defer"
    TIMEVALUE_FIXEDUNIT = 0x40,           // kept by the value: its unit follows no tempo
    TIMEVALUE_PERMANENT = 0x80,           // setting it schedules it, and it runs at each passing
    TIMEVALUE_TRANSPORT = 0x100,          // adds the attribute "transport"
    TIMEVALUE_EVENTLIST = 0x200,          // adds the attribute "eventlist"
    TIMEVALUE_ASKSCHEDULE = 0x400,        // the owner's "canschedule" is asked first
    TIMEVALUE_NOLISTENFIXED = 0x800,      // no listening while the unit is fixed
    TIMEVALUE_NOUNITS = 0x1000,           // written without the unit's name
    TIMEVALUE_BBUVALUE = 0x2000,          // kept by the value: it was given as bars.beats.units
    TIMEVALUE_POSITIVE = 0x4000
};

KIV_BEGIN

void class_time_addattr(t_class* c, const char* name, const char* label, int32_t flags) noexcept;

// `tick` is a function (void* owner), with TIMEVALUE_OWNTICK (void* owner, int32_t defer).
t_time* time_new(void* owner, t_symbol* name, t_method tick, int32_t flags) noexcept;
t_time* time_getnamed(void* owner, t_symbol* name) noexcept;
t_itm* time_getitm(t_time* x) noexcept;

void time_setvalue(t_time* x, t_symbol* selector, int32_t argc, t_atom* argv) noexcept;
double time_getms(t_time* x) noexcept;
double time_getticks(t_time* x) noexcept;
int32_t time_isfixedunit(t_time* x) noexcept;
void time_getphase(t_time* x, double* phase, double* slope, double* ticks) noexcept;      // the slope is for one sample
void time_listen(t_time* x, t_symbol* attribute, int32_t flags) noexcept;                 // the attribute follows the value in ms
void time_enable_attributes(t_time* x) noexcept;

// With a second value, `quantize`, the time is moved to a multiple of it. It may be null.
void time_schedule(t_time* x, t_time* quantize) noexcept;
void time_schedule_limit(t_time* x, t_time* quantize) noexcept;      // at most one tick in each interval
void time_now(t_time* x, t_time* quantize) noexcept;
void time_stop(t_time* x) noexcept;
void time_tick(t_time* x) noexcept;
void time_setclock(t_time* x, t_symbol* setclock) noexcept;
double time_calcquantize(t_time* x, t_itm* transport, t_time* quantize) noexcept;

// The notation itself. Parsing answers -1 for a text that is no time; `bbu` receives bars, beats and units.
int32_t itm_parse(t_itm* x, int32_t argc, const t_atom* argv, int32_t flags, double* ticks, double* milliseconds, t_symbol** unit,
    int32_t bbu[3], char* bbu_given) noexcept;
void itm_format(
    t_itm* x, double milliseconds, double ticks, int32_t flags, t_symbol* unit, int32_t* argc, t_atom** argv) noexcept;

KIV_END
