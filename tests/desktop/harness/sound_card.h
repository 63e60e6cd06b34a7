// Sound devices for the program under test: an ALSA card made of a FIFO, and two sound servers without hardware. They must outlive
// the program, so declare them before it. Samples are interleaved stereo at 44100 Hz.
#pragma once

#include <unistd.h>

#include <atomic>
#include <csignal>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "desktop/harness/process.h"
#include "desktop/harness/program.h"

namespace desktop {

using Samples = std::vector<float>;

// The ALSA device "default" takes any format, and its samples are read as floats. The device "integers" ("Integer card") plays
// only integers, into the same card. The card reads at the pace of a real one; zeros come first.
class FifoCard {
public:
    FifoCard();
    ~FifoCard();

    void plug_into(Program& program, const Samples& input = {});      // before it starts; `input` is what the card records

    Samples played() const;                            // from the first frame that isn't silent
    Samples wait_for_samples(size_t count) const;      // that many of them

private:
    void read_on();

    Folder m_folder;
    int m_fifo;
    mutable std::mutex m_mutex;
    std::string m_bytes;
    std::atomic<bool> m_is_over = false;
    std::thread m_reader;
};

class JackServer {
public:
    JackServer();      // returns when clients can connect
    ~JackServer();

    void plug_into(Program& program) const { program.environment.push_back(variable()); }
    Samples record(int seconds) const;      // the program's first two outputs
    // Another program, "mixer", with two inputs and two outputs. The server would hang for minutes if it were killed.
    void start_mixer();
    void stop_mixer();
    bool is_linked_to_mixer() const;      // the program
    void unlink_mixer() const;
    void change_link(bool is_made, const std::string& from, const std::string& to) const;
    std::string links_of(const std::string& port) const;      // the names of the others, each followed by a blank
    void hold() { m_server->signal(SIGSTOP); }
    void go_on() { m_server->signal(SIGCONT); }
    void kill() { m_server.reset(); }      // the server can't end by itself when its client has left while it was held
    void stop();

private:
    std::string variable() const { return "JACK_DEFAULT_SERVER=" + m_name; }
    int run(const Words& command, const std::string& output = "/dev/null") const;
    void expect_done(const Words& command) const;

    struct Turn {      // one test has it at a time
        explicit Turn(const std::string& file);
        ~Turn();
        const int file;
    };
    const std::string m_name = "kiv-jack";
    const Turn m_turn { "/tmp/" + m_name + '-' + std::to_string(getuid()) };
    std::optional<Process> m_server, m_mixer;
};

// What stands behind ALSA's device "default" on a desktop. It has one output, which nobody hears, and a bus of its own.
class DesktopServer {
public:
    DesktopServer();
    ~DesktopServer();

    // Before it starts. With `is_by_chance` the device "default" is only the server's when that runs as ALSA reads its configuration.
    void plug_into(Program& program, bool is_by_chance = false) const;
    void start();
    void stop();
    void hold() { m_server->signal(SIGSTOP); }
    void go_on() { m_server->signal(SIGCONT); }
    void link_program(bool is_linked) const;
    bool is_playing() const;      // listens for a moment

private:
    int run(Words command) const;

    Folder m_folder;
    const Words m_environment { "XDG_RUNTIME_DIR=" + m_folder.path(), "HOME=" + m_folder.path(),
        "DBUS_SESSION_BUS_ADDRESS=unix:path=" + m_folder.path("bus") };
    std::optional<Process> m_bus, m_server, m_manager;
};

std::string wave_file(const Samples& samples);      // the bytes of a WAVE file of floats

}
