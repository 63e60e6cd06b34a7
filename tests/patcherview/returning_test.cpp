// An instrument that Undo brings back starts again, and all controls, its own and those of others, stand as before.
#include <gtest/gtest.h>
#include <kiv/box.h>
#include <kiv/dsp.h>
#include <kiv/loader.h>
#include <kiv/scheduler.h>

#include <functional>
#include <random>

#include "app/lifecycle/waiting.h"
#include "patcher/box/box.h"
#include "patcher/box/typed_text.h"
#include "patcher/cords/patchline.h"
#include "support/boxes.h"
#include "support/edited_patcher.h"
#include "support/file_tree.h"

namespace {

// It runs or stands, and nothing keeps that: so it is what the last message has made of it.
struct Motor : kiv::Object {
    static Motor* create() { return kiv::make<Motor>(); }
    void run(int32_t value)
    {
        speed = value;
        ++times;
    }
    int32_t speed = 0;
    static inline int times = 0;
};

struct Asker : kiv::Object {
    static Asker* create() { return kiv::make<Asker>(); }
    void ask()
    {
        if (action)
            std::exchange(action, nullptr)();
        outlet_int(out, 12);
    }
    static inline std::function<void()> action;
    t_outlet* out = outlet_new(this, "int");
};

class Returning : public EditedPatcherTest {
protected:
    void SetUp() override
    {
        EditedPatcherTest::SetUp();
        path_setdefault(files.path(""));
        if (!kiv::class_of<Motor>) {
            kiv::Class<Motor>("test.motor").on<&Motor::run>("int");
            kiv::Class<Asker>("test.asker").on<&Asker::ask>("bang");
        }
    }
    void TearDown() override
    {
        path_setdefault(0);
        EditedPatcherTest::TearDown();
    }

    // Each row is a chain of boxes with cords from one to the next. "=12" is a message box.
    void write_instrument(const std::string& name, const std::vector<std::vector<std::string>>& chains)
    {
        std::string boxes, cords;
        int count = 0;
        for (auto& chain : chains)
            for (auto& text : chain) {
                bool is_message = text[0] == '=', is_first = &text == &chain.front();
                auto id = [](int number) { return "\"b" + std::to_string(number) + '"'; };
                boxes += (count ? ", " : "") + std::string(R"({"box": {"kivclass": ")") + (is_message ? "message" : "newobj")
                    + R"(", "id": )" + id(count) + R"(, "text": ")" + text.substr(is_message) + R"("}})";
                if (!is_first)
                    cords += (cords.empty() ? "" : ", ") + std::string(R"({"patchline": {"source": [)") + id(count - 1)
                        + R"(, 0], "destination": [)" + id(count) + ", 0]}}";
                ++count;
            }
        files.write(name + ".kivpat", R"({"patcher": {"boxes": [)" + boxes + R"(], "lines": [)" + cords + "]}}");
    }

    t_jbox* type(const std::string& text) { return static_cast<t_jbox*>(newobject_fromboxtext(text.c_str(), patcher)); }
    void remove(const std::vector<t_jbox*>& boxes)
    {
        std::vector<t_atom> atoms;
        for (auto* b : boxes)
            atoms.push_back(as_atom(static_cast<t_object*>(b)));
        object_method_typed(controller, gensym("removeobjects"), int32_t(atoms.size()), atoms.data(), nullptr);
    }
    void retype(t_jbox* b, const std::string& text)
    {
        auto atoms = atoms_of(static_cast<t_object*>(b), 0, gensym(text.c_str()));
        object_method_typed(controller, gensym("entertext"), int32_t(atoms.size()), atoms.data(), nullptr);
        posted();      // a typing error
    }

    static int32_t value_of(t_jbox* b)
    {
        ReceivedAtoms value([=](int32_t* count, t_atom** atoms) { object_method(b, gensym("getvalueof"), count, atoms); });
        return value.argc ? atom_getlong(value.argv) : -1;
    }
    static t_jbox* find(t_jpatcher* p, const char* name)      // the frontmost of its class, also within others
    {
        for (auto* b : p->boxes()) {
            if (object_classname_compare(object_of(b), gensym(name)))
                return b;
            if (auto* found = is_patcher(b->object) ? find(static_cast<t_jpatcher*>(b->object), name) : nullptr)
                return found;
        }
        return nullptr;
    }
    t_jbox* instrument()
    {
        for (auto* b : patcher->boxes())
            if (is_patcher(b->object))
                return b;
        return nullptr;
    }

    FileTree files;
};

}

