// Painting the rows of a project view that can be seen, in a short and in a long list. The second argument is 1 for the
// list's end, where JUCE counts the rows above each that it paints.
#include <benchmark/benchmark.h>
#include <kiv/box.h>

#include "docs/project_window/to_project_view.h"
#include "docs/project_window/view.h"
#include "docs/project_window/view_component.h"
#include "graphics/drawing/display.h"
#include "support/events.h"
#include "support/support.h"

namespace {

// A client with one category.
struct LongList : kiv::Object {
    static LongList* create(int32_t count) { return kiv::make<LongList>(count); }
    explicit LongList(int32_t count)
        : count(count)
    {
    }

    int32_t count_categories() { return 1; }
    LongList* category(int32_t) { return this; }
    int32_t count_items(void*) { return count; }
    void get_item(void*, int32_t, const char** name, const char** kind, int32_t* flags)
    {
        *name = "a recording.wav";
        *kind = "audiofile";
        *flags = PROJECTVIEW_EXPLICIT | PROJECTVIEW_LOCAL;
        ++painted;
    }

    int32_t count;
    int64_t painted = 0;
};

void paint_rows(benchmark::State& state)
{
    start_core();
    display_init();
    if (!kiv::class_of<LongList>)
        kiv::Class<LongList>("bench.longlist", sym::nobox)
            .on<&LongList::count_categories>(to_project_client::getnumcategories)
            .on<&LongList::category>(to_project_client::getcategoryreference)
            .on<&LongList::count_items>(to_project_client::getnumitemsforcategory)
            .on<&LongList::get_item>(to_project_client::getitemincategory);
    auto* client = LongList::create(int32_t(state.range(0)));
    {
        ProjectViewComponent component(nullptr, nullptr, client);
        component.setSize(300, 500);
        auto paint = [&] { return component.createComponentSnapshot(component.getLocalBounds()); };
        if (!comes_about([&] { return paint().isValid() && client->painted > 0; }))
            state.SkipWithError("no row is painted");
        auto& viewport = *static_cast<juce::TreeView*>(component.getChildComponent(0))->getViewport();
        viewport.setViewPositionProportionately(0, double(state.range(1)));
        for (auto _ : state)
            benchmark::DoNotOptimize(paint());
    }
    object_free(client);
}
BENCHMARK(paint_rows)->Name("project/view")->ArgsProduct({ { 50, 5000 }, { 0, 1 } })->Unit(benchmark::kMicrosecond);

}
