// The boxes with a value of their own, driven by messages, the mouse and keys.
#include <gtest/gtest.h>
#include <kiv/convenience.h>
#include <kiv/screen.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <thread>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/plugins/plugin.h"
#include "core/text/atom_text.h"
#include "patcher/model/patcher.h"
#include "support/boxes.h"
#include "support/parameters.h"
#include "support/support.h"
#include "system/events/event_context.h"

namespace {

// Writes down the notifications of the box that it is attached to.
struct Listener : kiv::Object {
    void notify(t_symbol*, t_symbol* message, void* sender, void* data)
    {
        if (message == sym::searchtext)
            heard += std::string("search \"") + static_cast<t_symbol*>(data)->name + "\"; ";
        else if (message == sym::attr_modified
            && object_method(data, gensym("getname")) == reinterpret_cast<t_word>(sym::activetab))
            heard += "tab " + std::to_string(object_attr_getlong(sender, sym::activetab)) + ' '
                + object_attr_getsym(sender, gensym("activetabname"))->name + "; ";
        else if (message == gensym("mousedown") || message == sym::mouseup)
            heard += std::string(message->name) + "; ";
    }
    std::string take() { return std::exchange(heard, {}); }
    std::string heard;
};

class EverydayBoxes : public testing::Test {
protected:
    EverydayBoxes()
    {
        start_core();
        if (!kiv::class_of<Listener>)
            kiv::Class<Listener>("everyday.listener", sym::nobox).raw<&Listener::notify>("notify");
        listener = kiv::make<Listener>();
        patcher = static_cast<t_object*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr));
    }
    ~EverydayBoxes()
    {
        object_free(listener);
        object_free(patcher);
        EXPECT_EQ(posted(), std::vector<std::string> {});
    }

    static void load(const std::string& name)
    {
        if (class_findbyname(sym::box, gensym(name.c_str())))
            return;
        auto plugin = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "plugins" / (name + ".kve");
        EXPECT_TRUE(load_plugin(plugin.c_str(), gensym(name.c_str())));
    }
    // Makes a box from a text such as "slider @range 0 10".
    t_object* make(const std::string& text)
    {
        load(text.substr(0, text.find(' ')));
        return static_cast<t_object*>(newobject_sprintf(patcher, "%s", ("@kivclass " + text).c_str()));
    }
    static void touch(t_object* x, const char* message, double x_place, double y_place, int32_t modifiers = 0)
    {
        object_method(x, gensym(message), nullptr, t_pt { x_place, y_place }, modifiers);
    }
    static std::string value_of(t_object* x)
    {
        int32_t argc = 0;
        t_atom* argv = nullptr;
        EXPECT_EQ(object_getvalueof(x, &argc, &argv), 0);
        auto text = atoms_text({ argv, size_t(argc) });
        sysmem_freeptr(argv);
        return text;
    }

    t_object* make_heard(const std::string& text)
    {
        auto* x = make(text);
        object_attach_byptr_register(listener, x, sym::box);
        return x;
    }

    t_object* patcher;
    Listener* listener;
};

