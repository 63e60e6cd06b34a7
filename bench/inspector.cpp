// The inspector: from a new selection to its picture, and following an attribute that changes. Compare inspector/select/1 with
// paint_whole_window.
#include <benchmark/benchmark.h>
#include <kiv/convenience.h>

#include <string>
#include <vector>

#include "core/atoms/atom.h"
#include "dataview/inspector/controller.h"
#include "graphics/drawing/display.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/view/view.h"
#include "support/support.h"
#include "system/events/main_queue.h"

namespace {

struct Sidebar {
    explicit Sidebar(int64_t count)
    {
        start_core();
        display_init();
        patcher = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr));
        for (int64_t i = 0; i < count; ++i)
            boxes.push_back(static_cast<t_object*>(newobject_sprintf(patcher, "@kivclass newobj @text pack")));
        auto words = atoms_of(static_cast<t_object*>(patcher), sym::empty);
        view = static_cast<t_object*>(object_new_typed(sym::nobox, sym::patcherview, 2, words.data()));
        controller = jinspector_inspect(view, {}, true);
        canvas = as_view(jinspector_show(controller))->canvas.get();
        canvas->setSize(image.getWidth(), image.getHeight());
    }
    ~Sidebar() { object_free(patcher); }

    void show(Inspectees selection)
    {
        controller->inspect(view, selection);
        controller->inspector->select_view(VIEW_ALL);
        sched_servicequeue();
        juce::Graphics g(image);
        canvas->paintEntireComponent(g, true);
    }

    t_jpatcher* patcher;
    t_object* view;
    t_inspectorcontroller* controller;
    PatcherComponent* canvas;
    std::vector<t_object*> boxes;
    juce::Image image { juce::Image::RGB, 500, 400, true };
};

// The selection goes back and forth between two sets of that many boxes.
void select_boxes(benchmark::State& state)
{
    auto count = size_t(state.range(0));
    Sidebar sidebar(state.range(0) + 1);
    size_t first = 0;
    for (auto _ : state)
        sidebar.show(Inspectees(sidebar.boxes).subspan(first ^= 1, count));
}
BENCHMARK(select_boxes)->Name("inspector/select")->Arg(1)->Arg(100)->Arg(1000)->Unit(benchmark::kMillisecond);

// One change among that many rows, until its cell has the new value.
void follow_attribute(benchmark::State& state)
{
    Sidebar sidebar(1);
    auto* box = sidebar.boxes[0];
    for (int64_t i = 0; i < state.range(0); ++i) {
        auto* name = gensym(("value" + std::to_string(i)).c_str());
        object_addattr_parse(box, name->name, sym::long_, 0, "0");
        object_attr_addattr_parse(box, name, "category", sym::symbol, 0, "A");
    }
    sidebar.show(sidebar.boxes);
    auto* followed = gensym("value0");
    int32_t value = 0;
    for (auto _ : state) {
        object_attr_setlong(box, followed, ++value);
        sched_servicequeue();
    }
}
BENCHMARK(follow_attribute)->Name("inspector/follow")->Arg(50)->Arg(500)->Unit(benchmark::kMicrosecond);

}
