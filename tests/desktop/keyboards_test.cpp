// MIDI devices that come and go while the real program plays.
#include <chrono>
#include <map>
#include <sstream>

#include "desktop/desktop.h"
#include "desktop/harness/keyboards.h"

using namespace desktop;

namespace {

class MidiDevices : public DesktopTest {
protected:
    MidiDevices() { keyboards.plug_into(program); }

    // Notes from the piano are printed. `; note 60` plays one on it, and `; any 60` on what a box without a port means.
    void open_patcher()
    {
        program.open(program.home.write("piano.kivpat", R"({ "patcher": { "boxes": [
            { "box": { "id": "in", "kivclass": "newobj", "text": "notein Piano 1", "patching_rect": [ 20, 20, 100, 22 ] } },
            { "box": { "id": "print", "kivclass": "newobj", "text": "print", "patching_rect": [ 20, 60, 100, 22 ] } },
            { "box": { "id": "note", "kivclass": "newobj", "text": "receive note", "patching_rect": [ 200, 20, 100, 22 ] } },
            { "box": { "id": "out", "kivclass": "newobj", "text": "noteout Piano 1", "patching_rect": [ 200, 60, 100, 22 ] } },
            { "box": { "id": "any", "kivclass": "newobj", "text": "receive any", "patching_rect": [ 350, 20, 100, 22 ] } },
            { "box": { "id": "usual", "kivclass": "newobj", "text": "noteout", "patching_rect": [ 350, 60, 100, 22 ] } } ],
            "lines": [
            { "patchline": { "source": [ "in", 0 ], "destination": [ "print", 0 ] } },
            { "patchline": { "source": [ "any", 0 ], "destination": [ "usual", 0 ] } },
            { "patchline": { "source": [ "note", 0 ], "destination": [ "out", 0 ] } } ] } })"));
    }
    void wait_until_heard(const std::string& keyboard)
    {
        int key = ++m_key;
        wait_for("a note from " + keyboard, [&] {
            keyboards.play(keyboard, key, 100);
            return program.console().find('\n' + std::to_string(key) + '\n') != std::string::npos;
        });
    }
    void wait_until_sent(const std::string& keyboard, const std::string& receiver = "note")
    {
        auto key = std::to_string(++m_key);
        wait_for("a note to " + keyboard, [&] {
            program.send(receiver + ' ' + key + ';');
            return program.console().find(keyboard + " is sent 144 " + key + " 0") != std::string::npos;
        });
    }
    // Its letter and its offset, such as "k 64", as soon as it is there.
    std::string settings_of(const std::string& keyboard)
    {
        const auto beginning = "-- " + keyboard + " (midi_mme) ";
        std::string line;
        wait_for(keyboard + " in the list of ports", [&] {
            auto seen = program.console().size();
            program.send("kiv midilist;");
            auto found = program.console().find(beginning, seen);
            if (found != std::string::npos)
                line = program.console().substr(found + beginning.size());
            return line.find('\n') != std::string::npos;
        });
        line.resize(line.find('\n'));
        return line.substr(0, 1) + line.substr(line.rfind(' '));
    }

    Keyboards keyboards;
    Program program;

private:
    int m_key = 20;
};

TEST_F(MidiDevices, PlayWheneverTheyCome)
{
    program.start();
    keyboards.plug_in("Piano");
    open_patcher();
    wait_until_heard("Piano");
    wait_until_sent("Piano");
    wait_until_sent("Piano", "any");
    for (bool has_other : { false, true }) {
        if (has_other) {
            keyboards.plug_in("Pad");
            EXPECT_EQ(settings_of("Pad"), "b 16");
        }
        keyboards.pull_out("Piano");
        wait_until_sent("Midi Through Port-0");
        keyboards.plug_in("Piano");
        wait_until_heard("Piano");
        wait_until_sent("Piano");
        wait_until_sent("Piano", "any");
    }
    EXPECT_EQ(program.quit(), 0);
}

TEST_F(MidiDevices, FallSilentWhenTheyAreSwitchedOffAndWhenTheProgramEnds)
{
    keyboards.plug_in("Piano");
    program.start();
    open_patcher();
    wait_until_heard("Piano");
    program.send("kiv midisetup;");
    auto setup = program.window("MIDI Setup");
    setup.wait_until_drawn();
    const Point input { setup.at(60, 57) }, output { setup.at(60, 98) };      // "On" of the piano
    program.send("note 90 100;");
    program.wait_for_line("Piano is sent 144 90 100");
    click(output);
    program.wait_for_line("Piano is sent 128 90 64");
    click(output);
    program.send("note 91 100;");
    program.wait_for_line("Piano is sent 144 91 100");

    keyboards.play("Piano", 77, 100);
    program.wait_for_line("77");
    click(input);
    program.wait_for_line("77");
    EXPECT_EQ(program.quit(), 0);
    EXPECT_NE(program.console().find("Piano is sent 128 91 64"), std::string::npos) << program.console();
}

