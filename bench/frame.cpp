// What the bars of a patcher's window cost: opening it, refreshing its toolbar, and searching its boxes.
#include "patcherview/view/frame.h"

#include <benchmark/benchmark.h>
#include <kiv/convenience.h>

#include "core/atoms/known_symbols.h"
#include "graphics/drawing/display.h"
#include "patcherview/bars/toolbar.h"
#include "patcherview/view/search.h"
#include "support/support.h"

namespace {

struct Document {
    explicit Document(int64_t boxes)
    {
        start_core();
        display_init();
        patcher = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr));
        patcher->locked = 0;
        for (int i = 0; i < boxes; ++i)
            newobject_sprintf(
                patcher, "@kivclass newobj @text \"+ %d\" @patching_rect %d %d 44 18", i % 100, i % 100 * 48, i / 100 * 20);
    }
    ~Document() { object_free(patcher); }

    t_patcherview* open()
    {
        patcher->vis();
        return as_view(patcher->first_view());
    }

    t_jpatcher* patcher;
};

// The argument says whether the window has its bars.
void open_and_close(benchmark::State& state)
{
    Document document(100);
    if (state.range(0) == 0)
        document.patcher->toolbarid = sym::empty;
    for (auto _ : state) {
        object_free(document.open());
        // Xlib searches its whole queue whenever a window goes, so events that nobody takes would slow each round more.
        state.PauseTiming();
        juce::MessageManager::getInstance()->runDispatchLoopUntil(2);
        state.ResumeTiming();
    }
}
BENCHMARK(open_and_close)->Name("frame/open")->Arg(0)->Arg(1)->Unit(benchmark::kMicrosecond);

void refresh(benchmark::State& state)
{
    Document document(state.range(0));
    auto* toolbar = document.open()->frame->toolbar();
    for (auto _ : state)
        toolbar->updateItemStates();
}
BENCHMARK(refresh)->Name("frame/refresh")->Arg(1000)->Arg(10000)->Unit(benchmark::kMicrosecond);

void search(benchmark::State& state)
{
    Document document(state.range(0));
    auto* view = document.open();
    object_method(view, sym::executefind, "+ 42");
    for (auto _ : state)
        view->search->run();
}
BENCHMARK(search)->Name("frame/find")->Arg(1000)->Arg(10000)->Unit(benchmark::kMicrosecond);

}
