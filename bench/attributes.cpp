// Getting and setting an attribute by name, compared with the plain member behind it. No listener is attached.
#include <benchmark/benchmark.h>
#include <kiv/box.h>
#include <kiv/convenience.h>

#include "support/support.h"

namespace {

struct Panel : kiv::Object {
    static Panel* create() { return kiv::make<Panel>(); }
    static Panel* make()
    {
        start_core();
        if (!kiv::class_of<Panel>)
            kiv::Class<Panel>("bench.panel").attribute<&Panel::width>("number").attribute<&Panel::rect>("rect");
        return kiv::make<Panel>();
    }
    int32_t width;
    double rect[4];
};

struct Virtual {
    virtual int32_t width() const = 0;
    virtual void set_width(int32_t width) = 0;
    virtual ~Virtual() = default;
};
struct VirtualPanel : Virtual {
    int32_t width() const override { return m_width; }
    void set_width(int32_t width) override { m_width = width; }
    int32_t m_width = 0;
};
struct VirtualHalfPanel : VirtualPanel {      // a second kind, so that the compiler can't guess which one is called
    int32_t width() const override { return m_width / 2; }
    void set_width(int32_t width) override { m_width = 2 * width; }
};

template<class Call> void with_virtual(benchmark::State& state, Call call)
{
    VirtualPanel panel;
    VirtualHalfPanel half;
    Virtual* x = state.max_iterations == 0 ? &half : &panel;
    for (auto _ : state) {
        benchmark::DoNotOptimize(x);
        call(x);
    }
}

template<class Call> void with_object(benchmark::State& state, Call call)
{
    auto* panel = Panel::make();
    for (auto _ : state)
        call(panel);
    object_free(panel);
}

void virtual_get(benchmark::State& state)
{
    with_virtual(state, [](Virtual* x) { benchmark::DoNotOptimize(x->width()); });
}
BENCHMARK(virtual_get)->Name("attr/virtual get");

void virtual_set(benchmark::State& state)
{
    with_virtual(state, [](Virtual* x) {
        x->set_width(3);
        benchmark::ClobberMemory();
    });
}
BENCHMARK(virtual_set)->Name("attr/virtual set");

void getlong(benchmark::State& state)
{
    with_object(state, [](void* x) { benchmark::DoNotOptimize(object_attr_getlong(x, sym::number)); });
}
BENCHMARK(getlong)->Name("attr/getlong");

void setlong(benchmark::State& state)
{
    with_object(state, [](void* x) { object_attr_setlong(x, sym::number, 3); });
}
BENCHMARK(setlong)->Name("attr/setlong");

void get_rect(benchmark::State& state)
{
    with_object(state, [](void* x) {
        double rect[4];
        object_attr_getdouble_array(x, sym::rect, 4, rect);
        benchmark::DoNotOptimize(rect);
    });
}
BENCHMARK(get_rect)->Name("attr/get 4 doubles");

void set_by_message(benchmark::State& state)
{
    with_object(state, [](void* x) { object_method_long(x, sym::number, 3, nullptr); });
}
BENCHMARK(set_by_message)->Name("attr/message");

}
