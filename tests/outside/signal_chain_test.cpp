// The engine's chain, its boxes, renders, and the protocol for drivers, shown with a driver whose buffers the test calls.
#include <gtest/gtest.h>
#include <kiv/audiodriver.h>
#include <kiv/binbuf.h>
#include <kiv/box.h>
#include <kiv/convenience.h>
#include <kiv/loader.h>
#include <kiv/queue.h>
#include <kiv/scheduler.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <cstring>
#include <filesystem>
#include <numbers>
#include <thread>
#include <utility>

#include "core/atoms/known_symbols.h"
#include "core/base/memory.h"
#include "core/object/object_range.h"
#include "support/allocations.h"
#include "support/file_tree.h"
#include "support/sound_files.h"
#include "support/support.h"

namespace {

using Samples = std::vector<double>;
using Lines = std::vector<std::string>;

void dsp(const std::string& message)
{
    auto blank = std::min(message.find(' '), message.size());
    object_method_parse(sym::dsp->thing, gensym(message.substr(0, blank).c_str()), message.c_str() + blank, nullptr);
}

Samples ramp(double first, size_t count, double step = 1)
{
    Samples samples;
    while (samples.size() < count)
        samples.push_back(first + step * double(samples.size()));
    return samples;
}

template<class Condition> bool serve_until(Condition condition)
{
    for (int i = 0; i < 30000 && !condition(); ++i) {
        milf_idle();
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return condition();
}

// `count~` sends 1, 2, 3 and so on, and begins again behind a million.
struct Count : kiv::SignalObject {
    static Count* create() { return kiv::make<Count>(); }
    Count()
    {
        z_dsp_setup(this, 0);
        outlet_new(this, "signal");
    }
    void closed() { z_dsp_free(this); }
    void dsp(t_signal** signals, int16_t*) { dsp_add(perform, this, signals[0]->vector, signals[0]->n); }
    static t_word* perform(t_word* w)
    {
        auto* x = reinterpret_cast<Count*>(w[1]);
        for (auto& sample : std::span(reinterpret_cast<float*>(w[2]), size_t(w[3])))
            sample = float(x->count = x->count % 1000000 + 1);
        return w + 4;
    }
    int32_t count = 0;
};

// `minus~` clears its output before it reads its inputs, and counts the breaks in the ramp at its left inlet.
struct Minus : kiv::SignalObject {
    static Minus* create() { return kiv::make<Minus>(); }
    Minus()
    {
        z_dsp_setup(this, 2);
        outlet_new(this, "signal");
        outlet_new(this, "bang");      // the leftmost
    }
    void closed()
    {
        z_dsp_free(this);
        is_freed = true;
    }
    void dsp(t_signal** s, int16_t* counts)
    {
        cords = { counts[0], counts[1], counts[2] };
        dsp_add(perform, this, s[0]->vector, s[1]->vector, s[2]->vector, s[2]->n);
    }
    static t_word* perform(t_word* w)
    {
        auto* x = reinterpret_cast<Minus*>(w[1]);
        auto *left = reinterpret_cast<float*>(w[2]), *right = reinterpret_cast<float*>(w[3]),
             *out = reinterpret_cast<float*>(w[4]);
        set_zero(out, int32_t(w[5]));
        for (t_word i = 0; i < w[5]; ++i) {
            out[i] = left[i] - right[i];
            x->breaks += left[i] != std::fmod(x->last, 1000000.0f) + 1;
            x->last = left[i];
        }
        late_calls += x->is_freed;
        ++x->vectors;
        return w + 6;
    }

    static inline std::atomic<int> late_calls;
    std::vector<int> cords;
    float last = 0;
    int breaks = 0;
    bool is_freed = false;
    std::atomic<int> vectors = 0;
};

// Notes the messages that it gets. The device "broken" can't be opened, and "mute" doesn't start.
struct HandDriver : kiv::AudioDriver {
    static HandDriver* create(kiv::Atoms arguments)
    {
        std::string device = arguments.empty() ? "" : atom_getsym(&arguments[0])->name;
        if (device == "broken")
            return nullptr;
        auto* x = kiv::make<HandDriver>();
        x->placeholder = arguments.empty();
        x->is_mute = device == "mute";
        if (!x->placeholder) {
            active = x;
            log += "new(" + device + ") ";
        }
        return x;
    }
    HandDriver()
    {
        inputs = outputs = 4;
        for (int i = 0; i < 8; ++i)
            vectors[i] = samples[i];
        invecs = vectors;
        outvecs = vectors + 4;
        inuse_in = flags;
        inuse_out = flags + 4;
        maxvs = 256;
        vs = 64;
    }
    int32_t start()
    {
        log += "start ";
        return is_mute ? -1 : 0;
    }
    void stop() { log += "stop "; }
    void reset() { log += "reset "; }
    void set_rate(int32_t* rate) { sr = *rate = std::min(*rate, 48000); }
    void set_size(int32_t* size) { vs = *size; }
    void set_level(int32_t value)
    {
        log += "level(" + std::to_string(level = value) + ") ";
        kiv::call(getfn(sym::dsp->thing, sym::reset), sym::dsp->thing);
    }
    void save(t_binbuf* lines)
    {
        if (level != 0)
            binbuf_vinsert(lines, "ssl", gensym("#AD"), gensym("level"), level);
    }
    void describe(t_symbol** name, int32_t* count, t_symbol** names)
    {
        *name = object_classname(this);
        *count = 1;
        names[0] = gensym(placeholder ? "by hand" : "not asked as a placeholder");
    }

    // Runs one buffer whose first input counts on from call to call, and answers one output.
    Samples run(int32_t frames, int channel = 0)
    {
        for (int32_t i = 0; i < frames; ++i)
            invecs[0][i] = ++fed;
        sys_setprocessflag(1);
        callback(this, frames);
        sys_setprocessflag(0);
        return { outvecs[channel], outvecs[channel] + frames };
    }

    static inline HandDriver* active;
    static inline std::string log;
    double samples[8][256] {};
    double* vectors[8];
    int32_t flags[8] {};
    int32_t level = 0, fed = 0;
    bool is_mute;
};

struct Listener : kiv::Object {
    void hear(int32_t result) { results.push_back(result); }
    std::vector<int32_t> results;
};

class Signals : public testing::Test {
protected:
    static void SetUpTestSuite()
    {
        start_core();
        class_dspinit(kiv::Class<Count>("count~").raw<&Count::dsp>("dsp").get());
        class_dspinit(kiv::Class<Minus>("minus~").raw<&Minus::dsp>("dsp").get());
        kiv::Class<Listener>("renderlistener", sym::nobox).on<&Listener::hear>("int");
        kiv::Class<HandDriver>("handdriver")
            .raw<&HandDriver::start>("start")
            .raw<&HandDriver::stop>("stop")
            .raw<&HandDriver::reset>("reset")
            .raw<&HandDriver::set_rate>("setsr")
            .raw<&HandDriver::set_size>("setvs")
            .raw<&HandDriver::save>("saveprefs")
            .raw<&HandDriver::describe>("driverinfo")
            .on<&HandDriver::set_level>("level");
    }
    void SetUp() override
    {
        dsp("drivername Null");
        for (auto* message :
            { "device", "buffersize 0", "prefsr 44100", "vectorsize 64", "drivername handdriver", "start", "stop" })
            dsp(message);
        gensym("rendered")->thing = listener = kiv::make<Listener>();
        milf_idle();
        posted();
        log();
    }
    void TearDown() override
    {
        dsp("stop");
        for (auto* x : m_made)
            object_free(x);
        object_free(std::exchange(gensym("rendered")->thing, nullptr));
        dsp("prefsr 44100");
        dsp("buffersize 0");
    }

    template<class T = t_object> T* make(const char* name, const char* arguments = "")
    {
        return static_cast<T*>(m_made.emplace_back(static_cast<t_object*>(object_new_parse(sym::box, gensym(name), arguments))));
    }
    void load(const std::string& document)
    {
        m_made.push_back(lowload_jpatcher_frombuffer(document.data(), int32_t(document.size())));
    }
    void free(t_object* x)
    {
        std::erase(m_made, x);
        object_free(x);
    }
    static void join(void* from, int outlet, void* to, int inlet)
    {
        ASSERT_EQ(outlet_add(outlet_nth(from, outlet), inlet ? inlet_nth(to, inlet) : to), 0);
    }
    static Samples run(int32_t frames, int channel = 0) { return HandDriver::active->run(frames, channel); }
    static std::string log() { return std::exchange(HandDriver::log, ""); }

    void render(const std::string& file, int32_t frames)
    {
        dsp("render " + files.name + "/" + file + " " + std::to_string(frames) + " rendered");
    }
    std::vector<int32_t> results(size_t count)
    {
        serve_until([&] { return listener->results.size() >= count; });
        return std::exchange(listener->results, {});
    }
    Samples samples_in(const std::string& file)
    {
        auto bytes = files.read(file).substr(44);
        std::vector<float> samples(bytes.size() / sizeof(float));
        std::copy(bytes.begin(), bytes.end(), reinterpret_cast<char*>(samples.data()));
        return { samples.begin(), samples.end() };
    }
    auto file_count() const { return std::distance(std::filesystem::directory_iterator(files.name), {}); }

    FileTree files;
    Listener* listener;

private:
    std::vector<t_object*> m_made;
};

TEST_F(Signals, BoxesRunInTheOrderOfTheirCordsAndCordsAddUp)
{
    auto *out = make("output~", "1 2"), *other_out = make("output~", "2");
    auto* minus = make<Minus>("minus~");
    auto *count = make("count~"), *one = make("cycle~");
    join(count, 0, minus, 0);
    join(one, 0, minus, 0);
    join(minus, 1, out, 0);
    join(minus, 1, out, 1);
    join(count, 0, other_out, 0);
    EXPECT_NE(outlet_add(outlet_nth(count, 0), one), 0);
    EXPECT_EQ(object_method(minus, gensym("nsiginlets")), 2);
    EXPECT_FALSE(sys_getdspobjdspstate(minus));
    dsp("start");
    EXPECT_TRUE(sys_getdspobjdspstate(minus));
    EXPECT_EQ(minus->cords, (std::vector { 2, 0, 2 }));
    EXPECT_EQ(run(64), ramp(2, 64));
    EXPECT_EQ(run(64, 1), ramp(131, 64, 2));
}

TEST_F(Signals, CordsLeadThroughSubpatchers)
{
    load(R"({ "patcher": { "boxes": [
        { "box": { "id": "count", "kivclass": "newobj", "text": "count~" } },
        { "box": { "id": "out", "kivclass": "newobj", "text": "output~ 1" } },
        { "box": { "id": "twice", "kivclass": "newobj", "text": "p twice", "patcher": { "boxes": [
            { "box": { "id": "in", "kivclass": "inlet" } },
            { "box": { "id": "minus", "kivclass": "newobj", "text": "minus~" } },
            { "box": { "id": "out", "kivclass": "outlet" } } ], "lines": [
            { "patchline": { "source": [ "in", 0 ], "destination": [ "out", 0 ] } },
            { "patchline": { "source": [ "in", 0 ], "destination": [ "minus", 0 ] } },
            { "patchline": { "source": [ "minus", 1 ], "destination": [ "out", 0 ] } } ] } } } ], "lines": [
        { "patchline": { "source": [ "count", 0 ], "destination": [ "twice", 0 ] } },
        { "patchline": { "source": [ "twice", 0 ], "destination": [ "out", 0 ] } } ] } })");
    dsp("start");
    EXPECT_EQ(run(64), ramp(2, 64, 2));
    EXPECT_EQ(posted(), Lines {});
}