TEST_F(EverydayBoxes, KeepTheirValueAndSendIt)
{
    constexpr struct {
        const char *box, *messages, *heard, *value;
    } cases[] = {
        { "number", "16777217; set 2147483647; bang; 3.9", "[0] 16777217; [0] 2147483647; [0] 3", "3" },
        { "flonum", "5; set 0.1; bang", "[0] 5.; [0] 0.10000000149011612", "0.1" },
        { "toggle", "5; bang; set 1; bang; 0.5; -1", "[0] 1; [0] 0; [0] 0; [0] 0; [0] 1", "1" },
        { "slider", "64; 200; -3; set 9; bang", "[0] 64; [0] 127; [0] 0; [0] 9", "9" },
        { "slider @range 10 -10", "11; -50; 2.9", "[0] 10; [0] -10; [0] 2", "2" },
        { "umenu @items sine \"square wave\" 440 2.5", "1; 2; 99; symbol square wave; symbol 440; symbol none; set 1",
            "[1] square wave; [0] 1; [1] 440; [0] 2; [1] 2.5; [0] 3; [1] square wave; [0] 1; [1] 440; [0] 2", "1" },
        { "umenu @items a b c", "2; items d e; bang; items; bang; items f g; 1", "[1] c; [0] 2; [1] e; [0] 1; [1] g; [0] 1",
            "1" },
        { "tab @tabs one 2", "1; bang; symbol one; set 1; bang", "[1] 2; [0] 1; [1] 2; [0] 1; [1] one; [0] 0; [1] 2; [0] 1",
            "1" },
        { "textbutton", "bang; 7; set 1; 0", "[0] bang; [0] bang; [0] bang", "0" },
        { "textbutton @mode 1", "bang; 7; set 0; bang; 0", "[0] 1; [0] 1; [0] 1; [0] 0", "0" },
    };
    for (auto& c : cases) {
        Box box(make(c.box));
        ASSERT_TRUE(box.x) << c.box;
        EXPECT_EQ(c.heard, box.send(c.messages)) << c.box << " <- " << c.messages;
        EXPECT_EQ(value_of(box.x), c.value) << c.box;
        t_atom one = as_atom(1);
        EXPECT_EQ(object_setvalueof(box.x, 1, &one), 0);
        EXPECT_NE(box.heard(), "") << c.box;
    }
}

TEST_F(EverydayBoxes, FollowTheMouse)
{
    Box toggle(make("toggle"));
    touch(toggle.x, "mousedown", 5, 5);
    touch(toggle.x, "mousedown", 5, 5);
    EXPECT_EQ(toggle.heard(), "[0] 1; [0] 0");

    // The thumb's middle goes from 5 to 105, and a tenth as fast with the Shift key.
    Box slider(make("slider @range 0 100 @patching_rect 0 0 110 20"));
    touch(slider.x, "mousedown", 45, 3);
    touch(slider.x, "mousedrag", 45.2, 3);
    touch(slider.x, "mousedrag", 300, 3);
    touch(slider.x, "mouseup", 300, 3);
    touch(slider.x, "mousedown", 55, 3);
    touch(slider.x, "mousedrag", 85, 3, MODIFIER_SHIFT);
    EXPECT_EQ(slider.heard(), "[0] 40; [0] 100; [0] 50; [0] 53");
    Box upright(make("slider @range 0 100 @patching_rect 0 0 20 110"));
    touch(upright.x, "mousedown", 3, 5);
    touch(upright.x, "mousedrag", 3, 95);
    EXPECT_EQ(upright.heard(), "[0] 100; [0] 10");

    Box button(make_heard("textbutton @patching_rect 0 0 100 20"));
    touch(button.x, "mousedown", 5, 5);
    EXPECT_EQ(button.heard(), "");
    touch(button.x, "mouseup", 5, 5);
    EXPECT_EQ(button.heard(), "[0] bang");
    touch(button.x, "mousedown", 5, 5);
    touch(button.x, "mousedrag", 5, 50);
    touch(button.x, "mouseup", 5, 50);
    EXPECT_EQ(button.heard(), "");
    EXPECT_EQ(listener->take(), "mousedown; mouseup; mousedown; mouseup; ");
}

constexpr auto longest_slip = std::chrono::milliseconds(300);

