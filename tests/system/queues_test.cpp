// Work for the main thread: queue elements, deferred calls, redraws, and the service that runs them.
#include <gtest/gtest.h>
#include <kiv/box.h>
#include <kiv/eventcontext.h>
#include <kiv/linklist.h>
#include <kiv/queue.h>
#include <kiv/scheduler.h>

#include <array>
#include <functional>
#include <string>
#include <thread>

#include "core/atoms/known_symbols.h"
#include "core/base/thread_state.h"
#include "core/hooks.h"
#include "support/support.h"
#include "system/desktop/input_state.h"
#include "system/events/later.h"
#include "system/events/main_queue.h"
#include "system/scheduler/scheduler.h"
#include "system/scheduler/systimer.h"

namespace {

std::string heard;

class Queued : public kiv::Object {
public:
    static Queued* create() { return kiv::make<Queued>(); }
    explicit Queued(const char* name = "")
        : name(name)
    {
    }
    void run()
    {
        heard += name + " ";
        if (action)
            action();
    }
    static void called(void* x, t_symbol* s, int32_t argc, t_atom* argv)
    {
        heard += (x ? static_cast<Queued*>(x)->name : "nobody") + "." + s->name + std::to_string(argc ? argv->l : 0) + " ";
    }
    std::string name;
    std::function<void()> action;
    kiv::QueueElement element { this, kiv::method<&Queued::run> };
};

class Queues : public testing::Test {
protected:
    Queues()
    {
        start_core();
        if (!kiv::class_of<Queued>)
            kiv::Class<Queued>("test.queued");
        s = gensym("s");
        take();
        posted();
    }
    static std::string take()
    {
        heard.clear();
        sched_servicequeue();
        return heard;
    }
    t_symbol* s;
    t_atom one { ATOM_LONG, { .l = 1 } };
};

TEST_F(Queues, CallEachElementOnce)
{
    auto *a = kiv::make<Queued>("a"), *b = kiv::make<Queued>("b");
    auto* c = qelem_new(kiv::make<Queued>("c"), kiv::method<&Queued::run>);
    for (int i = 0; i < 3; ++i) {
        a->element.set();
        b->element.set();
        qelem_set(c);
    }
    qelem_front(c);
    EXPECT_EQ("c a b ", take());
    EXPECT_EQ("", take());

    qelem_set(c);
    a->element.set();
    qelem_free(c);      // was the first
    b->element.set();
    b->element.unset();      // the last
    b->element.set();
    a->action = [&] { a->element.set(); };
    EXPECT_EQ("a b ", take());
    a->action = {};
    EXPECT_EQ("a ", take());
}

TEST_F(Queues, CallAllThatWaitInAPass)
{
    std::vector<Queued*> all;
    for (int i = 0; i < 15; ++i)
        all.push_back(kiv::make<Queued>(std::to_string(i).c_str()));
    auto set_all = [&] {
        for (auto* x : all)
            x->element.set();
    };
    set_all();
    EXPECT_FALSE(sched_idledequeue());
    all[14]->action = [&] { all[14]->element.set(); };
    EXPECT_EQ("0 1 2 3 4 5 6 7 8 9 10 11 12 13 14 ", take());
    EXPECT_TRUE(sched_idledequeue());
    all[14]->action = {};
    EXPECT_EQ("14 ", take());

    set_all();
    all[3]->action = [] { systhread_sleep(20); };      // then windows need not stand still for more than ten
    EXPECT_EQ("0 1 2 3 4 5 6 7 8 9 ", take());

    int32_t usual;
    sched_setqueuethrottle(3, &usual);
    EXPECT_EQ("10 11 12 ", take());
    sched_setqueuethrottle(usual, &usual);
    EXPECT_EQ("13 14 ", take());
}

TEST_F(Queues, ForgetWhatBelongsToAFreedObject)
{
    auto *x = kiv::make<Queued>("x"), *y = kiv::make<Queued>("y"), *z = kiv::make<Queued>("z");
    t_qelem* left_alone = qelem_new(y, kiv::method<&Queued::run>);
    for (int i = 0; i < 3; ++i) {
        defer_low(x, Queued::called, s, 1, &one);
        defer_low(y, Queued::called, s, 1, &one);
    }
    y->element.set();
    qelem_set(left_alone);
    defer_low(y, Queued::called, sym::idlepriority, 0, nullptr);
    defer_sys_low(y, Queued::called, s, 0, nullptr);
    z->element.set();
    x->action = [&] { object_free(z); };
    x->element.set();
    object_free(y);
    y->element.set();
    defer_low(y, Queued::called, s, 1, &one);
    EXPECT_EQ("x.s1 x.s1 x.s1 z x ", take());
    qelem_free(left_alone);

    x->action = [&] {
        object_free(y);
        x->element.set();
        object_free(x);
        x->element.set();
    };
    x->element.set();
    posted();
    EXPECT_EQ("x ", take());
    EXPECT_EQ("", take());
}

TEST_F(Queues, TakeCallsInEveryOrder)
{
    auto* x = kiv::make<Queued>("x");
    t_atom atoms[] { one };
    EXPECT_FALSE(defer(x, Queued::called, gensym("now"), 1, atoms));
    EXPECT_EQ("x.now1 ", heard);
    auto name = gensym("low");
    defer_low(x, Queued::called, name, 1, atoms);
    defer_front(nullptr, Queued::called, gensym("front"), 1, atoms);
    std::thread([&] { EXPECT_TRUE(defer(x, Queued::called, gensym("thread"), 1, atoms)); }).join();
    atoms[0].l = 2;
    EXPECT_EQ("nobody.front1 x.low1 x.thread1 ", take());
}

TEST_F(Queues, CallMethodsLaterWithTheirValues)
{
    constexpr auto note = [](Queued* x, int32_t count, double size, t_pt place) {
        heard += x->name + std::to_string(count + int32_t(size * 10) + int32_t(place.y)) + " ";
    };
    auto *x = kiv::make<Queued>("x"), *freed = kiv::make<Queued>("freed");
    std::thread([&] { later<note>(x, 100, 2.5, t_pt { 0, 3 }); }).join();
    later<&Queued::run>(freed);
    later<&Queued::run>(x);
    later<[] { heard += "nobody "; }>();
    EXPECT_EQ(heard, "");
    object_free(freed);
    EXPECT_EQ("x128 x nobody ", take());
}

TEST_F(Queues, LoseNothingThatThreadsDefer)
{
    constexpr int32_t threads = 8, calls = 5000;
    static std::array<int32_t, threads> next;
    static bool is_in_order;
    next = {};
    is_in_order = true;
    auto* x = kiv::make<Queued>("x");
    auto count = [](void*, t_symbol*, int32_t, t_atom* argv) { is_in_order &= next[argv[0].l]++ == argv[1].l; };
    std::vector<std::thread> all;
    for (int32_t i = 0; i < threads; ++i)
        all.emplace_back([=] {
            for (int32_t k = 0; k < calls; ++k) {
                t_atom atoms[] { { ATOM_LONG, { .l = i } }, { ATOM_LONG, { .l = k } } };
                defer_low(x, count, nullptr, 2, atoms);
                x->element.set();
            }
        });
    auto is_done = [&] { return std::all_of(next.begin(), next.end(), [](int32_t n) { return n == calls; }); };
    while (!is_done())
        sched_servicequeue();
    for (auto& thread : all)
        thread.join();
    EXPECT_TRUE(is_in_order);
    take();
}

TEST_F(Queues, RedrawThirtyTimesASecond)
{
    auto* x = kiv::make<Queued>("x");
    auto draw = [](void* x, void* element) {
        static_cast<Queued*>(x)->run();
        object_method(element, gensym("set"));      // goes on in the next pass
    };
    auto* element = object_new(sym::nobox, gensym("sysqelem"), x, +draw);
    redraw_interval = -1;
    object_method(element, gensym("set"));
    object_method(element, gensym("set"));
    defer_sys_low(x, Queued::called, s, 1, &one);
    heard.clear();
    sysqelem_service();
    EXPECT_EQ("x x.s1 ", heard);
    redraw_interval = 1e9;
    sysqelem_service();
    EXPECT_EQ("x x.s1 ", heard);
    redraw_interval = -1;
    sysqelem_service();
    EXPECT_EQ("x x.s1 x ", heard);
    object_free(x);
    sysqelem_service();
    EXPECT_EQ("x x.s1 x ", heard);
    object_free(element);
    redraw_interval = 33.333333;
}

// ---- the event service -----------------------------------------------------------------------------------------------------

TEST_F(Queues, AreServedWithTheClocks)
{
    auto *x = kiv::make<Queued>("x"), *y = kiv::make<Queued>("y");
    double now = clock_gettime() + 1000;
    systimer_settime(now);
    milf_idle();
    auto* c = clock_new(x, kiv::method<&Queued::run>);
    auto* second = clock_new_withscheduler(y, kiv::method<&Queued::run>, second_scheduler());
    clock_delay(c, 5);
    clock_delay(second, 5);
    x->action = [] { milf_idle(); };      // does nothing
    x->element.set();
    heard.clear();
    milf_idle();
    EXPECT_EQ("x ", heard);
    systimer_settime(now + 5);
    milf_idle();
    milf_idle();
    EXPECT_EQ("x x y ", heard);

    clock_delay(c, 5);      // the clocks wait until the time comes again, the rest goes on
    systimer_settime(0);
    x->element.set();
    heard.clear();
    milf_idle();
    milf_idle();
    EXPECT_EQ("x ", heard);
    systimer_settime(now + 10);
    milf_idle();
    milf_idle();
    EXPECT_EQ("x x ", heard);
    std::thread(milf_idle).join();
}

TEST_F(Queues, StopTheSchedulerWhenTheUserAsks)
{
    static std::string shown;
    auto alert = std::exchange(hooks.alert, [](const char* text) { shown += is_scheduler_stopped ? text : "too early"; });
    auto* x = kiv::make<Queued>("x");
    auto* c = clock_new(x, kiv::method<&Queued::run>);
    clock_delay(c, 0);
    input_hooks.state = [] { return InputState { .ctrl = true, .period = true }; };
    sched_suspend();
    take();
    EXPECT_FALSE(is_scheduler_stopped);
    sched_resume();
    take();
    take();
    EXPECT_TRUE(is_scheduler_stopped);
    EXPECT_EQ("Choose Resume to restart the scheduler.", shown);
    is_scheduler_stopped = false;
    heard.clear();
    sched_tick(clock_gettime());
    EXPECT_EQ("", heard);
    input_hooks = {};
    hooks.alert = alert;
}

// ---- event contexts --------------------------------------------------------------------------------------------------------

TEST_F(Queues, TellWhatTheyRunFor)
{
    static t_eventcontext seen;
    static auto look = [] { seen = eventcontext_get() ? *eventcontext_get() : t_eventcontext { -1 }; };
    auto* x = kiv::make<Queued>("x");
    x->action = look;
    x->element.set();
    take();
    EXPECT_EQ(EVENTCONTEXT_QUEUE, seen.kind);
    EXPECT_EQ(x, seen.object);
    defer_low(
        x, [](void*, t_symbol*, int32_t, t_atom*) { look(); }, s, 0, nullptr);
    take();
    EXPECT_EQ(x, seen.object);
    auto* c = clock_new(x, kiv::method<&Queued::run>);
    clock_delay(c, 0);
    sched_tick(clock_gettime());
    EXPECT_EQ(EVENTCONTEXT_SCHEDULER, seen.kind);

    static t_atom received[6];
    auto* reporter = static_cast<t_object*>(object_new_typed(sym::box, gensym("eventreporter"), 0, nullptr));
    struct Hearer : kiv::Object {
        void hear(t_symbol*, kiv::Atoms atoms) { std::ranges::copy(atoms, received); }
    };
    kiv::Class<Hearer>("test.hearer").on<&Hearer::hear>("event");
    outlet_add(outlet_nth(reporter, 0), kiv::make<Hearer>());
    auto text = [] { return std::string(received[0].s->name) + " " + received[1].s->name + " " + received[3].s->name; };
    x->action = [&] { typedmess(reporter, sym::bang, 0, nullptr); };
    clock_delay(c, 0);
    sched_tick(clock_gettime());
    EXPECT_EQ("class_scheduler variant_none test.queued", text());
    x->run();
    EXPECT_EQ("<none> <none> <none>", text());
    EXPECT_EQ(std::vector<std::string> { "no event context" }, posted());

    for (int32_t i = 0; i < 40; ++i)
        eventcontext_begin(EVENTCONTEXT_UI, EVENTVARIANT_MOUSE, i, nullptr);
    std::thread([] { look(); }).join();
    EXPECT_EQ(-1, seen.kind);
    EXPECT_FALSE(this_thread.is_at_rest());
    for (int32_t i = 40; i-- > 0; eventcontext_end(0)) {
        look();
        EXPECT_EQ(i, seen.value);
    }
    eventcontext_end(0);
    EXPECT_FALSE(eventcontext_get());
    EXPECT_TRUE(this_thread.is_at_rest());
}

}
