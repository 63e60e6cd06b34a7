#include "system/scheduler/setclock.h"

#include <kiv/box.h>
#include <kiv/classic.h>
#include <kiv/post.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "core/base/number.h"
#include "core/hooks.h"
#include "core/object/object_range.h"
#include "system/scheduler/scheduler.h"

static std::vector<t_setclock*>& all = *new std::vector<t_setclock*>;      // named or following setclocks, the newest last

t_setclock* as_setclock(void* x)
{
    bool is_setclock = is_object(x) && object_class(x) == kiv::class_of<t_setclock>;
    return is_setclock ? static_cast<t_setclock*>(static_cast<t_object*>(x)) : nullptr;
}

static t_setclock::Mode mode_named(t_symbol* name)
{
    constexpr struct {
        std::string_view name;
        t_setclock::Mode mode;
    } modes[] {
        { "", t_setclock::PASS },
        { "pass", t_setclock::PASS },
        { "add", t_setclock::ADD },
        { "ext", t_setclock::EXT },
        { "interp", t_setclock::INTERP },
        { "mul", t_setclock::MUL },
        { "smpte", t_setclock::SMPTE },
    };
    for (auto& mode : modes)
        if (mode.name == name->name)
            return mode.mode;
    error("setclock: no mode %s", name->name);
    return t_setclock::NONE;
}

// ---- whose name it is ----------------------------------------------------------------------------------------------------

t_setclock* t_setclock::create(std::span<t_atom> arguments)
{
    if (arguments.empty() || arguments[0].type != ATOM_SYMBOL) {
        object_error(sym::hash_B->thing, "setclock: bad arguments");
        return nullptr;
    }
    double divisor = arguments.size() > 2 && arguments[2].type != ATOM_SYMBOL ? atom_getfloat(&arguments[2]) : 0;
    auto* mode_name = arguments.size() > 1 && arguments[1].type == ATOM_SYMBOL ? arguments[1].s : sym::empty;
    return kiv::make<t_setclock>(atom_getsym(&arguments[0]), mode_name, divisor);
}

t_setclock::t_setclock(t_symbol* name, t_symbol* mode_name, double divisor)
    : name(name)
    , mode_name(mode_name)
    , divisor(divisor == 0 ? 1 : divisor)
    , m_scheduler(scheduler_fromobject(this))
    , m_clock(clock_new_withscheduler(this, kiv::method<&t_setclock::update>, m_scheduler))
{
    floatin(this, 1);
    if (auto* holder = as_setclock(name->thing))
        m_owner = holder->speaker();
    if (name->thing && !m_owner) {
        object_error(this, "%s in use", name->name);
        return;
    }
    all.push_back(this);
    namesakes.add(this, name);
    if (!m_owner)
        take_name();
}

void t_setclock::take_name()
{
    m_owner = nullptr;
    name->thing = this;
    mode = mode_named(mode_name);
    m_reference = mode == MUL ? m_scheduler->current_time() : 0;
    time = m_reference;
    m_rate = interval / divisor;
    m_accumulator = 0;
    if (runs_by_itself() && mode != INTERP)
        start(0);
}

void t_setclock::closed()
{
    std::vector<t_clock*> waiting;
    {
        Locked lock(clients.region);
        waiting = clients.take_all();
    }
    drop_clocks(waiting);
    std::erase(all, this);
    namesakes.remove(this);
    for (auto* other : all)
        if (other->m_master == this)
            other->m_master = nullptr;
    if (name->thing != this)
        return;
    name->thing = nullptr;
    auto heir = std::find_if(all.rbegin(), all.rend(), [this](auto* other) { return other->m_owner == this; });
    if (heir == all.rend())
        return;
    for (auto* other : all)
        if (other->m_owner == this)
            other->m_owner = *heir;
    (*heir)->take_name();
    namesakes.begin_anew(name);
}

t_setclock::~t_setclock() { object_free(m_clock); }

// ---- its time ------------------------------------------------------------------------------------------------------------

void t_setclock::start(double delay) { setclock_fdelay(m_master, m_clock, delay); }

// Fires the due clocks. A clock that keeps setting itself for the same moment is cut off.
void t_setclock::fire(double now)
{
    double moment = now;
    for (int32_t calls = 0; calls < 10000 && call_due_clock(m_scheduler, clients, now, time); ++calls)
        if (time != moment) {
            moment = time;
            calls = 0;
        }
    time = now;
}