TEST_F(Signals, ALoopIsLeftOutWithOneLine)
{
    auto *count = make("count~"), *a = make("minus~"), *b = make("minus~"), *out = make("output~");
    join(count, 0, a, 0);
    join(a, 1, b, 0);
    join(b, 1, out, 0);
    join(count, 0, out, 0);
    dsp("start");
    EXPECT_EQ(run(64), ramp(2, 64, 2));
    join(b, 1, a, 1);
    milf_idle();
    make("cycle~");
    milf_idle();
    EXPECT_EQ(posted(), Lines { "a loop of signal cords is left out" });
    EXPECT_EQ(run(64), ramp(65, 64));
    EXPECT_FALSE(sys_getdspobjdspstate(a));
    outlet_rm(outlet_nth(b, 1), inlet_nth(a, 1));
    milf_idle();
    EXPECT_EQ(run(64), ramp(258, 64, 2));

    // Two relays in a circle, as the inlet and outlet of patchers can be, have no box between them.
    auto *first = outlet_alloc(nullptr, nullptr), *second = outlet_alloc(nullptr, nullptr);
    outlet_add(outlet_nth(count, 0), first);
    outlet_add(first, second);
    outlet_add(second, first);
    milf_idle();
    EXPECT_EQ(posted(), Lines { "a loop of signal cords is left out" });
    object_free(first);
    object_free(second);
}

