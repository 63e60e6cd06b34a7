// Looking a key up, against the standard table behind the same lock; and five megabytes of patcher text, against a JSON parser
// that builds a tree of the same values.
#include <benchmark/benchmark.h>
#include <kiv/atomarray.h>

#include <algorithm>
#include <nlohmann/json.hpp>
#include <random>
#include <unordered_map>

#include "core/containers/dictionary.h"
#include "files/markup/json.h"
#include "support/support.h"

namespace {

std::vector<t_symbol*> shuffled_keys(int64_t count)
{
    start_core();
    std::vector<t_symbol*> keys;
    for (int64_t i = 0; i < count; ++i)
        keys.push_back(gensym(("key" + std::to_string(i)).c_str()));
    std::shuffle(keys.begin(), keys.end(), std::mt19937(1));
    return keys;
}

void lookup(benchmark::State& state)
{
    auto keys = shuffled_keys(state.range(0));
    auto* d = dictionary_new();
    for (auto* key : keys)
        dictionary_appendlong(d, key, 1);
    int32_t value;
    size_t i = 0;
    for (auto _ : state) {
        dictionary_getlong(d, keys[i], &value);
        benchmark::DoNotOptimize(value);
        i = i + 1 == keys.size() ? 0 : i + 1;
    }
    object_free(d);
}
BENCHMARK(lookup)->Name("dict/lookup")->Arg(3)->Arg(10)->Arg(10000);

void standard_lookup(benchmark::State& state)
{
    auto keys = shuffled_keys(state.range(0));
    std::unordered_map<t_symbol*, int32_t> map;
    CriticalRegion region;
    for (auto* key : keys)
        map[key] = 1;
    size_t i = 0;
    for (auto _ : state) {
        Locked lock(region);
        benchmark::DoNotOptimize(map.find(keys[i])->second);
        i = i + 1 == keys.size() ? 0 : i + 1;
    }
}
BENCHMARK(standard_lookup)->Name("dict/unordered_map")->Arg(3)->Arg(10)->Arg(10000);

// What a large patcher looks like in its file.
const std::string& patcher_text()
{
    static const std::string text = [] {
        std::string text = "{\r\n\t\"patcher\" : {\r\n\t\t\"fileversion\" : 1,\r\n"
                           "\t\t\"rect\" : [ 100.0, 100.0, 640.0, 480.0 ],\r\n\t\t\"boxes\" : [ ";
        auto entry = [&](const char* key, const std::string& value) {
            text += std::string("\t\t\t\t\t\"") + key + "\" : " + value + ",\r\n";
        };
        for (int i = 0; text.size() < 4'000'000; ++i) {
            auto number = std::to_string(i);
            text += i ? ", {\r\n\t\t\t\t\"box\" : {\r\n" : "{\r\n\t\t\t\t\"box\" : {\r\n";
            entry("fontname", "\"Arial\"");
            entry("fontsize", "12.0");
            entry("id", "\"obj-" + number + "\"");
            entry("kivclass", i % 3 ? "\"newobj\"" : "\"message\"");
            entry("numinlets", std::to_string(i % 4 + 1));
            entry("numoutlets", "2");
            entry("outlettype", "[ \"int\", \"\" ]");
            entry("patching_rect", "[ " + number + ".5, " + std::to_string(i * 7 % 1000) + ".0, 61.5, 20.0 ]");
            text += "\t\t\t\t\t\"text\" : \"route a\\\"" + number + "\\\" $1\"\r\n\t\t\t\t}\r\n\t\t\t}\r\n";
        }
        text += " ],\r\n\t\t\"lines\" : [ ";
        for (int i = 0; text.size() < 5'000'000; ++i)
            text += std::string(i ? ", " : "") + "{\r\n\t\t\t\t\"patchline\" : {\r\n" + "\t\t\t\t\t\"destination\" : [ \"obj-"
                + std::to_string(i) + "\", 0 ],\r\n" + "\t\t\t\t\t\"source\" : [ \"obj-" + std::to_string(i + 1)
                + "\", 1 ]\r\n\t\t\t\t}\r\n\t\t\t}\r\n";
        return text + " ]\r\n\t}\r\n}\r\n";
    }();
    return text;
}

t_atom read_patcher(t_jsonreader* reader)
{
    t_atom value {};
    jsonreader_parse(reader, patcher_text().data(), static_cast<int32_t>(patcher_text().size()), &value);
    return value;
}

void read(benchmark::State& state)
{
    start_core();
    auto* reader = jsonreader_new();
    patcher_text();
    for (auto _ : state) {
        t_atom value = read_patcher(reader);
        state.PauseTiming();
        if (!atomisdictionary(&value))
            state.SkipWithError("no dictionary");
        object_free(value.o);
        state.ResumeTiming();
    }
    object_free(reader);
}
BENCHMARK(read)->Name("json/read")->Unit(benchmark::kMillisecond);

void library_read(benchmark::State& state)
{
    patcher_text();
    for (auto _ : state) {
        auto tree = std::make_unique<nlohmann::json>(nlohmann::json::parse(patcher_text()));
        state.PauseTiming();
        tree = nullptr;
        state.ResumeTiming();
    }
}
BENCHMARK(library_read)->Name("json/read_nlohmann")->Unit(benchmark::kMillisecond);

void write(benchmark::State& state)
{
    start_core();
    auto* reader = jsonreader_new();
    t_atom value = read_patcher(reader);
    for (auto _ : state) {
        t_handle text = nullptr;
        dictionary_serializeblob(static_cast<t_dictionary*>(value.o), &text);
        benchmark::DoNotOptimize(text->data);
        sysmem_freehandle(text);
    }
    object_free(value.o);
    object_free(reader);
}
BENCHMARK(write)->Name("json/write")->Unit(benchmark::kMillisecond);

void library_write(benchmark::State& state)
{
    auto tree = nlohmann::json::parse(patcher_text());
    for (auto _ : state)
        benchmark::DoNotOptimize(tree.dump(1, '\t').data());
}
BENCHMARK(library_write)->Name("json/write_nlohmann")->Unit(benchmark::kMillisecond);

void free_all(benchmark::State& state)
{
    start_core();
    auto* reader = jsonreader_new();
    for (auto _ : state) {
        state.PauseTiming();
        t_atom value = read_patcher(reader);
        state.ResumeTiming();
        object_free(value.o);
    }
    object_free(reader);
}
BENCHMARK(free_all)->Name("json/free")->Unit(benchmark::kMillisecond);

void clone(benchmark::State& state)
{
    start_core();
    auto* reader = jsonreader_new();
    t_atom value = read_patcher(reader);
    for (auto _ : state) {
        auto* copy = dictionary_clone(static_cast<t_dictionary*>(value.o));
        state.PauseTiming();
        object_free(copy);
        state.ResumeTiming();
    }
    object_free(value.o);
    object_free(reader);
}
BENCHMARK(clone)->Name("dict/clone")->Unit(benchmark::kMillisecond);

}
