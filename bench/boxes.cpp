// What a message costs on its way through a box. The counter "each" is the time for each message that the box sends, with
// what the one into it took: compare it with send/int.
#include <benchmark/benchmark.h>
#include <kiv/box.h>

#include <filesystem>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/plugins/plugin.h"
#include "core/text/atom_text.h"
#include "support/support.h"

namespace {

struct Sink : kiv::Object {
    void bang() { ++count; }
    void take_int(int32_t) { ++count; }
    void take_list(t_symbol*, kiv::Atoms) { ++count; }
    int64_t count;
};

void run(benchmark::State& state, const char* text, void (*send)(t_outlet* o))
{
    start_core();
    if (!kiv::class_of<Sink>)
        kiv::Class<Sink>("bench.sink").on<&Sink::bang>("bang").on<&Sink::take_int>("int").on<&Sink::take_list>("list");
    auto words = atoms_parsetext(text);
    auto* box = static_cast<t_object*>(object_new_typed(sym::box, words[0].s, int32_t(words.size()) - 1, words.data() + 1));
    auto *source = kiv::make<Sink>(), *sink = kiv::make<Sink>();
    auto* out = outlet_new(source, nullptr);
    outlet_add(out, box);
    for (int32_t i = 0; i < outlet_count(box); ++i)
        outlet_add(outlet_nth(box, i), sink);
    for (auto _ : state)
        send(out);
    state.counters["each"] = benchmark::Counter(double(sink->count), benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
    object_free(source);
    object_free(box);
    object_free(sink);
}

void route(benchmark::State& state)
{
    run(state, "route 1 2 3", [](t_outlet* o) {
        t_atom atoms[] { { ATOM_LONG, { .l = 2 } }, { ATOM_LONG, { .l = 5 } } };
        outlet_list(o, sym::list, 2, atoms);
    });
}
BENCHMARK(route)->Name("box/route");

void pack(benchmark::State& state)
{
    run(state, "pack 0 0 0", [](t_outlet* o) { outlet_int(o, 1); });
}
BENCHMARK(pack)->Name("box/pack");

void trigger(benchmark::State& state)
{
    run(state, "trigger b i i b", [](t_outlet* o) { outlet_int(o, 1); });
}
BENCHMARK(trigger)->Name("box/trigger");

void coll(benchmark::State& state)
{
    start_core();
    if (!class_findbyname(sym::box, sym::coll))
        load_plugin((std::filesystem::read_symlink("/proc/self/exe").parent_path() / "plugins/coll.kve").c_str(), sym::coll);
    auto* filled =
        static_cast<t_object*>(object_new_typed(sym::box, sym::coll, 1, std::vector { as_atom(gensym("bench")) }.data()));
    for (int32_t i = 0; i < 128; ++i)
        object_method_typed(filled, sym::list, 2, std::vector { as_atom(i), as_atom(i + 1) }.data(), nullptr);
    run(state, "coll bench", [](t_outlet* o) { outlet_int(o, 60); });
    object_free(filled);
}
BENCHMARK(coll)->Name("box/coll");

}
