// Runs the program's start-up sequence and prints its ten slowest steps.
#include <kiv/lowlevel.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <vector>

#include "core/base/post.h"
#include "startup/startup.h"
#include "system/system.h"

using Clock = std::chrono::steady_clock;

static std::vector<std::pair<const char*, Clock::time_point>> begins;

static double milliseconds(Clock::duration time) { return std::chrono::duration<double, std::milli>(time).count(); }

int main()
{
    has_debugger_output = false;
    auto begin = Clock::now();
    start_up([](const char* step) { begins.emplace_back(step, Clock::now()); });
    auto end = Clock::now();

    std::vector<std::pair<double, const char*>> steps;
    for (size_t i = 0; i < begins.size(); ++i)
        steps.emplace_back(
            milliseconds((i + 1 < begins.size() ? begins[i + 1].second : end) - begins[i].second), begins[i].first);
    std::sort(steps.rbegin(), steps.rend());
    std::printf("%8.2f ms in %zu steps\n", milliseconds(end - begin), steps.size());
    for (size_t i = 0; i < std::min<size_t>(10, steps.size()); ++i)
        std::printf("%8.2f    %s\n", steps[i].first, steps[i].second);
    sched_stop();
    quittask_runall();
}
