// What the engine's chain costs: running a box that does nothing, and building the chain.
#include <benchmark/benchmark.h>
#include <kiv/audiodriver.h>
#include <kiv/box.h>

#include <vector>

#include "core/atoms/known_symbols.h"
#include "support/support.h"

namespace {

struct Idle : kiv::SignalObject {
    Idle()
    {
        z_dsp_setup(this, 1);
        outlet_new(this, "signal");
    }
    void closed() { z_dsp_free(this); }
    void dsp(t_signal** signals, int16_t*) { dsp_add(perform, this, signals[0]->vector, signals[1]->vector); }
    static t_word* perform(t_word* w) { return w + 4; }
};

// A driver without a thread: the benchmark calls for its buffers.
struct StillDriver : kiv::AudioDriver {
    static StillDriver* create(kiv::Atoms) { return active = kiv::make<StillDriver>(); }
    StillDriver()
    {
        sr = 44100;
        vs = maxvs = 64;
    }
    static inline StillDriver* active;
};

// A row of boxes, each feeding the next.
class Row {
public:
    explicit Row(int64_t length)
    {
        start_core();
        if (!kiv::class_of<Idle>) {
            class_dspinit(kiv::Class<Idle>("idle~").raw<&Idle::dsp>("dsp").get());
            kiv::Class<StillDriver>("stilldriver").raw<method_false>("driverinfo");
        }
        object_attr_setsym(sym::dsp->thing, gensym("drivername"), gensym("stilldriver"));
        for (int64_t i = 0; i < length; ++i) {
            m_boxes.push_back(kiv::make<Idle>());
            if (i > 0)
                outlet_add(outlet_nth(m_boxes[i - 1], 0), m_boxes[i]);
        }
    }
    ~Row()
    {
        object_method(sym::dsp->thing, sym::stop);
        for (auto* x : m_boxes)
            object_free(x);
    }

private:
    std::vector<Idle*> m_boxes;
};

// The time is that of one box.
void chain_run(benchmark::State& state)
{
    constexpr int boxes = 1000;
    Row row(boxes);
    object_method(sym::dsp->thing, sym::start);
    auto* driver = StillDriver::active;
    while (state.KeepRunningBatch(boxes))
        driver->callback(driver, driver->vs);
}
BENCHMARK(chain_run)->Name("chain/run");

void chain_build(benchmark::State& state)
{
    Row row(state.range(0));
    for (auto _ : state) {
        object_method(sym::dsp->thing, sym::start);
        object_method(sym::dsp->thing, sym::stop);
    }
}
BENCHMARK(chain_build)->Name("chain/build")->Arg(1000)->Arg(10000)->Unit(benchmark::kMicrosecond);

}
