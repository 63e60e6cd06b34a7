// Clocks and ticks, with few and with many clocks waiting. None of it may allocate: a counter shows the allocations.
#include <benchmark/benchmark.h>
#include <kiv/clock.h>

#include <atomic>
#include <cstdlib>
#include <vector>

#include "support/allocations.h"
#include "support/support.h"
#include "system/scheduler/scheduler.h"

namespace {

int64_t calls;
void count(void*) { ++calls; }

// A number of clocks that wait for times that are spread over an hour.
class Waiting {
public:
    explicit Waiting(int64_t number)
    {
        start_core();
        sched_tick(clock_gettime() + 1);
        uint32_t random = 1;
        for (int64_t i = 0; i < number; ++i) {
            m_clocks.push_back(clock_new(nullptr, count));
            clock_fdelay(m_clocks.back(), 1000 + (random = random * 1664525 + 1013904223) % 3600'000);
        }
    }
    ~Waiting()
    {
        for (auto* c : m_clocks)
            object_free(c);
    }

private:
    std::vector<t_clock*> m_clocks;
};

class Allocations {
public:
    explicit Allocations(benchmark::State& state)
        : m_state(state)
    {
    }
    ~Allocations() { m_state.counters["allocations"] = double(allocations() - m_before); }

private:
    benchmark::State& m_state;
    size_t m_before = allocations();
};

void clock_set_and_unset(benchmark::State& state)
{
    Waiting waiting(state.range(0));
    auto* c = clock_new(nullptr, count);
    uint32_t random = 1;
    {
        Allocations counted(state);
        for (auto _ : state) {
            clock_fdelay(c, 1000 + (random = random * 1664525 + 1013904223) % 3600'000);
            clock_unset(c);
        }
    }
    object_free(c);
}
BENCHMARK(clock_set_and_unset)->Name("clock/set")->Arg(100)->Arg(100000);

void clock_fire(benchmark::State& state)
{
    Waiting waiting(state.range(0));
    auto* c = clock_new(nullptr, count);
    double now = clock_gettime();
    auto before = calls;
    {
        Allocations counted(state);
        for (auto _ : state) {
            clock_fset(c, now);
            sched_tick(now);
        }
    }
    if (calls - before != int64_t(state.iterations()))
        state.SkipWithError("a clock did not fire");
    object_free(c);
}
BENCHMARK(clock_fire)->Name("clock/set+fire")->Arg(100)->Arg(100000);

// A chain of clocks in one tick: from one that is due to the function of the next, without what a tick costs itself.
void clock_fire_many(benchmark::State& state)
{
    Waiting waiting(100);
    constexpr int together = 30;
    std::vector<t_clock*> clocks;
    for (int i = 0; i < together; ++i)
        clocks.push_back(clock_new(nullptr, count));
    double now = clock_gettime();
    {
        Allocations counted(state);
        while (state.KeepRunningBatch(together)) {
            state.PauseTiming();
            for (auto* c : clocks)
                clock_fset(c, now);
            state.ResumeTiming();
            sched_tick(now);
        }
    }
    for (auto* c : clocks)
        object_free(c);
}
BENCHMARK(clock_fire_many)->Name("clock/fire");

void tick_idle(benchmark::State& state)
{
    Waiting waiting(100);
    double now = clock_gettime();
    Allocations counted(state);
    for (auto _ : state)
        sched_tick(now);
}
BENCHMARK(tick_idle)->Name("tick/idle");

}
