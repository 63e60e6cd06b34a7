// tovrin on a scripted device.
#include <gtest/gtest.h>

#include <chrono>
#include <cmath>
#include <thread>

#include "drivers/driver_stage.h"
#include "support/own_process.h"
#include "support/scripted_device.h"

using namespace std::chrono_literals;

namespace {

auto& script = ScriptedDevice::script;

class Tovrin : public testing::Test {
protected:
    void SetUp() override
    {
        if (has_run_in_own_process())      // other tests load the plug-in, whose class has the same name
            GTEST_SKIP() << "It has run in its own process";
    }
    Tovrin()
    {
        ScriptedDevice::install();
        engine = gensym("dsp")->thing;
    }
    ~Tovrin() override
    {
        send(engine, "stop");
        send(engine, "drivername Null");
        auto* placeholder = new_driver("tovrin", nullptr);
        send(placeholder, "limitvschoices 1");
        object_free(placeholder);
        object_free(m_own);
    }

    t_audiodriver* open(const char* name = "")
    {
        object_free(m_own);
        return m_own = new_driver("tovrin", name);
    }

    // The engine runs on the device, with a callback that adds 0.5 to each input.
    t_audiodriver* play()
    {
        send(engine, "drivername tovrin");
        send(engine, "start");
        auto* x = static_cast<tovrin::Driver*>(script.callbacks.host);
        x->callback = [](t_audiodriver* x, int32_t frames) {
            for (int32_t channel = 0; channel < x->outputs; ++channel)
                for (int32_t i = 0; i < frames; ++i)
                    x->outvecs[channel][i] += x->invecs[channel][i] + 0.5;
        };
        return x;
    }

    static const tovrin::BufferTimes* times() { return reinterpret_cast<tovrin::BufferTimes*>(gensym("__adtimeinfo__")->thing); }

    t_object* engine;

private:
    t_audiodriver* m_own = nullptr;
};

TEST_F(Tovrin, ADeviceThatCantBeOpenedCostsItsLines)
{
    const std::string from_configure = "tovrin: error -1 from tovrin_configure";
    const std::pair<void (*)(), Lines> cases[] = {
        { [] { script.names = { "Other" }; },
            { "Yrm/ASIO: error loading ASIO driver for Second", "Yrm ASIO: Error -1 loading driver Second." } },
        { [] { script.results["initialise"] = -7; }, { "Yrm ASIO: Second: initialization error -7", " no power" } },
        { [] { script.throws = true; }, { "Yrm/ASIO: Unexpected error loading driver Second" } },
        { [] {
             script.sizes = { 30, 70, 50, 1 };
         },
            { "Yrm/ASIO: Second: can't deal with 30 bufsize", from_configure } },
        { [] { script.inputs = script.outputs = 0; },
            { "tovrin: device has no inputs or outputs?", "tovrin: error -1 from tovrin_allocate", from_configure } },
        { [] { script.sample_type = 5; }, { "Yrm/ASIO: Second: data format (5) not supported", from_configure } },
    };
    for (auto& [spoil, lines] : cases) {
        script = {};
        spoil();
        EXPECT_EQ(open("Second"), nullptr);
        EXPECT_EQ(posted(), lines);
        EXPECT_EQ(times(), nullptr);
    }
}

TEST_F(Tovrin, OnlyListedNamesAreLoadedAndListingDisturbsNothing)
{
    EXPECT_EQ(open("file:|true"), nullptr);
    EXPECT_NE(open(""), nullptr);
    EXPECT_EQ(script.loaded, Lines { "First" });

    auto* placeholder = new_driver("tovrin", nullptr);
    t_symbol* class_name = nullptr;
    std::vector<t_symbol*> names(AUDIODRIVER_MAX_NAMES);
    int32_t count = 0;
    script.names.assign(100, std::string(260, 'n'));
    object_method(placeholder, gensym("driverinfo"), &class_name, &count, names.data());
    EXPECT_EQ(count, 64);
    EXPECT_EQ(names[63]->name, std::string(256, 'n') + "...");
    script.names.clear();
    object_method(placeholder, gensym("driverinfo"), &class_name, &count, names.data());
    EXPECT_EQ(count, -1);
    object_free(placeholder);
    EXPECT_NE(times(), nullptr);
    EXPECT_EQ(script.loaded.size(), 1u);
}

TEST_F(Tovrin, ChoosesARateAndBelievesTheDevice)
{
    auto* x = open();
    EXPECT_EQ(choices(x, "srchoices"), (Numbers { 44100, 48000 }));
    EXPECT_EQ(negotiate(x, "setsr", 47000), 48000);
    EXPECT_EQ(posted(), Lines {});
    EXPECT_EQ(negotiate(x, "setsr", 200000), 48000);
    EXPECT_EQ(posted(), Lines { "tovrin: tovrin_setsr() 200000 samplerate not available.  Trying 48000." });
    script.results["set_rate"] = -3;
    EXPECT_EQ(negotiate(x, "setsr", 44100), 48000);
    EXPECT_EQ(x->sr, 48000);
    EXPECT_EQ(posted(),
        (Lines { "tovrin: ASIOSetSampleRate() error -3 setting rate to 44100.", "tovrin: ASIOGetSampleRate() reports 48000" }));
}

TEST_F(Tovrin, OffersBufferSizes)
{
    EXPECT_EQ(choices(open(), "vschoices"), Numbers { 128 });
    send(open(), "limitvschoices 0");
    Numbers in_steps;
    for (int32_t size = 256; size <= 8192; size += 256)
        in_steps.push_back(size);
    const struct {
        tovrin::BufferSizes range;
        Numbers offered;
        int32_t for_1, for_1000;
    } cases[] = {
        { { 64, 2048, 128, -1 }, { 64, 128, 256, 512, 1024, 2048 }, 64, 512 },
        { { 64, 8192, 512, 64 }, in_steps, 256, 768 },
        { { 30, 256, 256, -1 }, { 256 }, 256, 256 },
        { { 64, 2048, 96, 0 }, { 96 }, 96, 96 },
        { { 64, 2048, 128, -2 }, {}, 128, 128 },
    };
    for (auto& row : cases) {
        script.sizes = row.range;
        auto* x = open();
        EXPECT_EQ(choices(x, "vschoices"), row.offered);
        EXPECT_EQ(negotiate(x, "setvs", 1), row.for_1);
        EXPECT_EQ(negotiate(x, "setvs", 1000), row.for_1000);
    }
}

TEST_F(Tovrin, AChosenSizeStaysAndTheVectorsHoldIt)
{
    auto* x = play();
    send(x, "limitvschoices 0");
    EXPECT_EQ(negotiate(x, "setvs", 2048), 2048);
    EXPECT_EQ(call(x, "start"), 0);
    EXPECT_EQ(x->vs, 2048);
    EXPECT_EQ(x->maxvs, 2048);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(x->outvecs[1]) % 32, 0u);
    script.switch_buffers(0);
    for (int32_t channel : { 0, 1 })
        EXPECT_EQ(std::count(script.output<float>(channel, 0), script.output<float>(channel, 0) + 2048, 0.5f), 2048);
}

