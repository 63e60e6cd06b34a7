// The boxes "seq" and "follow" keep time: ten minutes of music stand beside exact arithmetic, while the test turns the clocks.
#include <gtest/gtest.h>
#include <kiv/box.h>
#include <kiv/clock.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <functional>
#include <memory>
#include <random>
#include <sstream>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "objects/sequencing/midi_sequence.h"
#include "support/boxes.h"
#include "support/file_tree.h"
#include "support/support.h"
#include "system/scheduler/scheduler.h"

namespace {

constexpr double ten_minutes = 600'000;

class SequencerTiming : public testing::Test {
protected:
    SequencerTiming()
    {
        start_core();
        sched_tick(now = std::floor(clock_gettime()) + 100'000);
        posted();
    }
    void pass(double milliseconds) { sched_tick(now += milliseconds); }
    double below(double limit) { return std::uniform_real_distribution(0., limit)(random); }

    void write_song(int distance, int length)
    {
        std::string song;
        for (int time = distance; time <= length; time += distance)
            song += std::to_string(time) + " 192 1;\n";
        tree.write("song.txt", song);
    }

    // When each of its messages comes, in milliseconds since the beginning.
    std::vector<double> times_in(Box& box)
    {
        box.send("write " + tree.name + "/times.txt");
        std::istringstream lines(tree.read("times.txt"));
        std::vector<double> times;
        for (std::string line; std::getline(lines, line);)
            times.push_back(std::stod(line));
        return times;
    }

    double now;
    std::mt19937 random { 1 };
    FileTree tree;
};

TEST_F(SequencerTiming, RecordTheTimeThatHasPassed)
{
    for (auto [name, note] : { std::pair("seq", "192; 1"), { "follow", "60" } }) {
        Box box(name);
        box.send("record");
        double begin = now, latest = now;
        std::vector<double> expected;
        auto play = [&](double time) {
            latest = std::max(latest, time);
            expected.push_back(std::floor(latest - begin));
            scheduler_settime(main_scheduler, time);
            box.send(note);
        };
        while (now < begin + ten_minutes) {
            pass(below(20));
            play(now + below(1));      // a keyboard's note is a little younger than the tick
            play(now);
        }
        scheduler_settime(main_scheduler, now - 5000);      // somebody sets the clock
        box.send(note);
        scheduler_settime(main_scheduler, now - 4900);
        box.send(note);
        expected.push_back(expected.back());
        expected.push_back(expected.back() + 100);
        EXPECT_EQ(times_in(box), expected) << name;
        sched_tick(now);
    }
}

// Writes down when the notes of a box come, and starts it again, or another one, when it has played to the end.
struct Track {
    struct Listener : kiv::Object {
        explicit Listener(Track* track)
            : track(track)
        {
        }
        void take(int32_t byte)
        {
            if (byte >= 128)
                return;
            track->heard.push_back(*track->now);
            std::this_thread::sleep_for(track->work);
        }
        void bang() { track->next->box.send(track->next->start); }
        Track* track;
    };

    Track(const std::string& file, int distance, int speed, const double* now)
        : box("seq " + file)
        , distance(distance * 1024. / speed)
        , start("start " + std::to_string(speed))
        , now(now)
    {
        if (!kiv::class_of<Listener>)
            kiv::Class<Listener>("test.track").on<&Listener::take>("int").on<&Listener::bang>("bang");
        for (int i : { 0, 1 })
            outlet_add(outlet_nth(box.x, i), ears[i] = kiv::make<Listener>(this));
    }
    ~Track()
    {
        for (auto* ear : ears)
            object_free(ear);
    }

