// Making patchers from documents, and documents from them: what a box with its cord costs in time and memory, however many there are, and one
// outlet joined to many boxes against as many single cords, and one file that many boxes ask for.
#include <benchmark/benchmark.h>
#include <kiv/loader.h>
#include <kiv/uibox.h>

#include <fstream>
#include <malloc.h>
#include <string>
#include <sys/inotify.h>
#include <unistd.h>

#include "core/atoms/atom.h"
#include "core/base/collector.h"
#include "core/containers/dictionary.h"
#include "patcher/cords/patchline.h"
#include "patcherview/editing/controller.h"
#include "support/file_tree.h"
#include "support/support.h"

namespace {

struct Pass : kiv::Object {
    static Pass* create(kiv::Atoms) { return kiv::make<Pass>(); }
    Pass()
        : out(outlet_new(this, nullptr))
    {
    }
    void pass(int32_t number) { outlet_int(out, number); }
    t_outlet* out;
};

void set_up()
{
    start_core();
    if (!kiv::class_of<Pass>)
        kiv::Class<Pass>("benchpass").on<&Pass::pass>("int");
}

std::string contents(int64_t boxes, bool is_fan, const std::string& class_name = "benchpass")
{
    std::string text = "{\"boxes\": [";
    for (int64_t i = 0; i < boxes; ++i)
        text += std::string(i ? ", " : "") + "{\"box\": {\"kivclass\": \"newobj\", \"id\": \"obj-" + std::to_string(i + 1)
            + "\", \"numinlets\": 1, \"numoutlets\": 1, \"outlettype\": [\"\"], \"patching_rect\": ["
            + std::to_string(i % 40 * 25) + ", " + std::to_string(i / 40 * 30) + ", 60, 22], \"text\": \"" + class_name + ' '
            + std::to_string(i) + "\"}}";
    text += "], \"lines\": [";
    for (int64_t i = 1; i < boxes; ++i)
        text += std::string(i > 1 ? ", " : "") + "{\"patchline\": {\"source\": [\"obj-" + std::to_string(is_fan ? 1 : i)
            + "\", 0], \"destination\": [\"obj-" + std::to_string(i + 1) + "\", 0]}}";
    return text + "]}";
}

t_dictionary* document(int64_t boxes, bool is_fan)
{
    auto* d = dictionary_new();
    dictionary_deserializeblob(d, 0, contents(boxes, is_fan).c_str());
    return d;
}

size_t resident_bytes()
{
    size_t total = 0, resident = 0;
    std::ifstream("/proc/self/statm") >> total >> resident;
    return resident * getpagesize();
}

t_object* load(t_dictionary* d)
{
    t_atom argument = as_atom(static_cast<t_object*>(d));
    return static_cast<t_object*>(object_new_typed(sym::nobox, sym::jpatcher, 1, &argument));
}

// Only the first patcher of a process takes new memory, so this one comes before the others.
void memory(benchmark::State& state)
{
    set_up();
    auto* d = document(state.range(0), false);
    object_free(load(document(100, false)));
    malloc_trim(0);
    size_t before = resident_bytes();
    t_object* p = nullptr;
    for (auto _ : state)
        p = load(d);
    state.counters["bytes/box"] = double(resident_bytes() - before) / double(state.range(0));
    object_free(d);
    object_free(p);
}
BENCHMARK(memory)->Name("patcher/memory")->Arg(10000)->Iterations(1)->Unit(benchmark::kMillisecond);

template<bool is_fan> void load(benchmark::State& state)
{
    set_up();
    for (auto _ : state) {
        state.PauseTiming();
        auto* d = document(state.range(0), is_fan);
        state.ResumeTiming();
        auto* p = load(d);
        state.PauseTiming();
        object_free(d);
        object_free(p);
        object_collect();
        state.ResumeTiming();
    }
    state.counters["time/box"] = benchmark::Counter(
        double(state.iterations() * state.range(0)), benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
}
BENCHMARK(load<false>)->Name("patcher/load")->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);
BENCHMARK(load<true>)->Name("patcher/fan")->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);

// ---- editing large patchers of everyday shapes: ten times the boxes should take about ten times as long ----------------------------

using Edit = void (*)(t_jpatchercontroller* c, const std::vector<t_jbox*>& boxes);

t_jpatcher* patcher_of(t_dictionary* d)
{
    auto* p = static_cast<t_jpatcher*>(load(d));
    object_free(d);
    return p;
}

template<t_dictionary* (*make)(int64_t boxes), Edit prepare, Edit edit> void time_edit(benchmark::State& state)
{
    set_up();
    for (auto _ : state) {
        state.PauseTiming();
        auto* p = patcher_of(make(state.range(0)));
        auto* c = controller_of(p);
        prepare(c, p->boxes());
        object_collect();
        state.ResumeTiming();
        edit(c, p->boxes());
        state.PauseTiming();
        object_free(p);
        object_collect();
        object_collect();
        state.ResumeTiming();
    }
}

// One outlet feeds all other boxes.
t_dictionary* fan(int64_t boxes) { return document(boxes, true); }

// Boxes that share a name, as far as they can: "a", "a[1]", "a[2]" ...
t_dictionary* namesakes(int64_t boxes)
{
    std::string text = "{\"boxes\": [";
    for (int64_t i = 0; i < boxes; ++i)
        text += std::string(i ? ", " : "") + "{\"box\": {\"kivclass\": \"newobj\", \"text\": \"benchpass\", \"varname\": \"a\"}}";
    auto* d = dictionary_new();
    dictionary_deserializeblob(d, 0, (text + "]}").c_str());
    return d;
}

