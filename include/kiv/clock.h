// Clocks call a function at a time of their scheduler, in milliseconds, on the thread that runs it. A clock fires once
// each time it is set, and setting it again replaces the time before; its function may set it anew. Any thread may set
// one. Once the object it was made for is freed, it stays silent.
#pragma once

#include <kiv/queue.h>

typedef struct t_clock t_clock;

KIV_BEGIN

// Free a clock with object_free. It belongs to x, unless the thing of the symbol "clock_setowner", a function
// (t_clock* c, void* owner), gives it to another.
t_clock* clock_new(void* x, void (*function)(void* x)) noexcept;      // on x's own scheduler
t_clock* clock_new_withscheduler(void* x, void (*function)(void* x), t_scheduler* scheduler) noexcept;

void clock_delay(t_clock* c, int32_t milliseconds) noexcept;
void clock_fdelay(t_clock* c, double milliseconds) noexcept;
void clock_set(t_clock* c, int32_t time) noexcept;
void clock_fset(t_clock* c, double time) noexcept;
void clock_unset(t_clock* c) noexcept;
void clock_everytime_set(t_clock* c) noexcept;      // fires at each tick, until it is unset

// The clock fires later by `offset`, but its function still sees the time without the offset.
void clock_fdelay2(t_clock* c, double milliseconds, double offset) noexcept;
void clock_fset2(t_clock* c, double time, double offset) noexcept;

void clock_xset(t_clock* c, int32_t time) noexcept;      // the names that older plug-ins know
void clock_xdelay(t_clock* c, int32_t milliseconds) noexcept;
void clock_xunset(t_clock* c) noexcept;

void clock_getftime(double* time) noexcept;      // the time of the calling thread's scheduler

// One call of a function with a copy of the atoms: at a time, after a delay, or after a delay on the main thread.
void schedule(void* x, t_gimme_function function, int32_t time, t_symbol* selector, int32_t argc, const t_atom* argv) noexcept;
void schedulef(void* x, t_gimme_function function, double time, t_symbol* selector, int32_t argc, const t_atom* argv) noexcept;
void schedule_delay(
    void* x, t_gimme_function function, int32_t milliseconds, t_symbol* selector, int32_t argc, const t_atom* argv) noexcept;
void schedule_fdelay(
    void* x, t_gimme_function function, double milliseconds, t_symbol* selector, int32_t argc, const t_atom* argv) noexcept;
void schedule_defer(
    void* x, t_gimme_function function, int32_t milliseconds, t_symbol* selector, int32_t argc, const t_atom* argv) noexcept;
void schedule_fdefer(
    void* x, t_gimme_function function, double milliseconds, t_symbol* selector, int32_t argc, const t_atom* argv) noexcept;

#ifndef __cplusplus
double kiv_clock_gettime(void);
#endif

KIV_END

#ifdef __cplusplus
// The time that clock_getftime writes. The C library has a function of this name, so the program exports this one as
// kiv_clock_gettime.
__attribute__((visibility("default"))) double clock_gettime() noexcept asm("kiv_clock_gettime");

namespace kiv {

// A member of a class of objects that calls a method at a time, and goes with its object:
//     kiv::Clock m_clock { this, kiv::method<&Metro::tick> };
class Clock {
public:
    Clock(t_object* x, void (*function)(void* x))
        : m_clock(clock_new(x, function))
    {
    }
    Clock(t_object* x, void (*function)(void* x), t_scheduler* scheduler)
        : m_clock(clock_new_withscheduler(x, function, scheduler))
    {
    }
    ~Clock() { object_free(m_clock); }
    Clock(const Clock&) = delete;
    Clock& operator=(const Clock&) = delete;

    void delay(double milliseconds) { clock_fdelay(m_clock, milliseconds); }
    void set(double time) { clock_fset(m_clock, time); }
    void unset() { clock_unset(m_clock); }

private:
    t_clock* m_clock;
};

}
#endif