// "<" is the Backspace key, "\x10" a function key, "!" a drag, "~" a click that slips, and "_" a press that goes as far and lasts longer. What
// a box leaves to others stands in the last column.
TEST_F(EverydayBoxes, TakeTheNumberThatIsTypedAndNoOtherKeys)
{
    constexpr struct {
        const char *box, *typed, *heard, *passed_on;
    } cases[] = {
        { "number", "64.0\r", "[0] 64", "" },
        { "number", "1e2\r", "[0] 100", "" },
        { "number", "-9999999999\r", "[0] -2147483648", "" },
        { "number", " b12 3\r", "", " b" },
        { "number", "1\x10\x32\r", "[0] 12", "\x10" },
        { "number", "12abc\r7\x1b\r-\r5<\r", "", "\r" },
        { "flonum", "1,25\r,5\t+2.\r", "[0] 1.25; [0] 0.5; [0] 2.", "" },
        { "flonum", "1.2.3\r1,5 s\r", "", "" },
        { "flonum", "3! b7\r", "[0] -10.", " b7\r" },
        { "flonum", "!7~2\r", "[0] -10.; [0] -13.; [0] 2.", "7" },
        { "number", "~70\r", "[0] -3; [0] 70", "" },
        { "number", "7~0\r", "[0] 70", "" },
        { "number", "_7\r", "[0] -3", "7\r" },
    };
    for (auto& c : cases) {
        Box box(make(c.box));
        std::string passed_on;
        touch(box.x, "mousedown", 20, 5);
        for (const char* key = c.typed; *key; ++key) {
            int32_t character = *key == '<' ? 8 : *key;
            if (*key == '~' || *key == '_') {
                touch(box.x, "mousedown", 20, 5);
                touch(box.x, "mousedragdelta", 0, 3);
                std::this_thread::sleep_for(*key == '_' ? longest_slip : std::chrono::milliseconds(0));
                touch(box.x, "mouseup", 20, 5);
            } else if (*key == '!') {
                touch(box.x, "mousedragdelta", 0, 10);
            } else if (!object_method(box.x, sym::key, nullptr, 0, 0, character)) {
                passed_on += *key;
            }
        }
        EXPECT_EQ(box.heard(), c.heard) << c.box << ' ' << c.typed;
        EXPECT_EQ(passed_on, c.passed_on) << c.box << ' ' << c.typed;
    }
}

TEST_F(EverydayBoxes, AClickThatSlipsOpensTheTextOfAnAttributeBox)
{
    auto *tab = make("tab"), *typed = make("attrui @attr rounded");
    jpatcher_connectboxes(
        reinterpret_cast<t_jbox*>(typed), reinterpret_cast<t_jpatcher*>(patcher), 0, reinterpret_cast<t_jbox*>(tab), 0, -1, 0);
    constexpr std::chrono::milliseconds at_once {};
    for (auto [ways, lasts, dragged, entered] : { std::tuple(std::vector { -2, -1 }, at_once, 5.0, 7.0),
             { { -4, -6 }, at_once, 5.1, 5.1 }, { { -9, 8 }, at_once, 5.01, 5.01 }, { { -2, -1 }, longest_slip, 5.03, 5.03 } }) {
        object_attr_setfloat(tab, gensym("rounded"), 5);
        touch(typed, "mousedown", 200, 5);
        for (int way : ways)
            touch(typed, "mousedragdelta", 0, way);
        std::this_thread::sleep_for(lasts);
        touch(typed, "mouseup", 200, 5);
        EXPECT_FLOAT_EQ(object_attr_getfloat(tab, gensym("rounded")), dragged);
        for (char key : { '7', '\r' })
            EXPECT_EQ(object_method(typed, sym::key, nullptr, 0, 0, int32_t(key)) != 0, entered == 7);
        EXPECT_FLOAT_EQ(object_attr_getfloat(tab, gensym("rounded")), entered);
    }
}

// So the question on closing names it. A help patcher is there to be tried.
TEST_F(EverydayBoxes, AnAttributeThatSomebodyTypesIsAChangeOfTheDocument)
{
    auto* number = make("number");
    for (std::string name : { "patching_rect", "annotation" })
        for (char is_help : { 0, 1 }) {
            auto* typed = make("attrui @attr " + name);
            jpatcher_connectboxes(reinterpret_cast<t_jbox*>(typed), reinterpret_cast<t_jpatcher*>(patcher), 0,
                reinterpret_cast<t_jbox*>(number), 0, -1, 0);
            object_attr_setchar(patcher, sym::ishelpfile, is_help);
            object_attr_setlong(patcher, sym::dirty, 0);
            touch(typed, "mousedown", 200, 5);
            for (char key : { '7', '\r' })
                object_method(typed, sym::key, nullptr, 0, 0, int32_t(key));
            EXPECT_EQ(attribute_text(number, name).front(), '7') << name;
            EXPECT_EQ(object_attr_getlong(patcher, sym::dirty), !is_help) << name;
            object_free(typed);
        }
}

