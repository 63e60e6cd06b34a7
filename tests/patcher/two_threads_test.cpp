// A patcher that is shown and edited while messages reach its boxes on another thread, as clocks do with overdrive.
#include <gtest/gtest.h>
#include <kiv/atomtext.h>
#include <kiv/convenience.h>
#include <kiv/uibox.h>

#include <functional>
#include <regex>
#include <set>
#include <string>
#include <thread>

#include "core/atoms/atom.h"
#include "core/atoms/atombuf.h"
#include "core/base/collector.h"
#include "core/base/thread_rules.h"
#include "core/containers/dictionary.h"
#include "core/messages/dispatch.h"
#include "core/object/object_range.h"
#include "patcher/box/box.h"
#include "patcher/cords/patchline.h"
#include "support/patcher_check.h"
#include "support/support.h"
#include "system/events/event_context.h"
#include "system/events/main_queue.h"

namespace {

std::string heard;
std::string take_heard() { return std::exchange(heard, {}); }

// A box with words, which it passes on as a message. What reaches it is noted under its name.
struct Words : kiv::Box {
    static constexpr int32_t box_flags = JBOX_FIRSTIN | JBOX_TEXTFIELD | JBOX_TEXTATOMS;
    void build(t_dictionary*) { out = outlet_new(this, nullptr); }
    void hear(int32_t number) { heard += varname->name + std::to_string(number) + ' '; }
    void set(t_symbol*, kiv::Atoms words)
    {
        atombuf_replace(&textatoms, nullptr, int32_t(words.size()), words.data());
        jbox_updatetextfield(this);
    }
    void bang() { atombuf_eval(shared_at(textatoms), 0, nullptr, out); }
    t_outlet* out;
};

struct ShownIn : kiv::Object {
    void box_notify(t_symbol*, kiv::Atoms atoms) { heard += std::string(atom_getsym(&atoms[0])->name) + ' '; }
    void line_notify(t_symbol*, kiv::Atoms atoms) { heard += "cord." + std::string(atom_getsym(&atoms[0])->name) + ' '; }
    char visible = 1;
    char locked = 1;
    char presentation = 0;
};

void on_another_thread(const std::function<void()>& work)
{
    std::thread([&] {
        EventContext context(EVENTCONTEXT_SCHEDULER, nullptr);
        work();
    }).join();
}

class TwoThreads : public testing::Test {
protected:
    static void SetUpTestSuite()
    {
        start_core();
        kiv::BoxClass<Words>("testwords", JBOXCLASS_TEXT | JBOXCLASS_FIXWIDTH | JBOXCLASS_JUSTIFICATION)
            .on<&Words::hear>("int")
            .on<&Words::set>("set")
            .on<&Words::bang>("bang");
        kiv::Class<ShownIn>("shownin", sym::nobox)
            .on<&ShownIn::box_notify>("boxnotify")
            .on<&ShownIn::line_notify>("linenotify")
            .attribute<&ShownIn::visible>("visible")
            .attribute<&ShownIn::locked>("locked")
            .attribute<&ShownIn::presentation>("presentation");
        redraw_interval = -1;
    }
    static void TearDownTestSuite() { redraw_interval = 33.333333; }
    void SetUp() override
    {
        patcher = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr));
        view = kiv::make<ShownIn>();
        patcher->add_view(view);
    }
    void TearDown() override
    {
        object_free(patcher);
        object_free(view);
        sysqelem_service();
    }

    t_jbox* add(const char* name, double x)
    {
        auto* b = static_cast<t_jbox*>(
            newobject_sprintf(patcher, "@kivclass testwords @text first @varname %s @patching_rect %g 10 100 22", name, x));
        jbox_firstlayout(b);
        return b;
    }
    static void say(t_object* x, const std::string& message)
    {
        int32_t argc = 0;
        t_atom* argv = nullptr;
        atom_setparse(&argc, &argv, message.c_str());
        typedmess(x, argv->s, argc - 1, argv + 1);
        sysmem_freeptr(argv);
    }
    static std::string value(t_jbox* b, const char* attribute)
    {
        ReceivedAtoms atoms;
        object_attr_getvalueof(b, gensym(attribute), &atoms.argc, &atoms.argv);
        return atoms_text({ atoms.argv, size_t(atoms.argc) });
    }
    static std::string shown_text(t_jbox* b) { return reinterpret_cast<const char*>(object_method(b->textfield, sym::getptr)); }

    t_jpatcher* patcher;
    ShownIn* view;
};

