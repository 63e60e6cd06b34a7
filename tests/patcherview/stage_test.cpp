// A patcher on a stage: clocks play it on a thread of their own while the main thread plays, draws and edits it. With the other
// tests this takes a minute; an hour of it runs with
//     KIV_STAGE_SECONDS=3600 xvfb-run -a build/tests --gtest_filter=DisplayedStage*
#include <gtest/gtest.h>
#include <kiv/clock.h>
#include <kiv/convenience.h>
#include <kiv/queue.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <mutex>
#include <random>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "app/lifecycle/event_pump.h"
#include "app/lifecycle/overdrive.h"
#include "core/base/sanitizers.h"
#include "core/classes/class.h"
#include "core/text/atom_text.h"
#include "files/io/file_dialogs.h"
#include "graphics/drawing/display.h"
#include "patcher/classes/object_data.h"
#include "patcherview/editing/controller.h"
#include "support/events.h"
#include "support/patcher_check.h"
#include "support/random_editor.h"
#include "support/support.h"
#include "support/vocabulary.h"
#include "system/os/crash_report.h"
#include "system/scheduler/systimer.h"

namespace {

using Clock = std::chrono::steady_clock;

Random& random_of_thread()
{
    thread_local Random random(std::random_device {}());
    return random;
}

// Some boxes leave each of their messages to the main thread, and a hundred clocks send more of them than it can take. So this object
// goes round in its queue, and the clocks rest when that takes long.
class Pace : public kiv::Object {
public:
    Pace() { pass(); }
    static bool is_main_thread_behind() { return Clock::now() - s_last_pass.load() > std::chrono::milliseconds(200); }

private:
    void pass()
    {
        s_last_pass = Clock::now();
        m_next.set();
    }

    static inline std::atomic<Clock::time_point> s_last_pass;
    kiv::QueueElement m_next { this, kiv::method<&Pace::pass> };
};

// ---- who plays ------------------------------------------------------------------------------------------------------

struct Part {
    t_symbol* name;        // of a box
    Vocabulary words;      // that it understands
};
std::vector<Part> parts;

// Sends the box below it any of its words: again and again from a clock, and whenever the main thread calls play().
class Performer : public kiv::Object {
public:
    static Performer* create(int32_t part) { return kiv::make<Performer>(part); }
    explicit Performer(int32_t part)
        : m_part(parts[size_t(part)])
    {
        m_clock.delay(1);
    }
    void play()
    {
        auto& random = random_of_thread();
        if (below(random, 4) == 0) {
            auto values = any_atoms(random, 3);
            outlet_atoms(m_values, int32_t(values.size()), values.data());
        }
        auto [selector, atoms] = m_part.words.any(random);
        outlet_anything(m_words, selector, int32_t(atoms.size()), atoms.data());
    }

    static inline std::atomic<bool> is_pause = false;

private:
    void tick()
    {
        if (!is_pause && !Pace::is_main_thread_behind())
            play();
        m_clock.delay(1 + below(random_of_thread(), 8));
    }

    const Part& m_part;
    t_outlet* m_values = outlet_new(this, nullptr);      // for the second inlet
    t_outlet* m_words = outlet_new(this, nullptr);
    kiv::Clock m_clock { this, kiv::method<&Performer::tick> };
};

// Sets what boxes have and reads it at once, as a chain of messages does that a clock drives.
class Reader : public kiv::Object {
public:
    explicit Reader(t_jpatcher* p)
    {
        for (auto& [box, attribute, values] : cases)
            m_boxes.push_back(static_cast<t_jbox*>(newobject_sprintf(p, "@kivclass %s @patching_rect 10 10 100 22", box)));
        m_clock.delay(1);
    }
    std::string first_loss()      // an attribute that read back otherwise
    {
        std::lock_guard guard(m_lock);
        return m_loss;
    }

private:
    struct Case {
        const char* box;
        const char* attribute;
        const char* values[2];      // set in turn
    };
    static constexpr Case cases[] = {
        { "slider", "patching_rect", { "10. 20. 30. 140.", "200. 20. 20. 90." } },
        { "message", "patching_position", { "30. 40.", "300. 10." } },
        { "number", "fontsize", { "12.", "20." } },
        { "toggle", "varname", { "lamp", "light" } },
        { "button", "hint", { "short", "\"a hint of several words\"" } },
        { "slider", "annotation", { "short", "\"an annotation of several words\"" } },
        { "umenu", "items", { "1 2 3", "one two three four five" } },
        { "tab", "tabs", { "left right", "1 2. three" } },
        { "textbutton", "text", { "Go", "\"Go on\"" } },
        { "fpic", "pic", { "one.png", "another.png" } },
    };

    void tick()
    {
        ++m_turn;
        for (size_t i = 0; i < std::size(cases); ++i)
            check(m_boxes[i], cases[i]);
        m_clock.delay(3);
    }
    void check(t_jbox* b, const Case& c)
    {
        auto* name = gensym(c.attribute);
        std::string wanted = c.values[m_turn % 2];
        auto given = atoms_parsetext(wanted.c_str());
        object_attr_setvalueof(b, name, int32_t(given.size()), given.data());
        ReceivedAtoms read([&](int32_t* argc, t_atom** argv) { object_attr_getvalueof(b, name, argc, argv); });
        std::lock_guard guard(m_lock);
        if (auto text = atoms_text({ read.argv, size_t(read.argc) }); text != wanted && m_loss.empty())
            m_loss = std::string(c.attribute) + " of " + c.box + " is " + text + ", not " + wanted;
    }