TEST_F(MidiDevices, KeepTheirSettingsWhileTheyAreAway)
{
    keyboards.plug_in("Piano");
    program.start();
    program.send("#SM portabbrev innum Piano 11; #SM portoffset innum Piano 64;");
    EXPECT_EQ(settings_of("Piano"), "k 64");
    program.quit();
    keyboards.pull_out("Piano");
    keyboards.plug_in("Pad");
    program.start();
    EXPECT_EQ(settings_of("Pad"), "a 0");
    program.quit();
    program.start();
    keyboards.plug_in("Piano");
    EXPECT_EQ(settings_of("Piano"), "k 64");
    EXPECT_EQ(program.quit(), 0);
}

TEST_F(MidiDevices, AreChosenInAMenuWhoseTickedItemLiesUnderThePointer)
{
    keyboards.plug_in("Piano");
    keyboards.plug_in("Pad");
    program.start();
    open_patcher();
    auto piano = window("piano");
    piano.wait_until_drawn();
    const Point box = piano.at(400, 24 + 70);
    auto choose_near = [&](int below) {
        double_click(box);
        popup().wait_until_drawn();
        click(box + Point { 0, below });
    };
    wait_until_sent("Piano", "any");
    choose_near(20);
    wait_until_sent("Pad", "any");
    choose_near(0);
    wait_until_sent("Pad", "any");
    choose_near(-20);
    wait_until_sent("Piano", "any");
}

TEST_F(MidiDevices, AreRecordedInTimeWhileTheProgramIsBusy)
{
    using Clock = std::chrono::steady_clock;
    constexpr auto distance = std::chrono::milliseconds(300);
    auto pass = [&] { wait_for("time to pass", [&, begin = Clock::now()] { return Clock::now() > begin + distance; }); };
    keyboards.plug_in("Piano");
    program.home.copy(in_build_folder("test-plugins/busy.kve"));
    program.start({ program.home.write("tape.kivpat", R"({ "patcher": { "boxes": [
        { "box": { "id": "in", "kivclass": "newobj", "text": "midiin", "patching_rect": [ 20, 20, 100, 22 ] } },
        { "box": { "id": "key", "kivclass": "newobj", "text": "notein", "patching_rect": [ 20, 100, 100, 22 ] } },
        { "box": { "id": "busy", "kivclass": "newobj", "text": "busy", "patching_rect": [ 20, 140, 100, 22 ] } },
        { "box": { "id": "ask", "kivclass": "newobj", "text": "receive tape", "patching_rect": [ 200, 20, 100, 22 ] } },
        { "box": { "id": "tape", "kivclass": "newobj", "text": "seq", "patching_rect": [ 20, 60, 100, 22 ] } } ], "lines": [
        { "patchline": { "source": [ "in", 0 ], "destination": [ "tape", 0 ] } },
        { "patchline": { "source": [ "ask", 0 ], "destination": [ "tape", 0 ] } },
        { "patchline": { "source": [ "key", 0 ], "destination": [ "busy", 0 ] } } ] } })") });
    program.send("tape record;");
    keyboards.play("Piano", 60, 1);
    program.wait_for_line("busy");
    for (int key : { 61, 62 }) {
        keyboards.play("Piano", key, 1);
        pass();
    }
    program.home.write("rest", "");
    std::map<int, int> times;      // by their keys
    wait_for("the notes", [&] {
        program.send("tape write " + program.home.path("tape.txt") + ';');
        std::istringstream lines(program.home.read("tape.txt"));
        for (int time, status, key, velocity; lines >> time >> status >> key >> velocity; lines.ignore())
            times[key] = time;
        return times.contains(62);
    });
    EXPECT_GT(times[62] - times[61], distance.count() / 2);
}

TEST_F(MidiDevices, AreShownAsTheyAreSet)
{
    keyboards.plug_in("Piano");
    program.start();
    program.send("kiv midisetup;");
    auto window = program.window("MIDI Setup");
    for (std::string message : { "portabbrev innum Piano 11", "portoffset innum Piano 64", "portenable Piano 0" }) {
        window.wait_until_drawn();
        auto before = picture(window.area());
        program.send("#SM " + message + ';');
        EXPECT_TRUE(eventually([&] { return picture(window.area()) != before; })) << message;
    }
    EXPECT_EQ(program.quit(), 0);
}

}
