// One wake-up of brellik's channel while audio runs, over blocks that the mixer has filled with anything.
#include <kiv/scheduler.h>

#include <span>

#include "support/scripted_mixer.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    static BrellikHome home;
    ScriptedMixer mixer(home.device);
    auto* engine = gensym("dsp")->thing;
    object_attr_setsym(engine, gensym("drivername"), gensym("brellik"));
    mixer.wait_for_client();
    mixer.round({ brellik::GREETING });
    mixer.during([&] { object_method(engine, gensym("start")); });

    auto fill = [&](void* place, size_t most) {
        size_t count = std::min(size, most);
        std::copy_n(data, count, static_cast<uint8_t*>(place));
        data += count;
        size -= count;
    };
    std::span codes(mixer.link.commands->codes);
    for (auto& code : codes.first<8>())
        fill(&code, 1);
    std::ranges::fill(codes.subspan<8>(), -1);      // no command: 255 greetings would take 30 ms
    for (auto* queue : { mixer.link.commands.get(), mixer.link.answers.get() })
        fill(&queue->count, sizeof queue->count);
    fill(mixer.transport.get(), sizeof(brellik::TransportBlock));
    fill(mixer.layout.get(), 16);
    fill(mixer.incoming.get(), 16);
    fill(mixer.outgoing.get(), sizeof(brellik::EventRing));
    object_method(gensym("__hostsync_driver__")->thing, gensym("transport"), 1);
    if (mixer.round() == ScriptedMixer::Codes { -1 } && mixer.link.words->client == 0)
        std::abort();

    mixer.during([&] { object_method(engine, gensym("stop")); });
    milf_idle();
    object_attr_setsym(engine, gensym("drivername"), gensym("Null"));
    posted();
    return 0;
}