// Who is typed is heard, and so is who has said goodbye.
TEST_F(Returning, SpeakUnderNoNameToOthers)
{
    const std::vector<std::string> ways[] {
        { "loadbang", "=12", "send returning.light" },
        { "loadbang", "=; returning.light 12" },
        { "loadbang", "=12", "if $i1 then send returning.light $i1" },
        { "loadbang", "=12", "grab 1 returning.light" },
        { "loadbang", "=send returning.light", "int 12" },
        { "loadbang", "=send returning.light", "pack 12" },
    };
    auto *ear = type("receive returning.light"), *light = box("slider", 10, 10, 20, 100);
    jpatcher_connectboxes(ear, patcher, 0, light, 0, -1, 0);
    for (auto& way : ways)
        for (bool says_goodbye : { false, true }) {
            SCOPED_TRACE(way.back());
            write_instrument("returning.voice", { way, { says_goodbye ? "freebang" : "button" } });
            type("returning.voice");
            EXPECT_EQ(value_of(light), 12);
            for (bool is_mended : { false, true }) {
                ask(light, "71");
                auto* voice = instrument();
                if (is_mended) {
                    retype(voice, "returning.vvoice");
                    retype(voice, "returning.voice");
                } else {
                    remove({ voice });
                    EXPECT_EQ(controller->undo(), 0);
                }
                EXPECT_EQ(value_of(light), says_goodbye ? 12 : 71);
            }
            ask(light, "0");
            ask(find(patcher, "loadbang"), "bang");
            EXPECT_EQ(value_of(light), 12);
            remove({ instrument() });
        }
}

TEST_F(Returning, LeaveAudioAsItIs)
{
    object_free(type("output~"));      // the engine is there from now on
    object_method_parse(sym::dsp->thing, gensym("drivername"), "Null", nullptr);
    auto is_on = [] {
        milf_idle();
        return sys_getdspstate() != 0;
    };
    for (auto& way : { std::vector<std::string> { "loadbang", "=1", "output~" }, { "loadbang", "=1", "input~" },
             { "loadbang", "=; dsp start" } }) {
        write_instrument("returning.amp", { way });
        auto* amp = type("returning.amp");
        EXPECT_TRUE(is_on()) << way.back();
        object_method(sym::dsp->thing, gensym("stop"));
        ASSERT_FALSE(is_on());
        remove({ amp });
        EXPECT_EQ(controller->undo(), 0);
        EXPECT_FALSE(is_on()) << way.back();
        remove({ instrument() });
    }
}

// An inner instrument is made once more with the one around it, which was edited, and a device starts by itself.
TEST_F(Returning, StartOnce)
{
    write_instrument("returning.device", { { "loadbang", "=5", "test.motor" } });
    for (auto* inner : { "returning.device", "ostrin.host returning.device.kivpat" }) {
        write_instrument("returning.voice", { { inner } });
        auto times_of = [](auto start) {
            Motor::times = 0;
            start();
            milf_idle();
            return Motor::times;
        };
        auto* voice = type("returning.voice");
        milf_idle();
        auto* p = static_cast<t_jpatcher*>(voice->object);
        newobject_fromboxtext("int 5", p);
        p->dirty = 1;
        remove({ voice });
        EXPECT_EQ(times_of([&] { controller->undo(); }), 1) << inner;
        remove({ instrument() });
        milf_idle();
        posted();
    }
}

// Neither by its own cords nor by way of those who came back with it. While it asks the user something, all goes on as ever.
TEST_F(Returning, SpeakToOthersAgainWhileAQuestionWaits)
{
    write_instrument("returning.voice",
        { { "loadbang", "test.asker", "slider", "send returning.light" }, { "=5", "outlet" }, { "loadbang", "=12", "outlet" } });
    auto *ear = type("receive returning.light"), *light = box("slider @varname light", 10, 10, 20, 100);
    auto *voice = type("returning.voice"), *direct = type("int"), *by_name = type("pvar light");
    jpatcher_connectboxes(ear, patcher, 0, light, 0, -1, 0);
    jpatcher_connectboxes(voice, patcher, 0, direct, 0, -1, 0);
    jpatcher_connectboxes(voice, patcher, 0, by_name, 0, -1, 0);
    ask(direct, "50");
    ask(light, "71");
    auto count = [&] { return patcher->lines().size(); };
    ASSERT_EQ(count(), 3);
    bool has_asked = false;
    Asker::action = [&] {
        wait_until([&] {
            EXPECT_EQ(count(), 3);
            remove({ direct });
            EXPECT_EQ(count(), 2);
            EXPECT_EQ(controller->undo(), 0);
            EXPECT_EQ(count(), 3);
            EXPECT_EQ(ask(find(patcher, "int"), "bang"), "[0] 50");
            EXPECT_EQ(value_of(light), 71);
            ask(find(patcher, "slider"), "30");
            return has_asked = true;
        });
    };
    remove({ voice, by_name });
    EXPECT_EQ(count(), 1);
    EXPECT_EQ(controller->undo(), 0);
    EXPECT_TRUE(has_asked);
    EXPECT_EQ(count(), 3);
    EXPECT_EQ(ask(find(patcher, "int"), "bang"), "[0] 50");
}