void do_nothing(t_jpatchercontroller*, const std::vector<t_jbox*>&) { }
void move(t_jpatchercontroller* c, const std::vector<t_jbox*>& boxes) { c->move_by(boxes, sym::patching_rect, 15, 0); }
void remove(t_jpatchercontroller* c, const std::vector<t_jbox*>& boxes)
{
    AtomList words;
    c->remove_boxes(sym::removeobjects, words << boxes);
}
void put_behind(t_jpatchercontroller* c, const std::vector<t_jbox*>& boxes)
{
    AtomList words;
    c->change_layer(sym::includebg, words << boxes);
}
void undo(t_jpatchercontroller* c, const std::vector<t_jbox*>&) { c->undo(); }
void copy_and_paste(t_jpatchercontroller* c, const std::vector<t_jbox*>& boxes)
{
    auto* copy = dictionary_of(c->patcher, boxes);
    c->paste_dictionary(copy, 0);
    object_free(copy);
}

void in_two_sizes(benchmark::internal::Benchmark* b) { b->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond); }
BENCHMARK_TEMPLATE(time_edit, fan, do_nothing, move)->Name("patcher/fan/move")->Apply(in_two_sizes);
BENCHMARK_TEMPLATE(time_edit, fan, move, undo)->Name("patcher/fan/move_undone")->Apply(in_two_sizes);
BENCHMARK_TEMPLATE(time_edit, fan, do_nothing, remove)->Name("patcher/fan/delete")->Apply(in_two_sizes);
BENCHMARK_TEMPLATE(time_edit, fan, remove, undo)->Name("patcher/fan/delete_undone")->Apply(in_two_sizes);
BENCHMARK_TEMPLATE(time_edit, fan, put_behind, undo)->Name("patcher/background_undone")->Apply(in_two_sizes);
BENCHMARK_TEMPLATE(time_edit, namesakes, do_nothing, copy_and_paste)->Name("patcher/names")->Apply(in_two_sizes);

template<t_dictionary* (*make)(int64_t boxes)> void time_closing(benchmark::State& state)
{
    set_up();
    size_t before = resident_bytes();
    for (auto _ : state) {
        state.PauseTiming();
        auto* p = patcher_of(make(state.range(0)));
        object_collect();
        state.ResumeTiming();
        object_free(p);
        object_collect();
        object_collect();
    }
    state.counters["kept"] = double(resident_bytes()) - double(before);      // bytes that the process doesn't give back
}
t_dictionary* row(int64_t boxes) { return document(boxes, false); }
BENCHMARK(time_closing<row>)->Name("patcher/row/close")->Apply(in_two_sizes);
BENCHMARK(time_closing<fan>)->Name("patcher/fan/close")->Apply(in_two_sizes);

t_dictionary* receivers(int64_t boxes)
{
    std::string text = "{\"boxes\": [";
    for (int64_t i = 0; i < boxes; ++i)
        text += std::string(i ? ", " : "") + "{\"box\": {\"kivclass\": \"newobj\", \"text\": \"receive bench\"}}";
    auto* d = dictionary_new();
    dictionary_deserializeblob(d, 0, (text + "]}").c_str());
    return d;
}
BENCHMARK(time_closing<receivers>)->Name("patcher/receivers")->Apply(in_two_sizes);

void save(benchmark::State& state)
{
    set_up();
    auto* d = document(state.range(0), false);
    auto* p = load(d);
    object_free(d);
    for (auto _ : state) {
        auto* written = dictionary_new();
        object_method(p, sym::appendtodictionary, written);
        state.PauseTiming();
        object_free(written);
        state.ResumeTiming();
    }
    object_free(p);
    object_collect();
}
BENCHMARK(save)->Name("patcher/save")->Arg(10000)->Unit(benchmark::kMillisecond);

// How often a file was opened, as the kernel reports it.
class Openings {
public:
    explicit Openings(const std::string& file) { inotify_add_watch(m_watch, file.c_str(), IN_OPEN); }
    ~Openings() { close(m_watch); }
    int64_t take()
    {
        int64_t count = 0;
        alignas(inotify_event) char events[4096];
        for (ssize_t size; (size = ::read(m_watch, events, sizeof events)) > 0;)
            for (ssize_t i = 0; i < size; ++count)
                i += ssize_t(sizeof(inotify_event) + reinterpret_cast<inotify_event*>(events + i)->len);
        return count;
    }

private:
    int m_watch = inotify_init1(IN_NONBLOCK);
};

void abstraction(benchmark::State& state)
{
    set_up();
    FileTree tree;
    tree.write("benchpart.kivpat", "{\"patcher\": " + contents(10, false) + '}');
    tree.write("whole.kivpat", "{\"patcher\": " + contents(state.range(0), false, "benchpart") + '}');
    Openings openings(tree.name + "/benchpart.kivpat");
    for (auto _ : state) {
        auto* p = fileload("whole.kivpat", tree.path(""));
        state.PauseTiming();
        int64_t count = openings.take();
        state.counters["opened"] = double(count);
        if (!p || count != 1)
            state.SkipWithError("the file was not opened once");
        object_free(p);
        object_collect();
        state.ResumeTiming();
    }
    state.counters["time/instance"] = benchmark::Counter(
        double(state.iterations() * state.range(0)), benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
}
BENCHMARK(abstraction)->Name("patcher/abstraction")->Arg(1000)->Unit(benchmark::kMillisecond);

}
