#include "transport.h"

#include <cmath>

namespace brellik {

static constexpr double source_ticks_per_quarter = 480;
static t_symbol *tempo_changed, *state_changed, *signature_changed, *moved_back, *record_name;

void Transport::set_up_clock_source()
{
    tempo_changed = sym::tempo;
    state_changed = gensym("updatestate");
    signature_changed = sym::timesigchanged;
    moved_back = gensym("seek");
    record_name = gensym("##hostsync_struct##");
    source = itm_clocksource_getnamed(gensym("rewire"), 1);
    source->cs_getticks = [](t_itm_clocksource*, t_itm*, double* ticks) {
        Transport* x = bound;
        *ticks = x ? x->m_quarters * source_ticks_per_quarter : 0;
    };
    source->cs_getstate = [](t_itm_clocksource*, t_itm*) {
        Transport* x = bound;
        return x ? x->m_state.load() : 0;
    };
    source->cs_gettempo = [](t_itm_clocksource*, t_itm*, double* tempo) {
        Transport* x = bound;
        *tempo = x ? x->tempo() : 0;
    };
    source->cs_gettimesig = [](t_itm_clocksource*, t_itm*, int32_t* numerator, int32_t* denominator) {
        Transport* x = bound;
        *numerator = x ? x->m_numerator.load() : 4;
        *denominator = x ? x->m_denominator.load() : 4;
    };
}

void Transport::bind()
{
    set_up_clock_source();      // another copy of the plug-in, in another folder, may have taken it since
    bound = this;
    record_name->thing = reinterpret_cast<t_object*>(&m_sync);
}

void Transport::unbind()
{
    if (bound != this)
        return;
    bound = nullptr;
    record_name->thing = nullptr;
}

double Transport::tempo() const { return m_rate * 60 / m_samples_per_quarter; }

void Transport::share()
{
    m_quarters.store(m_sync.quarters, std::memory_order_relaxed);
    m_samples_per_quarter.store(m_sync.samples_per_quarter, std::memory_order_relaxed);
    m_state.store(m_sync.is_playing, std::memory_order_relaxed);
    m_numerator.store(m_sync.numerator, std::memory_order_relaxed);
    m_denominator.store(m_sync.denominator, std::memory_order_relaxed);
}

// A tempo or a position that is no number to reckon with leaves the one before.
void Transport::take(const HostSync& sync)
{
    auto before = m_sync;
    m_sync = sync;
    if (!(sync.samples_per_quarter > 0) || !std::isnormal(sync.samples_per_quarter))
        m_sync.samples_per_quarter = before.samples_per_quarter;
    if (!std::isfinite(sync.quarters))
        m_sync.quarters = before.quarters;
    share();
}

void Transport::notify_changes()
{
    if (bound != this)
        return;
    bool is_first = !m_has_notified;
    if (is_first)
        m_has_notified = true;
    if (double value = tempo(); value > 0 && (is_first || m_sync.samples_per_quarter != m_notified.samples_per_quarter))
        object_notify(source, tempo_changed, &value);
    if (is_first || m_sync.is_playing != m_notified.is_playing)
        object_notify(source, state_changed, reinterpret_cast<void*>(t_word(m_sync.is_playing)));
    if (is_first || m_sync.numerator != m_notified.numerator || m_sync.denominator != m_notified.denominator) {
        t_itm_timesig signature { m_sync.numerator, m_sync.denominator, -1, -1 };
        object_notify(source, signature_changed, &signature);
    }
    if (!is_first && m_notified.quarters > m_sync.quarters) {
        double positions[] { m_notified.quarters * source_ticks_per_quarter, m_sync.quarters * source_ticks_per_quarter };
        object_notify(source, moved_back, positions);
    }
    m_notified = m_sync;
}

void Transport::advance(int32_t frames)
{
    auto& sync = m_sync;
    if (!(sync.flags & HAS_POSITION) || !(sync.flags & HAS_TEMPO) || !sync.is_playing)
        return;
    sync.sample_position += frames;
    sync.quarters += frames / sync.samples_per_quarter;
    sync.fraction = sync.quarters - std::trunc(sync.quarters);
    if ((sync.flags & HAS_SIGNATURE) && sync.numerator != 0 && sync.denominator != 0) {
        double bar_length = sync.numerator * 4.0 / sync.denominator;
        int32_t bars = truncated(sync.quarters * (1 / bar_length));
        sync.bar = bars + 1;
        sync.beat = truncated((sync.quarters - bars * bar_length) * sync.numerator / bar_length + 1);
    }
    share();
}

}
