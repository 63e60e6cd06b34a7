// The real program plays through ALSA and JACK, and keeps the choice of its driver.
#include <algorithm>
#include <cmath>
#include <csignal>
#include <filesystem>
#include <tuple>

#include "desktop/desktop.h"
#include "desktop/harness/sound_card.h"

using namespace desktop;
using SoundDevices = DesktopTest;

namespace {

constexpr int period = 32749;      // frames; a prime, so that no buffer's length divides it

// A saw that rises in the left channel and falls in the right one, and is never 0.
Samples saw(int frames, int first = 0)
{
    Samples samples;
    for (int i = first; i < first + frames; ++i)
        samples.insert(samples.end(), { float(i % period + 1) / 32768, -float(i % period + 1) / 32768 });
    return samples;
}

// The index of the first sample that is not as expected, or -1.
ptrdiff_t first_difference(const Samples& samples, const Samples& expected, float tolerance = 0)
{
    auto [place, other] =
        std::ranges::mismatch(samples, expected, [=](float a, float b) { return std::abs(a - b) <= tolerance; });
    return place == samples.end() && other == expected.end() ? -1 : place - samples.begin();
}

// A patcher in which a box, which `receive source` feeds, is joined to an `output~`.
std::string patcher_with(Program& program, const std::string& source)
{
    return program.home.write("sound.kivpat",
        R"({ "patcher": { "boxes": [
        { "box": { "id": "r", "kivclass": "newobj", "text": "receive source", "patching_rect": [ 20, 20, 100, 22 ] } },
        { "box": { "id": "s", "kivclass": "newobj", "text": ")"
            + source + R"(", "patching_rect": [ 20, 60, 100, 22 ] } },
        { "box": { "id": "o", "kivclass": "newobj", "text": "output~", "patching_rect": [ 20, 100, 100, 22 ] } } ], "lines": [
        { "patchline": { "source": [ "r", 0 ], "destination": [ "s", 0 ] } },
        { "patchline": { "source": [ "s", 0 ], "destination": [ "o", 0 ] } },
        { "patchline": { "source": [ "s", 1 ], "destination": [ "o", 1 ] } } ] } })");
}

// A text runs as messages only when its first one is for `kiv`.
void send(Program& program, const std::string& messages) { program.send("kiv setmirrortoconsole 1; " + messages); }

constexpr int longer_than_ring = 4 * period;      // the player's ring holds 120960 such frames

TEST_F(SoundDevices, AFileArrivesUnbrokenThroughTheCard)
{
    FifoCard card;
    Program program;
    card.plug_into(program);
    auto file = program.home.write("saw.wav", wave_file(saw(longer_than_ring)));
    program.start({ patcher_with(program, "wendle32~ 2") });
    send(program, "dsp buffersize 300; source open " + file + "; source 1; dsp start; dsp drivers;");
    program.wait_for_line("ALSA: \"Integer card\"");
    EXPECT_EQ(first_difference(card.wait_for_samples(2 * longer_than_ring), saw(longer_than_ring)), -1);
    EXPECT_EQ(program.quit(), 0);
}

TEST_F(SoundDevices, WhatTheCardRecordsComesOutAgain)
{
    for (std::string setting : { "buffersize 512", "buffersize 300", "device \"Integer card\"", "drivername tovrin" }) {
        FifoCard card;
        Program program;
        card.plug_into(program, saw(20 * period));
        program.start({ patcher_with(program, "input~") });
        send(program, "dsp " + setting + "; source 1;");
        auto played = card.wait_for_samples(2 * 10000);
        int first = int(std::lround(played[0] * 32768)) - 1;      // the device records for a moment before it is started
        EXPECT_EQ(first_difference(played, saw(10000, first), 1e-6f), -1) << setting;
        EXPECT_EQ(program.console().find("there is no driver"), std::string::npos);
        EXPECT_EQ(program.quit(), 0);
    }
}

TEST_F(SoundDevices, TovrinPlaysAFileAsFloatsAndAsIntegers)
{
    for (auto [device, format, tolerance] : { std::tuple("default", "19", 0.0f), { "integers", "18", 1e-7f } }) {
        FifoCard card;
        Program program;
        card.plug_into(program);
        auto file = program.home.write("saw.wav", wave_file(saw(2 * period)));
        program.start({ patcher_with(program, "wendle32~ 2") });
        send(program,
            std::string("dsp device ") + device + "; dsp drivername tovrin; source open " + file + "; source 1; dsp start;");
        card.wait_for_samples(1000);
        send(program, "dsp drivers; dsp driver print;");
        program.wait_for_line("tovrin: integers");
        program.wait_for_line(std::string("output channel 1 format: ") + format);
        EXPECT_EQ(first_difference(card.wait_for_samples(4 * period), saw(2 * period), tolerance), -1) << device;
        EXPECT_EQ(program.quit(), 0);
    }
}

