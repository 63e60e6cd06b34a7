// Allocating and freeing blocks of memory.
#include <benchmark/benchmark.h>

#include <cstdlib>

#include "core/base/memory.h"

static void pair(benchmark::State& state)
{
    utils_init();
    for (auto _ : state) {
        void* block = getbytes(64);
        benchmark::DoNotOptimize(block);
        freebytes(block, 64);
    }
}
BENCHMARK(pair)->Name("memory/pair");

static void heap(benchmark::State& state)
{
    for (auto _ : state) {
        void* block = malloc(64);
        benchmark::DoNotOptimize(block);
        free(block);
    }
}
BENCHMARK(heap)->Name("memory/malloc");