TEST_F(Tovrin, ABufferSwitchConvertsAndLimitsOneHalf)
{
    auto* x = play();
    auto played = [&](std::vector<float> samples) {
        std::ranges::copy(samples, script.input<float>(1, 1));
        script.switch_buffers(1);
        return std::vector(script.output<float>(1, 1), script.output<float>(1, 1) + samples.size());
    };
    int32_t announcements = script.announcements;
    EXPECT_EQ(played({ 0.25, 2, -3, NAN }), (std::vector<float> { 0.75, 1, -1, 0 }));
    EXPECT_EQ(script.output<float>(1, 0)[0], 0);
    EXPECT_EQ(script.announcements, announcements + 1);
    send(x, "outputlimit 256");
    EXPECT_EQ(played({ 2, -3 }), (std::vector<float> { 2.5, -2.5 }));

    send(engine, "stop");
    ASSERT_EQ(call(x, "start"), 0);
    script.output<float>(1, 1)[0] = 1;
    EXPECT_EQ(played({ 0.25 }), std::vector<float> { 0 });
}

TEST_F(Tovrin, BuffersAreStampedOnTheSystemTimer)
{
    auto* x = open();
    call(x, "start");
    auto switch_at = [](tovrin::TimeInfo time) {
        script.callbacks.switch_buffers_at(script.callbacks.host, 0, time);
        return *times();
    };
    double before = systimer_gettime();
    auto first = switch_at({ 7'000'000'000'000, 0, true, true });
    EXPECT_GE(first.buffer, before);
    EXPECT_LE(first.buffer, systimer_gettime());
    auto later = switch_at({ 7'060'000'000'000, 128, true, true });
    EXPECT_NEAR(later.buffer - first.buffer, 60000, 1e-3);
    EXPECT_NEAR(later.buffer - later.input, 10, 1e-6);
    EXPECT_NEAR(later.output - later.buffer, 20, 1e-6);
    double without_position = switch_at({ 9'000'000'000'000, 256, true, false }).buffer;
    EXPECT_LE(without_position, systimer_gettime());
}