TEST_F(Signals, AFreedBoxIsSilentAtOnce)
{
    auto *count = make("count~"), *one = make("cycle~"), *out = make("output~");
    join(count, 0, out, 0);
    join(one, 0, out, 0);
    dsp("start");
    run(64);
    free(one);
    EXPECT_EQ(run(64), ramp(65, 64));
}

TEST_F(Signals, BoxesAndCordsComeAndGoWhileAudioRuns)
{
    auto* count = make("count~");
    auto* witness = make<Minus>("minus~");
    join(count, 0, witness, 0);
    dsp("drivername NonRealTime");
    dsp("start");
    for (int round = 0; round < 100; ++round) {
        auto *minus = make<Minus>("minus~"), *next = make<Minus>("minus~");
        join(count, 0, minus, 1);
        join(minus, 1, next, 0);
        join(next, 1, witness, 1);
        ASSERT_TRUE(serve_until([&] { return next->vectors > 0; }));
        free(minus);
        if (round % 2)
            milf_idle();
        free(next);
    }
    double load = 0;
    object_method(sym::dsp->thing, gensym("getcpuload"), &load);
    EXPECT_GT(load, 0);
    dsp("stop");
    EXPECT_EQ(witness->breaks, 0);
    EXPECT_EQ(Minus::late_calls, 0);
}

