#include "mixer_transport.h"

#include <kiv/attribute.h>
#include <kiv/itm.h>

#include <cmath>

using namespace brellik;

static double own_ticks(int32_t event_ticks) { return event_ticks * itm_getresolution() / ticks_per_quarter; }

HostSync MixerTransport::describe(double rate)
{
    auto* transport = itm_getglobal();
    HostSync sync;
    sync.is_playing = itm_getstate(transport);
    double ticks = itm_getticks(transport), units = 0;
    if (Loop loop = m_loop; sync.is_playing && loop.start < loop.end && ticks >= own_ticks(loop.end)) {
        double start = own_ticks(loop.start), end = own_ticks(loop.end);
        itm_seek(transport, ticks, start + std::fmod(ticks - end, end - start));
        ticks = itm_getticks(transport);
    }
    sync.quarters = ticks / itm_getresolution();
    sync.fraction = sync.quarters - std::trunc(sync.quarters);
    sync.samples_per_quarter = itm_tickstoms(transport, itm_getresolution()) * rate / 1000;
    sync.sample_position = sync.quarters * sync.samples_per_quarter;
    itm_gettimesignature(transport, &sync.numerator, &sync.denominator);
    itm_tickstobarbeatunits(transport, ticks, &sync.bar, &sync.beat, &units, 1);
    sync.flags |= HAS_POSITION | HAS_TEMPO | HAS_SIGNATURE;
    return sync;
}

void MixerTransport::obey(const Event& event)
{
    auto* transport = itm_getglobal();
    if (event.type == PLAY)
        itm_resume(transport);
    else if (event.type == STOP)
        itm_pause(transport);
    else if (event.type == REPOSITION)
        itm_seek(transport, itm_getticks(transport), own_ticks(event.a));
    else if (event.type == TEMPO && event.a > 0)
        object_attr_setfloat(transport, sym::tempo, event.a / 1000.0);
    else if (event.type == SIGNATURE)
        itm_settimesignature(transport, uint8_t(event.a), uint8_t(event.a >> 8));
    else if (event.type == LOOP)
        m_loop = uint8_t(event.bus) ? Loop { event.a, event.b } : Loop {};
}
