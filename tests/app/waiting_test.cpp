// While some work of the main thread waits for the user, all other work goes on as if there were none.
#include "app/lifecycle/waiting.h"

#include <gtest/gtest.h>
#include <kiv/box.h>
#include <kiv/clock.h>
#include <kiv/queue.h>
#include <kiv/scheduler.h>

#include <algorithm>
#include <string>
#include <thread>

#include "core/messages/working_for.h"
#include "patcher/model/edit.h"
#include "patcher/model/patcher.h"
#include "support/support.h"
#include "system/events/event_context.h"
#include "system/events/main_queue.h"
#include "system/scheduler/scheduler.h"
#include "system/scheduler/systimer.h"
#include "system/time/transport.h"

namespace {

std::string order;

struct Worker : kiv::Object {
    void run()
    {
        order += name;
        if (action)
            std::exchange(action, nullptr)();
    }
    void closed() { order += name + "closes "; }
    std::string name;
    std::function<void()> action;
    kiv::QueueElement element { this, kiv::method<&Worker::run> };
    kiv::Clock clock { this, kiv::method<&Worker::run> };
};

class Waiting : public testing::Test {
protected:
    Waiting()
    {
        start_core();
        if (!kiv::class_of<Worker>)
            kiv::Class<Worker>("test.worker");
        order.clear();
        now = std::max(now, clock_gettime() + 1000);
        pass(0);
    }

    static Worker* worker(const std::string& name)
    {
        auto* x = kiv::make<Worker>();
        x->name = name;
        return x;
    }

    static void pass(double milliseconds)
    {
        systimer_settime(now += milliseconds);
        milf_idle();
    }

    static void wait_for_passes(int count)
    {
        order += "asks ";
        wait_until([=]() mutable {
            pass(10);
            return --count == 0;
        });
        order += "goes on ";
    }

    static inline double now = 0;
};

}

TEST_F(Waiting, ClocksAndQueuesGoOnWhateverAsks)
{
    auto *asker = worker("asker "), *element = worker("element "), *clock = worker("clock ");
    for (bool by_clock : { false, true }) {
        order.clear();
        asker->action = [=] {
            element->element.set();
            clock->clock.delay(15);
            wait_for_passes(3);
            EXPECT_EQ(clock_gettime(), now);
            clock->clock.delay(5);
        };
        by_clock ? asker->clock.delay(0) : asker->element.set();
        pass(0);
        EXPECT_EQ(order, "asker asks element clock goes on ");
        pass(4);
        EXPECT_EQ(order, "asker asks element clock goes on ") << "The clock was set by an old time";
        pass(1);
        EXPECT_EQ(order, "asker asks element clock goes on clock ");
    }
}

TEST_F(Waiting, WhatAsksIsNotCalledAgainBeforeItHasReturned)
{
    auto* asker = worker("asker ");
    for (bool by_clock : { false, true }) {
        order.clear();
        auto call_soon = [=] { by_clock ? asker->clock.delay(5) : asker->element.set(); };
        asker->action = [=] {
            call_soon();
            wait_for_passes(5);
        };
        call_soon();
        pass(5);
        EXPECT_EQ(order, "asker asks goes on ");
        pass(10);
        pass(10);
        EXPECT_EQ(order, "asker asks goes on asker ");
    }
}

TEST_F(Waiting, WhoAsksIsFreedWhenItsWorkHasReturned)
{
    auto *outer = worker("outer "), *inner = worker("inner ");
    outer->action = [=] {
        inner->element.set();
        wait_for_passes(5);
    };
    inner->action = [=] {
        wait_until([=] {
            for (auto* x : { outer, inner, outer })      // a script may do so more than once
                object_free(x);
            return has_closed(outer) && has_closed(inner);
        });
        order += "goes on ";
    };
    outer->element.set();
    pass(0);
    EXPECT_EQ(order, "outer asks inner goes on inner closes goes on ");
    free_what_was_kept();
    EXPECT_EQ(order, "outer asks inner goes on inner closes goes on outer closes ");
}

TEST_F(Waiting, NothingOfTheWaitingWorkHoldsMeanwhile)
{
    auto* patcher = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr));
    auto can_tick_elsewhere = [] {
        bool is_free = false;
        std::thread([&] {
            is_free = critical_tryenter(nullptr) == 0;
            if (is_free)
                critical_exit(nullptr);
        }).join();
        return is_free;
    };
    {
        EventContext context(EVENTCONTEXT_UI, patcher);
        Edit edit(patcher);
        Loading loading;
        Binding box_around(sym::hash_P, patcher);
        auto* transport = itm_getglobal();
        EventPosition event(transport, 7777);
        Locked once(nullptr), twice(nullptr);
        wait_until([&] {
            EXPECT_EQ(eventcontext_get(), nullptr);
            EXPECT_EQ(working_for(), nullptr);
            EXPECT_FALSE(Loading::is_in_progress());
            EXPECT_EQ(sym::hash_P->thing, nullptr);
            EXPECT_NE(itm_getticks(transport), 7777);
            EXPECT_TRUE(can_tick_elsewhere());
            return true;
        });
        EXPECT_EQ(eventcontext_get()->object, patcher);
        EXPECT_EQ(itm_getticks(transport), 7777);
        EXPECT_EQ(working_for(), patcher);
        EXPECT_TRUE(Loading::is_in_progress());
        EXPECT_FALSE(can_tick_elsewhere());
    }
    EXPECT_TRUE(can_tick_elsewhere());
    object_free(patcher);
}

TEST_F(Waiting, MessagesAskOneAfterAnother)
{
    auto ask = [](void* x, t_symbol*, int32_t, t_atom*) { static_cast<Worker*>(static_cast<t_object*>(x))->run(); };
    auto *first = worker("1 "), *second = worker("2 "), *third = worker("3 "), *clock = worker("");
    clock->action = [=] {
        EXPECT_FALSE(is_asking()) << "what goes on meanwhile is no answer";
        for (auto* x : { first, second, third, second })      // the first is being asked already
            defer_question(static_cast<t_object*>(x), ask, nullptr, 0, nullptr);
    };
    first->action = [=] {
        clock->clock.delay(5);
        wait_for_passes(3);
        EXPECT_TRUE(is_asking());
    };
    second->action = [] { wait_for_passes(3); };
    defer_question(static_cast<t_object*>(first), ask, nullptr, 0, nullptr);
    EXPECT_EQ(order, "1 asks goes on ");
    pass(1);
    pass(1);
    EXPECT_EQ(order, "1 asks goes on 2 asks goes on 3 ");
}
