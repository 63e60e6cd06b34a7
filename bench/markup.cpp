// Markup with many runs and links, from its text to the finished layout.
#include <benchmark/benchmark.h>

#include <string>

#include "graphics/drawing/display.h"
#include "support/support.h"
#include "ui/markup/markup.h"
#include "ui/markup/markup_component.h"

static void lay_out_markup(benchmark::State& state)
{
    start_core();
    display_init();
    std::string text;
    for (int64_t i = 0; i < state.range(0); i += 2)
        text += "some plain words <a href=\"link " + std::to_string(i) + "\">and a link</a> ";
    MarkupComponent component(nullptr, true);
    component.setSize(300, 200);
    MarkupStyle style { .face = gensym("Arial"), .size = 12, .link_is_underlined = true };
    for (auto _ : state)
        if (markup_layout(&component, text, style, nullptr))
            state.SkipWithError("the text is not well-formed");
}
BENCHMARK(lay_out_markup)->Name("markup/layout")->Arg(200)->Arg(2000)->Unit(benchmark::kMillisecond);