void t_setclock::update()
{
    Locked running(hooks.run_lock(this));
    double now = setclock_fgettime(this);
    double next = time;
    if (mode == MUL) {
        next += m_rate;
        m_reference = now;
    } else if (mode == INTERP) {
        m_accumulator += m_rate;
        next = std::min(m_accumulator / 1024, m_base + m_increment - 1);
    } else if (mode == EXT || mode == SMPTE) {
        if (std::fabs(now - next) > 500) {      // the time jumped, and the clocks move with it
            Locked lock(clients.region);
            clients.shift(now - next, [](auto&) { return true; });
        }
        next = now;
    }
    fire(next);
    if (runs_by_itself())
        start(interval);
}

void t_setclock::take(double value)
{
    Locked running(hooks.run_lock(this));
    switch (mode) {
    case PASS:
    case ADD: time = mode == PASS ? value : time + value; return update();
    case MUL:
        if (value == 0)
            return;
        divisor = value;
        m_rate = interval / divisor;
        m_accumulator = 0;
        if (!waits())
            start(0);
        return;
    case INTERP: {
        fire(m_base + m_increment - 1);
        time = m_base = time + 1;
        m_increment = value;
        double now = m_scheduler->current_time();
        m_rate = interval * value * 1024 / (now > m_reference ? now - m_reference : 1);
        m_accumulator = time * 1024;
        m_reference = now;
        return start(0);
    }
    default: return;
    }
}

void t_setclock::set(double value)
{
    Locked running(hooks.run_lock(this));
    time = mode == PASS || mode == ADD ? value : time + value;
    if (mode == MUL && waits())
        fire(time);
    else
        update();
}

void t_setclock::set_interval(double milliseconds)
{
    Locked running(hooks.run_lock(this));
    interval = milliseconds > 0.001 ? std::min(milliseconds, 50000.0) : 0.001;
    if (mode != MUL)
        return;
    m_rate = interval / divisor;
    m_accumulator = 0;
}

void t_setclock::reset(double start)
{
    if (mode != INTERP)
        return;
    Locked running(hooks.run_lock(this));
    time = m_base = start;
    m_accumulator = start * 1024;
    m_reference = m_scheduler->current_time();
}

void t_setclock::follow(t_symbol* other)
{
    if (mode == NONE)
        return;
    auto* master = as_setclock(other->thing);
    if (other != sym::empty && !master) {
        object_error(this, "%s not a setclock", other->name);
        return;
    }
    m_master = master;
    if (!runs_by_itself())
        return;
    clock_unset(m_clock);
    if (master)
        start(0);
}

t_setclock::Kept t_setclock::state()
{
    if (m_owner)
        return m_owner->state();
    Locked running(hooks.run_lock(this));
    return { time, divisor, interval, as_setclock(m_master) ? m_master->name : sym::empty };
}

void t_setclock::set_state(const Kept& kept)
{
    if (m_owner)
        return m_owner->set_state(kept);
    {
        Locked running(hooks.run_lock(this));
        divisor = kept.divisor;
        set_interval(kept.interval);
        if (mode != MUL) {
            time = m_base = kept.time;
            m_accumulator = kept.time * 1024;
        }
    }
    if (as_setclock(kept.master->thing))
        follow(kept.master);
}

// ---- for others ----------------------------------------------------------------------------------------------------------

void setclock_fdelay(void* word, t_clock* c, double milliseconds) noexcept
{
    if (auto* x = as_setclock(word))
        clock_enter(x->speaker()->clients, c, x->speaker()->time + milliseconds);
    else
        clock_fdelay(c, milliseconds);
}

void setclock_delay(void* x, t_clock* c, int32_t milliseconds) noexcept { setclock_fdelay(x, c, milliseconds); }
void setclock_unset(void*, t_clock* c) noexcept { clock_unset(c); }

double setclock_fgettime(void* word) noexcept
{
    auto* x = as_setclock(word);
    switch (x ? x->speaker()->mode : t_setclock::NONE) {
    case t_setclock::PASS:
    case t_setclock::ADD:
    case t_setclock::MUL: return x->speaker()->time;
    case t_setclock::EXT:
    case t_setclock::SMPTE: return getexttime();
    default: return clock_gettime();
    }
}

int32_t setclock_gettime(void* x) noexcept { return to_int(setclock_fgettime(x)); }
void setclock_getftime(void* x, double* time) noexcept { *time = setclock_fgettime(x); }
