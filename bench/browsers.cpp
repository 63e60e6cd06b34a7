// A letter typed into the explorer, and a step of the dictionary viewer's scroll bar, each until it is painted.
#include <benchmark/benchmark.h>
#include <kiv/convenience.h>

#include <string>

#include "core/atoms/known_symbols.h"
#include "dataview/tree/dictionary_view.h"
#include "graphics/drawing/display.h"
#include "patcher/classes/object_data.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/view/view.h"
#include "support/support.h"

static t_symbol* numbered(const char* stem, int64_t number) { return gensym((stem + std::to_string(number)).c_str()); }

static void load_entries(int64_t count)
{
    auto* all = dictionary_new();
    for (int64_t i = 0; i < count; ++i) {
        auto* entry = dictionary_new();
        dictionary_appendsym(entry, sym::digest, numbered("Does the work of number ", i));
        dictionary_appendsym(entry, sym::category, numbered("Group", i % 10));
        dictionary_appenddictionary(all, numbered(i % 2 ? "gate" : "gain", i), entry);
    }
    objdata_load(all);
}

// The second argument is the browser: 1 for icons, 2 for names.
static void filter_explorer(benchmark::State& state)
{
    start_core();
    display_init();
    load_entries(state.range(0));
    object_attr_setlong(sym::kiv->thing, gensym("explorer_tab"), int32_t(state.range(1)));
    void* explorer = object_new(sym::box, gensym("explorer"));
    auto* view = as_view(reinterpret_cast<void*>(object_method(explorer, sym::show, 1)));
    auto* search = view->patcher->box_by_name(sym::search);
    t_symbol* texts[] { gensym("ga"), gensym("gat") };
    size_t typed = 0;
    for (auto _ : state) {
        object_notify(search, sym::searchtext, texts[++typed % 2]);
        benchmark::DoNotOptimize(view->canvas->createComponentSnapshot(view->canvas->getLocalBounds()));
    }
    object_free(explorer);
    objdata_init();
}
BENCHMARK(filter_explorer)->Name("explorer/filter")->ArgsProduct({ { 500, 5000 }, { 1, 2 } })->Unit(benchmark::kMillisecond);

static void scroll_dictionary(benchmark::State& state)
{
    start_core();
    display_init();
    auto* d = dictionary_new();
    for (int32_t i = 0; i < state.range(0); ++i)
        dictionary_appendlong(d, numbered("key", i), i);
    void* patcher = object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr);
    auto* box = static_cast<DictionaryView*>(newobject_sprintf(patcher, "@kivclass dict.view"));
    object_method(box, gensym("setdictionary"), d);
    {
        DictionaryViewComponent component(*box);
        component.setSize(300, 400);
        auto& viewport = *static_cast<juce::ListBox*>(component.getChildComponent(0))->getViewport();
        int end = viewport.getViewedComponent()->getHeight() - viewport.getViewHeight(), steps = 0;
        for (auto _ : state) {
            viewport.setViewPosition(0, end - ++steps % 2 * 20);
            benchmark::DoNotOptimize(component.createComponentSnapshot(component.getLocalBounds()));
        }
    }
    object_free(patcher);
    object_free(d);
}
BENCHMARK(scroll_dictionary)->Name("dictview/scroll")->Arg(1000)->Arg(30000)->Unit(benchmark::kMillisecond);
