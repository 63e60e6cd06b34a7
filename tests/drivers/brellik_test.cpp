// brellik against a scripted mixer.
#include <gtest/gtest.h>
#include <kiv/clock.h>
#include <kiv/itm.h>

#include <filesystem>

#include "drivers/driver_stage.h"
#include "support/boxes.h"
#include "support/own_process.h"
#include "support/scripted_mixer.h"

using namespace brellik;
using namespace std::chrono_literals;

namespace {

TEST(BrellikConfiguration, IsReadTokenByToken)
{
    const std::tuple<std::string, std::string, int32_t> cases[] = {
        { "name=\"My = Studio\"channels=8", "My = Studio", 8 },
        { "x name\t=\r\nHarp channels = 2560", "Harp", 256 },
        { "channels=0 channels=300 channels=-4 Name=a", "old", 16 },
        { "name channels=8 name=", "old", 16 },
        { "channels\"=4 channels \"=12x name=\"open end", "open end", 12 },
        { "name=" + std::string(255, 'n') + "channels=3", std::string(255, 'n'), 3 },
    };
    for (auto& [text, name, channels] : cases) {
        auto read = parse_configuration(text, { "old" });
        EXPECT_EQ(std::pair(read.device_name, read.channels), std::pair(name, channels)) << text;
    }
}

// A source such as brellik's moves on once for each buffer, and never stands at an event's own position.
TEST(SteppingClockSource, LosesNoPermanentEvent)
{
    static double position;
    start_core();
    auto* source = itm_clocksource_getnamed(gensym("stepping"), 1);
    source->cs_getticks = [](t_itm_clocksource*, t_itm*, double* ticks) { *ticks = position; };
    source->cs_getstate = [](t_itm_clocksource*, t_itm*) { return 1; };
    auto* scheduler = scheduler_new();
    auto* transport = itm_reference(itm_new(gensym("stepping"), scheduler, source->name));
    int runs = 0;
    auto* event = itmclock_new(
        &runs, nullptr, [](void* runs) { ++*static_cast<int*>(runs); }, nullptr, 1);
    position = 0;
    itmclock_set(event, transport, nullptr, 240);
    position = 260;
    double now = 0;
    scheduler_gettime(scheduler, &now);
    scheduler_run(scheduler, now + 1000);
    EXPECT_EQ(runs, 1);
    object_free(event);
    itm_dereference(transport);
    object_free(scheduler);
}

class Brellik : public testing::Test, protected BrellikHome {
protected:
    void SetUp() override
    {
        if (has_run_in_own_process())      // other tests load the plug-in, whose class has the same name
            GTEST_SKIP() << "It has run in its own process";
    }
    ~Brellik() override
    {
        object_free(m_own);
        send(engine, "stop");
        send(engine, "drivername Null");
        send(engine, "prefsr 44100");
    }

    t_audiodriver* open()
    {
        object_free(m_own);
        return m_own = new_driver("brellik", "");
    }

    t_audiodriver* open_linked(ScriptedMixer& mixer)
    {
        auto* x = open();
        EXPECT_TRUE(mixer.wait_for_client());
        EXPECT_EQ(mixer.round({ GREETING }), Numbers { CONNECTED });
        posted();
        return x;
    }

    t_audiodriver* play(ScriptedMixer& mixer)
    {
        send(engine, "drivername brellik");
        EXPECT_TRUE(mixer.wait_for_client());
        mixer.round({ GREETING });
        mixer.during([&] { send(engine, "start"); });
        return static_cast<t_audiodriver*>(gensym("__hostsync_driver__")->thing);
    }

    // Each as type, a, b, bus, channel, status and two data bytes.
    static std::vector<Numbers> next_events(ScriptedMixer& mixer)
    {
        mixer.round();
        std::vector<Numbers> events;
        for (int32_t i = 0; i < mixer.incoming->published; ++i) {
            auto& e = mixer.incoming->events[(mixer.incoming->start + i) % EventRing::size];
            events.push_back({ e.type, e.a, e.b, e.bus, e.channel, e.status, e.data1, e.data2 });
            while (events.back().size() > 1 && events.back().back() == 0)
                events.back().pop_back();
        }
        return events;
    }

