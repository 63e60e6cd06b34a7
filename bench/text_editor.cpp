// A long text file, opened in a text window and saved again.
#include <benchmark/benchmark.h>
#include <kiv/texteditor.h>

#include <string>

#include "support/file_tree.h"
#include "support/support.h"
#include "ui/windows/window_object.h"

static void open_and_save_text(benchmark::State& state)
{
    start_core();
    FileTree files;
    std::string text;
    for (int64_t line = 0; line < state.range(0); ++line)
        text += "This is line " + std::to_string(line) + " of a long text, with some more words.\n";
    files.write("long.txt", text);
    for (auto _ : state) {
        jed_openfile("long.txt", files.path(""));
        auto* window = all_windows().at(0);
        if (window->save() != 0)
            state.SkipWithError("the text was not saved");
        object_free(window->owner);
    }
}
BENCHMARK(open_and_save_text)->Name("text/open")->Arg(2000)->Arg(20000)->Unit(benchmark::kMillisecond);
