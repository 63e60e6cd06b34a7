// Musical time. A transport counts ticks, 480 in a quarter note unless set otherwise, at a tempo that its clock source
// gives; there is one for each name and scheduler. When it comes to an event's position, the event runs on that
// scheduler's thread.
#pragma once

#include <kiv/object.h>

typedef struct t_itm t_itm;
typedef struct t_itmclock t_itmclock;
typedef struct t_itm_eventlist t_itm_eventlist;
typedef struct t_time t_time;

// A clock source gives transports their time. Its provider fills in the functions, and notifies the source of
// "updatestate" (running), "tempo" (double*), "seek" (double[2]: from, to) and "timesigchanged" (t_itm_timesig*).
typedef struct t_itm_clocksource {
    t_object ob;
    void (*cs_getticks)(struct t_itm_clocksource* source, t_itm* x, double* ticks);
    int32_t (*cs_getstate)(struct t_itm_clocksource* source, t_itm* x);      // nonzero while running
    t_symbol* name;
    t_word unused;
    void (*cs_gettempo)(struct t_itm_clocksource* source, t_itm* x, double* tempo);
    void (*cs_gettimesig)(struct t_itm_clocksource* source, t_itm* x, int32_t* numerator, int32_t* denominator);
    void (*cs_getsr)(struct t_itm_clocksource* source, t_itm* x, double* samples_per_second);      // may be null
} t_itm_clocksource;

typedef struct t_itm_timesig {
    int32_t numerator;
    int32_t denominator;
    double origin;      // ticks from which bars are counted, and the bar there; both -1: from the current position
    int32_t origin_bar;
} t_itm_timesig;

// The global transport as a plug-in host reads it: the thing of "##plugsync_host##". The reader calls `update` first.
typedef struct t_plugsync {
    double unused[3];      // 0
    double quarters;       // the position in quarter notes
    int32_t numerator;
    int32_t denominator;
    float quarters_per_beat;
    int32_t beat;      // beats and bars count from 1
    int32_t bar;
    int32_t reserved;
    double quarters_in_beat;         // how far the position is into its beat
    double samples_per_quarter;      // at 44100 samples a second
    int32_t running;
    int32_t flags;      // 0x1e once updated
    int32_t (*update)(struct t_plugsync* x);
    t_itm* transport;
    double tempo;
} t_plugsync;

KIV_BEGIN

void itm_initclass(void) noexcept;

// Without a scheduler the main one is meant, without a source the usual one. A new transport has no reference yet.
t_itm* itm_new(t_symbol* name, t_scheduler* scheduler, t_symbol* source) noexcept;
t_itm* itm_getnamed(t_symbol* name, t_scheduler* scheduler, t_symbol* source, int32_t create) noexcept;
t_itm* itm_getfromarg(void* owner, t_symbol* name) noexcept;
t_itm* itm_getglobal(void) noexcept;
t_itm* itm_reference(t_itm* x) noexcept;
void itm_dereference(t_itm* x) noexcept;      // dropping the last reference frees the transport

t_symbol* itm_getname(t_itm* x) noexcept;
int32_t itm_getstate(t_itm* x) noexcept;
double itm_getticks(t_itm* x) noexcept;
double itm_gettime(void) noexcept;      // the current scheduler's, in milliseconds
void itm_gettimesignature(t_itm* x, int32_t* numerator, int32_t* denominator) noexcept;
void itm_settimesignature(t_itm* x, int32_t numerator, int32_t denominator) noexcept;

void itm_sync(t_itm* x) noexcept;
void itm_pause(t_itm* x) noexcept;      // pausing and resuming need the internal source
void itm_resume(t_itm* x) noexcept;
int32_t itm_seek(t_itm* x, double old_ticks, double new_ticks) noexcept;      // answers the state

t_itm_clocksource* itm_clocksource_getnamed(t_symbol* name, int32_t create) noexcept;
int32_t itm_getclocksources(int32_t* count, t_symbol*** names) noexcept;

// ---- conversions -------------------------------------------------------------------------------------------------
double itm_getresolution(void) noexcept;      // ticks in a quarter note
void itm_setresolution(double ticks) noexcept;

double itm_tickstoms(t_itm* x, double ticks) noexcept;
double itm_mstoticks(t_itm* x, double milliseconds) noexcept;
double itm_mstosamps(t_itm* x, double milliseconds) noexcept;
double itm_sampstoms(t_itm* x, double samples) noexcept;

// A position counts bars and beats from 1, and from where the time signature last changed; otherwise it is a duration.
void itm_tickstobarbeatunits(t_itm* x, double ticks, int32_t* bars, int32_t* beats, double* units, int32_t is_position) noexcept;
void itm_barbeatunitstoticks(t_itm* x, int32_t bars, int32_t beats, double units, double* ticks, int32_t is_position) noexcept;
void itm_tickstobarbeatunits_timesig(int32_t numerator, int32_t denominator, double ticks, int32_t* bars, int32_t* beats,
    double* units, int32_t is_position) noexcept;
void itm_barbeatunitstoticks_timesig(int32_t numerator, int32_t denominator, int32_t bars, int32_t beats, double units,
    double* ticks, int32_t is_position) noexcept;

double itm_nextunit(t_itm* x, double unit) noexcept;      // ticks until the next multiple of it
double itm_nextbeat(t_itm* x) noexcept;
int32_t itm_isunitfixed(t_symbol* unit) noexcept;      // "ms", "hz", "hh:mm:ss" and "samples" follow no tempo

// ---- events ------------------------------------------------------------------------------------------------------
// A regular event runs once; a permanent one each time the transport passes it. Freeing an event unsets it.
t_itmclock* itmclock_new(void* owner, t_time* time, void (*task)(void* owner), t_method unused, int32_t permanent) noexcept;
void itmclock_set(t_itmclock* clock, t_itm* x, t_symbol* list, double ticks) noexcept;
void itmclock_delay(t_itmclock* clock, t_itm* x, t_symbol* list, double ticks, int32_t interval) noexcept;
void itmclock_unset(t_itmclock* clock) noexcept;
void itm_poke(t_itm* x, double ticks) noexcept;      // checks the regular events when the transport gets to `ticks`

// Permanent events can be kept in lists with names. Only the transport's own list, which has none, is played.
t_itm_eventlist* itm_switcheventlist(t_itm* x, t_symbol* list) noexcept;
void itm_deleteeventlist(t_itm* x, t_symbol* list) noexcept;
t_itm* itm_eventlistseek(t_itm* x) noexcept;
int32_t itm_geteventlistnames(t_itm* x, int32_t* count, t_symbol*** names) noexcept;
void itm_dump(t_itm* x) noexcept;

KIV_END