// Three instruments and the song speak to each other at random, and each switch has a motor behind it.
TEST_F(Returning, StandAsBeforeWithAllAroundThem)
{
    constexpr int voices = 3;
    const char* switches[] { "toggle", "slider", "number", "flonum", "umenu @items a b c d", "tab @tabs a b c d",
        "textbutton @mode 1" };
    std::mt19937 random;
    auto below = [&](size_t limit) { return int(random() % limit); };
    auto name = [&] { return "returning.bus" + std::to_string(below(3)); };
    auto any_switch = [&] { return std::string(switches[below(std::size(switches))]); };
    auto any_way = [&] {
        auto number = std::to_string(below(4));
        switch (below(3)) {
        case 0: return std::vector<std::string> { "loadbang", "=" + number, "send " + name() };
        case 1: return std::vector<std::string> { "loadbang", "=; " + name() + ' ' + number };
        default: return std::vector<std::string> { "receive " + name(), any_switch(), "=nothing" };
        }
    };
    std::vector<t_jbox*> controls;
    std::function<void(t_jpatcher*)> find_controls = [&](t_jpatcher* p) {
        for (auto* b : p->boxes())
            if (is_patcher(b->object))
                find_controls(static_cast<t_jpatcher*>(b->object));
            else if (object_of(b) == b && zgetfn(b, gensym("getvalueof")))
                controls.push_back(b);
    };
    // The value of each, and what the motor behind it does. In an instrument it has one when the start tells it something.
    auto state = [&] {
        controls.clear();
        find_controls(patcher);
        std::string text;
        for (auto* b : controls) {
            text += std::string(object_classname(b)->name) + ' ' + std::to_string(value_of(b));
            for (auto* l : b->place->cords)
                if (auto* x = object_of(as_box(l->box2)); object_classname_compare(x, gensym("test.motor")))
                    text += " runs " + std::to_string(static_cast<Motor*>(x)->speed);
            text += "; ";
        }
        return text;
    };
    for (unsigned seed = 0; seed < 40 && !HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        random.seed(seed);
        for (int i = 0; i < voices; ++i) {
            std::vector<std::vector<std::string>> chains { { "loadbang", "=" + std::to_string(below(4)), any_switch(),
                "test.motor" } };
            for (int count = below(6); count > 0; --count)
                chains.push_back(any_way());
            write_instrument("returning.voice" + std::to_string(i), chains);
            type("returning.voice" + std::to_string(i));
        }
        for (int i = 0; i < 3; ++i) {
            auto *ear = type("receive returning.bus" + std::to_string(i)), *control = type(any_switch()),
                 *motor = type("test.motor");
            jpatcher_connectboxes(ear, patcher, 0, control, 0, -1, 0);
            jpatcher_connectboxes(control, patcher, 0, motor, 0, -1, 0);
        }
        state();
        for (auto* b : controls)
            ask(b, std::to_string(below(4)));
        for (int step = 0; step < 10; ++step) {
            auto before = state();
            std::vector<t_jbox*> some;
            for (auto* b : patcher->boxes())
                if (is_patcher(b->object) && below(2))
                    some.push_back(b);
            if (some.empty())
                continue;
            if (below(3) == 0) {
                auto text = std::string(typed_text(some[0]));
                retype(some[0], "x" + text);
                retype(some[0], text);
            } else {
                remove(some);
                controller->undo();
                if (below(2)) {
                    controller->redo();
                    controller->undo();
                }
            }
            EXPECT_EQ(state(), before);
        }
        remove(patcher->boxes());
    }
}