    t_object* engine = gensym("dsp")->thing;

private:
    t_audiodriver* m_own = nullptr;
};

TEST_F(Brellik, RegistersOnceOrSaysWhyNot)
{
    const std::string refusal = "brellik:  please check ReWire installation and restart Kiv/Yrm.";
    Driver::panel.open = [] { return 101; };
    EXPECT_EQ(open(), nullptr);
    EXPECT_EQ(posted(), (Lines { "ReWire system version too old.", refusal }));
    Driver::panel = {};
    ASSERT_NE(open(), nullptr);
    EXPECT_EQ(posted(), (Lines { "Registered " + device + " ReWire Device", "Please restart your ReWire mixer application." }));
    ASSERT_NE(open(), nullptr);
    EXPECT_EQ(posted(), Lines {});

    std::filesystem::remove(files.name + "/plugins/yrmrewire.config");
    setenv("XDG_CONFIG_HOME", "/dev/null/none", 1);
    EXPECT_EQ(open(), nullptr);
    EXPECT_EQ(posted(),
        (Lines {
            "brellik: unable to register rewire device -- quit kiv, right click on kiv and \"Run as Administrator\"", refusal }));
    EXPECT_EQ(files.read("plugins/yrmrewire.config"), "name=\"Kiv 6\"\r\nchannels=16\r\n");
}

TEST_F(Brellik, AnswersTheEngineWithoutAMixer)
{
    EngineRequests requests;
    auto* x = open();
    object_free(new_driver("brellik", nullptr));
    EXPECT_EQ(gensym("__hostsync_driver__")->thing, x);
    EXPECT_EQ((Numbers { negotiate(x, "setvs", 16384), negotiate(x, "setvs", -1), negotiate(x, "setvs", 100) }),
        (Numbers { 8192, 1, 100 }));
    EXPECT_EQ((Numbers { negotiate(x, "setsr", 32000), negotiate(x, "setsr", 0) }), (Numbers { 32000, 32000 }));
    send(x, "version 3");
    EXPECT_EQ(preference_lines(x), "#AD version 3;#AD nummidiports 1;");
    EXPECT_EQ(requests.take(), "reset;");
    EXPECT_EQ(preference_lines(x), "#AD version 20040504;#AD nummidiports 1;");
    posted();
    EXPECT_EQ(call(x, "start"), -1);
    EXPECT_EQ(posted(), Lines { "brellik: error starting audio.  Is ReWire mixer running?" });
    EXPECT_EQ(requests.take(), "stop;");
}

TEST_F(Brellik, LaysOutTheChannelsInUseAndTakesTheMixersRate)
{
    EngineRequests requests;
    ScriptedMixer mixer(device);
    auto* x = open_linked(mixer);
    requests.take();
    mixer.round({ RESTART, 99 });
    call(x, "reset");
    EXPECT_EQ(requests.take(), "prefsr 48000;reset;");
    EXPECT_EQ(negotiate(x, "setsr", 44100), 48000);

    negotiate(x, "setvs", 8);
    x->inuse_out[0] = x->inuse_out[5] = 1;
    EXPECT_EQ(mixer.during([&] { EXPECT_EQ(call(x, "start"), 0); }), Numbers { AUDIO_SET_UP });
    EXPECT_EQ((Numbers { mixer.layout->frames, mixer.layout->outputs, mixer.layout->outputs_in_use[5] }), (Numbers { 8, 16, 1 }));
    EXPECT_EQ(x->outvecs[5] - x->outvecs[0], 16);
    EXPECT_EQ(x->outvecs[1], nullptr);
    x->callback = [](t_audiodriver*, int32_t) { ADD_FAILURE() << "the engine is off"; };
    EXPECT_EQ(mixer.round({ PROCESS_BUFFER }), Numbers {});

    Block<double> kept;
    ASSERT_TRUE(kept.open(device + "mc4", 32));
    EXPECT_EQ(mixer.during([&] { call(x, "stop"); }), Numbers { AUDIO_RELEASED });
    EXPECT_EQ(mixer.layout->outputs_in_use[5], 0);
    negotiate(x, "setvs", 64);      // the block that the mixer has kept is too small for that
    EXPECT_EQ(mixer.during([&] { EXPECT_EQ(call(x, "start"), -1); }), Numbers {});
    EXPECT_EQ(posted().size(), 1u);
}

TEST_F(Brellik, ASilentMixerCostsTheStartAndThenTheLink)
{
    EngineRequests requests;
    ScriptedMixer mixer(device);
    auto* x = open_linked(mixer);
    requests.take();
    EXPECT_EQ(call(x, "start"), -1);
    EXPECT_EQ(posted(), Lines { "brellik: timeout waiting for audio to start" });
    EXPECT_EQ(mixer.round(), Numbers {}) << "the request was not withdrawn";
    auto begin = std::chrono::steady_clock::now();
    ASSERT_TRUE(mixer.link.answers_waiting.wait(20000));
    EXPECT_GT(std::chrono::steady_clock::now() - begin, 3s);
    std::this_thread::sleep_for(10ms);
    EXPECT_TRUE(mixer.wait_for_client() || mixer.wait_for_client());      // it may leave just when it was seen
    EXPECT_EQ(mixer.round(), Numbers { CONNECTED });
    EXPECT_EQ(requests.take(), "") << "a mixer that is back greets, and so restarts the engine";

    begin = std::chrono::steady_clock::now();
    object_free(x);
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 2s);
    EXPECT_EQ(mixer.link.words->client, 0);
    EXPECT_TRUE(mixer.link.client_slot.try_wait());
}

