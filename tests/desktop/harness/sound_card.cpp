#include "desktop/harness/sound_card.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdint>
#include <filesystem>
#include <sstream>
#include <string_view>

#include "desktop/harness/waiting.h"
#include "support/folders.h"

namespace desktop {

static constexpr size_t frame_size = 2 * sizeof(float);
static constexpr int rate = 44100;

template<class T> static std::string bytes_of(const std::vector<T>& values)
{
    return { reinterpret_cast<const char*>(values.data()), values.size() * sizeof(T) };
}

template<class T> static std::vector<T> values_in(std::string_view bytes)
{
    std::vector<T> values(bytes.size() / sizeof(T));
    std::copy_n(bytes.begin(), values.size() * sizeof(T), reinterpret_cast<char*>(values.data()));
    return values;
}

std::string wave_file(const Samples& samples)
{
    auto size = uint32_t(samples.size() * sizeof(float));
    return "RIFF" + bytes_of<uint32_t>({ 36 + size }) + "WAVEfmt " + bytes_of<uint32_t>({ 16 }) + bytes_of<uint16_t>({ 3, 2 })
        + bytes_of<uint32_t>({ rate, rate * frame_size }) + bytes_of<uint16_t>({ frame_size, 32 }) + "data"
        + bytes_of<uint32_t>({ size }) + bytes_of(samples);
}

// ---- the card ------------------------------------------------------------------------------------------------------------------

// The FIFO is opened for writing too, so that it has no end while the program closes the device and opens it again.
FifoCard::FifoCard()
{
    mkfifo(m_folder.path("fifo").c_str(), 0600);
    m_fifo = open(m_folder.path("fifo").c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
    fcntl(m_fifo, F_SETPIPE_SZ, 4096);
    m_reader = std::thread([this] { read_on(); });
}

FifoCard::~FifoCard()
{
    m_is_over = true;
    m_reader.join();
    close(m_fifo);
}

// Time that a busy machine has lost is not made up for, since a burst could outrun the program's disk.
void FifoCard::read_on()
{
    char bytes[512 * frame_size];
    while (!m_is_over) {
        auto size = std::max<ssize_t>(read(m_fifo, bytes, sizeof bytes), 0);
        {
            std::lock_guard lock(m_mutex);
            m_bytes.append(bytes, size_t(size));
        }
        std::this_thread::sleep_for(std::chrono::duration<double>(std::max(double(size) / frame_size / rate, 0.001)));
    }
}

void FifoCard::plug_into(Program& program, const Samples& input)
{
    auto recorded = m_folder.write("input", bytes_of(input));
    program.home.write(".asoundrc",
        "pcm_type.writer { lib \"" + in_build_folder("test-plugins/alsa_writer.so")
            + "\" }\n"
              "pcm.!default { type asym\n"
              "  playback.pcm { type writer; slave.pcm null; file \""
            + m_folder.path("fifo")
            + "\" }\n"
              "  capture.pcm { type file; slave.pcm null; file \"/dev/null\"; infile \""
            + recorded
            + "\"; format raw } }\n"
              "pcm.integers { type asym; hint.description \"Integer card\"\n"
              "  playback.pcm { type lfloat; slave { pcm default; format FLOAT_LE } }\n"
              "  capture.pcm default }\n");
}

Samples FifoCard::played() const
{
    std::lock_guard lock(m_mutex);
    auto first = std::min(m_bytes.find_first_not_of('\0'), m_bytes.size());
    return values_in<float>(std::string_view(m_bytes).substr(first / frame_size * frame_size));
}

Samples FifoCard::wait_for_samples(size_t count) const
{
    wait_for(std::to_string(count) + " samples from the card", [&] { return played().size() >= count; });
    auto samples = played();
    samples.resize(count);
    return samples;
}

// ---- the JACK server ----------------------------------------------------------------------------------------------------------------

// JACK's library cancels a thread of its own when a client closes. If that thread is just hearing of another client, it holds a lock,
// and the client hangs for ever. The server has let go of it by then, and its sockets are closed.
static bool hangs_in_closing(pid_t client)
{
    bool has_been_client = false;
    std::error_code error;
    std::filesystem::directory_iterator file("/proc/" + std::to_string(client) + "/fd", error), end;
    for (; !error && file != end; file.increment(error)) {
        auto target = std::filesystem::read_symlink(*file, error).string();
        if (target.starts_with("socket:"))
            return false;
        has_been_client |= target.starts_with("/dev/shm/jack_sem.");
    }
    return has_been_client;
}

static constexpr int hung = 128 + SIGKILL;

// Its status, or `hung` when it has left the server and needs to be killed. Whoever can't leave the server is waited for in vain.
static int end_of(Process& client)
{
    using Clock = std::chrono::steady_clock;
    auto last_use = Clock::now();
    wait_for("the end of " + client.name(), [&] {
        if (!hangs_in_closing(client.id()))
            last_use = Clock::now();
        return client.status() || Clock::now() > last_use + std::chrono::seconds(2);
    });
    client.signal(SIGKILL);
    return client.wait();
}

// Waits without a deadline of its own, or one test's fault would fail all the others.
JackServer::Turn::Turn(const std::string& name)
    : file(open(name.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600))
{
    while (flock(file, LOCK_EX) != 0 && errno == EINTR) { }
}

JackServer::Turn::~Turn() { close(file); }

// JACK lists at most eight servers, and one that was killed stays listed until another takes its name. So all tests use the same name,
// one after the other. In its synchronous mode the server waits for a late client, and nothing is lost.
JackServer::JackServer()
{
    m_server.emplace(
        Words { "jackd", "-r", "-S", "-t", "5000", "-n", m_name, "-d", "dummy", "-r", std::to_string(rate), "-p", "1024" },
        Words { "JACK_NO_AUDIO_RESERVATION=1" });
    wait_for("the JACK server", [&] { return run({ "jack_lsp" }) == 0; });
}

JackServer::~JackServer()
{
    try {
        stop();
    } catch (const testing::AssertionException&) {      // has been reported, and what still runs is killed
    }
}

void JackServer::stop()
{
    if (!m_server)
        return;
    go_on();
    stop_mixer();
    m_server->signal(SIGTERM);      // so that it removes its shared memory
    m_server->wait();
    m_server.reset();
    std::error_code ignored;      // a client that outlives its server leaves its semaphore behind
    std::filesystem::remove("/dev/shm/jack_sem." + std::to_string(getuid()) + '_' + m_name + "_KivRT", ignored);
}

int JackServer::run(const Words& command, const std::string& output) const
{
    Process tool(command, { variable(), "JACK_NO_START_SERVER=1" }, output);
    return end_of(tool);
}

// What a tool was asked for is done before it leaves the server.
void JackServer::expect_done(const Words& command) const
{
    int status = run(command);
    EXPECT_TRUE(status == 0 || status == hung) << command[0] << " has ended with " << status;
}

void JackServer::start_mixer()
{
    m_mixer.emplace(Words { "jack_thru", "mixer" }, Words { variable(), "JACK_NO_START_SERVER=1" });
    wait_for("the mixer", [&] { return !links_of("mixer:output_2").empty(); });      // the last that it links by itself
}

void JackServer::stop_mixer()
{
    if (!m_mixer)
        return;
    m_mixer->signal(SIGTERM);
    end_of(*m_mixer);
    m_mixer.reset();
}

std::string JackServer::links_of(const std::string& port) const
{
    Folder folder;
    wait_for("the links of " + port, [&] { return run({ "jack_lsp", "-c", port }, folder.path("links")) == 0; });
    std::istringstream lines(folder.read("links"));
    std::string links;
    for (std::string line; std::getline(lines, line);)
        if (line.starts_with("   "))
            links += line.substr(3) + ' ';
    return links;
}

bool JackServer::is_linked_to_mixer() const { return links_of("mixer:input").find("KivRT:out_1 ") != std::string::npos; }

void JackServer::change_link(bool is_made, const std::string& from, const std::string& to) const
{
    expect_done({ is_made ? "jack_connect" : "jack_disconnect", from, to });
}

void JackServer::unlink_mixer() const
{
    for (std::string number : { "1", "2" })
        change_link(false, "KivRT:out_" + number, "mixer:input_" + number);
}

Samples JackServer::record(int seconds) const
{
    Folder folder;
    expect_done({ "jack_rec", "-f", folder.path("a.wav"), "-d", std::to_string(seconds), "-b", "32", "-B",
        std::to_string(seconds * rate * 2), "KivRT:out_1", "KivRT:out_2" });
    auto bytes = folder.read("a.wav");
    Samples samples;
    for (int32_t value : values_in<int32_t>(std::string_view(bytes).substr(std::min(bytes.find("data") + 8, bytes.size()))))
        samples.push_back(float(value / 2147483648.0));
    return samples;
}

// ---- the desktop's server ------------------------------------------------------------------------------------------------------

static constexpr const char* sides[] = { "FL", "FR" };

DesktopServer::DesktopServer()
{
    m_folder.write("server.conf",
        R"(
context.properties = { core.daemon = true core.name = pipewire-0 support.dbus = false }
context.spa-libs = { audio.convert.* = audioconvert/libspa-audioconvert support.* = support/libspa-support }
context.modules = [
    { name = libpipewire-module-protocol-native }
    { name = libpipewire-module-metadata }
    { name = libpipewire-module-spa-node-factory }
    { name = libpipewire-module-client-node }
    { name = libpipewire-module-access }
    { name = libpipewire-module-adapter }
    { name = libpipewire-module-link-factory }
    { name = libpipewire-module-session-manager }
    { name = libpipewire-module-protocol-pulse args = { server.address = [ "unix:)"
            + m_folder.path("pulse") + R"(" ] } }
]
context.objects = [
    { factory = adapter args = {
        factory.name = support.null-audio-sink node.name = sink media.class = Audio/Sink audio.position = "FL,FR" } }
]
)");
    m_bus.emplace(Words { "dbus-daemon", "--session", "--nofork", "--address=unix:path=" + m_folder.path("bus") }, m_environment);
    wait_for("the bus", [&] { return std::filesystem::exists(m_folder.path("bus")); });
    start();
}

DesktopServer::~DesktopServer() { stop(); }

void DesktopServer::plug_into(Program& program, bool is_by_chance) const
{
    auto address = "unix:" + m_folder.path("pulse");
    auto device = "pcm.!default { type pulse; server \"" + address + "\" }\n";
    if (is_by_chance) {
        program.environment.push_back("PULSE_SERVER=" + address);
        device = "hook_func.look { lib \"libasound_module_conf_pulse.so\"; func \"conf_pulse_hook_load_if_running\" }\n"
                 "@hooks [ { func look; files [ \""
            + program.home.write("server.conf", device) + "\" ]; errors false } ]\n";
    }
    program.home.write(".asoundrc", device);
}

void DesktopServer::start()
{
    m_server.emplace(Words { "pipewire", "-c", m_folder.path("server.conf") }, m_environment);
    wait_for("the sound server", [&] { return run({ "pw-link", "-l" }) == 0; });
    m_manager.emplace(Words { "wireplumber" }, m_environment);
    wait_for("the device that programs play to", [&] { return run({ "wpctl", "inspect", "@DEFAULT_AUDIO_SINK@" }) == 0; });
}

void DesktopServer::stop()
{
    m_manager.reset();
    m_server.reset();
}

int DesktopServer::run(Words command) const { return Process(command, m_environment).wait(); }

void DesktopServer::link_program(bool is_linked) const
{
    for (std::string side : sides) {
        Words command { "pw-link", "ALSA plug-in [KivRT]:output_" + side, "sink:playback_" + side };
        if (!is_linked)
            command.insert(command.begin() + 1, "-d");
        EXPECT_EQ(run(command), 0);
    }
}

bool DesktopServer::is_playing() const
{
    constexpr size_t header = 100, enough = 40000;      // bytes
    Folder folder;
    Process recorder({ "pw-record", "--target", "0", folder.path("a.wav") }, m_environment);
    for (std::string side : sides)
        wait_for("the recorder", [&] {
            return run({ "pw-link", "sink:monitor_" + side, "pw-record:input_" + side }) == 0 || recorder.status();
        });
    wait_for("a recording", [&] { return folder.read("a.wav").size() > header + enough || recorder.status(); });
    auto bytes = folder.read("a.wav");
    return bytes.find_first_not_of('\0', bytes.size() - std::min(bytes.size(), enough / 2)) != std::string::npos;
}

}
