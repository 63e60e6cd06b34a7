// What parameters cost. Compare param/off with param/button, param/load with param/off, param/automate with param/float, and each
// size with the other.
#include <benchmark/benchmark.h>

#include <vector>

#include "core/base/collector.h"
#include "support/allocations.h"
#include "support/parameters.h"
#include "system/events/main_queue.h"

namespace {

// Makes so many boxes in a new patcher and sends it "loadbang". The counter "each" is the time for one box.
void make_boxes(benchmark::State& state, const char* name, bool is_parameter, bool is_named)
{
    start_core();
    load_everyday_class(name);
    std::vector<t_dictionary*> boxes;
    for (int64_t i = 0; i < state.range(0); ++i) {
        auto own_name = "level" + std::to_string(i);
        auto settings = "@parameter_type 1 @parameter_mmax 100" + (is_named ? " @parameter_longname " + own_name : "");
        boxes.push_back(is_parameter ? ParameterPatcher::description(name + (is_named ? " @varname " + own_name : ""), settings)
                                     : dictionary_sprintf("@kivclass %s", name));
    }
    for (auto _ : state) {
        ParameterPatcher p;
        for (auto* box : boxes)
            p.patcher->make_box(box);
        p.patcher->loadbang();
        state.PauseTiming();
        object_free(p.patcher);
        object_collect();
        object_collect();
        state.ResumeTiming();
    }
    state.counters["each"] = { double(boxes.size()),
        benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert };
    for (auto* box : boxes)
        object_free(box);
}
BENCHMARK_CAPTURE(make_boxes, a, "button", false, false)->Name("param/button")->Arg(200);
BENCHMARK_CAPTURE(make_boxes, b, "slider", false, false)->Name("param/off")->Arg(200);
BENCHMARK_CAPTURE(make_boxes, c, "slider", true, true)->Name("param/load/named")->Arg(200)->Arg(2000);
BENCHMARK_CAPTURE(make_boxes, d, "slider", true, false)->Name("param/load/unnamed")->Arg(200)->Arg(2000);

void send_float(benchmark::State& state)
{
    ParameterPatcher p;
    auto* box = p.add("flonum");
    p.load();
    double value = 0;
    for (auto _ : state)
        object_method(box, sym::float_, value = 100 - value);
}
BENCHMARK(send_float)->Name("param/float");

void automate(benchmark::State& state)
{
    ParameterPatcher p;
    auto* box = p.add("flonum");
    p.load();
    auto* hub = p.hub();
    double value = 0, time = p.now();
    auto send = [&] { object_method(hub, gensym("setautomationvalue"), 0, value = 100 - value, time += 2, 0.0, 0); };
    send();      // the hub makes its ramp list
    size_t before = allocations();
    for (auto _ : state)
        send();
    state.counters["allocations"] = double(allocations() - before);
    if (object_attr_getfloat(box, sym::valueof) != value)
        state.SkipWithError("the value didn't reach the box");
}
BENCHMARK(automate)->Name("param/automate");

void tick(benchmark::State& state)
{
    ParameterPatcher p;
    for (int64_t i = 0; i < state.range(0); ++i)
        p.add("flonum");
    p.load();
    p.ask("show_window");
    for (int32_t index = 0; index < 10; ++index)
        p.automate(index, 127, 1e9);
    for (auto _ : state) {
        scheduler_settime(nullptr, p.now() + 2);
        p.ask("tick");
    }
}
BENCHMARK(tick)->Name("param/tick")->Arg(200)->Arg(2000);

// Deletes all boxes, while the parameter window lists them and without it.
template<bool has_window> void delete_boxes(benchmark::State& state)
{
    for (auto _ : state) {
        state.PauseTiming();
        ParameterPatcher p;
        std::vector<t_object*> boxes;
        for (int64_t i = 0; i < state.range(0); ++i)
            boxes.push_back(p.add("flonum"));
        p.load();
        if (has_window)
            p.ask("show_window");
        sched_servicequeue();
        state.ResumeTiming();
        for (auto* box : boxes)
            object_free(box);
        sched_servicequeue();
    }
}
BENCHMARK(delete_boxes<true>)->Name("param/window")->Arg(1000)->Unit(benchmark::kMillisecond);
BENCHMARK(delete_boxes<false>)->Name("param/no_window")->Arg(1000)->Unit(benchmark::kMillisecond);

}