TEST_F(SoundDevices, TovrinKeepsItsDeviceAndItsLimiting)
{
    FifoCard card;
    Program program;
    card.plug_into(program, Samples(40 * period, 1.5f));
    program.start();
    send(program, "dsp drivername tovrin; dsp device null; dsp driver outputlimit 0; dsp driver print;");
    program.wait_for_line("name: null");
    EXPECT_EQ(program.quit(), 0);

    program.start({ patcher_with(program, "input~") });
    send(program,
        "dsp status; dsp driver print; dsp device \"file:|touch " + program.home.path("ran") + "\"; dsp device; source 1;");
    for (auto* line : { "audio off, driver tovrin", "name: null", "Error -1 loading driver file:" })
        program.wait_for_line(line);
    EXPECT_EQ(card.wait_for_samples(2), Samples(2, 1.5f));
    EXPECT_FALSE(std::filesystem::exists(program.home.path("ran")));
    EXPECT_EQ(program.quit(), 0);
}

TEST_F(SoundDevices, AFileArrivesUnbrokenThroughJackUntilTheServerEnds)
{
    JackServer server;
    Program program;
    server.plug_into(program);
    auto file = program.home.write("saw.wav", wave_file(saw(longer_than_ring)));
    program.start({ patcher_with(program, "wendle32~ 2") });
    send(program, "dsp drivername JACK; source open " + file + "; source loop 1; source 1; dsp start; dsp status;");
    program.wait_for_line("audio on, driver JACK, 44100 Hz");
    auto recorded = server.record(4);
    ASSERT_GT(recorded.size(), 2u * longer_than_ring + 8192);
    recorded.erase(recorded.begin(), recorded.begin() + 8192);      // the recorder joins its ports one by one
    int first = int(std::lround(recorded[0] * 32768)) - 1;
    EXPECT_EQ(first_difference(recorded, saw(int(recorded.size() / 2), first), 1e-6f), -1);

    server.stop();
    program.wait_for_line("the driver JACK can't open the default device");
    send(program, "dsp status;");
    program.wait_for_line("audio off");
    EXPECT_EQ(program.quit(), 0);
}

// A tone, and a `seq` that prints the byte 144 a little after "late start".
std::string patcher_with_clock(Program& program)
{
    return program.home.write("clock.kivpat", R"({ "patcher": { "boxes": [
        { "box": { "id": "s", "kivclass": "newobj", "text": "cycle~ 441", "patching_rect": [ 20, 60, 100, 22 ] } },
        { "box": { "id": "o", "kivclass": "newobj", "text": "output~ 1 2", "patching_rect": [ 20, 100, 100, 22 ] } },
        { "box": { "id": "r", "kivclass": "newobj", "text": "receive late", "patching_rect": [ 220, 20, 100, 22 ] } },
        { "box": { "id": "d", "kivclass": "newobj", "text": "seq", "patching_rect": [ 220, 60, 100, 22 ] } },
        { "box": { "id": "p", "kivclass": "newobj", "text": "print", "patching_rect": [ 220, 100, 100, 22 ] } } ], "lines": [
        { "patchline": { "source": [ "s", 0 ], "destination": [ "o", 0 ] } },
        { "patchline": { "source": [ "s", 0 ], "destination": [ "o", 1 ] } },
        { "patchline": { "source": [ "r", 0 ], "destination": [ "d", 0 ] } },
        { "patchline": { "source": [ "d", 0 ], "destination": [ "p", 0 ] } } ] } })");
}

// With Overdrive on, clocks run with the samples.
void expect_running_clock(Program& program)
{
    send(program, "kiv overdrive 1; late record; late 144; late 60; late 100; late stop; late delay 100; late start;");
    program.wait_for_line("144");
}