// A thousand changes in a row are followed once.
TEST_F(TwoThreads, AValueIsThereAtOnceAndTheMainThreadFollows)
{
    auto* b = add("b", 10);
    auto* other = add("other", 300);
    ASSERT_EQ(jpatcher_connectboxes(other, patcher, 0, b, 0, -1, 0), 0);
    struct Case {
        const char *attribute, *value, *follows;
    };
    for (auto& c : std::initializer_list<Case> {
             { "patching_rect", "40. 50. 120. 90.", "patching_rect cord.linechanged " },
             { "patching_position", "60. 70.", "patching_rect cord.linechanged " },
             { "hidden", "1", "hidden " },
             { "presentation", "1", "presentation_rect presentation " },
             { "presentation_size", "70. 80.", "presentation_rect " },
             { "background", "1", "zorder background " },
             { "varname", "fresh", "varname_unset varname_set " },
             { "hint", "\"two words\"", "" },
             { "annotation", "why", "annotation " },
             { "ignoreclick", "1", "ignoreclick " },
             { "textcolor", "1. 0. 0. 1.", "textcolor " },
             { "textjustification", "2", "justification " },
         }) {
        sysqelem_service();
        take_heard();
        std::string before = value(b, c.attribute), now;
        on_another_thread([&] {
            for (int i = 0; i < 1000; ++i) {
                say(b, c.attribute + (' ' + before));
                say(b, c.attribute + (' ' + std::string(c.value)));
            }
            now = value(b, c.attribute);
        });
        EXPECT_EQ(now, c.value) << c.attribute;
        EXPECT_EQ(heard, "") << c.attribute;
        sysqelem_service();
        sysqelem_service();      // redraws come last
        auto follows = take_heard();
        EXPECT_EQ(follows.substr(0, follows.find("redraw")), c.follows) << c.attribute;
        EXPECT_EQ(value(b, c.attribute), c.value) << c.attribute;
    }
}

TEST_F(TwoThreads, CordsServeTheRightmostBoxFirstWhereverAClockPutsIt)
{
    auto *source = add("source", 10), *left = add("left", 100), *right = add("right", 300);
    for (auto* b : { left, right })
        ASSERT_EQ(jpatcher_connectboxes(source, patcher, 0, b, 0, -1, 0), 0);
    auto order = [&] {
        take_heard();
        outlet_int(static_cast<Words*>(source)->out, 1);
        return take_heard();
    };
    EXPECT_EQ(order(), "right1 left1 ");
    on_another_thread([&] { say(left, "patching_position 500 10"); });
    sysqelem_service();
    EXPECT_EQ(order(), "left1 right1 ");
}

// The main thread orders other boxes beside one that is still on its way to the background.
TEST_F(TwoThreads, NoBoxStaysInTheWrongLayer)
{
    auto *back = add("back", 10), *moved = add("moved", 10), *front = add("front", 10);
    object_attr_setlong(back, sym::background, 1);
    for (int flag : { 1, 0 }) {
        on_another_thread([&] { object_attr_setlong(moved, sym::background, flag); });
        jbox_orderbefore(front, moved);
        jbox_orderbefore(back, moved);
        sysqelem_service();
        EXPECT_EQ(check(*patcher), "") << flag;
    }
}

