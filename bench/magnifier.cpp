// The lens moves within one patcher and is painted again, among few boxes and among many of the same density.
#include <benchmark/benchmark.h>
#include <kiv/jpatcher.h>

#include <cmath>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "graphics/drawing/display.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/view/magnifier.h"
#include "support/support.h"

static void move_magnifier(benchmark::State& state)
{
    start_core();
    display_init();
    auto* patcher = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr));
    object_attr_setsym(patcher, sym::toolbarid, gensym("patcherwindow"));
    int count = int(state.range(0)), columns = int(std::sqrt(count));
    for (int i = 0; i < count; ++i)
        newobject_sprintf(patcher, "@kivclass newobj @text pack @patching_rect %d %d 44 18", i % columns * 48, i / columns * 24);
    object_method(patcher, sym::vis);
    auto corner = as_view(jpatcher_get_firstview(patcher))->canvas->getScreenPosition();
    auto* magnifier = magnifier_new();
    auto& lens = *magnifier->component;
    lens.magnifyAt(corner.translated(50, 50));
    if (!magnifier->floatingpatcherview)
        state.SkipWithError("nothing is magnified");
    juce::Image image(juce::Image::ARGB, lens.getWidth(), lens.getHeight(), true);
    for (int step = 0; auto _ : state) {
        step = (step + 3) % 200;
        lens.magnifyAt(corner.translated(50 + step, 50 + step));
        juce::Graphics g(image);
        lens.paintEntireComponent(g, true);
    }
    object_free(magnifier);
    object_free(patcher);
}
BENCHMARK(move_magnifier)->Name("magnifier/move")->Arg(1000)->Arg(10000)->Unit(benchmark::kMicrosecond);