TEST_F(SoundDevices, ADesktopsServerMayTakeAwayItsLinksAndItself)
{
    DesktopServer server;
    for (std::string driver : { "ALSA", "tovrin" }) {
        SCOPED_TRACE(driver);
        Program program;
        server.plug_into(program);
        program.start({ patcher_with_clock(program) });
        send(program, "dsp drivername " + driver + "; dsp start;");
        auto wait_for_tone = [&] { wait_for("the tone", [&] { return server.is_playing(); }); };
        wait_for_tone();
        server.link_program(false);
        wait_for("silence", [&] { return !server.is_playing(); });
        expect_running_clock(program);
        EXPECT_FALSE(server.is_playing());
        server.link_program(true);
        wait_for_tone();

        // A machine may be too busy for the server to be back in time. Then audio is off, and the server leaves once more.
        wait_for("the tone to come back by itself", [&] {
            auto read = program.console().size();
            server.stop();
            server.start();
            bool is_off = false;
            wait_for("the tone or the line", [&] {
                is_off = program.console().find("can't open", read) != std::string::npos;
                return is_off || server.is_playing();
            });
            if (is_off) {
                send(program, "dsp start;");
                wait_for_tone();
            }
            return !is_off;
        });
        server.stop();
        program.wait_for_line("the driver " + driver + " can't open the default device");
        expect_running_clock(program);
        EXPECT_EQ(program.quit(), 0);
        server.start();
    }
}

TEST_F(SoundDevices, AStalledServerHoldsNothingUp)
{
    JackServer server;
    Program program;
    server.plug_into(program);
    program.start({ patcher_with_clock(program) });
    send(program, "dsp drivername JACK; dsp start; dsp status;");
    program.wait_for_line("audio on, driver JACK");
    server.hold();
    expect_running_clock(program);
    program.wait_for_line("the driver JACK can't open the default device");
    send(program, "dsp start;");
    program.wait_for_line("the driver JACK can't open the default device");
    expect_running_clock(program);
    server.go_on();
    wait_for("the server to answer", [&] {
        send(program, "dsp start; dsp status;");
        return program.wait_for_line("audio o").starts_with("audio on");
    });
    server.hold();
    EXPECT_EQ(program.quit(), 0);
    server.kill();
}

TEST_F(SoundDevices, AServerThatStopsAnsweringCostsALine)
{
    DesktopServer server;
    Program program;
    server.plug_into(program);
    program.start({ patcher_with_clock(program) });
    send(program, "dsp start;");
    wait_for("the tone", [&] { return server.is_playing(); });
    server.hold();
    expect_running_clock(program);
    program.wait_for_line("the driver ALSA can't open the default device");
    expect_running_clock(program);
    server.go_on();
    wait_for("the tone again", [&] {
        send(program, "dsp start;");
        return server.is_playing();
    });
    EXPECT_EQ(program.quit(), 0);
}

TEST_F(SoundDevices, AServerMayComeAfterTheProgram)
{
    DesktopServer server;
    Program program;
    server.plug_into(program, true);
    server.stop();
    program.start({ patcher_with_clock(program) });
    send(program, "dsp start;");
    program.wait_for_line("the driver ALSA can't open the default device");
    server.start();
    send(program, "dsp start;");
    wait_for("the tone", [&] { return server.is_playing(); });
    EXPECT_EQ(program.quit(), 0);
}

TEST_F(SoundDevices, ABufferThatIsTooShortForTheServerGetsMoreRoom)
{
    Program program;
    auto file = program.home.path("played");
    program.home.write(".asoundrc",
        "pcm_type.server { lib \"" + in_build_folder("test-plugins/alsa_server.so") + "\" }\npcm.!default { type server; file \""
            + file + "\" }\n");
    program.start({ patcher_with_clock(program) });
    send(program, "dsp buffersize 16; dsp start;");
    constexpr size_t second = 44100 * 2 * sizeof(float);
    wait_for("a second of sound", [&] { return program.home.read("played").size() > second; });
    EXPECT_NE(program.home.read("played").find_first_not_of('\0'), std::string::npos);
    expect_running_clock(program);
    EXPECT_EQ(program.quit(), 0);
}

TEST_F(SoundDevices, AJackDeviceThatIsBackIsHeardAgainUnlessTheUserHasTakenItOff)
{
    JackServer server;
    Program program;
    server.plug_into(program);
    server.start_mixer();
    program.start({ patcher_with_clock(program) });
    send(program, "dsp drivername JACK; dsp device mixer; dsp start;");
    auto is_linked = [&] { return server.is_linked_to_mixer(); };
    wait_for("the link", is_linked);
    server.stop_mixer();
    server.start_mixer();
    wait_for("the link again", is_linked);

    server.unlink_mixer();
    send(program, "dsp stop; dsp start; dsp status;");
    program.wait_for_line("audio on");
    EXPECT_FALSE(is_linked());
    EXPECT_EQ(program.quit(), 0);
}