// The box ends as large as one that the main thread has changed.
TEST_F(TwoThreads, WordsAndFontsFitTheirBoxInTheEnd)
{
    for (auto* message : { "set a text of so many words that they need two lines or three", "fontsize 30", "fontname Courier",
             "patching_size 60 5", "bfixwidth", "fontsize 9" }) {
        auto *here = add("here", 10), *there = add("there", 10);
        for (auto* each : { "set some words", message }) {
            say(here, each);
            on_another_thread([&] { say(there, each); });
            sysqelem_service();
        }
        EXPECT_EQ(shown_text(there), shown_text(here));
        EXPECT_EQ(value(there, "patching_rect"), value(here, "patching_rect")) << message;
        object_free(here);
        object_free(there);
    }
    auto* b = add("b", 10);
    on_another_thread([&] { object_method(b, sym::settext, "given"); });
    EXPECT_EQ(shown_text(b), "first");
    sysqelem_service();
    EXPECT_EQ(shown_text(b), "given");
}

TEST_F(TwoThreads, NoTwoBoxesGetOneName)
{
    std::vector<t_jbox*> boxes;
    for (int i = 0; i < 8; ++i)
        boxes.push_back(add("", 10));
    auto name_all = [&](size_t first) {
        EventContext context(EVENTCONTEXT_SCHEDULER, nullptr);
        for (int round = 0; round < 500; ++round)
            for (size_t i = first; i < boxes.size(); i += 2)
                jbox_set_varname(boxes[i], gensym(round % 2 ? "osc" : "lfo"));
    };
    std::thread other(name_all, 1);
    name_all(0);
    other.join();
    std::set<t_symbol*> names;
    for (auto* b : boxes) {
        names.insert(b->varname);
        EXPECT_EQ(patcher->box_by_name(b->varname), b);
    }
    EXPECT_EQ(names.size(), boxes.size());
}

// What one thread sends or reads, the other replaces.
TEST_F(TwoThreads, WordsAndHintsMayBeReplacedWhileTheyAreUsed)
{
    auto* source = add("source", 10);
    auto use = [&](const std::string& number) {
        for (int i = 0; i < 3000; ++i) {
            EventContext context(EVENTCONTEXT_SCHEDULER, nullptr);
            say(source, "set int " + number);
            say(source, "bang");
            say(source, "hint " + number + "x" + number);
            auto hint = value(source, "hint");
            EXPECT_EQ(hint.substr(0, hint.find('x')), hint.substr(hint.find('x') + 1));
        }
    };
    std::thread other(use, "123456789");
    for (int i = 0; i < 100; ++i) {
        sysqelem_service();
        object_collect();
    }
    use("7");
    other.join();
    sysqelem_service();
    EXPECT_EQ(shown_text(source), box_text(source));
}

// A pvar reaches the inner patcher itself, which makes a box there.
TEST_F(TwoThreads, AClockMayEditAPatcherByItsName)
{
    newobject_sprintf(patcher, "@kivclass newobj @text \"p inner\" @varname inner");
    auto* speaker = newobject_sprintf(patcher, "@kivclass newobj @text \"pvar inner\"");
    auto* inner = static_cast<t_jpatcher*>(object_of(patcher->box_by_name(gensym("inner"))));
    on_another_thread([&] { say(object_of(static_cast<t_jbox*>(speaker)), "inlet 10 10 20 0"); });
    EXPECT_EQ(inner->box_count(), 0);
    sched_servicequeue();
    EXPECT_EQ(inner->box_count(), 1);
}