TEST_F(Brellik, NonsenseFromTheMixerIsBounded)
{
    ScriptedMixer mixer(device);
    auto* x = play(mixer);
    x->callback = [](t_audiodriver*, int32_t frames) { EXPECT_EQ(frames, 1024); };
    for (int32_t nonsense : { INT32_MAX, INT32_MIN, -1 }) {
        mixer.layout->frames = mixer.outgoing->published = mixer.outgoing->capacity = nonsense;
        mixer.incoming->start = mixer.incoming->published = mixer.incoming->pending = nonsense;
        mixer.outgoing->events[0] = { MIDI, 0, 0, int16_t(nonsense), INT16_MAX };
        send(x, "transport 1");
        EXPECT_EQ(mixer.round({ DELIVER_EVENTS, PROCESS_BUFFER }), Numbers { BUFFER_PROCESSED });
        EXPECT_EQ(mixer.incoming->published, 1);
    }
    mixer.link.commands->count = INT32_MAX;
    EXPECT_NE(mixer.round(), Numbers { -1 });
    mixer.during([&] { send(engine, "stop"); });

    std::fill_n(reinterpret_cast<uint8_t*>(mixer.link.commands_waiting.get()), sizeof(sem_t), 0xA5);
    send(engine, "drivername Null");      // must wake the thread that waits on it
    EXPECT_EQ(mixer.link.words->client, 0);
}

TEST_F(Brellik, TransportRequestsTravelThroughARingThatWraps)
{
    ScriptedMixer mixer(device);
    auto* x = open_linked(mixer);
    negotiate(x, "setsr", 48000);
    for (auto* message : { "transport 5", "transport 0", "reposition 1.5", "loop 1 2 257", "bpm 90.5", "bpm 0", "tempo 24000",
             "tempo 0", "signature 3 264" })
        send(x, message);
    EXPECT_EQ(next_events(mixer),
        (std::vector<Numbers> { { 5 }, { 6 }, { 1, 23040 }, { 4, 15360, 30720, 1 }, { 3, 90500 }, { 3, 120000 }, { 2, 0x803 } }));
    for (int lap = 0; lap < 3; ++lap) {
        mixer.round();
        for (int i = 1; i <= 2100; ++i)
            send(x, "bpm " + std::to_string(i));
        auto events = next_events(mixer);
        ASSERT_EQ(events.size(), 2048u);
        EXPECT_EQ(events.back(), (Numbers { TEMPO, 2048000 }));
        EXPECT_LT(mixer.incoming->start, 2048);
    }
}

