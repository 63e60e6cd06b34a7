// MIDI devices that come and go while the real program plays.
#include "desktop/desktop.h"
#include "desktop/harness/keyboards.h"

using namespace desktop;

namespace {

class MidiDevices : public DesktopTest {
protected:
    MidiDevices() { keyboards.plug_into(program); }

    // Notes from the piano are printed, and `; note 60` plays one on it.
    void open_patcher()
    {
        program.open(program.home.write("piano.kivpat", R"({ "patcher": { "boxes": [
            { "box": { "id": "in", "kivclass": "newobj", "text": "notein Piano 1", "patching_rect": [ 20, 20, 100, 22 ] } },
            { "box": { "id": "print", "kivclass": "newobj", "text": "print", "patching_rect": [ 20, 60, 100, 22 ] } },
            { "box": { "id": "note", "kivclass": "newobj", "text": "receive note", "patching_rect": [ 200, 20, 100, 22 ] } },
            { "box": { "id": "out", "kivclass": "newobj", "text": "noteout Piano 1", "patching_rect": [ 200, 60, 100, 22 ] } } ],
            "lines": [
            { "patchline": { "source": [ "in", 0 ], "destination": [ "print", 0 ] } },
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
    void wait_until_sent(const std::string& keyboard)
    {
        auto key = std::to_string(++m_key);
        wait_for("a note to " + keyboard, [&] {
            program.send("note " + key + ";");
            return program.console().find(keyboard + " is sent 144 " + key + " 0") != std::string::npos;
        });
    }
    std::string listed(const std::string& keyboard)
    {
        program.send("kiv midilist;");
        return program.wait_for_line("-- " + keyboard + " (");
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
    keyboards.plug_in("Pad");
    for (bool is_alone : { false, true }) {
        if (is_alone)
            keyboards.pull_out("Pad");
        keyboards.pull_out("Piano");
        if (!is_alone) {
            wait_until_heard("Pad");
            wait_until_sent("Pad");
        }
        keyboards.plug_in("Piano");
        wait_until_heard("Piano");
        wait_until_sent("Piano");
    }
    EXPECT_EQ(program.quit(), 0);
}

TEST_F(MidiDevices, KeepTheirSettingsWhileTheyAreAway)
{
    keyboards.plug_in("Piano");
    program.start();
    program.send("#SM portabbrev innum Piano 11; #SM portoffset innum Piano 64;");
    EXPECT_NE(listed("Piano").find(" k "), std::string::npos);
    program.quit();
    keyboards.pull_out("Piano");
    keyboards.plug_in("Pad");
    program.start();
    EXPECT_NE(listed("Pad").find(" a "), std::string::npos);
    program.quit();
    program.start();
    keyboards.plug_in("Piano");
    std::string line;
    wait_for("the piano's settings", [&] {
        program.send("kiv midilist;");
        auto console = program.console();
        auto found = console.find("-- Piano (midi_mme) k ");
        return found != std::string::npos && console.substr(found, console.find('\n', found) - found).ends_with(" 64");
    });
    EXPECT_EQ(program.quit(), 0);
}

}
