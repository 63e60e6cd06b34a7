// Large projects: opening one, finding files through it, and many files arriving in its folder.
#include <benchmark/benchmark.h>

#include <cstring>
#include <filesystem>
#include <string>
#include <utility>
#include <vector>

#include "docs/projects/organizing.h"
#include "files/paths/names.h"
#include "files/search/search_path.h"
#include "support/project_files.h"
#include "support/support.h"
#include "system/events/event_context.h"

namespace {

// So many patchers, each of which needs a sound.
void open_items(benchmark::State& state)
{
    start_core();
    FileTree tree;
    std::vector<std::string> names;
    for (int i = 0; i < state.range(0); ++i) {
        auto sound = "sound" + std::to_string(i) + ".wav";
        tree.write("Song/patchers/" + names.emplace_back("patcher" + std::to_string(i) + ".kivpat"), patcher_needing({ sound }));
        tree.write("Song/media/" + sound, "x");
    }
    object_free(open_project(tree, R"("autoorganize": 1, )" + contents_of(names)));
    for (auto _ : state) {
        auto* x = project_open("Song.kivproj", tree.path("Song"));
        if (x->items().all().size() != 2 * names.size())
            state.SkipWithError("items are missing");
        object_free(x);
    }
}

// The same 10,000 files are a project's items, or lie in the search path.
void look_up(benchmark::State& state, bool is_through_project, const char* name, int32_t expected)
{
    start_core();
    static FileTree tree;
    static std::vector<std::string> names;
    while (names.size() < 10000) {
        auto folder = "Song/folder" + std::to_string(names.size() / 100) + '/';
        tree.write(folder + names.emplace_back("Voice." + std::to_string(names.size()) + ".kivpat"), "{}");
    }
    auto* x = is_through_project ? open_project(tree, contents_of(names)) : nullptr;
    if (!x)
        path_build(tree.path("Song"), true);
    {
        EventContext context(EVENTCONTEXT_UNKNOWN, x);
        for (auto _ : state) {
            char found[name_size];
            t_pathid path;
            uint32_t type;
            std::strcpy(found, name);
            if (kiv::locate_file(found, &path, &type, patcher_types) != expected)
                state.SkipWithError("wrong answer");
        }
    }
    path_searchlist_remove(tree.path("Song"), true);
    object_free(x);
}

// The files of so many items have arrived in the project folder, and its watcher reports that.
void take_arrivals(benchmark::State& state)
{
    start_core();
    FileTree tree;
    std::vector<std::string> names;
    for (int i = 0; i < state.range(0); ++i)
        names.push_back("sound" + std::to_string(i) + ".wav");
    for (auto _ : state) {
        state.PauseTiming();
        auto* x = open_project(tree, R"("autoorganize": 1, )" + contents_of(names));
        for (auto& name : names)
            tree.write("Song/" + name, "x");
        state.ResumeTiming();
        x->file_changed("");
        state.PauseTiming();
        object_free(x);
        if (std::filesystem::remove_all(tree.name + "/Song/media") != names.size() + 1)
            state.SkipWithError("files were not moved");
        state.ResumeTiming();
    }
}

BENCHMARK(open_items)->Name("project/open")->Arg(500)->Arg(5000)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(look_up, a, true, "voice.3123", 0)->Name("project/lookup/found");
BENCHMARK_CAPTURE(look_up, b, false, "voice.3123", 0)->Name("project/lookup/found_in_search_path");
BENCHMARK_CAPTURE(look_up, c, true, "no.such.patcher", -1)->Name("project/lookup/missing");
BENCHMARK_CAPTURE(look_up, d, false, "no.such.patcher", -1)->Name("project/lookup/missing_in_search_path");
BENCHMARK_CAPTURE(look_up, e, true, "no.such.kivpat", -1)->Name("project/lookup/missing_with_suffix");
BENCHMARK_CAPTURE(look_up, f, false, "no.such.kivpat", -1)->Name("project/lookup/missing_with_suffix_in_search_path");
BENCHMARK(take_arrivals)->Name("project/arrivals")->Arg(100)->Arg(1000)->Unit(benchmark::kMillisecond);

}