TEST_F(Signals, BuffersOfAnySizeLoseAndRepeatNothing)
{
    auto *count = make("count~"), *in = make("input~", "1"), *out = make("output~");
    join(count, 0, out, 0);
    join(in, 0, out, 1);
    dsp("start");
    Samples counted, passed;
    for (int32_t frames : { 128, 100, 1, 27, 256, 64, 63 }) {
        std::ranges::copy(run(frames), std::back_inserter(counted));
        std::copy_n(HandDriver::active->outvecs[1], frames, std::back_inserter(passed));
    }
    EXPECT_EQ(counted, ramp(1, counted.size()));
    EXPECT_EQ(Samples(passed.begin(), passed.begin() + 192), ramp(1, 192));      // in time while whole vectors come
    EXPECT_EQ(std::erase(passed, 0), 64u);
    EXPECT_EQ(passed, ramp(1, passed.size()));
}

// Plays a file from the disk, while boxes go and the chain is built anew between the buffers.
TEST_F(Signals, TheAudioThreadTakesNoMemoryAndPostsNothing)
{
    files.write("a.wav", sound_files::wave(sound_files::counting(100000)));
    auto *player = make("wendle32~"), *count = make("count~"), *minus = make("minus~"), *cycle = make("cycle~"),
         *out = make("output~"), *last = make("output~", "3");
    join(player, 0, out, 0);
    join(count, 0, minus, 0);
    join(cycle, 0, minus, 0);
    join(minus, 1, out, 0);
    join(make("input~"), 0, out, 1);
    join(player, 0, last, 0);
    dsp("start");
    object_method_parse(player, gensym("open"), (files.name + "/a.wav").c_str(), nullptr);
    object_method(player, sym::int_, 1);
    ASSERT_TRUE(serve_until([] { return run(64, 2).back() != 0; }));

    auto* driver = HandDriver::active;
    auto expect_none_for = [&](int32_t frames) {
        sysmem_pool_clearcounters();
        size_t before = allocations();
        driver->callback(driver, frames);
        EXPECT_EQ(allocations(), before);
        EXPECT_EQ(posted(), Lines {});
        sysmem_pool_postcounters();      // the system's own pools
        EXPECT_EQ(posted().at(0), "s_util_heap_max_mem: gb 0, fb 0");
    };
    for (int32_t frames : { 64, 256, 100, 27 })
        expect_none_for(frames);
    free(cycle);
    expect_none_for(64);
    milf_idle();
    expect_none_for(64);
    EXPECT_NE(driver->outvecs[2][0], 0) << "the player has stopped";
    size_t before = allocations();
    EXPECT_FALSE(run(64).empty());
    EXPECT_GT(allocations(), before) << "nothing is counted";
}

