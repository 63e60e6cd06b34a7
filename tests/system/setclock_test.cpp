// The box "setclock".
#include <gtest/gtest.h>
#include <kiv/setclock.h>

#include <cmath>
#include <string>

#include "support/boxes.h"
#include "support/support.h"
#include "system/scheduler/scheduler.h"

namespace {

std::string fired;

// A clock that writes its name and the time of the setclock it waits for.
struct Client {
    explicit Client(const char* name, t_object* setclock)
        : name(name)
        , setclock(setclock)
    {
    }
    ~Client() { object_free(clock); }
    void wait(double delay) { setclock_fdelay(setclock, clock, delay); }
    static void fire(void* x)
    {
        auto* client = static_cast<Client*>(x);
        fired += client->name + std::to_string(setclock_gettime(client->setclock)) + ' ';
        if (client->again-- > 0)
            client->wait(0);
    }
    std::string name;
    t_object* setclock;
    int again = 0;
    t_clock* clock = clock_new(this, fire);
};

std::string take() { return std::exchange(fired, {}); }

}

TEST(Setclock, CallsClocksInTheirOrder)
{
    start_core();
    fired.clear();
    Box box("setclock time");
    Client a("a", box.x), b("b", box.x), c("c", box.x), late("late", box.x);
    late.wait(1001);
    b.wait(500);
    c.wait(500);
    a.wait(1000);
    EXPECT_EQ("[0] 1000.", box.send("1000; bang"));
    EXPECT_EQ("b500 c500 a1000 ", take());
    setclock_unset(box.x, late.clock);
    EXPECT_EQ("[0] 20.", box.send("set 20; bang"));
    EXPECT_EQ("", take());
    a.again = 100000;      // as many as one pass stands
    a.wait(0);
    box.send("21");
    EXPECT_GT(a.again, 80000);
    EXPECT_GT(100000, a.again);
}

TEST(Setclock, RunsByItself)
{
    start_core();
    fired.clear();
    Box add("setclock added add"), mul("setclock slower mul 2"), interp("setclock smooth interp"), pass("setclock driver");
    EXPECT_EQ("[0] 20.", add.send("10; 10; bang"));

    scheduler_run(main_scheduler, clock_gettime() + 1);
    double start = setclock_fgettime(mul.x), before = clock_gettime();
    for (int i = 0; i < 20; ++i)
        scheduler_run(main_scheduler, before + 5 * i + 5);
    EXPECT_NEAR(start + 50, setclock_fgettime(mul.x), 3);

    // Steps of 100 in 50 ms: twice as fast, and never further than the next step.
    double now = clock_gettime();
    interp.send("100");
    for (int i = 1; i <= 10; ++i)
        scheduler_run(main_scheduler, now + 5 * i);
    interp.send("100");
    for (int i = 1; i <= 5; ++i)
        scheduler_run(main_scheduler, now + 50 + 5 * i);
    double middle = std::stod(interp.send("bang").substr(4));
    EXPECT_GT(middle, 130);
    EXPECT_LT(middle, 170);
    for (int i = 1; i <= 50; ++i)
        scheduler_run(main_scheduler, now + 75 + 5 * i);
    EXPECT_EQ("[0] 199.", interp.send("bang"));

    // Driven by another one, it stands while that does.
    start = setclock_fgettime(mul.x);
    mul.send("clock driver");
    scheduler_run(main_scheduler, clock_gettime() + 100);
    EXPECT_EQ(start, setclock_fgettime(mul.x));
    pass.send("0; 5; 10");
    EXPECT_EQ(start + 7.5, setclock_fgettime(mul.x));
}

TEST(Setclock, PassesNoTimeWhileItsSpeedIsSet)
{
    start_core();
    Box steady("setclock steady mul"), touched("setclock touched mul");
    double now = std::floor(clock_gettime()) + 10000;
    auto pass = [&](int milliseconds) {
        for (; milliseconds > 0; --milliseconds)
            sched_tick(++now);
    };
    pass(10);
    double begin = setclock_fgettime(steady.x), ahead = setclock_fgettime(touched.x) - begin;
    for (int i = 0; i < 1000; ++i) {
        touched.send("1.; [1] 5.; set 0.");
        pass(7);
    }
    EXPECT_NEAR(setclock_fgettime(steady.x), begin + 7000, 5);
    EXPECT_NEAR(setclock_fgettime(touched.x), begin + ahead + 7000, 5);

    double last = setclock_fgettime(touched.x), expected = 0;
    for (int i = 0; i < 1000; ++i) {      // it slows down, ever more
        double divisor = 1 + i / 1000.;
        touched.send(std::to_string(divisor));
        pass(7);
        expected += 7 / divisor;
    }
    EXPECT_NEAR(setclock_fgettime(touched.x) - last, expected, 10);
}

TEST(Setclock, HandsItsNameOn)
{
    start_core();
    fired.clear();
    auto first = std::make_unique<Box>("setclock shared add");
    Box second("setclock shared pass"), third("setclock shared"), led("setclock led mul");
    led.send("clock shared");
    Client client("c", second.x);
    client.wait(5);
    second.send("5");
    EXPECT_EQ("c5 ", take());
    client.wait(5);
    first = nullptr;
    EXPECT_EQ("[0] 7.", second.send("7; bang"));
    EXPECT_EQ(second.x == gensym("shared")->thing, third.x != gensym("shared")->thing);
    EXPECT_EQ("", take());      // who waited for the first is forgotten
    led.send("set 1");
}

TEST(Setclock, SaysWhatIsWrong)
{
    start_core();
    fired.clear();
    Box holder("int");
    gensym("taken")->thing = holder.x;
    EXPECT_FALSE(Box("setclock").x);
    Box unattached("setclock taken"), strange("setclock strange backwards"), good("setclock good");
    good.send("clock taken; clock nobody");
    unattached.send("5; bang; set 3; clock good");
    gensym("taken")->thing = nullptr;
    EXPECT_EQ((std::vector<std::string> { "setclock: bad arguments", "taken in use", "setclock: no mode backwards",
                  "taken not a setclock", "nobody not a setclock" }),
        posted());
}
