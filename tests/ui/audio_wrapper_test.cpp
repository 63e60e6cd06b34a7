// The wrapper of audio devices, with ALSA's device that discards all sound.
#include <gtest/gtest.h>
#include <kiv/audiowrapper.h>
#include <kiv/memory.h>
#include <kiv/object.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <thread>

#include "support/events.h"
#include "support/file_tree.h"
#include "support/support.h"

namespace {

struct Heard {
    std::atomic<int> calls, inputs, outputs, frames;
};

void hear(void* client, const float* const*, int32_t inputs, float* const*, int32_t outputs, int32_t frames)
{
    auto& heard = *static_cast<Heard*>(client);
    heard.inputs = inputs;
    heard.outputs = outputs;
    heard.frames = frames;
    ++heard.calls;
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

void* make_wrapper(void* client, const char* type)
{
    return object_new(sym::nobox, gensym("jaudiowrapper"), client, gensym(type));
}

TEST(AudioWrapper, KnowsItsTypesAndDoesNothingWithoutADevice)
{
    start_core();
    auto* list = object_new(sym::nobox, gensym("jaw_typelist"));
    t_symbol** types = nullptr;
    int32_t count = 0;
    object_method(list, gensym("gettypes"), &types, &count);
    EXPECT_EQ(std::vector(types, types + count), (std::vector { gensym("ALSA"), gensym("JACK") }));
    object_free(list);
    EXPECT_EQ(make_wrapper(nullptr, "Tape"), nullptr);
    EXPECT_EQ(posted(), std::vector<std::string> { "unknown audio device type Tape" });

    auto* x = make_wrapper(nullptr, "JACK");
    object_method(x, gensym("createdevice"), gensym("none"), gensym("none"));
    count = 77;
    object_method(x, gensym("getnumoutputchannels"), &count);
    EXPECT_EQ(count, 77);
    EXPECT_EQ(object_method(x, gensym("start")), -1);
    object_free(x);
}

TEST(AudioWrapper, OpensTheChannelsAskedForAndReopensForNewSettings)
{
    start_core();
    FileTree home;
    // JUCE takes a device whose name begins with "dmix" for one that only plays, and with "dsnoop" for one that only records.
    home.write(".asoundrc", R"(pcm.dmix_speaker { type null; hint.description "Speaker" }
        pcm.dsnoop_microphone { type null; hint.description "Microphone" })");
    std::string own_home = getenv("HOME") ? getenv("HOME") : "";
    setenv("HOME", home.name.c_str(), 1);
    Heard heard {};
    auto* x = make_wrapper(&heard, "");
    setenv("HOME", own_home.c_str(), 1);
    auto send = [&](const char* selector, auto... args) { return object_method(x, gensym(selector), args...); };
    auto place_of_speaker = [&](int32_t of_outputs) {
        t_symbol** names = nullptr;
        int32_t count = 0;
        send("getdevicenames", of_outputs, &names, &count);
        auto place = std::find(names, names + count, gensym("Speaker")) - names;
        sysmem_freeptr(names);
        return place < count ? place : -1;
    };
    if (place_of_speaker(1) < 0) {
        object_free(x);
        GTEST_SKIP() << "an earlier test in this process has made ALSA read its configuration";
    }
    EXPECT_EQ(place_of_speaker(0), -1);

    send("createdevice", gensym(""), gensym("Speaker"));
    int32_t index = -1;
    double rate = 0;
    send("getcurrentoutputdeviceindex", &index);
    send("getdefaultsamplerate", &rate);
    EXPECT_EQ(index, place_of_speaker(1));
    EXPECT_EQ(rate, 44100);
    send("setchannels", 0, 3);
    send("setvectorsize", 100);
    send("setiocallback", t_audio_iocallback(hear));
    ASSERT_EQ(send("start"), 0);
    EXPECT_TRUE(comes_about([&] { return heard.frames == 100 && heard.outputs == 3 && heard.inputs == 0; }));
    send("setvectorsize", 200);
    EXPECT_TRUE(comes_about([&] { return heard.frames == 200; }));
    send("stop");
    int calls = heard.calls;
    send("setsamplerate", 48000);      // opening waits for the device's first buffer
    EXPECT_EQ(heard.calls, calls);
    send("start");
    EXPECT_TRUE(comes_about([&] { return heard.calls > calls; }));

    send("createdevice", gensym("Microphone"), gensym(""));
    send("setchannels", 2, 3);
    ASSERT_EQ(send("start"), 0);
    EXPECT_TRUE(comes_about([&] { return heard.inputs == 2 && heard.outputs == 0; })) << "inputs need no outputs beside them";
    object_free(x);
}

}
