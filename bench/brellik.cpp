// What a buffer through brellik costs, beside the two semaphores that it can't do without.
#include <benchmark/benchmark.h>

#include "support/scripted_mixer.h"

namespace {

void bare_round(benchmark::State& state)
{
    BrellikHome home;
    ScriptedMixer mixer(home.device);
    std::jthread client([&](std::stop_token token) {
        while (sem_wait(mixer.link.commands_waiting.get()) == 0 && !token.stop_requested())
            sem_post(mixer.link.answers_waiting.get());
    });
    for (auto _ : state) {
        sem_post(mixer.link.commands_waiting.get());
        sem_wait(mixer.link.answers_waiting.get());
    }
    client.request_stop();
    mixer.link.commands_waiting.post();
}
BENCHMARK(bare_round)->Name("brellik/semaphores")->UseRealTime();

// A buffer of one vector, for the engine's two channels.
void buffer_round(benchmark::State& state)
{
    BrellikHome home;
    ScriptedMixer mixer(home.device);
    auto* engine = gensym("dsp")->thing;
    object_attr_setsym(engine, gensym("drivername"), gensym("brellik"));
    int32_t frames = 64;
    object_method(gensym("__hostsync_driver__")->thing, gensym("setvs"), &frames);
    mixer.wait_for_client();
    mixer.during([&] { object_method(engine, gensym("start")); });
    for (auto _ : state) {
        mixer.link.commands->append(brellik::PROCESS_BUFFER);
        sem_post(mixer.link.commands_waiting.get());
        sem_wait(mixer.link.answers_waiting.get());
        if (mixer.link.answers->count.exchange(0) != 1) {
            state.SkipWithError("no buffer was processed");
            break;
        }
    }
    mixer.during([&] { object_method(engine, gensym("stop")); });
    object_attr_setsym(engine, gensym("drivername"), gensym("Null"));
}
BENCHMARK(buffer_round)->Name("brellik/round")->UseRealTime();

}