TEST_F(EverydayBoxes, ChangeTabsAndAskForTheMenuBehindTheChosenOne)
{
    Box tabs(make_heard("tab @tabs Basic \"All of them\" @patching_rect 0 0 200 20"));
    tabs.send("0; symbol All of them");      // even the first choice is notified
    EXPECT_EQ(listener->take(), "tab 0 Basic; tab 1 All of them; ");

    std::string asked;
    auto ask = +[](t_object*, t_symbol* name, double x, void* data) {
        *static_cast<std::string*>(data) += (name ? name->name : "another") + (' ' + std::to_string(int(x))) + "; ";
    };
    object_method(tabs.x, gensym("setdragcallback"), ask, &asked);
    auto click = [&](double x) {
        touch(tabs.x, "mousedown", x, 5);
        touch(tabs.x, "mouseup", x, 5);
    };
    click(150);
    click(50);
    EXPECT_EQ(asked, "All of them 100; another 0; ");
    EXPECT_EQ(listener->take(), "tab 0 Basic; ");
    touch(tabs.x, "mousedown", 150, 5);
    touch(tabs.x, "mouseup", 50, 5);
    EXPECT_EQ(listener->take(), "");
}

TEST_F(EverydayBoxes, SearchForWhatIsTyped)
{
    auto type = [](t_object* x, std::initializer_list<const char*> texts) {
        for (auto* text : texts)
            object_method(x, sym::settext, text);
    };
    auto is_swallowed = [](t_object* x, int32_t key) {
        int32_t modifiers = 0, character = 0;
        return int32_t(object_method(x, gensym("keyfilter"), nullptr, &key, &modifiers, &character)) == 0;
    };
    auto* eager = make_heard("searchentry");
    type(eager, { "a", "aé", "aé" });
    EXPECT_FALSE(is_swallowed(eager, 'c'));
    EXPECT_TRUE(is_swallowed(eager, KEY_RETURN));
    EXPECT_TRUE(is_swallowed(eager, KEY_ESCAPE));
    EXPECT_EQ(listener->take(), "search \"a\"; search \"aé\"; search \"\"; ");
    EXPECT_FALSE(is_swallowed(eager, KEY_ESCAPE));      // the window may have it

    auto* patient = make_heard("searchentry @output_on_keypress 0 @repetitious 1");
    type(patient, { "a", "ab" });
    for (int i = 0; i < 2; ++i)
        is_swallowed(patient, KEY_RETURN);
    object_method_typed(patient, sym::safeclear, 0, nullptr, nullptr);
    EXPECT_EQ(listener->take(), "search \"ab\"; search \"ab\"; ");
    is_swallowed(patient, KEY_RETURN);
    EXPECT_EQ(listener->take(), "search \"\"; ");
}

// What plays may ask a coll for its notes, while the main thread reads and changes the same ones.
TEST_F(EverydayBoxes, CollAnswersWithinTheMessageOnAnyThread)
{
    load("coll");
    Box coll("coll everyday.notes"), dict("dict");
    std::atomic<int> wrong = 0, rounds = 0;
    std::thread clock([&] {
        EventContext context(EVENTCONTEXT_SCHEDULER, nullptr);
        auto tell = [&](t_symbol* selector, std::vector<int32_t> numbers) {
            std::vector<t_atom> atoms;
            for (auto number : numbers)
                atoms.push_back(as_atom(number));
            object_method_typed(coll.x, selector, int32_t(atoms.size()), atoms.data(), nullptr);
        };
        for (int32_t i = 0; i < 3000; ++i, ++rounds) {
            tell(sym::list, { i % 8, i, i });
            tell(sym::int_, { i % 8 });
            auto pair = std::to_string(i);
            wrong += coll.heard() != "[0] list " + pair + ' ' + pair;
            if (i % 100 == 99)
                tell(sym::clear, {});
        }
    });
    while (rounds < 3000)
        object_method_typed(
            dict.x, gensym("pull_from_coll"), 1, std::vector { as_atom(gensym("everyday.notes")) }.data(), nullptr);
    clock.join();
    EXPECT_EQ(wrong, 0);
}

}
