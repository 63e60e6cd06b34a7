// Looking a name up in a table, beside what the standard library does under the same kind of lock.
#include <benchmark/benchmark.h>

#include <string>
#include <unordered_map>
#include <vector>

#include "core/containers/hashtab.h"
#include "support/support.h"

static std::vector<t_symbol*> names(int64_t count)
{
    start_core();
    std::vector<t_symbol*> names;
    for (int64_t i = 0; i < count; ++i)
        names.push_back(gensym(("name" + std::to_string(i)).c_str()));
    return names;
}

static void look_up_in_hashtab(benchmark::State& state)
{
    auto keys = names(state.range(0));
    auto* table = hashtab_new(0);
    for (auto* key : keys)
        hashtab_storesym(table, key, key);
    hashtab_readonly(table, static_cast<int32_t>(state.range(1)));
    size_t i = 0;
    for (auto _ : state) {
        t_symbol* value;
        hashtab_lookup(table, keys[i], &value);
        benchmark::DoNotOptimize(value);
        i = i + 1 < keys.size() ? i + 1 : 0;
    }
    object_free(table);
}
BENCHMARK(look_up_in_hashtab)->Name("table/find")->ArgNames({ "keys", "read_only" })->ArgsProduct({ { 4, 50, 5000 }, { 0, 1 } });

static void look_up_in_unordered_map(benchmark::State& state)
{
    auto keys = names(state.range(0));
    std::unordered_map<void*, void*> table;
    CriticalRegion lock;
    for (auto* key : keys)
        table[key] = key;
    size_t i = 0;
    for (auto _ : state) {
        Locked locked(lock);
        auto found = table.find(keys[i]);
        benchmark::DoNotOptimize(found->second);
        i = i + 1 < keys.size() ? i + 1 : 0;
    }
}
BENCHMARK(look_up_in_unordered_map)->Name("table/find/unordered_map")->ArgName("keys")->Arg(4)->Arg(50)->Arg(5000);

static void store_and_delete(benchmark::State& state)
{
    auto keys = names(10);
    auto* table = hashtab_new(0);
    for (auto _ : state) {
        for (auto* key : keys)
            hashtab_storesym(table, key, key);
        for (auto* key : keys)
            hashtab_delete(table, key);
    }
    state.SetItemsProcessed(state.iterations() * 10);
    object_free(table);
}
BENCHMARK(store_and_delete)->Name("table/store_and_delete");

static void walk_list(benchmark::State& state)
{
    start_core();
    auto* list = linklist_new();
    linklist_flags(list, OBJPTR_DATA);
    for (int i = 0; i < 100; ++i)
        linklist_append(list, list);
    for (auto _ : state) {
        for (auto* element : elements<t_linklist>(list))
            benchmark::DoNotOptimize(element);
    }
    state.SetItemsProcessed(state.iterations() * 100);
    object_free(list);
}
BENCHMARK(walk_list)->Name("list/walk");
