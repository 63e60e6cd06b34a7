// Boxes that calculate.
#include <benchmark/benchmark.h>
#include <kiv/box.h>

#include "core/atoms/atom.h"
#include "support/support.h"

namespace {

class Receiver : public kiv::Object {
public:
    void take(double value) { total += value; }
    double total;
};

void calculate(benchmark::State& state)
{
    start_core();
    if (!kiv::class_of<Receiver>)
        kiv::Class<Receiver>("bench.receiver").on<&Receiver::take>("float");
    auto text = atoms_of(gensym("$i1"), gensym("*"), 2, gensym("+"), gensym("$f2"));
    auto* x = static_cast<t_object*>(object_new_typed(sym::box, gensym("expr"), int32_t(text.size()), text.data()));
    outlet_add(outlet_nth(x, 0), kiv::make<Receiver>());
    auto* sender = kiv::make<Receiver>();
    auto* out = outlet_new(sender, nullptr);
    outlet_add(out, x);
    for (auto _ : state)
        outlet_int(out, 1);
}
BENCHMARK(calculate)->Name("box/expr");

}
