// The mixer's transport as the clock source "rewire". The channel's thread writes it; any thread may ask the source.
#pragma once

#include <kiv/itm.h>

#include "wire.h"

namespace brellik {

class Transport {
public:
    static void set_up_clock_source();

    // On the main thread. The source follows the transport that was bound last, which is the thing of "##hostsync_struct##".
    void bind();
    void unbind();      // only when it is this one
    void set_rate(double rate) { m_rate = rate; }
    void forget_notifications() { m_has_notified = false; }

    // On the channel's thread.
    void take(const HostSync& sync);
    void notify_changes();      // before each buffer
    void advance(int32_t frames);

private:
    double tempo() const;
    void share();

    static inline t_itm_clocksource* source;
    static inline std::atomic<Transport*> bound;

    HostSync m_sync;
    HostSync m_notified;
    std::atomic<bool> m_has_notified = false;

    // What the source answers with.
    std::atomic<double> m_rate = 0, m_quarters = m_sync.quarters, m_samples_per_quarter = m_sync.samples_per_quarter;
    std::atomic<int32_t> m_state = m_sync.is_playing, m_numerator = m_sync.numerator, m_denominator = m_sync.denominator;
};

}
