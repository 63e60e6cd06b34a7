// Message text: written and read again, and run.
#include <benchmark/benchmark.h>
#include <kiv/box.h>

#include <random>

#include "core/atoms/atombuf.h"
#include "support/support.h"

namespace {

class Counter : public kiv::Object {
public:
    static Counter* create() { return kiv::make<Counter>(); }
    static void set_up() { kiv::Class<Counter>("bench.textcounter").on<&Counter::count>("list"); }
    void count(t_symbol*, kiv::Atoms atoms) { total += int32_t(atoms.size()); }
    int32_t total;
};

Counter* counter()
{
    start_core();
    if (!kiv::class_of<Counter>)
        Counter::set_up();
    return Counter::create();
}

// Half of them names, four in ten integers, one in ten floats. Names recur, as they do in patchers.
std::vector<t_atom> typical_atoms()
{
    std::mt19937 engine(1);
    std::vector<t_symbol*> names(1000);
    for (auto*& s : names) {
        std::string name;
        for (auto length = 2 + engine() % 10; length > 0; --length)
            name += char('a' + engine() % 26);
        s = gensym(name.c_str());
    }
    std::vector<t_atom> atoms(20000);
    for (auto& a : atoms) {
        auto kind = engine() % 10;
        if (kind < 5)
            atom_setsym(&a, names[engine() % names.size()]);
        else if (kind < 9)
            atom_setlong(&a, int32_t(engine() % 2000) - 500);
        else
            atom_setfloat(&a, double(engine() % 100000) / 100);
    }
    return atoms;
}

void roundtrip(benchmark::State& state)
{
    start_core();
    auto atoms = typical_atoms();
    size_t bytes = 0;
    for (auto _ : state) {
        auto text = message_text(atoms);
        bytes += text.size();
        auto read = atoms_parsetext(text);
        if (read.size() != atoms.size())
            state.SkipWithError("atoms were lost");
    }
    state.SetBytesProcessed(int64_t(bytes));
}
BENCHMARK(roundtrip)->Name("text/roundtrip");

void evaluate(benchmark::State& state)
{
    auto* receiver = counter();
    auto* text = atombuf_new(0, nullptr);
    atombuf_parsetext(&text, "$1 2 3 4", 0);
    t_atom argument;
    atom_setlong(&argument, 1);
    for (auto _ : state)
        atombuf_eval(text, 1, &argument, receiver);
    benchmark::DoNotOptimize(receiver->total);
    atombuf_free(text);
    object_free(receiver);
}
BENCHMARK(evaluate)->Name("message/eval");

}
