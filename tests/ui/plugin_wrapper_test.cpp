// Hosting audio plug-ins: a tiny effect of our own, and the synthesiser amsynth.
#include <gtest/gtest.h>
#include <juce_audio_processors/juce_audio_processors.h>
#include <kiv/box.h>
#include <kiv/hashtab.h>
#include <kiv/pluginwrapper.h>

#include <array>
#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <thread>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "core/base/sanitizers.h"
#include "graphics/drawing/display.h"
#include "support/events.h"
#include "support/file_tree.h"
#include "support/folders.h"
#include "support/support.h"
#include "system/events/event_context.h"

namespace {

using Event = std::array<uint8_t, 4>;
using Lines = std::vector<std::string>;
constexpr const char* synthesiser = "/usr/lib/vst/amsynth_vst.so";

struct Client : kiv::Object {
    void get_time(const t_plugintime** answer) { *answer = &time; }
    void parameter_changed(int32_t index, double value) { changes.emplace_back(index, value); }

    t_plugintime time {};
    std::vector<std::pair<int32_t, double>> changes;
};

struct Events {
    Events(std::initializer_list<Event> given = {}, int32_t capacity = 8)
        : count(int32_t(given.size()))
        , capacity(capacity)
    {
        std::ranges::copy(given, events);
    }
    std::vector<Event> all() const { return { events, events + count }; }

    int32_t count, capacity;
    Event events[8] {};
};

class PluginWrapper : public testing::Test {
protected:
    void SetUp() override
    {
        start_core();
        if (!kiv::class_of<Client>)
            kiv::Class<Client>("pluginclient", sym::nobox)
                .raw<&Client::get_time>("timeupdate")
                .raw<&Client::parameter_changed>("parameterchanged");
        client = kiv::make<Client>();
        m_home = getenv("HOME") ? getenv("HOME") : "";
        std::filesystem::create_directories(files.name + "/.local/share");      // where amsynth keeps its banks
        setenv("HOME", files.name.c_str(), 1);
    }
    void TearDown() override
    {
        if (x)
            object_free(x);
        object_free(client);
        if (m_ignores_leaks)
            watch_for_leaks(true);
        setenv("HOME", m_home.c_str(), 1);
    }

    void* make(const std::string& file, int32_t identifier = 0, const char* format = "VST")
    {
        return x = object_new(sym::nobox, gensym("jpluginwrapper"), gensym(format), file.c_str(), 0, client, "", identifier);
    }
    // amsynth and its toolkit never give back some of their memory.
    void* make_synthesiser()
    {
        watch_for_leaks(false);
        m_ignores_leaks = true;
        return make(synthesiser);
    }
    void* make_effect(int32_t identifier = 0) { return make(in_build_folder("test-plugins/effect.so"), identifier); }

    template<class... Args> t_word send(const char* selector, Args... args)
    {
        return object_method(x, gensym(selector), args...);
    }
    int32_t attribute(const char* name) { return object_attr_getlong(x, gensym(name)); }
    double parameter(const char* name)
    {
        double value = -99;
        send("getparameter", send("getparameterindex", gensym(name)), &value);
        return value;
    }
    std::vector<float> perform(int32_t frames, Events in = {}, Events* out = nullptr)
    {
        std::vector<float> samples(size_t(frames), 0.5f);
        float* channels[] = { samples.data() };
        send("perform", &channels[0], 1, frames, &in, out);
        return samples;
    }