TEST_F(Signals, TheDeviceOpensTheChannelsThatBoxesUse)
{
    auto flags = [] { return std::vector<int32_t>(HandDriver::active->flags, HandDriver::active->flags + 8); };
    auto* count = make("count~");
    dsp("start");
    EXPECT_EQ(flags(), (std::vector { 0, 0, 0, 0, 1, 1, 0, 0 }));
    run(64);
    make("input~", "2");
    join(count, 0, make("output~", "3 200"), 0);
    milf_idle();
    EXPECT_EQ(flags(), (std::vector { 1, 1, 0, 0, 1, 1, 1, 1 }));
    EXPECT_EQ(run(64, 2), ramp(65, 64));
    log();
    make("output~", "201");
    milf_idle();
    EXPECT_EQ(log(), "");
    EXPECT_EQ(object_new_parse(sym::box, gensym("output~"), "0"), nullptr);
}

TEST_F(Signals, AProbeReadsAnOutlet)
{
    auto *count = make("count~"), *minus = make("minus~");
    join(count, 0, minus, 1);
    dsp("start");
    int32_t index = -1, size = 0;
    t_atom values[16], *atoms = values;
    object_method(minus, gensym("signal_startprobe"), 1, &index);
    make("cycle~");
    milf_idle();
    run(128);
    object_method(minus, gensym("signal_probevalue"), index, &size, &atoms);
    ASSERT_EQ(size, 2);
    EXPECT_EQ(atom_getfloat(&values[0]), -128);
    EXPECT_EQ(atom_getfloat(&values[1]), 128);
    object_method(minus, gensym("signal_endprobe"), 1);
    object_method(minus, gensym("signal_probevalue"), index, &size, &atoms);
    EXPECT_EQ(size, 0);
}

TEST_F(Signals, ResetsAreQueuedAndKeepTheDriver)
{
    dsp("reset");
    milf_idle();
    EXPECT_FALSE(sys_getdspstate());
    dsp("start");
    EXPECT_EQ(log(), "reset start ");
    dsp("prefsr 96000");
    dsp("driver level 3");
    dsp("reset");
    EXPECT_EQ(log(), "level(3) ");
    EXPECT_EQ(sys_getsr(), 44100);
    milf_idle();
    milf_idle();
    EXPECT_EQ(log(), "stop reset start ");
    dsp("status");
    EXPECT_EQ(posted(), Lines { "audio on, driver handdriver, 48000 Hz, vectors of 64 samples" });

    dsp("device second");
    milf_idle();
    EXPECT_EQ(log(), "stop new(second) level(3) reset start ");
    dsp("driver level 0");
}

