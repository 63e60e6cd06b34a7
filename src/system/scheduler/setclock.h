// The object behind a "setclock": a time that messages set, or that runs at a speed of its own, and the clocks that wait for
// it. The first one of a name owns that name; the others of the same name pass their messages on to it, and the newest of them
// takes over when it goes.
#pragma once

#include <kiv/namesakes.h>
#include <kiv/outlet.h>
#include <kiv/setclock.h>

#include <span>

#include "system/scheduler/clock.h"

struct t_setclock : t_object {
    // "pass" takes each number as the time, "add" adds it; "mul" runs slower than the scheduler by a divisor; "interp" takes
    // steps and runs smoothly from one to the next. "ext" and "smpte" would follow external time, which is not supported.
    enum Mode { NONE, PASS, ADD, EXT = 4, INTERP, MUL, SMPTE };

    static t_setclock* create(std::span<t_atom> arguments);      // a name, a mode, a divisor
    t_setclock(t_symbol* name, t_symbol* mode_name, double divisor);
    ~t_setclock();
    void closed();

    t_setclock* speaker() { return m_owner ? m_owner : this; }      // the setclock that keeps the name's time

    void take(double value);
    void set(double value);
    void set_interval(double milliseconds);
    void reset(double time);
    void follow(t_symbol* name);      // whose time drives this one; the empty symbol: the scheduler's
    void update();

    // What messages have set, of whoever keeps the name's time.
    struct Kept {
        double time, divisor, interval;
        t_symbol* master;
        bool empty() const { return time == 0; }
    };
    Kept state();
    void set_state(const Kept& kept);
    // With "mul" its time is never the same, and Undo doesn't set it.
    bool holds(const Kept& kept) { return speaker()->mode == MUL || state().time == kept.time; }
    static inline kiv::Namesakes<t_setclock> namesakes;

    t_symbol* name;
    t_symbol* mode_name;
    Mode mode;
    std::atomic<double> time;
    double divisor;
    double interval = 5;      // between updates
    ClockQueue clients;
    t_outlet* out = outlet_new(this, "float");

private:
    void take_name();
    void start(double delay);
    void fire(double now);
    bool waits() const { return m_clock->queue; }      // for the next update, which then adds a whole interval
    bool runs_by_itself() const { return mode > ADD; }

    t_scheduler* m_scheduler;
    t_clock* m_clock;         // calls update
    t_setclock* m_owner;      // of the name; null when that is this one, or no setclock
    t_setclock* m_master;
    double m_rate;             // of "mul": what an update adds to the time; of "interp": to the accumulator
    double m_accumulator;      // 1024 times the time
    double m_reference;        // the scheduler's time at the last step
    double m_base;             // the time at the last step
    double m_increment;        // the last step
};

t_setclock* as_setclock(void* x);      // null for anything else
