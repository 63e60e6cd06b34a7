// Messages that tune the scheduler and its timers, and those that end the program. A value that makes no sense changes
// nothing.
#include <kiv/attribute.h>
#include <kiv/jpatcher.h>
#include <kiv/loader.h>

#include <cmath>

#include "app/kiv/kiv_messages.h"
#include "app/kiv/kiv_object.h"
#include "app/lifecycle/overdrive.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object.h"
#include "system/events/main_queue.h"
#include "system/scheduler/scheduler.h"
#include "system/scheduler/systimer.h"

namespace {

void do_nothing() { }

void set_time(double milliseconds) { systimer_settime(milliseconds); }

void set_interval(double milliseconds)
{
    if (milliseconds >= 1 && milliseconds <= 20)
        timer_period = milliseconds;
}
void send_interval(t_symbol* receiver) { kiv_sendreply(receiver, timer_period); }

void check_preempt(t_symbol* receiver) { kiv_sendreply(receiver, int32_t(is_overdrive_on())); }

void set_event_interval(int32_t milliseconds)
{
    if (milliseconds > 0)
        object_attr_setlong(sym::kiv->thing, sym::eventinterval, milliseconds);
}
void get_event_interval(t_symbol* receiver) { kiv_sendreply(receiver, object_attr_getlong(sym::kiv->thing, sym::eventinterval)); }

void set_slop(double milliseconds)
{
    if (milliseconds >= 1 && std::isfinite(milliseconds))
        scheduler_slop = milliseconds;
}
void get_slop(t_symbol* receiver) { kiv_sendreply(receiver, scheduler_slop); }

template<auto Throttle> void set_throttle(int32_t value)
{
    int32_t old_value;
    if (value >= 1)
        Throttle(value, &old_value);
}
template<auto Throttle> void get_throttle(t_symbol* receiver)
{
    int32_t value = 0;
    Throttle(-1, &value);
    kiv_sendreply(receiver, value);
}

void set_redraw_throttle(int32_t value)
{
    if (value >= 1)
        redraw_throttle = value;
}
void get_redraw_throttle(t_symbol* receiver) { kiv_sendreply(receiver, redraw_throttle); }

void set_refresh_rate(double times_a_second)
{
    if (times_a_second > 0 && std::isfinite(times_a_second))
        redraw_interval = 1000 / times_a_second;
}
void get_refresh_rate(t_symbol* receiver) { kiv_sendreply(receiver, redraw_interval > 0 ? 1000 / redraw_interval : 0); }

void enable_refresh(int32_t flag) { object_attr_setlong(sym::kiv->thing, sym::enablerefresh, flag != 0); }
void get_enable_refresh(t_symbol* receiver) { kiv_sendreply(receiver, object_attr_getlong(sym::kiv->thing, sym::enablerefresh)); }

void resume(t_symbol*, kiv::Atoms) { is_scheduler_stopped = false; }

void suspend_loadbang(t_symbol*, kiv::Atoms, t_atom*) { loadbang_suspend(); }
void resume_loadbang(t_symbol*, kiv::Atoms, t_atom*) { loadbang_resume(); }

void quit(t_symbol*, kiv::Atoms) { kiv_requestquit(); }

void clean()
{
    auto mark_clean = [](t_jpatcher* p, void*) -> int32_t {
        jpatcher_set_dirty(p, 0);
        return 0;
    };
    patcher_eachdo(mark_clean, nullptr);
}

constexpr KivMessage messages[] = {
    for_everybody<set_time>("set"),
    for_everybody<kiv_preempt>("preempt", DOCUMENTED),
    for_code<kiv_lockoverdrive>("lockoverdrive"),
    for_code<kiv_unlockoverdrive>("unlockoverdrive"),
    for_everybody<check_preempt>("checkpreempt", DOCUMENTED),
    on_main_thread<quit>("quitnow"),
    on_main_thread<quit>("quit", DOCUMENTED),
    on_main_thread<clean>("clean", DOCUMENTED),
    for_everybody<set_interval>("interval", DOCUMENTED),
    for_everybody<send_interval>("sendinterval", DOCUMENTED),
    for_everybody<sched_dumpqueue>("takedump"),
    on_main_thread<set_event_interval>("seteventinterval", DOCUMENTED),
    for_everybody<get_event_interval>("geteventinterval", DOCUMENTED),
    for_everybody<set_slop>("setslop", DOCUMENTED),
    for_everybody<get_slop>("getslop", DOCUMENTED),
    for_everybody<set_throttle<sched_setpollthrottle>>("setpollthrottle", DOCUMENTED),
    for_everybody<get_throttle<sched_setpollthrottle>>("getpollthrottle", DOCUMENTED),
    for_everybody<set_throttle<sched_setqueuethrottle>>("setqueuethrottle", DOCUMENTED),
    for_everybody<get_throttle<sched_setqueuethrottle>>("getqueuethrottle", DOCUMENTED),
    for_everybody<set_redraw_throttle>("setsysqelemthrottle", DOCUMENTED),
    for_everybody<get_redraw_throttle>("getsysqelemthrottle", DOCUMENTED),
    for_everybody<do_nothing>("timerstats"),
    for_everybody<set_refresh_rate>("refreshrate", DOCUMENTED),
    for_everybody<get_refresh_rate>("getrefreshrate", DOCUMENTED),
    for_everybody<enable_refresh>("enablerefresh", DOCUMENTED),
    for_everybody<get_enable_refresh>("getenablerefresh", DOCUMENTED),
    for_code<object_frees_in_progress>("within_freeobject"),
    for_everybody<resume>("resume"),
    for_everybody<do_nothing>("optionsdirty"),
    on_main_thread<suspend_loadbang>("loadbangsuspend"),
    on_main_thread<resume_loadbang>("loadbangresume"),
};

}

std::span<const KivMessage> scheduler_messages() { return messages; }
