// Objects that stand for others by name.
#include <gtest/gtest.h>
#include <kiv/box.h>
#include <kiv/convenience.h>

#include <string>

#include "patcher/box/box.h"
#include "support/support.h"
#include "system/events/main_queue.h"

namespace {

std::string heard;
std::string take_heard() { return std::exchange(heard, {}); }

// Sends what it gets, and its double from the other outlet.
struct Doubler : kiv::Object {
    static Doubler* create() { return kiv::make<Doubler>(); }
    Doubler()
        : twice(outlet_new(this, nullptr))
        , once(outlet_new(this, nullptr))
    {
    }
    void set(int32_t number)
    {
        outlet_int(twice, number * 2);
        outlet_int(once, number);
    }
    t_outlet *twice, *once;
};

struct Ear : kiv::Object {
    static Ear* create(t_symbol* name) { return kiv::make<Ear>(name); }
    explicit Ear(t_symbol* name)
        : name(name)
    {
    }
    void hear(int32_t number) { heard += name->name + std::to_string(number) + ' '; }
    t_symbol* name;
};

class Pvars : public testing::Test {
protected:
    static void SetUpTestSuite()
    {
        start_core();
        kiv::Class<Doubler>("doubler").on<&Doubler::set>("int");
        kiv::Class<Ear>("ear").on<&Ear::hear>("int");
    }
    void SetUp() override
    {
        patcher = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr));
        take_heard();
        posted();
    }
    void TearDown() override { object_free(patcher); }
    t_jbox* make(const char* text) { return static_cast<t_jbox*>(newobject_fromboxtext(text, patcher)); }
    // An ear at each of the two outlets.
    void listen(t_jbox* b)
    {
        for (int i = 0; i < 2; ++i)
            ASSERT_EQ(jpatcher_connectboxes(b, patcher, i, make(i ? "ear b" : "ear a"), 0, -1, 0), 0);
    }
    void send(t_jbox* b, int32_t number)
    {
        t_atom atom { ATOM_LONG, { .l = number } };
        typedmess(object_of(b), sym::int_, 1, &atom);
    }
    std::string say(t_jbox* b, int32_t kind, int32_t index)
    {
        char text[512] = "";
        object_method(object_of(b), sym::assist, b, kind, index, text);
        return text;
    }
    t_jpatcher* patcher;
};

TEST_F(Pvars, FollowTheirName)
{
    auto* stand_in = make("pvar osc 2");
    listen(stand_in);
    send(stand_in, 1);
    EXPECT_EQ(take_heard(), "");
    EXPECT_EQ(say(stand_in, 1, 0), "Messages for Object osc (Disconnected)");

    auto* first = make("doubler");
    jbox_set_varname(first, gensym("osc"));
    send(stand_in, 3);
    EXPECT_EQ(take_heard(), "b6 a3 ");
    send(first, 4);
    EXPECT_EQ(take_heard(), "b8 a4 ");
    EXPECT_EQ(say(stand_in, 2, 1), "Object osc (Connected) output 2 (In Use)");

    jbox_set_varname(first, gensym("other"));
    send(stand_in, 3);
    send(first, 3);
    EXPECT_EQ(take_heard(), "");
    object_method(object_of(stand_in), gensym("setname"), gensym("other"));
    send(stand_in, 5);
    EXPECT_EQ(take_heard(), "b10 a5 ");

    object_free(first);      // and another takes its name
    send(stand_in, 6);
    EXPECT_EQ(say(stand_in, 2, 0), "Object other (Disconnected) output 1 (Not In Use)");
    auto* second = make("doubler");
    jbox_set_varname(second, gensym("other"));
    send(stand_in, 7);
    EXPECT_EQ(take_heard(), "b14 a7 ");
    object_free(stand_in);
    send(second, 8);
    EXPECT_EQ(take_heard(), "");
    EXPECT_EQ(posted(), std::vector<std::string> {});
}

TEST_F(Pvars, FindABoxThatIsMadeWithItsName)
{
    auto* stand_in = make("pvar osc 2");
    listen(stand_in);
    for (auto [kind, expected] : { std::pair("newobj @text doubler", "b6 a3 "), { "number", "a3 " } }) {
        auto* b = static_cast<t_jbox*>(newobject_sprintf(patcher, "@varname osc @kivclass %s", kind));
        send(b, 3);
        EXPECT_EQ(take_heard(), expected) << kind;
        object_free(b);
    }
}

TEST_F(Pvars, NeverRunInCircles)
{
    auto *a = make("pvar b"), *b = make("pvar a"), *own = make("pvar own -1");
    EXPECT_EQ(posted(), std::vector<std::string> { "pvar: bad outlet count argument" });
    EXPECT_EQ(jbox_countoutlets(own), 0);
    jbox_set_varname(own, gensym("own"));
    send(own, 1);
    EXPECT_EQ(posted(), std::vector<std::string> {});
    jbox_set_varname(a, gensym("a"));
    jbox_set_varname(b, gensym("b"));
    send(a, 1);
    sched_servicequeue();
    auto lines = posted();
    ASSERT_FALSE(lines.empty());
    EXPECT_NE(lines[0].find("stack overflow"), std::string::npos);
}

}
