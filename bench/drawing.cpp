// Drawing boxes, layers and text.
#include <kiv/textlayout.h>

#include <benchmark/benchmark.h>

#include "graphics/drawing/context.h"
#include "graphics/text/typeface.h"

namespace {

constexpr int width = 106, height = 28;
const char* const label = "metro 250 @active 1";

struct Canvas {
    juce::Image image { juce::Image::RGB, 400, 200, true };
    juce::Graphics graphics { image };
};

}

// A box as it is painted: a rounded, filled and outlined rectangle with a line of text.
static void draw_box(benchmark::State& state)
{
    Canvas canvas;
    auto* font = jfont_create("Arial", 0, 0, 13);
    auto* layout = jtextlayout_create();
    for (auto _ : state) {
        auto* g = jgraphics_create_forpaint(canvas.graphics, {}, width, height);
        jgraphics_set_source_rgba(g, 0.9, 0.9, 0.9, 1);
        jgraphics_rectangle_rounded(g, 1, 1, width - 2, height - 2, 10, 10);
        jgraphics_fill_preserve(g);
        jgraphics_set_source_rgba(g, 0.3, 0.3, 0.3, 1);
        jgraphics_stroke(g);
        jtextlayout_set(layout, label, font, 4, 2, width, height - 4, JUSTIFY_LEFT | JUSTIFY_MIDDLE, LAYOUT_ONE_LINE);
        jtextlayout_draw(layout, g);
        jgraphics_destroy(g);
    }
    jtextlayout_destroy(layout);
    jfont_destroy(font);
}
BENCHMARK(draw_box)->Name("draw/box");

static void draw_box_directly(benchmark::State& state)
{
    Canvas canvas;
    auto font = make_font("Arial", false, false, 13);
    for (auto _ : state) {
        auto& g = canvas.graphics;
        juce::Path outline;
        outline.addRoundedRectangle(1, 1, width - 2, height - 2, 5);
        g.setColour(juce::Colour(230, 230, 230));
        g.fillPath(outline);
        g.setColour(juce::Colour(77, 77, 77));
        g.strokePath(outline, juce::PathStrokeType(1));
        juce::GlyphArrangement text;
        text.addCurtailedLineOfText(font, label, 4, 0, width, false);
        text.justifyGlyphs(0, text.getNumGlyphs(), 4, 2, width, height - 4, juce::Justification::centredLeft);
        g.setColour(juce::Colours::black);
        text.draw(g);
    }
}
BENCHMARK(draw_box_directly)->Name("draw/box-directly");

// A layer: what a box drew once, put on the window again.
static void draw_layer(benchmark::State& state)
{
    Canvas canvas;
    auto* layer = jgraphics_image_surface_create(SURFACE_ARGB, width, height);
    auto* g = jgraphics_create_forpaint(canvas.graphics, {}, 400, 200);
    for (auto _ : state)
        jgraphics_image_surface_draw(g, layer, { 0, 0, width, height }, { 10, 10, width, height });
    jgraphics_destroy(g);
    jgraphics_surface_destroy(layer);
}
BENCHMARK(draw_layer)->Name("draw/layer");

static void draw_layer_directly(benchmark::State& state)
{
    Canvas canvas;
    juce::Image layer(juce::Image::ARGB, width, height, true);
    for (auto _ : state)
        canvas.graphics.drawImageAt(layer, 10, 10);
}
BENCHMARK(draw_layer_directly)->Name("draw/layer-directly");

// Texts of one length: always another one, or the same again.
template<bool is_new> static void measure_text(benchmark::State& state)
{
    auto* font = jfont_create("Arial", 0, 0, 13);
    char text[] = "metro 250 @active 00000000";
    double width_found, height_found;
    jfont_text_measure(font, "metro 0123456789 @active", &width_found, &height_found);
    int number = 0;
    for (auto _ : state) {
        if (is_new)
            for (int i = 0, n = number++; i < 8; i++, n /= 10)
                text[18 + i] = char('0' + n % 10);
        jfont_text_measure(font, text, &width_found, &height_found);
        benchmark::DoNotOptimize(width_found);
    }
    jfont_destroy(font);
}
BENCHMARK(measure_text<true>)->Name("text/measure");
BENCHMARK(measure_text<false>)->Name("text/measure-cached");
