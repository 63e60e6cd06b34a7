// A patcher plays while somebody edits it in any way. When all edits are undone, the music is what it was: nothing is missing, nothing
// plays twice, and each note comes in its time.
#include <gtest/gtest.h>
#include <kiv/clock.h>
#include <kiv/contents.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "support/boxes.h"
#include "support/edited_patcher.h"
#include "support/random_editor.h"
#include "system/scheduler/scheduler.h"

namespace {

constexpr int bar = 500;      // milliseconds

class Beat : public kiv::Object {
public:
    static Beat* create() { return kiv::make<Beat>(); }
    bool runs() { return m_runs; }
    void run(bool on)
    {
        if (on != std::exchange(m_runs, on))
            on ? m_clock.delay(bar) : m_clock.unset();
    }

private:
    void tick()
    {
        m_clock.delay(bar);
        outlet_bang(m_out);
    }

    bool m_runs = false;
    t_outlet* m_out = outlet_new(this, "bang");
    kiv::Clock m_clock { this, kiv::method<&Beat::tick> };
};

class Listener : public kiv::Object {
public:
    static Listener* create(int32_t voice) { return kiv::make<Listener>(voice); }
    explicit Listener(int32_t voice)
        : m_voice(voice)
    {
    }
    void hear(int32_t byte) { heard[m_voice].emplace_back(clock_gettime(), byte); }

    static inline std::map<int32_t, std::vector<std::pair<double, int32_t>>> heard;

private:
    int32_t m_voice;
};

class Music : public EditedPatcherTest {
protected:
    void SetUp() override
    {
        EditedPatcherTest::SetUp();
        if (!kiv::class_of<Beat>) {
            kiv::Class<Beat> beat("test.beat");
            kiv::keep_contents<&Beat::runs, &Beat::run>(beat);
            kiv::Class<Listener>("test.voice").on<&Listener::hear>("int");
        }
        sched_tick(m_now = std::floor(clock_gettime()) + 100000);
        for (int voice = 1; voice <= 3; ++voice)
            add_voice(voice);
        posted();
    }

    void pass(int milliseconds)
    {
        for (; milliseconds > 0; --milliseconds)
            sched_tick(++m_now);
    }

    // A beat that starts a melody again and again. Each voice has a melody of its own.
    void add_voice(int voice)
    {
        auto make = [&](const std::string& text) { return static_cast<t_jbox*>(newobject_fromboxtext(text.c_str(), patcher)); };
        auto *beat = make("test.beat"), *melody = make("seq"), *listener = make("test.voice " + std::to_string(voice));
        ask(melody, "record");
        for (int note = 1; note <= 3; ++note) {
            pass(30 * voice);
            ask(melody, "192; " + std::to_string(10 * voice + note));
        }
        ask(melody, "stop");
        jpatcher_connectboxes(beat, patcher, 0, melody, 0, -1, 0);
        jpatcher_connectboxes(melody, patcher, 0, listener, 0, -1, 0);
        static_cast<Beat*>(beat->object)->run(true);
    }

    // Two bars of each voice, from its first note on: when they begin depends on when a beat came back.
    std::string music()
    {
        Listener::heard.clear();
        pass(4 * bar);
        std::string all;
        for (auto& [voice, notes] : Listener::heard) {
            auto first = std::ranges::find(notes, 10 * voice + 1, &std::pair<double, int32_t>::second);
            for (auto note = first; note != notes.end() && note->first < first->first + 2 * bar; ++note)
                all += '+' + std::to_string(int(note->first - first->first)) + ' ' + std::to_string(note->second) + ' ';
            all += '\n';
        }
        return all;
    }

    double m_now = 0;
};

TEST_F(Music, IsWhatItWasWhenAllEditsAreUndone)
{
    const auto before = music();
    EXPECT_TRUE(before.starts_with("+0 11 +30 192 +30 12 +60 192 +60 13 +500 192")) << before;
    auto undo_all = [&] {
        while (controller->can_undo())
            controller->undo();
        pass(2 * bar);
    };
    for (unsigned seed = 1; seed <= 100; ++seed) {
        RandomEditor editor(patcher, seed);
        editor.makes_cords = false;
        for (int i = editor.below(8); i >= 0; --i) {
            editor.edit();
            pass(editor.below(bar));
        }
        undo_all();
        ASSERT_EQ(music(), before) << "seed " << seed << ": " << editor.take_story();
    }
    AtomList all;
    for (auto* b : patcher->boxes())
        all.append(as_atom(static_cast<t_object*>(b)));
    controller->remove_boxes(nullptr, { all.begin(), all.end() });
    EXPECT_EQ(music(), "");
    undo_all();
    EXPECT_EQ(music(), before);
    posted();      // by boxes that were there for a while
}

}
