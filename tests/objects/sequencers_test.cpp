// The boxes "seq" and "follow", driven with invented times, and their files.
#include <gtest/gtest.h>
#include <kiv/box.h>
#include <kiv/clock.h>

#include <cmath>
#include <string>

#include "core/atoms/known_symbols.h"
#include "core/text/atom_text.h"
#include "files/hooks.h"
#include "objects/sequencing/midi_sequence.h"
#include "support/boxes.h"
#include "support/file_tree.h"
#include "support/support.h"
#include "system/scheduler/scheduler.h"

namespace {

using Lines = std::vector<std::string>;

class Sequencers : public testing::Test {
protected:
    Sequencers()
    {
        start_core();
        sched_tick(now = std::floor(clock_gettime()) + 100000);
        posted();
    }

    void pass(double milliseconds) { sched_tick(now += milliseconds); }

    // What leaves the box, with the time before it when some has passed: "+100 [0] 144; [0] 60; [0] 64"
    std::string play(Box& box, const std::string& message, int milliseconds)
    {
        std::string all = box.send(message);
        int last = 0;
        for (int i = 0; i <= milliseconds; ++i) {
            pass(i > 0);
            auto heard = box.heard();
            if (heard.empty())
                continue;
            all += (all.empty() ? "" : " ") + (i > last ? "+" + std::to_string(i - last) + " " : std::string()) + heard;
            last = i;
        }
        return all;
    }

    Lines print(Box& box)
    {
        posted();
        box.send("print");
        return posted();
    }

