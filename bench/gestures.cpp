// Editing by hand in patchers of 1,000 and of 10,000 boxes with cords, of which the same 1,000 are in sight.
#include <benchmark/benchmark.h>
#include <kiv/convenience.h>
#include <kiv/jpatcher.h>

#include <string>
#include <vector>

#include "core/base/collector.h"
#include "files/search/search_path.h"
#include "graphics/drawing/display.h"
#include "patcherview/components/text_field_component.h"
#include "patcherview/editing/controller.h"
#include "patcherview/typing/box_text_editor.h"
#include "support/file_tree.h"
#include "support/hand.h"
#include "support/support.h"
#include "system/events/main_queue.h"

namespace {

struct EditedPatcher {
    static constexpr int columns = 25, left = 10, top = 10, width = 1240, height = 810;

    explicit EditedPatcher(int64_t count, t_symbol* window_class = sym::empty, bool is_fan = false)
    {
        patcher = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr));
        patcher->locked = 0;
        patcher->defrect[2] = width;
        patcher->defrect[3] = height;
        for (int i = 0; i < count; ++i) {
            auto text = "@kivclass newobj @text \"pack " + std::to_string(i % 10 + 1) + "\" @patching_rect "
                + std::to_string(left + i % columns * 48) + ' ' + std::to_string(top + i / columns * 20) + " 44 18";
            boxes.push_back(static_cast<t_jbox*>(newobject_sprintf(patcher, "%s", text.c_str())));
        }
        for (size_t i = 0; i + columns < boxes.size(); ++i)
            jpatcher_connectboxes(boxes[is_fan ? 0 : i], patcher, 0, boxes[i + columns], 0, -1, 0);
        auto arguments = atoms_of(static_cast<t_object*>(patcher), window_class);
        view = static_cast<t_patcherview*>(object_new_typed(sym::nobox, sym::patcherview, 2, arguments.data()));
        canvas = view->canvas.get();
        canvas->setVisible(true);
        paint(image.getBounds());
    }
    ~EditedPatcher()
    {
        object_free(patcher);
        object_collect();
    }

    void paint(juce::Rectangle<int> area)
    {
        juce::Graphics g(image);
        g.reduceClipRegion(area);
        canvas->paintEntireComponent(g, true);
    }

    t_jpatcher* patcher;
    t_patcherview* view;
    PatcherComponent* canvas;
    std::vector<t_jbox*> boxes;
    juce::Image image { juce::Image::RGB, width, height, true };
};

void start()
{
    start_core();
    display_init();
}

// One box is dragged to and fro, snaps and gets guides; what that changes is painted.
void drag_step(benchmark::State& state)
{
    start();
    EditedPatcher edited(state.range(0));
    Hand hand(*edited.canvas);
    t_rect r = edited.boxes[512]->patching_rect;
    hand.press({ r.x + 25, r.y + 9 });
    int step = 0;
    for (auto _ : state) {
        hand.move({ r.x + 26 + ++step % 16, r.y + 9 + step % 2 * 7 });
        edited.paint({ int(r.x) - 10, int(r.y) - 25, 85, 70 });
    }
    hand.release();
    if (!controller_of(edited.patcher)->can_undo())
        state.SkipWithError("the box was not dragged");
}
BENCHMARK(drag_step)->Name("edit/drag_step")->Arg(1000)->Arg(10000)->Unit(benchmark::kMicrosecond);

// All boxes are dragged at once. In a fan one outlet feeds them all.
template<bool is_fan> void drag_all(benchmark::State& state)
{
    start();
    EditedPatcher edited(1000, sym::empty, is_fan);
    Hand hand(*edited.canvas);
    hand.drag({ 2, 2 }, { 1230, edited.boxes.back()->patching_rect.y + 30 });
    t_rect r = edited.boxes.back()->patching_rect;      // no cord of the fan crosses this one
    hand.press({ r.x + 25, r.y + 9 });
    int step = 0;
    for (auto _ : state)
        hand.move({ r.x + 26 + ++step % 16, r.y + 9 });
    hand.release();
    if (edited.canvas->selected_boxes.size() != edited.boxes.size())
        state.SkipWithError("not all boxes were selected");
}
BENCHMARK(drag_all<false>)->Name("edit/drag_all")->Unit(benchmark::kMillisecond);
BENCHMARK(drag_all<true>)->Name("edit/drag_fan")->Unit(benchmark::kMillisecond);

void select_move_undo(benchmark::State& state)
{
    start();
    EditedPatcher edited(state.range(0));
    Hand hand(*edited.canvas);
    for (auto _ : state) {
        hand.drag({ 2, 2 }, { 1230, edited.boxes.back()->patching_rect.y + 30 });
        if (edited.canvas->selected_boxes.size() != edited.boxes.size())
            state.SkipWithError("not all boxes were selected");
        edited.canvas->handleKey(juce::KeyPress(juce::KeyPress::rightKey));
        controller_of(edited.patcher)->undo();
        edited.canvas->scrollToCanvasPoint({ 0, 0 }, false);
        sched_servicequeue();
        edited.paint({ 1, 1 });
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(select_move_undo)->Name("edit/select_move_undo")->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);

void hover(benchmark::State& state)
{
    start();
    EditedPatcher edited(state.range(0));
    Hand hand(*edited.canvas);
    int step = 0;
    for (auto _ : state)
        hand.move({ 3, 100.0 + ++step % 50 });
}
BENCHMARK(hover)->Name("edit/hover")->Arg(10000)->Unit(benchmark::kMicrosecond);

// Two letters and Backspace in an object box, with completion among this many abstractions. One key is one item.
void keystroke(benchmark::State& state)
{
    start();
    FileTree files;
    for (int64_t i = 0; i < state.range(0); ++i)
        files.write("many/" + std::string(1, char('a' + i % 26)) + "ux" + std::to_string(i * 7919) + ".kivpat", "{}");
    path_buildcache();
    path_build(files.path("many"), false);
    EditedPatcher edited(25);
    edited.canvas->beginEditingWithKey(edited.boxes[0], "");
    auto* editor = edited.canvas->editingBox()->textField()->editor();
    for (auto _ : state) {
        editor->selectAll();
        for (auto key : { juce::KeyPress('u', 0, 'u'), { 'x', 0, 'x' }, juce::KeyPress(juce::KeyPress::backspaceKey) })
            editor->keyPressed(key);
    }
    state.SetItemsProcessed(3 * state.iterations());
    path_searchlist_remove(files.path("many"), false);
}
BENCHMARK(keystroke)->Name("edit/keystroke")->Arg(500)->Arg(5000)->Unit(benchmark::kMicrosecond);

// In a window, which is a real one when there is a display.
void move_all(benchmark::State& state)
{
    start();
    EditedPatcher edited(1000, sym::jwind);
    edited.view->vis();
    double way = 1;
    for (auto _ : state) {
        controller_of(edited.patcher)->move_by(edited.boxes, sym::patching_rect, way = -way, 0);
        state.PauseTiming();
        edited.paint({ 1, 1 });
        state.ResumeTiming();
    }
}
BENCHMARK(move_all)->Name("edit/move_all")->Unit(benchmark::kMillisecond)->UseRealTime();

}
