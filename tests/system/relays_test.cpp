// Relays, which pass on the messages that are sent under a name.
#include <gtest/gtest.h>
#include <kiv/box.h>
#include <kiv/linklist.h>

#include <atomic>
#include <string>
#include <thread>

#include "core/atoms/known_symbols.h"
#include "core/base/collector.h"
#include "support/support.h"
#include "system/names/relay.h"
#include "system/scheduler/scheduler.h"

namespace {

std::string heard;
std::atomic<int64_t> sum;

class Listener : public kiv::Object {
public:
    static Listener* create() { return kiv::make<Listener>(); }
    explicit Listener(const char* name = "")
        : name(name)
    {
    }
    void any(t_symbol* s, kiv::Atoms atoms) { heard += name + "." + s->name + std::to_string(atoms.size()) + " "; }
    void number(int32_t value)
    {
        if (name.empty())
            sum += value;
        else
            heard += name + std::to_string(value) + " ";
    }
    std::string name;
};

class Relays : public testing::Test {
protected:
    Relays()
    {
        start_core();
        if (!kiv::class_of<Listener>)
            kiv::Class<Listener>("test.listener")
                .on<&Listener::number>("int")
                .on<&Listener::any>("anything")
                .on<&Listener::any>("list");
        posted();
        heard.clear();
        name = gensym("test relay");
        relay = through_new(name);
    }
    ~Relays() { through_release(relay); }

    static void send_int(t_through* relay, int32_t value, t_scheduler* sender = nullptr, bool is_only_for_now = false)
    {
        t_atom atom { ATOM_LONG, { .l = value } };
        auto done = [](void* argument) { ++*static_cast<std::atomic<int32_t>*>(argument); };
        through_sendit(relay, { sym::int_, 1, &atom, is_only_for_now, done, &done_count }, sender, nullptr);
    }
    static inline std::atomic<int32_t> done_count;
    t_symbol* name;
    t_through* relay;
};

TEST_F(Relays, StandForTheirName)
{
    EXPECT_EQ(relay, through_new(name));
    through_release(relay);
    auto* a = kiv::make<Listener>("a");
    through_add(main_scheduler, relay, a);
    t_atom atoms[] { { ATOM_LONG, { .l = 3 } }, { ATOM_LONG, { .l = 4 } } };
    typedmess(name->thing, sym::int_, 1, atoms);
    typedmess(name->thing, sym::list, 2, atoms);
    typedmess(name->thing, gensym("hello"), 2, atoms);
    EXPECT_EQ("a3 a.list2 a.hello2 ", heard);
    through_remove(main_scheduler, relay, a);
    typedmess(name->thing, sym::int_, 1, atoms);
    EXPECT_EQ("a3 a.list2 a.hello2 ", heard);

    auto* taken = gensym("taken name");
    taken->thing = a;
    EXPECT_FALSE(through_new(taken));
    EXPECT_EQ(std::vector<std::string> { "taken name: already exists" }, posted());
    taken->thing = nullptr;
}

TEST_F(Relays, DeliverWhenTheListenersTimeHasCome)
{
    auto* other = scheduler_new();
    scheduler_settime(main_scheduler, 1000);
    scheduler_settime(other, 900);
    auto *now = kiv::make<Listener>("now"), *later = kiv::make<Listener>("later"), *always = kiv::make<Listener>("always");
    through_add(other, relay, later);
    through_add(main_scheduler, relay, now);
    through_add(nullptr, relay, always);
    done_count = 0;
    send_int(relay, 1);      // from the main thread everybody hears at once
    EXPECT_EQ("always1 later1 now1 ", heard);
    EXPECT_EQ(1, done_count);

    heard.clear();
    std::thread([&] {
        for (int32_t i = 2; i < 5; ++i) {
            scheduler_settime(main_scheduler, 1000 + i);
            send_int(relay, i, main_scheduler);
        }
        send_int(relay, 5, main_scheduler, true);
    }).join();
    EXPECT_EQ("always2 now2 always3 now3 always4 now4 always5 now5 ", heard);
    EXPECT_EQ(2, done_count);
    heard.clear();
    scheduler_run(other, 1001);
    EXPECT_EQ("", heard);
    scheduler_run(other, 1003);
    EXPECT_EQ("later2 later3 ", heard);
    scheduler_run(other, 1010);
    EXPECT_EQ("later2 later3 later4 ", heard);
    EXPECT_EQ(5, done_count);

    std::thread([&] {
        for (double time : { 5000, 1020, 1020 }) {      // the time was set back in between
            scheduler_settime(main_scheduler, time);
            send_int(relay, int32_t(time), main_scheduler);
        }
    }).join();
    heard.clear();
    scheduler_run(other, 1020);
    EXPECT_EQ("later1020 later1020 ", heard);
    scheduler_run(other, 5000);
    EXPECT_EQ("later1020 later1020 later5000 ", heard);
    done_count = 5;

    std::thread([&] { send_int(relay, 6, main_scheduler); }).join();
    through_remove(other, relay, later);      // with its message
    object_collect();
    object_collect();
    EXPECT_EQ(6, done_count);
    object_free(other);
    through_remove(main_scheduler, relay, now);
    through_remove(nullptr, relay, always);
}

TEST_F(Relays, LoseNothingOfManyThreads)
{
    constexpr int32_t threads = 8, messages = 5000;
    auto* other = scheduler_new();
    auto *at_once = kiv::make<Listener>(), *later = kiv::make<Listener>();
    through_add(main_scheduler, relay, at_once);
    through_add(other, relay, later);
    sum = 0;
    done_count = 0;
    std::vector<std::thread> all;
    for (int32_t i = 0; i < threads; ++i)
        all.emplace_back([&] {
            for (int32_t k = 1; k <= messages; ++k)
                send_int(relay, k, main_scheduler);
        });
    for (int32_t i = 0; i < 1000; ++i) {      // others come and go meanwhile
        auto* guest = kiv::make<Listener>("guest");
        auto* scheduler = scheduler_new();
        through_add(scheduler, relay, guest);
        through_remove(scheduler, relay, guest);
        object_free(scheduler);
        object_free(guest);
        scheduler_run(other, 1e9 + i);
        object_collect();
    }
    for (auto& thread : all)
        thread.join();
    for (double time = 2e9; done_count < threads * messages; ++time) {
        scheduler_run(other, time);
        object_collect();
    }
    EXPECT_EQ(int64_t(messages) * (messages + 1) / 2 * threads * 2, sum);
    through_remove(main_scheduler, relay, at_once);
    through_remove(other, relay, later);
    object_free(other);
}

}
