// A window of 1000 object boxes with cords, painted whole and in part.
#include <benchmark/benchmark.h>
#include <kiv/convenience.h>
#include <kiv/jpatcher.h>

#include <string>
#include <vector>

#include "core/atoms/atom.h"
#include "graphics/drawing/display.h"
#include "patcherview/canvas/canvas.h"
#include "support/support.h"

namespace {

struct Window {
    Window()
    {
        start_core();
        display_init();
        patcher = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr));
        for (int i = 0; i < 1000; ++i) {
            auto text = "@kivclass newobj @text \"pack " + std::to_string(i % 10 + 1) + "\" @patching_rect "
                + std::to_string(i % 25 * 48) + ' ' + std::to_string(i / 25 * 20) + " 44 18";
            boxes.push_back(static_cast<t_jbox*>(newobject_sprintf(patcher, "%s", text.c_str())));
        }
        for (size_t i = 0; i + 25 < boxes.size(); ++i)
            jpatcher_connectboxes(boxes[i], patcher, 0, boxes[i + 25], 0, -1, 0);
        auto arguments = atoms_of(static_cast<t_object*>(patcher), sym::empty);
        canvas = static_cast<t_patcherview*>(object_new_typed(sym::nobox, sym::patcherview, 2, arguments.data()))->canvas.get();
        canvas->setSize(image.getWidth(), image.getHeight());
        paint(image.getBounds());
    }
    ~Window() { object_free(patcher); }

    void paint(juce::Rectangle<int> area)
    {
        juce::Graphics g(image);
        g.reduceClipRegion(area);
        canvas->paintEntireComponent(g, true);
    }

    t_jpatcher* patcher;
    PatcherComponent* canvas;
    std::vector<t_jbox*> boxes;
    juce::Image image { juce::Image::RGB, 1210, 810, true };
};

void paint_whole_window(benchmark::State& state)
{
    Window window;
    for (auto _ : state)
        window.paint(window.image.getBounds());
}
BENCHMARK(paint_whole_window)->Unit(benchmark::kMillisecond);

void paint_all_boxes_anew(benchmark::State& state)
{
    Window window;
    for (auto _ : state) {
        for (auto* b : window.boxes)
            window.canvas->boxChanged(sym::redraw, b);
        window.paint(window.image.getBounds());
    }
}
BENCHMARK(paint_all_boxes_anew)->Unit(benchmark::kMillisecond);

void paint_one_changed_box(benchmark::State& state)
{
    Window window;
    auto* b = window.boxes[500];
    auto* c = window.canvas->getComponentForObject(b);
    auto area = window.canvas->getLocalArea(c, c->getLocalBounds());
    for (auto _ : state) {
        window.canvas->boxChanged(sym::redraw, b);
        window.paint(area);
    }
}
BENCHMARK(paint_one_changed_box)->Unit(benchmark::kMillisecond);

}
