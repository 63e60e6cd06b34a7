// What tovrin costs for each buffer: its converters beside a plain copy, and a whole buffer switch.
#include <benchmark/benchmark.h>

#include <cstring>

#include "support/allocations.h"
#include "support/scripted_device.h"

namespace {

constexpr int32_t frames = 512;
alignas(32) double vector[frames], buffer[frames];

void copy_vector(benchmark::State& state)
{
    size_t size = sizeof vector;
    for (auto _ : state) {
        benchmark::DoNotOptimize(size);
        benchmark::DoNotOptimize(std::memcpy(buffer, vector, size));
        benchmark::ClobberMemory();
    }
}
BENCHMARK(copy_vector)->Name("tovrin/memcpy");

// The converters have no branch that depends on a sample, so the zeros that they leave serve as the next input.
void convert(benchmark::State& state)
{
    auto* format = tovrin::find_sample_format(int32_t(state.range(0)));
    for (auto _ : state) {
        format->output(vector, buffer, frames);
        benchmark::ClobberMemory();
    }
}
BENCHMARK(convert)->Name("tovrin/convert")->ArgsProduct({ { 0, 1, 2, 3, 4, 8, 9, 10, 11, 16, 17, 18, 19, 20, 24, 25, 26, 27 } });

// Half of the channels are inputs.
void switch_buffers(benchmark::State& state)
{
    ScriptedDevice::install();
    auto& script = ScriptedDevice::script;
    script.inputs = script.outputs = int32_t(state.range(0) / 2);
    script.sizes.preferred = frames;
    script.sample_type = tovrin::little_endian(tovrin::INT32);
    auto* engine = gensym("dsp")->thing;
    object_attr_setsym(engine, gensym("drivername"), gensym("tovrin"));
    object_method(engine, gensym("start"));
    script.switch_buffers(0);
    size_t before = allocations();
    for (int32_t half = 0; auto _ : state)
        script.switch_buffers(half ^= 1);
    state.counters["allocations"] = double(allocations() - before);
    object_method(engine, gensym("stop"));
    object_attr_setsym(engine, gensym("drivername"), gensym("Null"));
}
BENCHMARK(switch_buffers)->Name("tovrin/switch")->Arg(8)->Arg(64);

}