    FileTree files;
    Client* client;
    void* x = nullptr;

private:
    std::string m_home;
    bool m_ignores_leaks = false;
};

TEST_F(PluginWrapper, SaysWhyNothingWasLoaded)
{
    files.write("text.so", "no library");
    auto library = in_build_folder("support/libKivAudio.so");
    const std::array<std::string, 3> cases[] = {
        { "Tape", synthesiser, "Tape: not a valid plug-in format" },
        { "VST", "/nowhere/a.so", "/nowhere/a.so: plugin file not found" },
        { "VST", files.name + "/text.so", files.name + "/text.so: no format VST exists" },
        { "VST", library, library + ": no format VST exists" },
    };
    for (auto& [format, file, line] : cases) {
        EXPECT_EQ(make(file, 0, format.c_str()), nullptr);
        EXPECT_EQ(posted(), Lines { line });
    }
}

TEST_F(PluginWrapper, ChoosesAmongThePlugInsOfAFile)
{
    ASSERT_TRUE(make_effect(77));
    EXPECT_EQ(attribute("uniqueid"), 1);
    t_hashtab* table = nullptr;
    send("getidtab", &table);
    ASSERT_EQ(hashtab_getsize(table), 2);
    int32_t second = 0;
    hashtab_lookuplong(table, gensym("Second"), &second);
    object_free(x);
    ASSERT_TRUE(make_effect(second));
    EXPECT_EQ(attribute("uniqueid"), 2);
    EXPECT_EQ(attribute("numinputs"), 2);
    EXPECT_EQ(attribute("numoutputs"), 3);
    EXPECT_EQ(attribute("acceptsmidi"), 1);
    EXPECT_EQ(send("getparameterindex", gensym("volume")), -1);
    send("setlatency", 32);
    EXPECT_EQ(attribute("initialdelay"), 32);
    send("setprogram", 1);
    send("setprogramname", gensym("Loud"));
    for (auto [program, expected] : { std::pair(1, "Loud"), { 0, "Plain" } }) {
        const char* name = nullptr;
        send("setprogram", program);
        send("setprogram", 2);      // there is none
        send("getprogramname", program, &name);
        EXPECT_STREQ(name, expected);
    }
}

TEST_F(PluginWrapper, FitsTheCallersBlockToThePlugIn)
{
    ASSERT_TRUE(make_effect());
    send("setsamplerateandvectorsize", 48000, 64);
    send("setparameter", 0, 0.5);
    EXPECT_EQ(perform(150), std::vector<float>(150, 0.25f));      // the missing input reads zeros, although it is an output too
    EXPECT_EQ(parameter("longest"), 64);
}

TEST_F(PluginWrapper, ExchangesMidiTimeAndParameterChanges)
{
    ASSERT_TRUE(make_effect());
    client->time = { 9.5, 4, 4, 1.5, PLUGINTIME_POSITION | PLUGINTIME_TEMPO | PLUGINTIME_PLAYING, 90 };
    Events out;
    perform(64, { { 0xc5, 3, 99 }, { 0xb0, 7, 32 } }, &out);
    EXPECT_EQ(out.all(), (std::vector<Event> { { 0xc5, 3 }, { 0xf8 }, { 0xb0, 7, 32 } }));
    EXPECT_EQ(client->changes, (decltype(client->changes) { { 0, 0.25 } }));
    EXPECT_EQ((std::array { parameter("tempo"), parameter("position"), parameter("bar"), parameter("playing") }),
        (std::array<double, 4> { 90, 9.5, 8, 1 }));

    client->time.flags = 0;
    out.capacity = 2;
    perform(64, { { 0x90, 1, 1 }, { 0x90, 2, 1 }, { 0x90, 3, 1 } }, &out);
    EXPECT_EQ(out.all(), (std::vector<Event> { { 0x90, 1, 1 }, { 0x90, 2, 1 } }));
    EXPECT_EQ(parameter("tempo"), -1);
    perform(64, {}, &out);
    EXPECT_EQ(out.count, 0);
}

TEST_F(PluginWrapper, KeepsPresetsAndRefusesCutOnes)
{
    ASSERT_TRUE(make_effect());
    uint32_t types[2];
    t_symbol* extensions[2];
    int16_t count = 0;
    send("presetfiletypes", &types[0], &extensions[0], &count);
    ASSERT_EQ(count, 2);
    EXPECT_EQ(extensions[1], gensym("fxb"));
    for (int32_t is_bank : { 0, 1 }) {
        send("setparameter", 0, 0.75);
        send("savepresetfile", "preset", files.path(""), is_bank);
        send("setparameter", 0, 0.125);
        auto bytes = files.read("preset");
        files.write("cut", bytes.substr(0, bytes.size() - 8));
        send("loadpresetfile", "cut", files.path(""), is_bank);
        send("loadpresetfile", "missing", files.path(""), is_bank);
        EXPECT_EQ(posted(), Lines { "cut: not a preset file, or a damaged one" });
        EXPECT_EQ(parameter("gain"), 0.125);
        send("loadpresetfile", "preset", files.path(""), is_bank);
        EXPECT_EQ(parameter("gain"), 0.75);
    }
    send("savepresetfile", "no/such/folder", files.path(""), 0);
    EXPECT_EQ(posted().size(), 1u);
}

TEST_F(PluginWrapper, IsFreedWhileTheAudioThreadPerforms)
{
    ASSERT_TRUE(make_effect());
    auto function = zgetfn(x, gensym("perform"));
    std::atomic<int> blocks = 0;
    std::jthread audio([&, wrapper = x](std::stop_token stop) {
        EventContext context(EVENTCONTEXT_AUDIO, nullptr);
        float samples[512] {}, *channel = samples;
        for (; !stop.stop_requested(); ++blocks)
            kiv::call(function, wrapper, &channel, t_word(1), t_word(512), nullptr, nullptr);
    });
    auto let_it_run = [&] {
        for (int before = blocks; blocks < before + 10;)
            std::this_thread::yield();
    };
    let_it_run();
    send("setsamplerateandvectorsize", 44100, 32);
    let_it_run();
    object_free(std::exchange(x, nullptr));
    let_it_run();
}

TEST_F(PluginWrapper, ASynthesiserPlaysANoteAndRestoresItsPreset)
{
    ASSERT_TRUE(make_synthesiser());
    EXPECT_EQ(attribute("issynth"), 1);
    EXPECT_EQ(std::ranges::max(perform(512)), 0);
    EXPECT_GT(std::ranges::max(perform(4096, { { 0x90, 60, 100 } })), 0.01);

    double saved = 0, restored = 0;
    send("setparameter", 0, 0.5);
    send("getparameter", 0, &saved);
    send("savepresetfile", "sound.fxp", files.path(""), 0);
    send("setparameter", 0, 0.1);
    send("loadpresetfile", "sound.fxp", files.path(""), 0);
    send("getparameter", 0, &restored);
    EXPECT_NEAR(saved, 0.5, 1e-4);
    EXPECT_NEAR(restored, saved, 1e-4);
    EXPECT_EQ(posted(), Lines {});
}

class DisplayedPlugin : public PluginWrapper {
protected:
    juce::Component* editor()
    {
        juce::Component* component = nullptr;
        send("getcomponent", &component);
        return component;
    }
    std::array<double, 4> window_rect()
    {
        std::array<double, 4> rect {};
        object_attr_getdouble_array(x, gensym("windowrect"), 4, rect.data());
        return rect;
    }
    static void* active_window() { return object_attr_getobj(sym::kiv->thing, sym::activewindow); }
};

TEST_F(DisplayedPlugin, TheEditorOpensAndCloses)
{
    ASSERT_TRUE(make_synthesiser());
    EXPECT_EQ(window_rect(), (std::array<double, 4> { 0, 0, 500, 200 }));
    send("openeditor", 0, 200, 150);
    if (!has_display()) {
        EXPECT_EQ(editor(), nullptr);
        return;
    }
    ASSERT_TRUE(editor());
    EXPECT_FALSE(dynamic_cast<juce::GenericAudioProcessorEditor*>(editor()));
    EXPECT_TRUE(comes_about([&] { return active_window() == x; }));
    send("openeditor", 0, 0, 0);
    EXPECT_EQ(window_rect()[0], 200);
    editor()->findParentComponentOfClass<juce::DocumentWindow>()->closeButtonPressed();
    EXPECT_EQ(editor(), nullptr);
    EXPECT_EQ(active_window(), nullptr);

    send("openeditor", 1, 0, 0);
    EXPECT_TRUE(dynamic_cast<juce::GenericAudioProcessorEditor*>(editor()));
    typedmess(x, sym::close, 0, nullptr);
    EXPECT_EQ(editor(), nullptr);
    send("openeditor", 0, 0, 0);      // freeing the wrapper closes it
}

}
