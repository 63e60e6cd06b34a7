#include "app/services/membench.h"

#include <kiv/clock.h>
#include <kiv/memory.h>
#include <kiv/post.h>
#include <kiv/scheduler.h>
#include <kiv/thread.h>
#include <kiv/util.h>

#include <string>
#include <vector>

#include "system/scheduler/systimer.h"

namespace {

constexpr int steps = 10240;
constexpr int32_t largest_from_pools = 32759;

struct Pass {
    const char* mark;      // in the line that announces it
    const char* range;
    double unit;      // of its sizes, in bytes
    const char* unit_name;
    size_t (*size)(int32_t random);
};

constexpr Pass passes[] = {
    { "", "<", 1, "bytes", [](int32_t random) { return size_t(random % largest_from_pools); } },
    { "1. > ", ">", 1 << 20, "MB", [](int32_t random) { return size_t(largest_from_pools + 1 + random % largest_from_pools); } },
    { "2. > ", ">", 1 << 20, "MB", [](int32_t random) { return (size_t(1) << 20) + size_t(random & 0xfffff); } },
    { "3. > ", ">", 1 << 20, "MB", [](int32_t random) { return size_t(20971521) + size_t(random & 0xfffff); } },
};

struct Measurement {
    size_t size;
    double taking;      // in milliseconds
    double giving_back;
};

Measurement measure(size_t size)
{
    double begin = raw_time();
    void* memory = sysmem_newptr(size);
    double taken = raw_time();
    sysmem_freeptr(memory);
    return { size, taken - begin, raw_time() - taken };
}

struct Summary {
    Summary(const std::vector<Measurement>& all, double Measurement::*time)
    {
        for (auto& m : all) {
            average += m.*time / double(all.size());
            if (m.*time >= most) {
                most = m.*time;
                size = m.size;
            }
        }
    }
    double average = 0, most = 0;
    size_t size = 0;
};

std::string thread_name()
{
    if (!systhread_ismainthread())
        return std::string(isr() ? "timer" : "unknown") + " thread";
    return sched_isinpoll() ? "main thread (isinpoll)" : "main thread";
}

void run_pass(const Pass& pass, const std::string& thread)
{
    cpost("entering %sgetbytes iteration in %s\n", pass.mark, thread.c_str());
    std::vector<Measurement> all;
    all.reserve(steps);
    double average_size = 0;
    for (int i = 0; i < steps; ++i) {
        all.push_back(measure(pass.size(rerand())));
        average_size += double(all.back().size) / steps;
    }
    Summary taking(all, &Measurement::taking), giving_back(all, &Measurement::giving_back);
    cpost("in %s; SYSMEM_ONLY_MALLOC_POOL disabled; size %s SYSMEM_MAX_GETBYTES: max alloc %f ms (%f %s), average alloc %f ms "
          "(%f %s), max free %f ms (%f %s), average free %f ms\n",
        thread.c_str(), pass.range, taking.most, double(taking.size) / pass.unit, pass.unit_name, taking.average,
        average_size / pass.unit, pass.unit_name, giving_back.most, double(giving_back.size) / pass.unit, pass.unit_name,
        giving_back.average);
}

void run(void*, t_symbol*, int32_t, t_atom*)
{
    auto thread = thread_name();
    for (auto& pass : passes)
        run_pass(pass, thread);
}

}

void kiv_membench()
{
    rerand_reseed();
    cpost("membench: overdrive is %s\n", is_overdrive_on() ? "on" : "off");
    schedule_delay(sym::kiv->thing, run, 0, nullptr, 0, nullptr);
    run(nullptr, nullptr, 0, nullptr);
}