TEST_F(Signals, AFailedStartPostsOneLineAndLeavesAudioOff)
{
    for (std::string device : { "broken", "mute" }) {
        dsp("device " + device);
        dsp("start");
        milf_idle();
        EXPECT_FALSE(sys_getdspstate());
        EXPECT_EQ(posted(),
            Lines { "the driver handdriver can't open the device \"" + device + "\" (a name with blanks stands in quotes)" });
    }
    dsp("drivername print");
    EXPECT_EQ(posted(), Lines { "there is no driver \"print\"" });
    dsp("drivers");
    EXPECT_EQ(std::ranges::count(posted(), "handdriver: \"by hand\""), 1);
}

TEST_F(Signals, ARenderWritesExactlyItsFramesAndBoxesKeepTheirState)
{
    auto* cycle = make("cycle~", "480");
    join(cycle, 0, make("output~", "3"), 0);
    dsp("prefsr 48000");
    dsp("start");
    render("a.wav", 640);
    render("b.wav", 5000);
    EXPECT_FALSE(sys_getdspstate());
    EXPECT_EQ(results(2), (std::vector { 1, 1 }));
    EXPECT_FALSE(sys_getdspstate());
    EXPECT_EQ(object_attr_getsym(sym::dsp->thing, gensym("drivername")), gensym("handdriver"));

    using namespace std::string_literals;
    EXPECT_EQ(files.read("a.wav").substr(0, 44),
        "RIFF\x24\x1e\0\0WAVEfmt \x10\0\0\0\3\0\3\0\x80\xbb\0\0\0\xca\x08\0\x0c\0\x20\0data\0\x1e\0\0"s);
    auto samples = samples_in("a.wav");
    std::ranges::copy(samples_in("b.wav"), std::back_inserter(samples));
    ASSERT_EQ(samples.size(), 3 * 5640u);
    for (size_t i = 0; i < samples.size(); ++i)
        ASSERT_NEAR(samples[i], i % 3 == 2 ? std::cos(2 * std::numbers::pi * double(i / 3) / 100) : 0, 1e-6) << i;
}

TEST_F(Signals, ARenderWaitsForWhatWasDeferred)
{
    auto* count = make<Count>("count~");
    join(count, 0, make("output~", "1"), 0);
    defer_low(
        count, [](void* x, t_symbol*, int32_t, t_atom*) { static_cast<Count*>(x)->count = 50; }, nullptr, 0, nullptr);
    render("a.wav", 10);
    EXPECT_EQ(results(1), std::vector { 1 });
    EXPECT_EQ(samples_in("a.wav"), ramp(51, 10));
}

TEST_F(Signals, ARenderThatFailsOrIsStoppedLeavesTheOldFile)
{
    files.write("a.wav", "old");
    auto expect_failure = [&](const std::string& reason) {
        EXPECT_EQ(results(1), std::vector { 0 });
        auto lines = posted();
        EXPECT_TRUE(lines.size() == 1 && lines[0].ends_with(reason)) << testing::PrintToString(lines);
        EXPECT_EQ(files.read("a.wav"), "old");
        EXPECT_EQ(file_count(), 1);
    };
    render("a.wav", 64);
    expect_failure("there is no output~");
    make("output~");
    for (auto [file, frames, reason] : { std::tuple("none/a.wav", 64, "No such file or directory"), { "", 64, "Is a directory" },
             { "a.wav", INT32_MAX, "File too large" }, { "a.wav", -1, "needs a file name and a number of frames" } }) {
        render(file, frames);
        expect_failure(reason);
    }
    render("a.wav", 500'000'000);
    ASSERT_TRUE(serve_until([] { return sys_getdspstate() != 0; }));
    EXPECT_EQ(object_attr_getsym(sym::dsp->thing, gensym("drivername")), gensym("NonRealTime"));
    dsp("stop");
    expect_failure("cancelled");
}

}
