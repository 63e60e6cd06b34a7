// MIDI messages on their way through boxes.
#include <benchmark/benchmark.h>
#include <kiv/clock.h>

#include "core/atoms/atom.h"
#include "objects/midi/midi_system.h"
#include "support/support.h"
#include "system/scheduler/scheduler.h"

namespace {

int64_t sent;

struct Sink : t_sysmidi_driver {
    Sink()
    {
        write = [](t_sysmidi_driver*, t_sysmidi_port*, int32_t count, int32_t, int32_t, int32_t) { sent += count; };
    }
};

t_object* make(const char* name) { return static_cast<t_object*>(object_new_typed(sym::box, gensym(name), 0, nullptr)); }

// Packets of a note from the ring through "notein" and out of "noteout" again.
void through(benchmark::State& state)
{
    start_core();
    if (!kiv::class_of<Sink>)
        kiv::Class<Sink>("bench.midisink", sym::nobox);
    auto* driver = kiv::make<Sink>();
    auto* in = sysmidi_createport(sysmidi_uniqueid(), 0, gensym("bench"), driver, 1, MIDI_PORT_ENABLED);
    auto* out = sysmidi_createport(sysmidi_uniqueid(), 0, gensym("bench"), driver, 0, MIDI_PORT_ENABLED);
    auto *notein = make("notein"), *noteout = make("noteout");
    for (int32_t i = 0; i < 3; ++i)
        outlet_add(outlet_nth(notein, i), inlet_nth(noteout, i));
    double now = clock_gettime();
    constexpr int32_t packets = 30;      // of one tick
    const uint8_t note[] { 0x90, 60, 100 };
    sent = 0;
    for (auto _ : state) {
        for (int32_t i = 0; i < packets; ++i)
            sysmidi_enqbigpacket(in, note, now, 3, 0);
        sched_tick(now += 1);
    }
    state.SetItemsProcessed(state.iterations() * packets);
    if (sent != state.iterations() * packets * 3)
        state.SkipWithError("not every packet went through");
    object_free(notein);
    object_free(noteout);
    in->deleted = out->deleted = 1;
    sysmidi_deletemarked(1);
    sysmidi_deletemarked(0);
    object_free(driver);
}
BENCHMARK(through)->Name("midi/through");

}