    std::vector<t_jbox*> m_boxes;
    size_t m_turn = 0;
    std::mutex m_lock;
    std::string m_loss;
    kiv::Clock m_clock { this, kiv::method<&Reader::tick> };
};

// ---- the stage ------------------------------------------------------------------------------------------------------

class DisplayedStage : public testing::Test {
protected:
    static void SetUpTestSuite()
    {
        if (!is_watched)
            install_crash_reports();
        start_core();
        display_init();
        suppresses_dialogs = 1;
        kiv::Class<Performer>("performer");
        kiv::Class<Reader>("test.reader", sym::nobox);
        kiv::Class<Pace>("test.pace", sym::nobox);
        learn_parts();
        start_event_timer();
    }
    static void TearDownTestSuite() { suppresses_dialogs = 0; }

    // All boxes that users find in the palette and the browser, without the one that starts a program of its own.
    static void learn_parts()
    {
        auto* p = t_jpatcher::create({});
        std::set<t_symbol*> names;
        for (auto& category : objdata_filtercategories(nullptr, nullptr, 0, {}))
            for (auto& entry : category.entries)
                if (entry.name != gensym("jweb") && names.insert(entry.name).second)
                    parts.push_back({ entry.name, Vocabulary(make_box(p, objdata_boxforname(entry.name), 0, 0)) });
        object_free(p);
    }

    static t_jbox* make_box(t_jpatcher* p, t_dictionary* d, int x, int y)
    {
        auto place = atoms_of(x, y);
        dictionary_appendatoms(d, sym::patching_position, int32_t(place.size()), place.data());
        auto* holder = dictionary_new();
        dictionary_appenddictionary(holder, sym::box, d);
        auto* b = static_cast<t_jbox*>(newobject_fromdictionary(p, holder));
        object_free(holder);
        return b;
    }

    // The boxes side by side, each below its performer. Some hand on what they send, but not what was received by name, or
    // messages could run in a circle.
    void open_patcher()
    {
        constexpr int columns = 12;
        patcher = t_jpatcher::create({});
        patcher->locked = 0;
        t_jbox* before = nullptr;
        for (int i = 0; i < int(parts.size()); ++i) {
            int x = 10 + i % columns * 100, y = 10 + i / columns * 70;
            auto* performer = static_cast<t_jbox*>(
                newobject_sprintf(patcher, "@kivclass newobj @text \"performer %d\" @patching_position %d %d", i, x, y));
            auto* box = make_box(patcher, objdata_boxforname(parts[size_t(i)].name), x, y + 30);
            jpatcher_connectboxes(performer, patcher, 0, box, 0, -1, 0);
            jpatcher_connectboxes(performer, patcher, 1, box, 1, -1, 0);
            if (i % 4 != 0 && parts[size_t(i) - 1].name != sym::receive)
                jpatcher_connectboxes(before, patcher, 0, box, 0, -1, 0);
            before = box;
        }
        patcher->vis();
    }

    // Edits may put a thispatcher where a subpatcher was, which then hears "dispose" and closes the patcher.
    bool is_open() const { return is_patcher(patcher); }

    // The main thread's share: it draws, plays, uses the mouse and edits.
    void play_until(Clock::time_point end)
    {
        RandomEditor editor(patcher, random_of_thread()());
        editor.makes_cords = false;
        editor.share = 40;
        auto* controller = controller_of(patcher);
        while (Clock::now() < end) {
            juce::MessageManager::getInstance()->runDispatchLoopUntil(5);
            if (!is_open())
                return;
            for (auto* b : patcher->boxes())
                if (editor.below(4) == 0 && object_class(b->object) == kiv::class_of<Performer>)
                    static_cast<Performer*>(b->object)->play();
            editor.edit();
            if (editor.below(100) == 0)
                while (controller->can_undo())
                    controller->undo();
        }
    }

    void play()
    {
        using std::chrono::seconds;
        auto* wanted = std::getenv("KIV_STAGE_SECONDS");
        auto end = Clock::now() + seconds(wanted ? std::atoi(wanted) : 60);
        kiv_setoverdrive(1);
        auto* pace = kiv::make<Pace>();
        auto* read_patcher = t_jpatcher::create({});
        auto* reader = kiv::make<Reader>(read_patcher);
        read_patcher->vis();
        while (Clock::now() < end) {
            open_patcher();
            play_until(std::min(end, Clock::now() + seconds(10)));
            Performer::is_pause = true;
            ASSERT_TRUE(comes_about([&] { return !is_open() || check(*patcher).empty(); })) << check(*patcher);
            Performer::is_pause = false;
            if (is_open())
                object_free(patcher);      // while the clocks go on
            ASSERT_EQ(reader->first_loss(), "");
            posted();
        }
        kiv_setoverdrive(0);
        object_free(pace);
        object_free(reader);
        object_free(read_patcher);
    }

    t_jpatcher* patcher = nullptr;
};

TEST_F(DisplayedStage, IsPlayedByTheTimer)
{
    systimer_start();
    play();
    systimer_stop();
}

TEST_F(DisplayedStage, IsPlayedByTheAudioEngine)
{
    auto* engine = gensym("dsp")->thing;
    object_attr_setsym(engine, gensym("drivername"), gensym("Null"));
    typedmess(engine, sym::start, 0, nullptr);
    play();
    typedmess(engine, sym::stop, 0, nullptr);
    systimer_stop();
}

}