    double now;
    FileTree tree;
};

// A Standard MIDI File around these bytes of a track.
std::string midi_file(std::string_view track, int division = 96, char format = 0)
{
    std::string file("MThd\0\0\0\6\0", 9);
    file += format;
    file += std::string_view("\0\1", 2);
    file += char(division >> 8);
    file += char(division);
    file += "MTrk";
    for (int shift = 24; shift >= 0; shift -= 8)
        file += char(track.size() >> shift);
    return file + std::string(track);
}

std::string operator""_bytes(const char* text, size_t size) { return std::string(text, size); }

TEST_F(Sequencers, RecordAndPlay)
{
    Box seq("seq");
    seq.send("record");
    pass(100);
    seq.send("144; 60; 100");
    pass(50);
    seq.send("60; 0.");      // the status still holds
    seq.send("192; 5; 248; 7; 254");
    pass(70000);
    seq.send("240; 1; 2; 3; 4; 5; 247; stop");
    EXPECT_EQ((Lines { "midiseq:", "(100) 144 60 100", "(50) 144 60 0", "(0) 192 5", "(0) 248 0 0", "(65535)-> ",
                  "(4465) 240 1 2 3 ", "(0)-> 4 5 247 " }),
        print(seq));

    std::string rest = "[0] 144; [0] 60; [0] 0; [0] 192; [0] 5; [0] 248";
    EXPECT_EQ("+100 [0] 144; [0] 60; [0] 100 +50 " + rest, play(seq, "bang", 1000));
    EXPECT_EQ("+50 [0] 144; [0] 60; [0] 100 +25 " + rest, play(seq, "start 2048", 1000));
    EXPECT_EQ("+200 [0] 144; [0] 60; [0] 100 +100 " + rest, play(seq, "start 512", 1000));
    EXPECT_EQ(
        "+100 [0] 144; [0] 60; [0] 100 +50 " + rest + " +70000 [0] 240; [0] 1; [0] 2; [0] 3; [0] 4; [0] 5; [0] 247; [1] bang",
        play(seq, "start", 71000));

    seq.send("append");
    pass(10);
    seq.send("176; 1; 128; 240; 1; 144; 1; 1; 240; stop; delay 7; delay 65535");
    EXPECT_EQ((Lines { "truncated midi message", "unterminated sysex", "incomplete sysex", "delay limited to 65535" }), posted());
    EXPECT_EQ("(7) 144 60 100", print(seq)[1]);
    EXPECT_EQ(Lines { "no sequence" }, (seq.send("record"), print(seq)));
    seq.send("stop; delay 5");
    EXPECT_EQ(Lines { "empty" }, posted());
}

TEST_F(Sequencers, StretchTheirDelays)
{
    Box seq("seq");
    seq.send("record");
    pass(40000);
    seq.send("144; 1; 1");
    pass(100);
    seq.send("144; 2; 2; hook 2.");
    EXPECT_EQ((Lines { "midiseq:", "(65535)-> ", "(14465) 144 1 1", "(200) 144 2 2" }), print(seq));
    seq.send("hook 0.5");
    EXPECT_EQ((Lines { "midiseq:", "(40000) 144 1 1", "(100) 144 2 2" }), print(seq));
    seq.send("hook 1000000.");
    EXPECT_EQ(1u, posted().size());
    EXPECT_EQ("(40000) 144 1 1", print(seq)[1]);
}

TEST_F(Sequencers, WaitForTicks)
{
    Box seq("seq");
    seq.send("record");
    for (int i = 1; i <= 3; ++i) {
        pass(100);
        seq.send("192; " + std::to_string(i));
    }
    EXPECT_EQ("", play(seq, "start -1", 1000));
    auto play_ticks = [&](int count) {      // 48 of them make a second
        std::string all;
        for (int i = 0; i < count; ++i) {
            all += seq.send("tick");
            pass(21);
            all += seq.heard();
        }
        return all;
    };
    EXPECT_EQ("[0] 192; [0] 1", play_ticks(6));
    EXPECT_EQ("", play(seq, "1", 1000));
    EXPECT_EQ("[0] 192; [0] 2", play_ticks(5));
    EXPECT_EQ("[0] 192; [0] 3; [1] bang", play_ticks(5));
}

// A box that was deleted for a while.
TEST_F(Sequencers, GoOnWhenUndoBringsThemBack)
{
    auto brought_back = [&](Box& former, int after) {
        auto* contents = reinterpret_cast<t_object*>(object_method(former.x, gensym("getcontents")));
        former.send("stop");
        pass(after);
        auto again = std::make_unique<Box>(object_classname(former.x)->name);
        for (int round = 0; round < 2; ++round)      // once more after an abstraction has started
            object_method(again->x, gensym("setcontents"), contents);
        object_free(contents);
        return again;
    };
    Box seq("seq");
    seq.send("record");
    for (int i = 1; i <= 3; ++i) {
        pass(100);
        seq.send("192; " + std::to_string(i));
    }
    auto recording = brought_back(seq, 50);      // the music went on meanwhile
    recording->send("192; 4; stop");
    EXPECT_EQ("(50) 192 4", print(*recording)[4]);

    EXPECT_EQ("+100 [0] 192; [0] 1", play(*recording, "start", 130));
    auto playing = brought_back(*recording, 1000);
    EXPECT_EQ("+70 [0] 192; [0] 2 +100 [0] 192; [0] 3 +50 [0] 192; [0] 4; [1] bang", play(*playing, "print", 1000));
    EXPECT_EQ("", play(*brought_back(*playing, 0), "print", 1000));

    auto play_ticks = [&](Box& box, int count) {      // 48 of them make a second
        std::string all;
        for (; count > 0; --count)
            all += play(box, "tick", 21);
        return all;
    };
    playing->send("start -1");
    play_ticks(*playing, 6);
    auto second = play_ticks(*playing, 6);
    EXPECT_TRUE(second.ends_with("[0] 192; [0] 2")) << second;
    playing->send("start -1");
    play_ticks(*playing, 6);
    EXPECT_EQ(second, play_ticks(*brought_back(*playing, 1000), 6));

    Box score("follow");
    score.send("record; 60; 62; 64; stop; follow 0; 60");
    EXPECT_EQ("[0] 2", brought_back(score, 50)->send("62"));
}

TEST_F(Sequencers, ReadMidiFiles)
{
    struct Case {
        std::string name, track;
        int division;
        std::vector<std::string> events;
    };
    for (auto each : { Case { "notes", "\0\x90\x3C\x40\x60\x3C\0\x81\x40\xC0\x05\0\xFF\x2F\0"_bytes, 96,
                           { "(0) 144 60 64", "(500) 144 60 0", "(1000) 192 5", "(0)-> " } },
             { "tempo", "\0\xFF\x51\x03\x0F\x42\x40\x60\x90\1\2\x60\3\4"_bytes, 96,
                 { "(0)-> ", "(1000) 144 1 2", "(1000) 144 3 4" } },
             { "frames", "\0\xFF\x51\x03\x0F\x42\x40\x28\x90\1\2"_bytes, -25 * 256 + 40, { "(0)-> ", "(40) 144 1 2" } },
             { "slow", "\0\xFF\x51\x03\xFF\xFF\xFF\1\x90\1\2"_bytes, 1, { "(0)-> ", "(16777) 144 1 2" } },
             { "no tempo", "\0\xFF\x51\x03\0\0\0\x60\x90\1\2"_bytes, 96, { "(0)-> ", "(500) 144 1 2" } },
             { "90 beats a minute", "\0\xFF\x51\x03\x0A\x2C\x2B\x81\xB4\0\x90\1\2"_bytes, 96,
                 { "(0)-> ", "(65535)-> ", "(65535)-> ", "(28930) 144 1 2" } },      // 240 beats
             { "sysex", "\x60\xF0\3\1\2\3\x60\xF7\2\4\xF7\0\x90\1\2"_bytes, 96,
                 { "(500) 240 1 2 3 ", "(500)-> 4 247 ", "(0) 144 1 2" } },
             { "open sysex", "\0\xF0\1\1\0\x90\1\2"_bytes, 96, { "(0) 240 1 247 ", "(0) 144 1 2" } },
             { "escape", "\0\xF7\2\xF3\1\0\x90\1\2"_bytes, 96, { "(0)-> ", "(0) 144 1 2" } },
             { "after the end", "\0\x90\1\2\0\xFF\x2F\0MTrk\x90\1\2"_bytes, 96, { "(0) 144 1 2", "(0)-> " } },
             { "cut", "\0\x90\1\2\0\x90\1"_bytes, 96, { "(0) 144 1 2" } }, { "no status", "\0\1\2"_bytes, 96, {} },
             { "long length", "\0\x90\1\2\0\xF0\xFF\xFF\xFF\x7F\1"_bytes, 96, { "(0) 144 1 2", "(0) 240 1 247 " } } }) {
        tree.write("a.mid", midi_file(each.track, each.division));
        Box seq("seq " + tree.name + "/a.mid");
        auto lines = print(seq);
        each.events.insert(each.events.begin(), each.events.empty() ? "no sequence" : "midiseq:");
        EXPECT_EQ(each.events, lines) << each.name;
    }

    Box seq("seq");
    seq.send("record; 144; 1; 1; stop");
    auto read = [&](const std::string& bytes) {
        tree.write("bad.mid", bytes);
        posted();
        seq.send("read " + tree.name + "/bad.mid");
        auto lines = posted();
        EXPECT_EQ("(0) 144 1 1", print(seq)[1]);      // it keeps what it had
        return lines;
    };
    EXPECT_EQ(Lines { "bad.mid: bad midi file" }, read("MThx"));
    EXPECT_EQ(Lines { "bad.mid: bad midi file" }, read("MThd\0\0\0\6"_bytes));
    EXPECT_EQ(Lines { "bad.mid: bad midi file" }, read(midi_file("", 0)));
    EXPECT_EQ(Lines { "bad.mid: sorry, I take single-track files only" }, read(midi_file("", 96, 1)));

    static std::string chosen, prompt;
    chosen = tree.name + "/picture.png";
    tree.write("picture.png", "\x89PNG\r\n\x1A\n\0\0\0\rIHDR"_bytes);
    auto ask = std::exchange(file_hooks.ask_for_file, [](const FileQuestion& question, std::string& choice) {
        choice = chosen;
        prompt = question.prompt;
        return true;
    });
    posted();
    seq.send("read");
    EXPECT_EQ(Lines { "picture.png: not a MIDI file" }, posted());
    EXPECT_EQ(prompt, "");
    seq.send("read nothere.mid");
    EXPECT_EQ((Lines { "can't find file nothere.mid", "picture.png: not a MIDI file" }), posted());
    EXPECT_EQ(prompt, "nothere.mid was not found. Choose another file, or cancel.");
    EXPECT_EQ("(0) 144 1 1", print(seq)[1]);
    file_hooks.ask_for_file = ask;
    Box other("seq");
    seq.send("write " + tree.name + "/tune");
    other.send("read " + tree.name + "/tune");
    EXPECT_EQ("(0) 144 1 1", print(other).at(1));
}

TEST_F(Sequencers, WriteWhatTheyRead)
{
    Box seq("seq");
    seq.send("record");
    pass(100);
    seq.send("144; 60; 100; 248");
    pass(70000);
    seq.send("192; 5; 240; 1; 2; 3; 4; 5; 6; 247");
    pass(333);
    seq.send("128; 60; 1; stop");
    auto recorded = print(seq);
    seq.send("write " + tree.name + "/a.txt; write " + tree.name + "/a.mid; write " + tree.name + "/none/a.mid");
    EXPECT_EQ((Lines { "writing: " + tree.name + "/a.txt", "writing: " + tree.name + "/a.mid",
                  "writing: " + tree.name + "/none/a.mid", tree.name + "/none/a.mid: can't create" }),
        posted());
    EXPECT_EQ("100 144 60 100;\r\n100 248;\r\n70100 192 5;\r\n70100 240 1 2 3;\r\n70100 4 5 6 247;\r\n70433 128 60 1;\r\n",
        tree.read("a.txt"));
    EXPECT_EQ(
        "MThd\0\0\0\6\0\0\0\1\0\x60MTrk\0\0\0\x1D\x13\x90\x3C\x64\xE9\0\xC0\5\0\xF0\3\1\2\3\0\xF7\4\4\5\6\xF7\x40\x80\x3C\1\0\xFF\x2F\0"_bytes,
        tree.read("a.mid"));

    Box text("seq " + tree.name + "/a.txt"), file("seq " + tree.name + "/a.mid");
    EXPECT_EQ(recorded, print(text));
    EXPECT_EQ((Lines { "midiseq:", "(98) 144 60 100", "(65535)-> ", "(4465) 192 5", "(0) 240 1 2 3 ", "(0)-> 4 5 6 247 ",
                  "(334) 128 60 1", "(0)-> " }),
        print(file));
}

TEST_F(Sequencers, ReadText)
{
    struct Case {
        const char* text;
        size_t events;
        bool is_good;
    };
    for (auto& each :
        { Case { "", 0, true }, { "10 144 1 2; 20 192 3;", 2, true }, { "10 144 1 2; end;", 1, true }, { "10 144 1;", 0, false },
            { "10 144 1 2", 0, false }, { "10 254;", 0, false }, { "10 60 1 2;", 0, false },
            { "0 240 1 2 3; 0 144 1 2;", 1 + 1, false }, { "0 240 1 2 3; 0 4 200;", 2, true }, { "0 240 1 2 3 4;", 0, false },
            { "200000 144 1 1; 0 144 1 1;", 5, true }, { "2000000000 144 1 1; 0 144 1 1; 2000000000 144 1 1;", 30520, false } }) {
        MidiSequence sequence;
        EXPECT_EQ(each.is_good, sequence.read_text(atoms_parsetext(each.text, 0))) << each.text;
        EXPECT_EQ(each.events, sequence.size()) << each.text;
    }
}

TEST_F(Sequencers, StopWhenTheirOwnOutputSaysSo)
{
    Box seq("seq");
    seq.send("record; 192; 1; 192; 2; 192; 3; stop");
    static t_object* x;
    struct Stopper : kiv::Object {
        void take(int32_t byte)
        {
            if (byte == 2)
                typedmess(x, gensym("stop"), 0, nullptr);
        }
    };
    x = seq.x;
    kiv::Class<Stopper>("test.stopper").on<&Stopper::take>("int");
    outlet_add(outlet_nth(x, 0), kiv::make<Stopper>());
    EXPECT_EQ("[0] 192; [0] 1; [0] 192; [0] 2", play(seq, "start", 10));
}

TEST_F(Sequencers, FollowAScore)
{
    auto make_score = [&](Box& follow, std::initializer_list<int> pitches, int distance) {
        follow.send("record");
        for (int pitch : pitches) {
            follow.send(std::to_string(pitch));
            pass(distance);
        }
        follow.send("stop");
    };
    Box follow("follow");
    make_score(follow, { 60, 62, 64, 65 }, 100);
    EXPECT_EQ("(100) 144 62 60", print(follow)[2]);
    EXPECT_EQ("[0] 0", follow.send("60; follow 0"));
    EXPECT_EQ("[0] 1", follow.send("60"));
    EXPECT_EQ("[0] 2; [0] 3", follow.send("64"));
    EXPECT_EQ("", follow.send("62"));      // its turn was passed, but not long ago
    EXPECT_EQ("", follow.send("61"));
    EXPECT_EQ("[0] 4", follow.send("65"));
    EXPECT_EQ("", follow.send("65"));
    EXPECT_EQ("[0] 2; [1] 64; [0] 3; [1] 65; [0] 4; [0] 4", follow.send("follow 2; next; next; next"));
    EXPECT_EQ(Lines { "end of score" }, posted());
    EXPECT_EQ("[1] 60 +100 [1] 62 +100 [1] 64 +100 [1] 65", play(follow, "start", 1000));
    EXPECT_EQ("", follow.send("next"));
    EXPECT_EQ(Lines { "next: need to turn on follow" }, posted());
    EXPECT_EQ("[0] 4", follow.send("follow 1000000000"));
    EXPECT_EQ(Lines { "still end of score" }, posted());

    for (auto [distance, heard] : { std::pair { 150, "[0] 1; [0] 2; [0] 3; [0] 4" }, { 151, "" } }) {
        make_score(follow, { 60, 62, 64, 65 }, distance);
        follow.send("follow 0");
        EXPECT_EQ(heard, follow.send("65"));
    }
    Box octaves("follow -o");
    make_score(octaves, { 60, 62 }, 10);
    EXPECT_EQ("[0] 0; [0] 1; [0] 2", octaves.send("follow 0; 72; 50"));

    posted();
    Box wrong("follow 5 a b");
    EXPECT_EQ((Lines { "bad filename", "third arg needs an integer", "fourth arg needs an integer" }), posted());
    Box missing("follow missing.mid");
    EXPECT_EQ(Lines { "couldn't read missing.mid" }, posted());
}

}