TEST_F(Tovrin, AFailedStartIsAnErrorAndNothingRuns)
{
    auto* x = open();
    script.results["create_buffers"] = -4;
    EXPECT_NE(call(x, "start"), 0);
    auto lines = posted();
    ASSERT_GT(lines.size(), 3u);
    EXPECT_EQ(
        Lines(lines.begin(), lines.begin() + 3), (Lines { "ASIOCreateBuffers error -4", "ASIO Driver Info:", "  name: First" }));
    EXPECT_EQ(lines.back(), "tovrin: error -1 from tovrin_makebuffers");
    script.results = { { "start", -5 } };
    EXPECT_NE(call(x, "start"), 0);
    EXPECT_EQ(posted(), Lines { "Yrm/ASIO: First: driver start error -5" });
    call(x, "stop");
    EXPECT_EQ(script.stops, 0);

    script.names.clear();
    EXPECT_NE(call(x, "reset"), 0);
    posted();
    EXPECT_NE(call(x, "start"), 0);
    EXPECT_EQ(posted(), Lines { "tovrin_start: driver has not been initialized!" });
}

TEST_F(Tovrin, StoppingWaitsForThreeBuffersButNotForEver)
{
    auto* x = open();
    call(x, "start");
    std::jthread device([] {
        for (int32_t half : { 0, 1 }) {
            std::this_thread::sleep_for(20ms);
            script.switch_buffers(half);
        }
    });
    auto begin = std::chrono::steady_clock::now();
    call(x, "stop");
    EXPECT_GE(std::chrono::steady_clock::now() - begin, 300ms);
    EXPECT_EQ(script.stops, 1);
}

TEST_F(Tovrin, RestartsAreAskedForOnTheMainThread)
{
    auto* x = open();
    send(x, "setup");
    EXPECT_EQ(posted(), Lines { "tovrin: ASIOControlPanel() returned -1000." });
    EngineRequests requests;
    Numbers answers, supported;
    for (int32_t selector = 1; selector <= 8; ++selector) {
        answers.push_back(script.callbacks.message(script.callbacks.host, selector, 0));
        supported.push_back(script.callbacks.message(script.callbacks.host, 1, selector));
    }
    EXPECT_EQ(answers, (Numbers { 0, 2, 1, 0, 1, 0, 1, 0 }));
    EXPECT_EQ(supported, (Numbers { 0, 1, 1, 0, 1, 1, 1, 0 }));
    script.callbacks.rate_changed(script.callbacks.host, 48000);
    send(x, "version 2");
    EXPECT_EQ(requests.take_at_once(), "");
    EXPECT_EQ(requests.take(), "reset;reset;reset;reset;");
    send(x, "limitvschoices 1");
    EXPECT_EQ(requests.take_at_once(), "reset;");
}

TEST_F(Tovrin, OptionsAndChannelsAreDescribed)
{
    script.sample_type = 17;
    auto* x = open();
    EXPECT_EQ(option_text(x, 0), "Clock Source, clocksource: Crystal Word");
    EXPECT_EQ(option_text(x, 1), "Output Limiting, outputlimit: Off On");
    EXPECT_EQ(option_text(x, 2), "");
    EXPECT_EQ(preference_lines(x), "#AD version 2;#AD clocksource 0;#AD outputlimit 1;");
    for (auto* message : { "clocksource 1", "clocksource 2", "clocksource -1", "outputlimit 0" })
        send(x, message);
    EXPECT_EQ(script.clock_source, 20);
    EXPECT_EQ((Numbers { option(x, 0), option(x, 1), option(x, 2) }), (Numbers { 1, 0, -1 }));

    t_audiochannel channel {};
    for (int32_t index : { 1, 2, -1 })
        object_method(x, gensym("defchan"), index, 0, &channel);
    EXPECT_STREQ(channel.name->name, "Out 1");
    EXPECT_EQ((Numbers { channel.number, channel.width }), (Numbers { 2, 3 }));
}

TEST_F(Tovrin, MonitoringReachesTheOpenDeviceAlsoFromAPlaceholder)
{
    auto* placeholder = new_driver("tovrin", nullptr);
    send(placeholder, "monitor");
    EXPECT_EQ(posted(),
        (Lines { "tovrin: error -1000 -- monitor not supported on your device.",
            "tovrin: error -1000 setting input monitor.  Check that DSP is on." }));
    open();
    const std::pair<const char*, Numbers> cases[] = {
        { "monitor", { 0, 0, 536870911, 0, 1073741823 } },
        { "monitor 2 3 9. -5", { 1, 2, INT32_MAX, 1, 0 } },
        { "monitor 2.5 1 loud 1.", { 0, 0, 536870911, 1, INT32_MAX } },
    };
    for (auto& [message, record] : cases) {
        send(placeholder, message);
        auto [input, output, gain, is_on, pan] = script.monitor;
        EXPECT_EQ((Numbers { input, output, gain, is_on, pan }), record) << message;
    }
    object_free(placeholder);
}

}