    Box box;
    double distance;      // between two notes
    std::string start;
    const double* now;
    std::vector<double> heard;
    std::chrono::milliseconds work {};      // for each note
    Track* next = this;
    t_object* ears[2];
};

// A busy machine holds up the clocks. Once it lets go, all tracks are where they would have been; only a long pause is not made up for.
TEST_F(SequencerTiming, PlayTracksThatStayTogether)
{
    constexpr int hold_up = 700, pause = 2500, most_late = 5;
    std::string song, bar;
    for (int time = 210; time <= ten_minutes * 2; time += 210)
        song += std::to_string(time) + " 192 1;\n";
    for (int time = 21; time <= 2100; time += 21)
        bar += std::to_string(time) + " 192 1;\n";
    tree.write("song.txt", song);
    tree.write("bar.txt", bar);
    for (int speed : { 900, 1000, 1024, 1100, 2048 }) {
        Track slow(tree.name + "/song.txt", 210, speed, &now), fast(tree.name + "/bar.txt", 21, speed, &now);
        for (auto* track : { &slow, &fast })
            track->box.send(track->start);
        pass(pause);      // such as by the document that has started them: the first note comes at once
        const double begin = now - fast.distance;
        double pause_begin = 0;
        std::vector<double> ticks { now };
        pass(0.37);      // no other note is due at the very moment of a tick
        ticks.push_back(now);
        for (int passed = 0, step; passed < int(ten_minutes); passed += step) {
            if (passed == 100'000)
                pause_begin = now;
            step = passed == 100'000 ? pause : passed % 2000 == 500 ? hold_up : 1;
            pass(step);
            ticks.push_back(now);
        }
        for (auto* track : { &slow, &fast }) {
            double earliest = 0, latest = 0, due = begin;
            for (double time : track->heard) {
                due += track->distance;
                constexpr double rounding = 1e-6;
                double tick = *std::ranges::lower_bound(ticks, (due > pause_begin ? due + pause : due) - rounding);
                earliest = std::min(earliest, time - tick);
                latest = std::max(latest, time - tick);
            }
            EXPECT_EQ(earliest, 0) << speed;
            EXPECT_LE(latest, most_late) << speed;
            EXPECT_NEAR(due, now - pause, track->distance + most_late) << speed;
        }
    }
}

struct SteadyBeat : kiv::Object {
    SteadyBeat(int distance, const double* now, int work = 0)
        : distance(distance)
        , now(now)
        , work(work)
    {
    }
    void tick()
    {
        clock.delay(distance);
        heard.push_back(*now);
        std::this_thread::sleep_for(work);
    }
    double distance;
    const double* now;
    std::chrono::milliseconds work;
    std::vector<double> heard;
    kiv::Clock clock { this, kiv::method<&SteadyBeat::tick> };
};

// Sequences and beats of any rhythm begin together, and none gets ahead of another, whatever holds them up.
TEST_F(SequencerTiming, KeepTheBeat)
{
    constexpr double most_apart = 10, longest_hold_up = 800, longest_distance = 400;
    if (!kiv::class_of<SteadyBeat>)
        kiv::Class<SteadyBeat>("test.steadybeat");
    for (int round = 0; round < 200; ++round) {
        std::vector<std::unique_ptr<Track>> tracks;
        std::vector<SteadyBeat*> beats;
        auto distance = [&] { return int(20 + below(longest_distance - 20)); };
        for (int i = 0; i <= int(below(3)); ++i) {
            int each = distance();
            std::string file;
            for (int note = 1; note <= 8; ++note)
                file += std::to_string(note * each) + " 192 1;\n";
            tree.write("song.txt", file);
            tracks.push_back(std::make_unique<Track>(tree.name + "/song.txt", each, 1024, &now));
            beats.push_back(kiv::make<SteadyBeat>(distance(), &now));
        }
        double in_ticks = 0;      // a busy machine may keep the test waiting within one
        auto pass = [&](double milliseconds) {
            auto begin = std::chrono::steady_clock::now();
            sched_tick(now += milliseconds);
            in_ticks += std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - begin).count();
        };
        std::function<void()> start = [&] {
            for (auto& track : tracks)
                track->box.send(track->start);
            for (auto* beat : beats)
                beat->tick();
        };
        auto* starter = clock_new(&start, [](void* x) { (*static_cast<std::function<void()>*>(x))(); });
        if (round % 2 == 0)
            start();
        else
            clock_delay(starter, 0);
        for (int i = 0; i < 6; ++i) {
            pass(below(longest_hold_up));
            for (int ticks = int(below(200)); ticks >= 0; --ticks)
                pass(1);
        }
        for (double end = now + longest_distance; now < end;)
            pass(1);

        std::vector<double> begins;      // as the last event of each tells
        for (auto& track : tracks)
            begins.push_back(track->heard.back() - double(track->heard.size()) * track->distance);
        for (auto* beat : beats)
            begins.push_back(beat->heard.back() - double(beat->heard.size() - 1) * beat->distance);
        auto [first, last] = std::ranges::minmax(begins);
        EXPECT_LE(last - first, most_apart + in_ticks) << "round " << round;
        object_free(starter);
        for (auto* beat : beats)
            object_free(beat);
    }
}

// A chord that is repeated at once sounds as often as it can, and never catches up.
TEST_F(SequencerTiming, LeaveTimeForOthersWhenALoopHasNoLength)
{
    constexpr double most_late = 30;
    tree.write("chord.txt", "0 192 1;\n0 192 2;\n");
    tree.write("song.txt", "0 192 1;\n10 192 1;\n");
    Track chord(tree.name + "/chord.txt", 0, 1024, &now), song(tree.name + "/song.txt", 10, 1024, &now);
    song.box.send(song.start);
    chord.box.send(chord.start);
    double begin = now, latest = now, longest = 0;
    while (now < begin + 5000)
        pass(1);
    for (double time : song.heard)
        longest = std::max(longest, time - std::exchange(latest, time));
    EXPECT_LE(longest, most_late);
    EXPECT_GT(chord.heard.size(), 5000u);
}

// Notes that take longer than they last come more slowly, and not ever more of them at once. A single one that takes long is made up for.
TEST_F(SequencerTiming, SlowDownOnlyWhenTheNotesAreTooMuchWork)
{
    using std::chrono::milliseconds;
    constexpr int distance = 20;
    constexpr size_t most_at_once = 12;
    write_song(distance, 2000);
    Track track(tree.name + "/song.txt", distance, 1024, &now);
    track.box.send(track.start);
    pass(1);
    double begin = now;

    track.work = milliseconds(150);
    pass(distance);
    track.work = {};
    pass(150);
    pass(distance);
    EXPECT_EQ(track.heard.size(), size_t((now - begin) / distance));

    track.work = milliseconds(30);
    size_t heard = track.heard.size(), most = 0;
    while (heard < 60) {
        size_t at_once = track.heard.size() - std::exchange(heard, track.heard.size());
        most = std::max(most, at_once);
        pass(1 + double(at_once) * double(track.work.count()));
    }
    EXPECT_LE(most, most_at_once);
}

// Notes that are too much work leave time for a light beat.
TEST_F(SequencerTiming, GiveWayToALightBeat)
{
    constexpr double work = 15, longest_gap = 450;
    write_song(20, 4000);
    Track one(tree.name + "/song.txt", 20, 1024, &now), other(tree.name + "/song.txt", 20, 1024, &now);
    if (!kiv::class_of<SteadyBeat>)
        kiv::Class<SteadyBeat>("test.steadybeat");
    auto* beat = kiv::make<SteadyBeat>(100, &now);
    beat->tick();
    for (auto* track : { &one, &other }) {
        track->work = std::chrono::milliseconds(int(work));
        track->box.send(track->start);
    }
    double last = now, gap = 0;
    for (double begin = now; now < begin + 2000;) {
        size_t heard = one.heard.size() + other.heard.size(), beats = beat->heard.size();
        pass(1);
        now += double(one.heard.size() + other.heard.size() - heard) * work;
        gap = std::max(gap, now - last);
        if (beat->heard.size() > beats)
            last = now;
    }
    EXPECT_LE(gap, longest_gap);
    object_free(beat);
}

// A pause counts once, also when beats that take long come behind it.
TEST_F(SequencerTiming, GoOnRightAfterAPause)
{
    constexpr int distance = 100, work = 15;
    write_song(distance, 2000);
    Track track(tree.name + "/song.txt", distance, 1024, &now);
    track.box.send(track.start);
    if (!kiv::class_of<SteadyBeat>)
        kiv::Class<SteadyBeat>("test.steadybeat");
    std::vector<SteadyBeat*> beats;
    for (int i = 0; i < 8; ++i) {
        beats.push_back(kiv::make<SteadyBeat>(250, &now, work));
        beats.back()->tick();
    }
    pass(1);
    now += 1200;
    for (double end = now + 1000; now < end;) {
        size_t count = 0;
        for (auto* beat : beats)
            count -= beat->heard.size();
        pass(1);
        for (auto* beat : beats)
            count += beat->heard.size();
        now += double(count) * work;
    }
    EXPECT_GE(track.heard.size(), 7u);
    for (auto* beat : beats)
        object_free(beat);
}

// Songs that follow each other lose no time, however long their last notes take.
TEST_F(SequencerTiming, FollowEachOther)
{
    constexpr int distance = 100, work = 30, notes = 12;
    tree.write("song.txt", "0 192 1;\n100 192 1;\n");
    Track one(tree.name + "/song.txt", distance, 1024, &now), other(tree.name + "/song.txt", distance, 1024, &now);
    one.next = &other;
    other.next = &one;
    one.work = other.work = std::chrono::milliseconds(work);
    one.box.send(one.start);
    double begin = now;
    for (size_t heard = 0; heard < notes;) {
        pass(1);
        if (one.heard.size() + other.heard.size() > heard) {
            ++heard;
            now += work;
        }
    }
    EXPECT_LE(other.heard.back(), begin + distance * notes / 2 + 2 * work);
}

MidiSequence random_notes(std::mt19937& random)
{
    MidiSequence sequence;
    for (double time = 0; time < ten_minutes;) {
        int delay = int(random() % 100);
        sequence.wait(delay);
        sequence.add(0x90, 60, 1);
        time += delay;
    }
    return sequence;
}

// The times since the beginning.
std::vector<double> times_of(const MidiSequence& sequence)
{
    std::vector<double> times;
    double time = 0;
    for (size_t i = 0; i < sequence.size(); ++i) {
        time += sequence[i].delay;
        if (sequence[i].status != MidiEvent::filler)
            times.push_back(time);
    }
    return times;
}

TEST_F(SequencerTiming, WriteFilesThatKeepTheTimes)
{
    constexpr double tick = 1000. / 192;
    auto sequence = random_notes(random);
    auto played = times_of(sequence);
    auto file = sequence.file();
    for (int evening = 1; evening <= 10; ++evening) {
        ASSERT_EQ(sequence.read_file(file, true), MidiSequence::FileResult::READ);
        ASSERT_EQ(sequence.file(), file) << evening;
    }
    auto read = times_of(sequence);
    ASSERT_EQ(read.size(), played.size());
    for (size_t i = 0; i < read.size(); ++i)
        ASSERT_NEAR(read[i] + 0.5, played[i], tick / 2 + 0.5);
}

TEST_F(SequencerTiming, StretchTheTimesSinceTheBeginning)
{
    for (double factor : { 0.9, 1.1111, 2., 0.001 }) {
        auto sequence = random_notes(random);
        auto expected = times_of(sequence);
        for (double& time : expected)
            time = std::floor(time * factor);
        size_t position = 0;
        EXPECT_TRUE(sequence.stretch(factor, position));
        EXPECT_EQ(times_of(sequence), expected) << factor;
    }
}

}