// What stands before the first message to a patcher is in time, and the rest keeps its order.
TEST_F(TwoThreads, ATextOfMessagesGoesOnWhereThePatcherIsEdited)
{
    auto *source = add("source", 10), *b = add("b", 100);
    Binding edited(gensym("edited"), patcher), named_source(gensym("source"), source), named_b(gensym("b"), b);
    say(source, "set 2");
    t_atombuf* text = nullptr;
    atombuf_parsetext(&text,
        "; b $1; edited script connect source 0 b 0, $2 disconnect nobody 0 b 0; source bang; b 3; edited script disconnect "
        "source 0 b 0; "
        "source bang; b $1",
        0);
    take_heard();
    on_another_thread([&] {
        t_atom arguments[] { as_atom(1), as_atom(gensym("script")) };
        atombuf_eval(text, 2, arguments, nullptr);
        atombuf_free(text);
    });
    auto numbers = [&] {
        auto all = take_heard();
        return std::regex_replace(all, std::regex("[a-z.]+ "), "");
    };
    EXPECT_EQ(numbers(), "b1 ");
    sched_servicequeue();
    EXPECT_EQ(numbers(), "b2 b3 b1 ");
}

// However its messages come there: through a cord to an inlet that has gone, or with the name of an object.
TEST_F(TwoThreads, APatcherEditsItselfOnTheMainThread)
{
    auto *source = add("source", 10), *b = add("b", 100);
    for (auto* message : { "script connect source 0 b 0", "connect b 0 source 0", "newex 10 10 50 0 button", "button 10 60 15 0",
             "hidden toggle 10 90 15 0", "patcher 10 90 80 0 inner" }) {
        SCOPED_TRACE(message);
        size_t cords = patcher->lines().size();
        int32_t boxes = patcher->box_count();
        on_another_thread([&] { say(patcher, message); });
        EXPECT_TRUE(patcher->lines().size() == cords && patcher->box_count() == boxes);
        sched_servicequeue();
        EXPECT_EQ(patcher->lines().size() + size_t(patcher->box_count()), cords + size_t(boxes) + 1);
    }
    EXPECT_EQ(source->place->cords.size(), b->place->cords.size());
}

TEST_F(TwoThreads, WhoTouchesWhatIsTheMainThreadsIsTold)
{
    if (!are_thread_rules_checked)
        GTEST_SKIP() << "This build doesn't check them";
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    auto *source = add("source", 10), *b = add("b", 100);
    ASSERT_EQ(jpatcher_connectboxes(source, patcher, 0, b, 0, -1, 0), 0);
    auto* cord = static_cast<t_jpatchline*>(patcher->first_line());
    for (auto& touch : std::initializer_list<std::function<void()>> {
             [&] { patcher->notify_views(sym::boxnotify, sym::redraw, b); },
             [&] { object_method(b->textfield, sym::settext, "no"); },
             [&] { cord->insert_segment(0, 1, 2); },
             [&] { jpatcher_connectboxes(source, patcher, 0, b, 0, -1, 0); },
             [&] { jbox_bringtofront(b); },
         })
        EXPECT_DEATH(on_another_thread(touch), "for the main thread only");
}

// Meanwhile the mouse may be over the box.
TEST_F(TwoThreads, AnObjectFreesItselfAndItsBoxKeepsTextAndCords)
{
    auto* b = static_cast<t_jbox*>(newobject_sprintf(patcher, "@kivclass newobj @text \"t b\" @patching_rect 10 60 60 22"));
    auto *from = add("from", 10), *to = add("to", 300);
    ASSERT_EQ(jpatcher_connectboxes(from, patcher, 0, b, 0, -1, 0), 0);
    ASSERT_EQ(jpatcher_connectboxes(b, patcher, 0, to, 0, -1, 0), 0);
    posted();
    on_another_thread([&] { object_free(object_of(b)); });
    object_collect();
    object_collect();      // its memory may be another object's from now on
    char help[2048] = "", is_cold = 0;
    jbox_getassist(help, b, 1, 0, &is_cold);
    object_method(from, sym::bang);
    sysqelem_service();
    EXPECT_EQ(posted(), std::vector<std::string> { "the object in this box has freed itself" });
    EXPECT_EQ(patcher->lines().size(), 2u);
    EXPECT_EQ(box_text(b), "t b");
    EXPECT_EQ(check(*patcher), "");
}

}
