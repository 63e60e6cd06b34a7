// The assertions of the rules for threads, in the builds that have them.
#include "core/base/thread_rules.h"

#include <gtest/gtest.h>

#include <thread>

#include "core/base/nesting.h"
#include "support/support.h"
#include "system/events/event_context.h"

namespace {

class ThreadRules : public testing::Test {
    void SetUp() override
    {
        if (!are_thread_rules_checked)
            GTEST_SKIP() << "This build doesn't check them";
        GTEST_FLAG_SET(death_test_style, "threadsafe");
    }
};

void take_both(t_critical first, t_critical second) { Locked outer(first), inner(second); }

TEST_F(ThreadRules, LocksComeInTheirOrder)
{
    CriticalRegion private_run(LockRank::PRIVATE_RUN), queue(LockRank::QUEUE), leaf;
    EXPECT_DEATH(take_both(&private_run, nullptr), "waiting for the main run lock while holding a private run lock");
    EXPECT_DEATH(take_both(&queue, &private_run), "waiting for a private run lock while holding a queue lock");
    EXPECT_DEATH(take_both(&leaf, &queue), "waiting for a queue lock while holding a leaf lock");

    // What can't deadlock is allowed: trying a lock, and entering one again.
    Locked inner(leaf);
    ASSERT_EQ(critical_tryenter(&queue), 0);
    take_both(&queue, &leaf);
    critical_exit(&queue);
}

TEST_F(ThreadRules, DictionariesAreHeldOneByOneOrFromTheOutsideIn)
{
    CriticalRegion outer(LockRank::DICTIONARY), inner(LockRank::DICTIONARY);
    EXPECT_DEATH(take_both(&outer, &inner), "holding another that it is not nested in");
    Nesting nesting;
    take_both(&outer, &inner);
}

TEST_F(ThreadRules, OtherThreadsCallBoxesWithinAnEvent)
{
    start_core();
    assert_in_event();
    std::thread([] {
        EventContext context(EVENTCONTEXT_UNKNOWN, nullptr);
        assert_in_event();
    }).join();
    EXPECT_DEATH(std::thread(assert_in_event).join(), "a box is called without an event context");
}

TEST_F(ThreadRules, OnlyTheMainThreadPasses)
{
    start_core();
    assert_main_thread();
    EXPECT_DEATH(std::thread(assert_main_thread).join(), "for the main thread only");
}

}
