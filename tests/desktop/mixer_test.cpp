// Two programs: one plays through brellik into the other's `mixer~`.
#include <unistd.h>

#include <array>
#include <csignal>

#include "desktop/desktop.h"
#include "desktop/harness/sound_card.h"

using namespace desktop;

namespace {

// Object boxes, and cords as { from, outlet, to, inlet }.
std::string patcher(const Words& boxes, const std::vector<std::array<int, 4>>& cords)
{
    std::string text = R"({ "patcher": { "locked": 0, "boxes": [)";
    for (size_t i = 0; i < boxes.size(); ++i)
        text += std::string(i ? "," : "") + R"({ "box": { "id": "b)" + std::to_string(i) + R"(", "kivclass": "newobj", "text": ")"
            + boxes[i] + R"(", "patching_rect": [ 20, )" + std::to_string(20 + 40 * i) + ", 160, 22 ] } }";
    text += R"(], "lines": [)";
    auto end = [](int box, int port) { return "[ \"b" + std::to_string(box) + "\", " + std::to_string(port) + " ]"; };
    for (auto& cord : cords)
        text += std::string(&cord == &cords[0] ? "" : ",") + R"({ "patchline": { "source": )" + end(cord[0], cord[1])
            + R"(, "destination": )" + end(cord[2], cord[3]) + " } }";
    return text + "] } }";
}

void send(Program& program, const std::string& messages) { program.send("kiv setmirrortoconsole 1; " + messages); }

class Mixer : public DesktopTest {
protected:
    // A copy of the plug-in has a configuration, and so a device name, of its own.
    Mixer()
    {
        start_mixer(mixer);
        client.home.write("yrmrewire.config", "name=" + m_device);
        client.start({ client.home.copy(in_build_folder("plugins/brellik.kve")) });
        send(client, "dsp drivername brellik;");
        client.wait_for_line("Registered " + m_device);
    }

    void start_mixer(Program& program)
    {
        program.start({ program.home.write("mixer.kivpat",
            patcher({ "receive midi", "mixer~ " + m_device, "output~", "print mixer" },
                { { 0, 0, 1, 0 }, { 1, 0, 2, 0 }, { 1, 1, 2, 1 }, { 1, 2, 3, 0 } })) });
        send(program, "dsp drivername Null; dsp status;");
        program.wait_for_line("audio off");
    }

    void wait_for_audio(const std::string& message, const std::string& state)
    {
        wait_for(state, [&] {
            send(client, message + "dsp status;");
            return client.wait_for_line("audio o").find(state) != std::string::npos;
        });
    }

    // The client plays a file, which must be whole in what the mixer renders.
    void expect_file_in(Program& program)
    {
        Samples samples;
        for (int i = 1; i <= 2 * 30000; ++i)
            samples.push_back(float(i % 2 ? i : -i) / 65536);
        auto file = wave_file(samples);
        send(client, "player open " + client.home.write("saw.wav", file) + ";");
        wait_for_audio("dsp start;", "audio on");
        send(client, "player 1; dsp status;");
        client.wait_for_line("audio on");
        send(program, "dsp render " + program.home.path("mix.wav") + " 60000;");
        wait_for("the render", [&] { return !program.home.read("mix.wav").empty(); });
        EXPECT_NE(
            program.home.read("mix.wav").find(file.substr(file.size() - samples.size() * sizeof(float))), std::string::npos);
    }

    Program mixer, client;

private:
    std::string m_device = "Test" + std::to_string(getpid());
};

TEST_F(Mixer, AFileArrivesWholeAlsoInTheMixerAfterAKilledOne)
{
    client.open(client.home.write("player.kivpat",
        patcher({ "receive player", "wendle32~ 2", "output~" }, { { 0, 0, 1, 0 }, { 1, 0, 2, 0 }, { 1, 1, 2, 1 } })));
    client.window("player");
    expect_file_in(mixer);

    kill(mixer.id(), SIGKILL);
    mixer.wait_for_end();
    wait_for_audio("", "audio off");
    Program next;
    start_mixer(next);
    expect_file_in(next);
    EXPECT_EQ(client.quit(), 0);
    EXPECT_EQ(next.quit(), 0);
}

TEST_F(Mixer, AClientPlaysOnWhenADeletedBoxIsBack)
{
    client.open(client.home.write("tone.kivpat", patcher({ "cycle~ 441", "output~ 1 2" }, { { 0, 0, 1, 0 }, { 0, 0, 1, 1 } })));
    client.window("tone");
    wait_for_audio("dsp start;", "audio on");
    int renders = 0;
    auto is_heard = [&] {
        auto file = "mix" + std::to_string(++renders) + ".wav";
        send(mixer, "dsp render " + mixer.home.path(file) + " 4410;");
        wait_for("the render", [&] { return !mixer.home.read(file).empty(); });
        return mixer.home.read(file).find_first_not_of('\0', 100) != std::string::npos;
    };
    wait_for("the tone", is_heard);

    auto window = mixer.window("mixer");
    window.activate();
    click(window.at(100, 96));
    key("Delete");
    EXPECT_FALSE(is_heard());
    key("ctrl+z");
    wait_for("the tone again", is_heard);
    EXPECT_EQ(client.console().find("error starting audio"), std::string::npos);

    kill(mixer.id(), SIGKILL);
    mixer.wait_for_end();
    client.wait_for_line("error starting audio");
    wait_for_audio("", "audio off");
    EXPECT_EQ(client.quit(), 0);
}

TEST_F(Mixer, TransportAndNotesTravelBothWays)
{
    client.home.copy(in_build_folder("test-plugins/follower.kve"));
    client.open(client.home.write("notes.kivpat",
        patcher({ "follower 240", "receive bytes", R"(midiout \"ReWire 1\")", R"(notein \"ReWire 1\")", "print pitch" },
            { { 1, 0, 2, 0 }, { 3, 0, 4, 0 } })));
    client.window("notes");
    send(mixer, "dsp start;");
    wait_for_audio("dsp start;", "audio on");
    send(client, "dsp driver transport 0; dsp driver reposition 0; dsp driver transport 1;");
    client.wait_for_line("passed at tempo 120");
    send(client, "dsp driver bpm 90; dsp driver reposition 0;");
    client.wait_for_line("passed at tempo 90");
    send(client, "dsp driver bpm 200; dsp driver loop 0 1 1;");
    for (int lap = 0; lap < 2; ++lap)
        client.wait_for_line("passed at tempo 200");

    send(client, "bytes 147 60 100;");
    mixer.wait_for_line("0 144 60 100");
    send(mixer, "midi 0 144 73 90;");
    client.wait_for_line("73");
    EXPECT_EQ(mixer.quit(), 0);
    wait_for_audio("", "audio off");
    EXPECT_EQ(client.quit(), 0);
}

}