TEST_F(SoundDevices, AnotherPortStandsInOnlyWhileTheUsersIsAway)
{
    JackServer server;
    Program program;
    server.plug_into(program);
    server.start_mixer();
    auto wait_for_links = [&](const std::string& source, const std::string& destination) {
        wait_for("links to " + source + " and " + destination,
            [&] { return server.links_of("KivRT:in_1") == source + ' ' && server.links_of("KivRT:out_1") == destination + ' '; });
    };
    program.start({ patcher_with(program, "input~") });
    send(program, "dsp drivername JACK; dsp start;");
    wait_for_links("system:capture_1", "system:playback_1");
    server.change_link(true, "mixer:output_1", "KivRT:in_1");
    server.change_link(true, "KivRT:out_1", "mixer:input_1");
    server.change_link(false, "system:capture_1", "KivRT:in_1");
    for (std::string number : { "1", "2" })
        server.change_link(false, "KivRT:out_" + number, "system:playback_" + number);
    send(program, "dsp stop;");
    server.stop_mixer();
    send(program, "dsp start;");
    wait_for_links("system:capture_1", "system:playback_1");
    for (int time = 0; time < 2; ++time) {
        server.start_mixer();
        wait_for_links("mixer:output_1", "mixer:input_1");
        server.stop_mixer();
        wait_for_links("system:capture_1", "system:playback_1");
    }
    EXPECT_EQ(program.quit(), 0);
}

TEST_F(SoundDevices, JackOpensAgainAndAgainWhileOtherProgramsComeAndGo)
{
    JackServer server;
    Program program;
    server.plug_into(program);
    Process others({ "sh", "-c", "trap exit TERM; while :; do timeout -s KILL 2 jack_lsp; done" }, program.environment);
    program.preload("slow_news");
    program.start();
    send(program, "dsp drivername JACK;");
    for (int time = 1; time <= 10; ++time) {
        send(program, "dsp stop; dsp start; dsp status;");
        ASSERT_TRUE(program.wait_for_line("audio o").starts_with("audio on")) << time;
    }
    others.signal(SIGTERM);
    others.wait();
    EXPECT_EQ(program.quit(), 0);
}

TEST_F(SoundDevices, NobodyNeedsToReadWhatALibraryWrites)
{
    Program program;
    auto ended = program.home.path("ended");
    program.home.write(".asoundrc",
        "pcm.!default { type file; slave.pcm { type null }; format raw; file \"| head -c 1000000 > /dev/null; touch " + ended
            + "\" }\n");
    program.start({ patcher_with_clock(program) });
    send(program, "dsp start;");
    wait_for("the reader to end", [&] { return std::filesystem::exists(ended); });
    expect_running_clock(program);
    EXPECT_EQ(program.quit(), 0);
}

TEST_F(SoundDevices, AMissingDeviceCostsOneLine)
{
    FifoCard card;
    Program program;
    card.plug_into(program);
    program.environment = { "JACK_DEFAULT_SERVER=kiv-none" };
    program.start();
    send(program, "dsp status;");
    program.wait_for_line("audio off, driver ALSA");
    auto before = program.console().size();
    send(program, "dsp device Harp; dsp start; dsp device; dsp drivername JACK; dsp start; dsp status;");
    program.wait_for_line("audio off, driver JACK");
    EXPECT_EQ(program.console().substr(before),
        "the driver ALSA can't open the device \"Harp\" (a name with blanks stands in quotes)\nthe driver JACK can't open the "
        "default device\n"
        "audio off, driver JACK, 44100 Hz, vectors of 64 samples\n");
}

TEST_F(SoundDevices, TheChoiceAndTheOptionsComeBackAtTheNextStart)
{
    Program program;
    auto plug_in = program.home.copy(in_build_folder("test-plugins/leveldriver.kve"));
    program.start({ plug_in });
    send(program, "dsp device \"Left one\"; dsp drivername leveldriver; dsp buffersize 96; dsp driver level 7;");
    program.wait_for_line("level 7");
    EXPECT_EQ(program.quit(), 0);

    program.start({ plug_in });
    send(program, "dsp status;");
    program.wait_for_line("audio off, driver leveldriver");
    EXPECT_EQ(program.console().find("leveldriver opens"), std::string::npos);
    send(program, "dsp start;");
    for (auto* line : { "leveldriver opens \"Left one\"", "level 7", "buffer 96" })
        program.wait_for_line(line);
}

}
