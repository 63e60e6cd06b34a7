// Finding files in a large search path.
#include <benchmark/benchmark.h>

#include <cstring>
#include <filesystem>
#include <fstream>

#include "core/atoms/known_symbols.h"
#include "files/paths/names.h"
#include "files/search/file_index.h"
#include "files/search/search_path.h"
#include "patcher/model/patcher.h"
#include "support/file_tree.h"
#include "support/support.h"
#include "system/events/event_context.h"

namespace {

constexpr int folder_count = 500, files_in_folder = 100;

// 50,000 files in the search path.
FileTree& library()
{
    static FileTree tree;
    static bool is_made = false;
    if (std::exchange(is_made, true))
        return tree;
    start_core();
    for (int i = 0; i < folder_count; ++i) {
        auto folder = tree.name + "/library/folder" + std::to_string(i);
        std::filesystem::create_directories(folder);
        for (int j = 0; j < files_in_folder; ++j)
            std::ofstream(folder + "/Patcher." + std::to_string(i * files_in_folder + j) + ".kivpat");
    }
    return tree;
}

void locate(benchmark::State& state, const char* name, int32_t expected)
{
    auto& tree = library();
    path_build(tree.path("library"), true);
    for (auto _ : state) {
        char found[name_size];
        t_pathid path;
        uint32_t type;
        strcpy(found, name);
        if (kiv::locate_file(found, &path, &type, patcher_types) != expected)
            state.SkipWithError("wrong answer");
    }
}

// For a patcher that lies in another folder than the document around it.
void locate_for_patcher(benchmark::State& state)
{
    auto& tree = library();
    path_build(tree.path("library"), true);
    auto* outer = t_jpatcher::create({});
    outer->vol = tree.path("library/folder1");
    auto* inner = t_jpatcher::create({});
    inner->vol = tree.path("library/folder2");
    object_obex_storeflags(inner, sym::hash_P, outer, OBJPTR_KEEP);
    EventContext context(EVENTCONTEXT_UI, inner);
    locate(state, "patcher.31234", 0);
}

void index_folders(benchmark::State& state)
{
    t_pathid path = library().path("library");
    for (auto _ : state) {
        FileIndex index;
        index.add(path, true);
        benchmark::DoNotOptimize(&index);
    }
}

BENCHMARK_CAPTURE(locate, known, "patcher.31234", 0)->Name("path/locate");
BENCHMARK_CAPTURE(locate, suffix, "Patcher.31234.kivpat", 0)->Name("path/locate_with_suffix");
BENCHMARK_CAPTURE(locate, missing, "no.such.patcher", -1)->Name("path/locate_missing");
BENCHMARK(locate_for_patcher)->Name("path/locate_for_patcher");
BENCHMARK(index_folders)->Name("path/index_50000")->Unit(benchmark::kMillisecond);

}
