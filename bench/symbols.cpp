// Looking a known name up, by one thread and by eight at once.
#include <benchmark/benchmark.h>
#include <kiv/symbol.h>

#include <mutex>
#include <shared_mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "support/support.h"

namespace {

const std::vector<std::string>& names()
{
    static auto names = [] {
        std::vector<std::string> made;
        for (int i = 0; i < 4096; ++i)
            made.push_back("name" + std::to_string(i * 7919 % 100000));
        return made;
    }();
    return names;
}

void symbol_known(benchmark::State& state)
{
    if (state.thread_index() == 0) {
        start_core();
        for (auto& name : names())
            gensym(name.c_str());
    }
    size_t i = state.thread_index() * 511;
    for (auto _ : state)
        benchmark::DoNotOptimize(gensym(names()[++i % 4096].c_str()));
}
BENCHMARK(symbol_known)->Name("symbol/known")->Threads(1)->Threads(8);

void symbol_unordered_map(benchmark::State& state)
{
    static std::shared_mutex lock;
    static std::unordered_map<std::string, int> map;
    if (state.thread_index() == 0)
        for (auto& name : names())
            map[name] = 1;
    size_t i = state.thread_index() * 511;
    for (auto _ : state) {
        std::shared_lock guard(lock);
        benchmark::DoNotOptimize(map.find(names()[++i % 4096])->second);
    }
}
BENCHMARK(symbol_unordered_map)->Name("symbol/unordered_map")->Threads(1)->Threads(8);

}