struct SourceListener : kiv::Object {
    void notify(t_symbol*, t_symbol* message, void*, void* data)
    {
        auto number = [&](int index) { return ' ' + std::to_string(int(static_cast<double*>(data)[index])); };
        log += message->name;
        if (message == gensym("updatestate"))
            log += data ? " 1" : " 0";
        else if (message == gensym("timesigchanged"))
            log += ' ' + std::to_string(static_cast<t_itm_timesig*>(data)->numerator);
        else if (message == gensym("tempo") || message == gensym("seek"))
            log += number(0) + (message == gensym("seek") ? number(1) : "");
        log += ';';
    }
    std::string log;
};

TEST_F(Brellik, TheClockSourceFollowsTheMixer)
{
    if (!kiv::class_of<SourceListener>)
        kiv::Class<SourceListener>("sourcelistener", sym::nobox).raw<&SourceListener::notify>("notify");
    auto* listener = kiv::make<SourceListener>();
    object_attach_byptr(listener, itm_clocksource_getnamed(gensym("rewire"), 0));
    auto* transport = itm_reference(itm_new(gensym("follower"), nullptr, gensym("rewire")));
    ScriptedMixer mixer(device);
    play(mixer);
    auto& sync = mixer.transport->sync;
    auto buffer = [&] {
        EXPECT_EQ(mixer.round({ COPY_TRANSPORT, PROCESS_BUFFER }), Numbers { BUFFER_PROCESSED });
        return std::exchange(listener->log, {});
    };
    sync = { .quarters = 8, .numerator = 3, .samples_per_quarter = 32000, .is_playing = 1, .flags = 28 };
    EXPECT_EQ(buffer(), "tempo 90;updatestate 1;timesigchanged 3;");
    EXPECT_DOUBLE_EQ(itm_getticks(transport), (8 + 1024 / 32000.0) * 480);
    auto* record = reinterpret_cast<HostSync*>(gensym("##hostsync_struct##")->thing);
    EXPECT_EQ((Numbers { record->bar, record->beat }), (Numbers { 3, 3 }));
    sync.samples_per_quarter = 0;
    EXPECT_EQ(buffer(), "");
    sync = { .quarters = 2, .numerator = 3, .samples_per_quarter = 24000 };
    EXPECT_EQ(buffer(), "tempo 120;updatestate 0;seek 3840 960;");
    EXPECT_EQ(buffer(), "");
    EXPECT_EQ(itm_tickstoms(transport, 480), 500);
    mixer.during([&] { send(engine, "stop"); });
    itm_dereference(transport);
    object_free(listener);
}

TEST_F(Brellik, MidiGoesBySlotInBothDirections)
{
    ScriptedMixer mixer(device);
    auto* x = open_linked(mixer);
    send(x, "nummidiports 300");
    EXPECT_EQ(option(x, 0), 256);
    send(x, "nummidiports 36");
    EXPECT_EQ(next_events(mixer), std::vector<Numbers> { { PORTS_CHANGED } });
    EXPECT_STREQ(mixer.layout->ports[35].name, "ReWire 36");
    EXPECT_EQ(mixer.layout->ports[36].is_present, 0);

    Box out("midiout \"ReWire 21\""), in("midiin \"ReWire 36\"");
    out.send("list 147 60 248 100 61 0 240 1 2 247 197 9");
    object_method(x, gensym("sendbytes"), sysmidi_nametoport(gensym("ReWire 21"), 0), 1, 0xF8, 0, 0);
    EXPECT_EQ(next_events(mixer),
        (std::vector<Numbers> { { 0, 0, 0, 1, 4, 0x90, 60, 100 }, { 0, 0, 0, 1, 4, 0x90, 61 }, { 0, 0, 0, 1, 4, 0xC0, 9 } }));

    mixer.outgoing->events[0] = { MIDI, 0, 0, 2, 3, 0xC0, 5, 99 };
    mixer.outgoing->published = 1;
    auto heard = [&] {
        for (int pass = 0; pass < 4; ++pass)
            milf_idle();
        return in.heard();
    };
    mixer.round({ DELIVER_EVENTS });
    EXPECT_EQ(heard(), "[0] 192; [0] 5");
    mixer.round({ DELIVER_EVENTS });
    send(x, "nummidiports -1");
    EXPECT_EQ(heard(), "");
    EXPECT_EQ(sysmidi_nametoport(gensym("ReWire 1"), 1), nullptr);
}

}
