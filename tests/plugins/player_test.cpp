// The player, heard through the engine's renders: every sample must be the one that its file has at that place.
#include <gtest/gtest.h>
#include <kiv/soundfile.h>
#include <kiv/thread.h>

#include <bit>
#include <cmath>
#include <filesystem>
#include <random>
#include <thread>

#include "core/text/atom_text.h"
#include "support/player_stage.h"
#include "support/sound_files.h"
#include "system/events/event_context.h"
#include "wendle/playback.h"

using namespace sound_files;

namespace {

using Lines = std::vector<std::string>;
using Samples = std::vector<float>;

// Frames from `first` towards `end`, which is not played.
struct Stretch {
    double first, end, step = 1;
};

// What a counting file of that length gives for these stretches, with silence behind them.
Samples expected(const std::vector<Stretch>& stretches, size_t count, int length, int channel = 0)
{
    auto value = [&](int64_t frame) { return frame < length ? count_at(frame, channel) / 32768.0 : 0; };
    Samples samples;
    for (auto [first, end, step] : stretches)
        for (double place = first; samples.size() < count && (step > 0 ? place < end : place >= end + 1); place += step) {
            auto frame = int64_t(place);
            samples.push_back(float(value(frame) + (place - double(frame)) * (value(frame + 1) - value(frame))));
        }
    samples.resize(count);
    return samples;
}

testing::AssertionResult same(const Samples& heard, const Samples& wanted)
{
    if (heard.size() != wanted.size())
        return testing::AssertionFailure() << heard.size() << " samples, not " << wanted.size();
    for (size_t i = 0; i < heard.size(); ++i)
        if (!(std::abs(heard[i] - wanted[i]) < 1e-7))
            return testing::AssertionFailure() << "sample " << i << " is " << heard[i] * 32768 << ", not " << wanted[i] * 32768;
    return testing::AssertionSuccess();
}

TEST(Player, PlaysEverySampleFormat)
{
    constexpr double scale = 4.656683928435187e-10;
    auto f32 = [](float x) { return std::bit_cast<uint32_t>(x); };
    auto f64 = [](double x) { return std::bit_cast<uint64_t>(x); };
    auto next = [](int coding, const std::string& data) {
        return ".snd" + big(24, 4) + big(data.size(), 4) + big(coding, 4) + big(44100, 4) + big(1, 4) + data;
    };
    const struct {
        const char* name;
        std::string bytes;
        double first, second;
        const char* format = nullptr;      // of a raw file
    } cases[] = {
        { "a.wav", wave({ 0, char(192) }, 1, 8), -1, 0.5 },
        { "a.wav", wave(little(0x8000, 2) + little(0x1234, 2)), -1, 0x1234 / 32768.0 },
        { "a.wav", wave(little(0x7FFFFF, 3) + little(0xC00001, 3), 1, 24), 0x7FFFFF00 * scale, -0x3FFFFF00 * scale },
        { "a.wav", wave(little(0x40000000, 4) + little(0x80000000, 4), 1, 32), 0x1p30 * scale, -0x1p31 * scale },
        { "a.wav", wave(little(f32(0.25f), 4) + little(f32(-3), 4), 1, 32, 3), 0.25, -3 },
        { "a.wav", wave(little(f64(0.125), 8) + little(f64(-2), 8), 1, 64, 3), 0.125, -2 },
        { "a.wav", wave({ 0, char(0xFE) }, 1, 8, 7), -32124 / 32768.0, 8 / 32768.0 },
        { "a.wav", wave({ 0x2A, char(0xD5) }, 1, 8, 6), -32256 / 32768.0, 8 / 32768.0 },
        { "a.aif", aiff({ char(128), 64 }, 8), -1, 0.5 },
        { "a.aif", aiff(big(0x1234, 2) + big(0xC000, 2), 16), 0x1234 / 32768.0, -0.5 },
        { "a.aif", aiff(big(0x123456, 3) + big(0x800000, 3), 24), 0x12345600 * scale, -0x1p31 * scale },
        { "a.au", next(5, big(0x12345678, 4) + big(0xC0000000, 4)), 0x12345678 * scale, -0x1p30 * scale },
        { "a.snd", next(7, big(f64(0.75), 8) + big(f64(-0.5), 8)), 0.75, -0.5 },
        { "a.raw", "odd" + big(f32(0.5f), 4) + big(f32(2), 4), 0.5, 2, "samptype float32 1, srcchans 1, offset 3" },
        { "a.raw", { 64, char(192) }, 0.5, -0.5, "samptype int8, srcchans 0" },
    };
    for (auto& c : cases) {
        PlayerStage stage("1");
        stage.files.write(c.name, c.bytes);
        stage.send(c.format ? std::string("openraw a.raw, ") + c.format + ", 1" : std::string("open ") + c.name + ", 1");
        EXPECT_EQ(stage.render(3)[0], (Samples { float(c.first), float(c.second), 0 })) << "case " << &c - cases;
        EXPECT_EQ(stage.ear->bangs, 1);
        EXPECT_EQ(posted(), Lines {});
    }
}

// The file is three times as long as the ring. Ten milliseconds are 441 frames.
TEST(Player, PlaysCuesLoopsAndSpeedsFrameForFrame)
{
    constexpr int length = 120000, count = 200000;
    const struct {
        const char* messages;
        std::vector<Stretch> heard;
        int bangs = 1;
    } cases[] = {
        { "1", { { 0, length } } },
        { "loop 1, 1", { { 0, length }, { 0, length } }, 0 },
        { "speed 2, 1", { { 0, length, 2 } } },
        { "speed 0.75, 1", { { 0, length, 0.75 } } },
        { "speed 50000.5, 1", { { 0, length, 50000.5 } } },
        { "srate 66150, 1", { { 0, length, 1.5 } } },
        { "preload 2 10 30, 2", { { 441, 1323 } } },
        { "preload 2 a.wav 1000 500, 2", { { 44100, length } } },
        { "preload 2 -5 20 0 0.5, speed 3, 2", { { 0, 882, 1.5 } } },
        { "preload 2 10 2500 1 -1, 2", { { 110249, 440, -1 } } },
        { "preload 2 10 0 1, speed -1.25, 2", { { length - 1, 440, -1.25 } } },
        { "preload 2 10 30, speed -1, 2", {}, 0 },
        { "preload 3 0 10, preload 4 20 2000, preload 5 10 20, 5 4 3 9 4", { { 441, 882 }, { 882, 88200 }, { 0, 441 } } },
        { "preload 2 0 10, preload 3 1000 0, loopone -3, 2 3 2",
            { { 0, 441 }, { 44100, length }, { 44100, length }, { 44100, length } }, 0 },
        { "preload 2 10 0 0 1 1 1000 2500, sustain 1, 2", { { 441, 110250 }, { 44100, 110250 }, { 44100, 110250 } }, 0 },
        { "preload 2 10 10, loop 1, 2", {}, 0 },
        { "seek 1000 2000", { { 44100, 88200 } } },
        { "seek 1000 500", { { 44100, length } } },
        { "loop 1, seek 1000 2500", { { 44100, 110250 }, { 0, 110250 }, { 0, 110250 } }, 0 },
        { "seek 9000", {}, 0 },
        { "1, 0", {} },
        { "1, pause", {}, 0 },
        { "1, open a.wav", {}, 0 },
        { "srate 0, 1", {}, 0 },
    };
    auto file = wave(counting(length, 2), 2);
    for (auto& c : cases) {
        PlayerStage stage("2 20160");
        stage.files.write("a.wav", file);
        stage.send(std::string("open a.wav, ") + c.messages);
        auto heard = stage.render(count);
        for (int channel : { 0, 1 })
            EXPECT_TRUE(same(heard[channel], expected(c.heard, count, length, channel))) << c.messages;
        EXPECT_EQ(stage.ear->bangs, c.bangs) << c.messages;
        EXPECT_EQ(posted(), Lines {}) << c.messages;
    }
}

// The main thread opens and reads files. Cue numbers wait for it.
TEST(Player, PlaysWhatAClockHasJustPrepared)
{
    constexpr int length = 120000, count = 3000;
    const struct {
        const char* messages;
        std::vector<Stretch> heard;
    } cases[] = {
        { "open a.wav, 1", { { 0, length } } },
        { "open a.wav, preload 2 10 30, 2", { { 441, 1323 } } },
        { "open a.wav, seek 1000, 0", {} },
    };
    for (auto& c : cases) {
        PlayerStage stage("2 20160");
        stage.files.write("a.wav", wave(counting(length, 2), 2));
        std::thread([&] {
            EventContext context(EVENTCONTEXT_SCHEDULER, nullptr);
            stage.send(c.messages);
        }).join();
        milf_idle();
        EXPECT_TRUE(same(stage.render(count)[0], expected(c.heard, count, length))) << c.messages;
        EXPECT_EQ(posted(), Lines {}) << c.messages;
    }
}

TEST(Player, TurnsRoundAndGoesBackAndForth)
{
    PlayerStage stage("1 20160 2");
    stage.files.write("a.wav", wave(counting(200000)));
    stage.send("open a.wav, 1");
    stage.render(192000);
    stage.send("speed -1");
    auto back = stage.render(192064);
    EXPECT_TRUE(same(back[0], expected({ { 192000, -1, -1 } }, 192064, 200000)));
    EXPECT_NEAR(double(back[1][1000]) + back[2][1000], 191000 / 44.1, 1e-9);

    object_method(stage.player, gensym("looppalin"), 1);
    stage.send("speed 1, preload 2 10 20 1, loop 1, 2");
    EXPECT_TRUE(same(stage.render(1280)[0], expected({ { 441, 882 }, { 881, 440, -1 }, { 441, 882 } }, 1280, 200000)));
}

// In real time nothing is read on demand. Here each read ends before the next vector, so only a wrong plan can make it late.
TEST(Player, ReadsAheadInTimeWhereverItTurns)
{
    constexpr int length = 150000, n = 64;
    PlayerStage stage("1");
    stage.files.write("a.wav", wave(counting(length, 11), 11));
    CueList cues(stage.player, int32_t(refill_factor * rounded_buffer_size(1)));
    auto* file = cues.open(gensym("a.wav"), false);
    auto sound = HeldSound::of_file(file);
    sound->keep(CUEPART_START, 0, cues.frames_in_refill(file->format));
    sound->load_now();
    std::vector<uint8_t> ring(2 * size_t(cues.refill_size()));
    Samples heard(n);
    Playback playback(stage.player, cues, ring.data(), int64_t(ring.size()));
    playback.outputs = { heard.data() };
    playback.set_first_cue(sound);
    playback.play(1);
    std::minstd_rand random(1);
    double place = 0, speed = 1;
    for (int vector = 0; vector < 4000 && !HasFailure(); ++vector) {
        if (random() % 24 == 0)
            speed = (double(random() % 30) - 10) / 2 + 0.25;      // forward on the whole
        if (place + n * speed < 0 || place + n * speed >= length)
            speed = -speed;
        playback.set_speed(speed);
        playback.fill_vector(nullptr, nullptr, n);
        EXPECT_TRUE(same(heard, expected({ { place, speed > 0 ? length : -1.0, speed } }, n, length))) << place << ", " << speed;
        place += n * speed;
        int64_t size;
        asyncfile_geteof(file->reader, &size);      // which waits behind the read
    }
    playback.close();
    cues.close();
}

TEST(Player, HoldsTheLoopOfItsMarkersUntilItIsReleased)
{
    PlayerStage stage("1");
    stage.files.write("a.aif", aiff(counting(500, 1, big), 16, aiff_loop(100, 228)));
    stage.send("preload 2 a.aif 0 0 0 1 2, sustain 1, 2");
    EXPECT_TRUE(same(stage.render(384)[0], expected({ { 0, 228 }, { 100, 228 }, { 100, 228 } }, 384, 500)));
    stage.send("sustain 0");
    EXPECT_TRUE(same(stage.render(512)[0], expected({ { 128, 500 } }, 512, 500)));
}

// No buffer size holds whole frames of 11 channels.
TEST(Player, FitsAnyNumberOfChannelsToItsOutlets)
{
    PlayerStage stage("13 20160");
    stage.files.write("a.wav", wave(counting(30000, 11), 11));
    for (int repeats : { 0, 1 }) {
        stage.send("open a.wav, 1, modout " + std::to_string(repeats));
        auto heard = stage.render(30080);
        EXPECT_TRUE(same(heard[10], expected({ { 0, 30000 } }, 30080, 30000, 10)));
        EXPECT_TRUE(same(heard[12], repeats ? heard[1] : Samples(30080)));
    }
}

TEST(Player, TakesCuesAndSpeedFromSignals)
{
    PlayerStage stage("1");
    std::string control;
    for (int i = 0; i < 128; ++i)
        for (float value : { i < 10 ? 0.0f : i < 70 ? 3.5f : i < 100 ? 4.0f : 0.0f, 2.0f })
            control += little(std::bit_cast<uint32_t>(value), 4);
    stage.files.write("control.wav", wave(control, 2, 32, 3));
    stage.files.write("a.wav", wave(counting(2000)));
    auto* source = PlayerStage::make("wendle32~", "2");
    for (int32_t i : { 0, 1 })
        outlet_add(outlet_nth(source, i), inlet_nth(stage.player, i));
    PlayerStage::send_to(source, "open control.wav, 1");
    stage.send("preload 3 a.wav 10, preload 4 a.wav 20");
    auto wanted = expected({ { 441, 561, 2 }, { 882, 942, 2 } }, 118, 2000);
    wanted.insert(wanted.begin(), 10, 0);
    EXPECT_TRUE(same(stage.render(128)[0], wanted));
    object_free(source);
}

TEST(Player, GoesOnWhereItWasWhenUndoBringsItBack)
{
    constexpr int length = 120000, count = 100000, before = 64000;      // whole vectors
    const struct {
        const char *messages, *later;
        std::vector<Stretch> heard;
    } cases[] = {
        { "open a.wav, 1", "", { { before, length } } },
        { "open a.wav, 1", "speed -1", { { before, -1, -1 } } },
        { "open a.wav, loop 1, seek 1000 1030", "", { { 17254, 45423 }, { 0, 45423 }, { 0, 45423 } } },
        { "open a.wav, preload 2 0 2000, preload 3 0 5, 2 3", "", { { 0, 88200 }, { 0, 220 } } },      // cues begin anew
        { "open a.wav, 1", "0", {} },
    };
    for (auto& c : cases) {
        PlayerStage stage("1 20160");
        stage.files.write("a.wav", wave(counting(length)));
        stage.files.write("b.wav", wave(counting(length)));
        stage.send(c.messages);
        stage.render(before);
        stage.send(c.later);
        auto* contents = reinterpret_cast<t_object*>(object_method(stage.player, gensym("getcontents")));
        stage.send("loop 0, speed 2, open b.wav, 1");      // as a loadbang may
        object_method(stage.player, gensym("setcontents"), contents);
        object_free(contents);
        EXPECT_TRUE(same(stage.render(count)[0], expected(c.heard, count, length))) << c.messages << c.later;
    }
}

TEST(Player, PlaysACueOfASharedListToItsEndWhenTheListHasGone)
{
    PlayerStage stage("shared 1 20160");
    stage.files.write("a.wav", wave(counting(200000)));
    auto* list = PlayerStage::make("sflist~", "shared");      // which keeps more than the player's ring holds
    PlayerStage::send_to(list, "open a.wav, preload 2 10 20, preload 3 0 4000, preload 4, clear 4");
    stage.send("4, set, shared 2");
    EXPECT_EQ(posted(), Lines { "no cue shared" });
    EXPECT_TRUE(same(stage.render(512)[0], expected({ { 441, 882 } }, 512, 200000)));
    stage.send("set shared, loop 1, 3");
    stage.render(64);
    object_free(list);
    EXPECT_TRUE(same(stage.render(200000)[0], expected({ { 64, 176400 } }, 200000, 200000)));
}

TEST(Player, FindsCuesAsLongAsAListOfTheirNameIsThere)
{
    PlayerStage stage("1 20160");
    stage.files.write("a.wav", wave(counting(200000)));
    auto *first = PlayerStage::make("sflist~", "songs"), *second = PlayerStage::make("sflist~", "songs");
    PlayerStage::send_to(second, "open a.wav, preload 2 10 20");
    for (auto* list : { second, first }) {
        stage.send("set songs, 2");
        EXPECT_TRUE(same(stage.render(512)[0], expected({ { 441, 882 } }, 512, 200000)));
        object_free(list);
    }
    stage.send("2");
    EXPECT_EQ(posted(), Lines { "no cue songs" });
}

TEST(Player, StopsWithOneLineWhenItsFileShrinks)
{
    PlayerStage stage("1 20160");
    stage.files.write("a.wav", wave(counting(200000)));
    stage.send("open a.wav, loop 1, 1");
    std::filesystem::resize_file(stage.files.name + "/a.wav", 100000);
    EXPECT_TRUE(same(stage.render(100000)[0], expected({ { 0, 40320 } }, 100000, 200000)));
    EXPECT_EQ(posted(), Lines { "disk error -39" });
}

TEST(Player, TellsFilesOfTheSameNameApart)
{
    PlayerStage stage("1");
    stage.files.write("one/a.wav", wave(little(0x2000, 2)));
    stage.files.write("two/a.wav", wave(little(0x4000, 2)));
    stage.send("open " + stage.files.name + "/one/a.wav, open " + stage.files.name + "/two/a.wav, 1");
    EXPECT_EQ(stage.render(1)[0], Samples { 0.5 });
}

TEST(Player, SaysWhatIsWrong)
{
    const std::pair<const char*, Lines> cases[] = {
        { "1, 5, seek 0", { "no open file", "seek: no open file" } },
        { "open none.wav", { "can't find file none.wav" } },
        { "open words.flac", { "can't play words.flac: only AIFF, WAVE and AU files can be read from the disk" } },
        { "open still.wav", { "error opening still.wav, err -1", "can't open wave file still.wav" } },
        { "preload, preload 1, preload 2",
            { "wendle32~: preload: requires cue number", "wendle32~: preload: illegal cue number 1",
                "wendle32~: preload: no current file" } },
        { "preload 2 a.wav 50 60 0 1 1 50 60",
            { "wendle32~: a.wav: cue past end of file", "wendle32~: truncating cue 2",
                "wendle32~: a.wav: sustain loop past end of file", "wendle32~: truncating sustain loop 2" } },
        { "open a.wav, samptype int7, preload 2, fclose, fclose a.wav, 1",
            { "unknown samptype int7", "no open file a.wav", "no open file" } },
        { "name dsp", { "dsp: already in use" } },
    };
    for (auto& [messages, lines] : cases) {
        PlayerStage stage("1");
        stage.files.write("a.wav", wave(counting(1000)));
        stage.files.write("still.wav", wave(counting(10), 1, 16, 1, 0));
        stage.files.write("words.flac", "fLaC");
        stage.send(messages);
        EXPECT_EQ(posted(), lines) << messages;
    }
}

std::string saved_text(t_object* player)
{
    auto* text = binbuf_new();
    object_method(player, gensym("save"), text);
    std::vector<t_atom> atoms;
    t_atom atom;
    for (int32_t type = 0, value = 0; binbuf_getatom(text, &type, &value, &atom) == 0;)
        atoms.push_back(atom);
    object_free(text);
    return atoms_text(atoms, ATOM_TEXT_PLAIN);
}

TEST(Player, ReadsItsArgumentsAndSavesThemWithItsCues)
{
    const struct {
        const char* arguments;
        int outlets, refill_size;
        const char* saved;
    } cases[] = {
        { "2 0 3", 5, 4 * 120960, "#N wendle32~  2 120960 2  ;" },
        { "65 30000 2 left", 67, 4 * 20160, "#N wendle32~  64 30000 2 left ;" },
        { "cues 2. 30240 no right", 3, 4 * 40320, "#N wendle32~ cues 2 30240 0 right ;" },
        { "-1 -1 no right", 2, 4 * 20160, "#N wendle32~  1 -1 0  ;" },
    };
    for (auto& c : cases) {
        PlayerStage stage(c.arguments);
        EXPECT_EQ(outlet_count(stage.player), c.outlets);
        EXPECT_EQ(object_method(stage.player, gensym("getbufsize")), c.refill_size);
        EXPECT_EQ(saved_text(stage.player), c.saved);
    }
    EXPECT_EQ(gensym("#X")->thing, nullptr);
    EXPECT_EQ(gensym("left")->thing, nullptr);

    PlayerStage stage("1");
    stage.files.write("a.raw", std::string(100000, 0));
    stage.send("embed 1, openraw a.raw, preload 2 5 15 1 0.5");
    EXPECT_EQ(
        saved_text(stage.player), "#N wendle32~  1 120960 0  ; #X preload 2 a.raw 5. 15. 1 0.5 ; #X open a.raw ; #X embed 1 ;");
    t_sndfile_info info;
    EXPECT_EQ(object_method(stage.player, gensym("getsfinfo"), &info), 0);
    EXPECT_EQ(info.frames, 25000);
    EXPECT_EQ(object_attr_getsym(stage.player, gensym("audiofile")), gensym("a.raw"));

    FileTree elsewhere;      // in no folder that is searched
    stage.files.write("both.wav", wave(counting(100)));
    for (auto* name : { "far.wav", "both.wav" })
        elsewhere.write(name, wave(counting(500)));
    stage.send("clear, open both.wav, preload 3, open " + elsewhere.name + "/both.wav, preload 2 " + elsewhere.name + "/far.wav");
    EXPECT_EQ(saved_text(stage.player),
        "#N wendle32~  1 120960 0  ; #X preload 2 " + elsewhere.name + "/far.wav 0. 0. 0 1. ; #X preload 3 both.wav 0. 0. 0 1. ; "
            + "#X open " + elsewhere.name + "/both.wav ; #X embed 1 ;");

    stage.files.write("takes/both.wav", wave(counting(200)));      // saved as it was named, so that it moves with the document
    stage.send("clear, open takes/both.wav");
    EXPECT_EQ(saved_text(stage.player), "#N wendle32~  1 120960 0  ; #X open takes/both.wav ; #X embed 1 ;");
}

struct Controller : kiv::Object {
    void link(t_object* player) { object_attach_byptr(this, player); }
    void notify(t_symbol*, t_symbol* message, void*, void*) { heard += std::string(message->name) + ' '; }
    std::string heard;
};

TEST(Player, KeepsItsControllerInformed)
{
    PlayerStage stage("1");
    if (!kiv::class_of<Controller>)
        kiv::Class<Controller>("test.controller", sym::nobox).raw<&Controller::link>("link").raw<&Controller::notify>("notify");
    auto* controller = kiv::make<Controller>();
    gensym("__controller__")->thing = controller;
    stage.files.write("a.wav", wave(counting(1024)));
    stage.send("open a.wav, preload 2, pos 0.5");
    stage.render(256);
    int32_t is_playing = 0;
    double position = 0;
    object_method(stage.player, gensym("getplaystate"), &is_playing, &position);
    EXPECT_EQ(is_playing, 1);
    EXPECT_DOUBLE_EQ(position, 0.75);
    stage.render(512);
    for (auto* message : { "update", "typedmess", "loopreport", "done" })
        EXPECT_NE(controller->heard.find(message), std::string::npos) << message;
    gensym("__controller__")->thing = nullptr;
    object_free(controller);
}

// For the sanitizers above all: nothing may go while the audio thread or the file thread has it.
TEST(Player, SurvivesChangesWhileAudioRuns)
{
    PlayerStage stage("busy 2 20160");
    stage.files.write("a.wav", wave(counting(120000, 2), 2));
    stage.files.write("b.wav", wave(counting(90000, 3), 3));
    PlayerStage::send_to(gensym("dsp")->thing, "drivername Null, start");
    const char* changes[] = { "set busy, speed 40.5, loop 1, 2", "speed -30", "open b.wav, 1",
        "set, preload 2 a.wav 10 2000 1, 2", "preload 2 b.wav 0 0 1", "speed 25, seek 500", "srcchans 1, 1", "fclose b.wav",
        "busy 2" };
    for (int round = 0; round < 8; ++round) {
        auto* list = PlayerStage::make("sflist~", "busy");
        auto* other = PlayerStage::make("wendle32~", "busy 1 20160");
        PlayerStage::send_to(list, "preload 2 a.wav 0 0 1");
        PlayerStage::send_to(other, "speed 100, loop 1, 2");
        for (auto* change : changes) {
            stage.send(change);
            systhread_sleep(3);
            milf_idle();
        }
        PlayerStage::send_to(list, "preload 2 b.wav");
        object_free(list);
        object_free(other);
    }
    stage.send("clear");
    PlayerStage::send_to(gensym("dsp")->thing, "stop");
    EXPECT_EQ(posted(), Lines { "clear requires audio off" });
    stage.send("clear, loop 0, speed 1, open a.wav, 1");
    EXPECT_TRUE(same(stage.render(640)[0], expected({ { 0, 640 } }, 640, 120000)));
}

}
