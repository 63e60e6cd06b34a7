// The message loop of the main thread, and the service that it takes turns with.
#include <gtest/gtest.h>
#include <kiv/queue.h>

#include <string>
#include <thread>

#include "app/eventpump.h"
#include "support.h"

namespace {

t_word ask(const char* message, int32_t value = 0) { return object_method(sym::kivapplication->thing, gensym(message), value); }

TEST(EventPump, RunsInsideACallUntilThatRunIsEnded)
{
    start_core();
    start_event_timer();
    static std::string order;
    auto* element = qelem_new(nullptr, [](void*) { order += "quit;", ask("quit"); });
    qelem_set(element);
    ask("run");
    order += "over;";
    qelem_set(element);
    ask("run");
    EXPECT_EQ("quit;over;quit;", order);
    qelem_free(element);
    stop_event_timer();
}

// The last here, since the loop can't be run again in this process.
TEST(EventPump, ServesTheQueueOfTheMainThreadUntilItIsToldToQuit)
{
    start_core();
    start_event_timer();
    static int served = 0;
    auto* element = qelem_new(nullptr, [](void*) {
        if (++served == 1)
            ask("quit", 0);      // outside any nested run this does nothing
        else
            ask("quit", 1);
    });
    std::thread([&] { qelem_set(element); }).join();
    std::thread later([&] {
        while (__atomic_load_n(&served, __ATOMIC_ACQUIRE) == 0)
            std::this_thread::yield();
        qelem_set(element);
    });
    run_event_loop();
    later.join();
    EXPECT_EQ(2, served);
    stop_event_timer();
    qelem_free(element);
}

}
