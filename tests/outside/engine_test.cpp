// The audio engine as the driver of the scheduler.
#include <gtest/gtest.h>
#include <kiv/attribute.h>
#include <kiv/audiodriver.h>
#include <kiv/box.h>
#include <kiv/clock.h>
#include <kiv/scheduler.h>
#include <kiv/thread.h>

#include <atomic>
#include <chrono>
#include <thread>

#include "app/lifecycle/overdrive.h"
#include "core/atoms/known_symbols.h"
#include "support/support.h"

using namespace std::chrono_literals;

static std::atomic<int32_t> priority;      // of the thread on which the last clock has fired

// How long a clock takes to fire while the engine runs; negative when it doesn't within half a minute.
static double milliseconds_until_fired(t_object* engine, const char* driver, double delay)
{
    static std::atomic<bool> has_fired;
    has_fired = false;
    auto* clock = clock_new(nullptr, [](void*) {
        priority = systhread_getpriority(systhread_self());
        has_fired = true;
    });
    object_attr_setsym(engine, gensym("drivername"), gensym(driver));
    auto begin = std::chrono::steady_clock::now();      // a driver that starts late makes up for it
    typedmess(engine, sym::start, 0, nullptr);
    clock_fdelay(clock, delay);
    auto taken = 0ms;
    while (!has_fired && taken < 30s) {
        std::this_thread::sleep_for(1ms);
        taken = std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - begin);
    }
    typedmess(engine, sym::stop, 0, nullptr);
    object_free(clock);
    return has_fired ? double(taken.count()) : -1;
}

// A driver whose device never asks for a buffer.
struct StalledDriver : kiv::AudioDriver {
    static StalledDriver* create(kiv::Atoms) { return kiv::make<StalledDriver>(); }
    StalledDriver()
    {
        vs = 64;
        sr = 44100;
        outputs = 1;
        outvecs = &m_vector;
        inuse_out = &m_is_in_use;
    }
    void describe() { }
    int32_t succeed() { return 0; }

private:
    double* m_vector = nullptr;
    int32_t m_is_in_use = 0;
};

TEST(Engine, DrivesTheScheduler)
{
    start_core();
    auto* engine = gensym("dsp")->thing;
    ASSERT_NE(engine, nullptr) << "libKivAudio.so was not loaded";
    systimer_settime(clock_gettime());      // the timer and the scheduler begin together
    kiv_setoverdrive(1);
    constexpr int32_t real_time = 30;      // or the clocks are late as soon as the machine has much to do
    EXPECT_GE(milliseconds_until_fired(engine, "Null", 200), 150);
    EXPECT_EQ(priority, real_time);
    double taken = milliseconds_until_fired(engine, "NonRealTime", 600000);      // ten minutes
    EXPECT_GE(taken, 0);
    EXPECT_GE(systimer_gettime(), 600000);
    EXPECT_EQ(priority, 0);

    kiv::Class<StalledDriver>("stalleddriver")
        .raw<&StalledDriver::describe>("setsr")
        .raw<&StalledDriver::describe>("driverinfo")
        .raw<&StalledDriver::succeed>("start")
        .raw<&StalledDriver::succeed>("stop")
        .raw<&StalledDriver::succeed>("reset");
    taken = milliseconds_until_fired(engine, "stalleddriver", 200);
    EXPECT_GE(taken, 150);
    EXPECT_LT(taken, 10000);
    EXPECT_EQ(priority, real_time);
    object_attr_setsym(engine, gensym("drivername"), gensym("Null"));
    kiv_setoverdrive(0);
    systimer_stop();
}
