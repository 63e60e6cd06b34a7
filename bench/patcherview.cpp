// Windows of many boxes: painted whole and in part, opened, and with all their numbers changing.
#include <benchmark/benchmark.h>
#include <kiv/convenience.h>
#include <kiv/jpatcher.h>

#include <string>
#include <vector>

#include "core/atoms/atom.h"
#include "graphics/drawing/display.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/patcherview.h"
#include "support/support.h"
#include "system/events/main_queue.h"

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

// From the document to the first picture. Without "linecount" each comment looks for a width at which it takes one line.
void long_comments(benchmark::State& state, bool has_line_count)
{
    start_core();
    display_init();
    juce::Image image(juce::Image::RGB, 1210, 810, true);
    int serial = 0;      // no two texts are the same, so that none is measured from a cache
    for (auto _ : state) {
        auto* patcher = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr));
        for (int i = 0; i < 700; ++i) {
            auto text = std::to_string(1000000 + serial++);
            while (text.size() < 300)
                text += " some words to read";
            newobject_sprintf(patcher, "@kivclass comment @text \"%s\" @patching_rect %d %d 300 90 %s", text.c_str(), i % 4 * 300,
                i / 4 * 100, has_line_count ? "@linecount 6" : "");
        }
        auto arguments = atoms_of(static_cast<t_object*>(patcher), sym::empty);
        auto& canvas = *static_cast<t_patcherview*>(object_new_typed(sym::nobox, sym::patcherview, 2, arguments.data()))->canvas;
        canvas.setSize(image.getWidth(), image.getHeight());
        juce::Graphics g(image);
        canvas.paintEntireComponent(g, true);
        state.PauseTiming();
        object_free(patcher);
        state.ResumeTiming();
    }
}
BENCHMARK_CAPTURE(long_comments, , false)->Name("view/long_comments")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(long_comments, , true)->Name("view/long_comments_with_linecount")->Unit(benchmark::kMillisecond);

// One frame in a window on the display: each of 1000 number boxes gets a new value, and what that changes is painted.
void changing_numbers(benchmark::State& state)
{
    start_core();
    display_init();
    auto* patcher = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr));
    patcher->defrect[2] = 1210;
    patcher->defrect[3] = 810;
    for (int i = 0; i < 1000; ++i)
        newobject_sprintf(patcher, "@kivclass number @patching_rect %d %d 44 18", i % 25 * 48, i / 25 * 20);
    patcher->vis();
    auto* view = as_view(patcher->first_view());
    auto* peer = view ? view->canvas->getPeer() : nullptr;
    if (!peer)
        state.SkipWithError("needs a display");
    else
        juce::MessageManager::getInstance()->runDispatchLoopUntil(300);
    auto boxes = patcher->boxes();
    double usual_interval = redraw_interval.exchange(0);
    int32_t count = 0;
    for (auto _ : state) {
        for (auto* b : boxes) {
            t_atom value = as_atom(++count % 997);
            typedmess(b, sym::int_, 1, &value);
        }
        sysqelem_service();
        peer->performAnyPendingRepaintsNow();
        state.PauseTiming();      // no further frame is painted until the display has taken this one
        juce::MessageManager::getInstance()->runDispatchLoopUntil(20);
        state.ResumeTiming();
    }
    redraw_interval = usual_interval;
    object_free(patcher);
}
BENCHMARK(changing_numbers)->Name("view/changing_numbers")->Unit(benchmark::kMillisecond);

}
