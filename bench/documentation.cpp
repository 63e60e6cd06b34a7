// What the documentation costs the start of the program, a search of it, and a key typed into the query list's filter.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <kiv/convenience.h>
#include <spawn.h>
#include <sys/wait.h>

#include <filesystem>
#include <string>

#include "docs/reference/entry_list.h"
#include "docs/reference/search_page.h"
#include "files/database/database.h"
#include "files/search/search_path.h"
#include "graphics/drawing/display.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/view/view.h"
#include "support/file_tree.h"
#include "support/support.h"

namespace {

namespace fs = std::filesystem;

enum Start { WITHOUT_DOCUMENTATION, USUAL, FIRST };

// An application folder with the program that lies beside this one.
void make_application(const fs::path& folder, bool has_documentation)
{
    auto built = fs::read_symlink("/proc/self/exe").parent_path();
    fs::create_directories(folder);
    fs::copy(built / "KivRT", folder);
    fs::copy(built / "init", folder / "init", fs::copy_options::recursive);
    for (auto* name : { "plugins", "support", "interfaces", "object-prototypes" })
        fs::create_directory_symlink(built / name, folder / name);
    if (has_documentation)
        fs::create_directory_symlink(built / "docs", folder / "docs");
    else
        fs::remove(folder / "init/database.txt");
}

bool run_and_quit(const std::string& home)
{
    std::string program = home + "/app/KivRT", script = home + "/quit.txt";
    std::string own_home = "HOME=" + home, sockets = "XDG_RUNTIME_DIR=" + home;
    char* arguments[] { program.data(), script.data(), nullptr };
    char* environment[] { own_home.data(), sockets.data(), nullptr };
    posix_spawn_file_actions_t quiet;
    posix_spawn_file_actions_init(&quiet);
    for (int output : { 1, 2 })
        posix_spawn_file_actions_addopen(&quiet, output, "/dev/null", O_WRONLY, 0);
    pid_t child = 0;
    int status = -1;
    if (posix_spawn(&child, program.c_str(), &quiet, nullptr, arguments, environment) == 0)
        waitpid(child, &status, 0);
    posix_spawn_file_actions_destroy(&quiet);
    return status == 0;
}

void start_program(benchmark::State& state)
{
    FileTree home;
    home.write("quit.txt", "kiv quit;");
    make_application(home.name + "/app", state.range(0) != WITHOUT_DOCUMENTATION);
    run_and_quit(home.name);
    for (auto _ : state) {
        if (state.range(0) == FIRST && !fs::remove(home.name + "/.config/Vandrel/__kiv5db__.db3"))
            return state.SkipWithError("the program has made no database");
        if (!run_and_quit(home.name))
            return state.SkipWithError("the program has failed");
    }
}
BENCHMARK(start_program)
    ->Name("docs/start")
    ->DenseRange(WITHOUT_DOCUMENTATION, FIRST)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

// Every page is a hit.
void search_pages(benchmark::State& state)
{
    start_core();
    FileTree tree;
    std::string filling;
    for (int i = 0; i < 20; ++i)
        filling += "<p>Some words about what this box does with a number.</p>";
    for (int64_t i = 0; i < state.range(0); ++i)
        tree.write("pages/page" + std::to_string(i) + ".kivref.xml", filling + "<p>The zebra stands here.</p>" + filling);
    path_build(tree.path("pages"), true);
    pathcache_update();
    write_search_page("zebra");
    for (auto _ : state)
        if (!fs::remove(write_search_page("zebra")))
            state.SkipWithError("no page was written");
    path_searchlist_remove(tree.path("pages"), true);
}
BENCHMARK(search_pages)->Name("docs/search")->Arg(200)->Arg(2000)->Unit(benchmark::kMillisecond);

void filter_query_list(benchmark::State& state)
{
    start_core();
    display_init();
    auto* patcher = static_cast<t_object*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr));
    auto* list = static_cast<EntryListBox*>(newobject_sprintf(patcher, "@kivclass querylist @patching_rect 0 0 300 400"));
    auto& section = list->contents.sections.at(0);
    section.is_open = section.shows_all = true;
    section.entries.clear();
    for (int64_t i = 0; i < state.range(0); ++i)
        section.entries.push_back({ gensym(((i % 2 ? "gate" : "gain") + std::to_string(i)).c_str()), sym::object });
    auto words = atoms_of(patcher, sym::empty);
    auto* view = as_view(object_new_typed(sym::nobox, sym::patcherview, 2, words.data()));
    t_symbol *message = gensym("perform_filter_contains"), *texts[] { gensym("ga"), gensym("gat") };
    size_t typed = 0;
    for (auto _ : state) {
        object_method(list, message, texts[++typed % 2]);
        benchmark::DoNotOptimize(view->canvas->createComponentSnapshot({ 300, 400 }));
    }
    object_free(patcher);
}
BENCHMARK(filter_query_list)->Name("querylist/filter")->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);

}
