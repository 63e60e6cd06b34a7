// Sending a message, compared with a virtual call and with a signal of a signals-and-slots library.
#include <benchmark/benchmark.h>
#include <boost/signals2.hpp>
#include <kiv/box.h>

#include "support/support.h"
#include "system/names/relay.h"
#include "system/scheduler/scheduler.h"

namespace {

class Counter : public kiv::Object {
public:
    static Counter* create() { return kiv::make<Counter>(); }
    static void set_up()
    {
        kiv::Class<Counter>("bench.counter")
            .on<&Counter::count>("int")
            .on<&Counter::count_list>("list")
            .raw<&Counter::count>("count");
    }
    void count(int32_t value) { total += value; }
    void count_list(t_symbol*, kiv::Atoms atoms) { total += int32_t(atoms.size()); }
    int32_t total;
};

class Relay : public kiv::Object {
public:
    static Relay* create() { return kiv::make<Relay>(); }
    static void set_up() { kiv::Class<Relay>("bench.relay").on<&Relay::pass>("int"); }
    Relay()
        : out(outlet_new(this, nullptr))
    {
    }
    void pass(int32_t value) { outlet_int(out, value); }
    t_outlet* out;
};

void set_up()
{
    start_core();
    if (!kiv::class_of<Counter>) {
        Counter::set_up();
        Relay::set_up();
    }
}

struct Virtual {
    virtual void count(int32_t value) = 0;
    virtual ~Virtual() = default;
};
struct VirtualCounter : Virtual {
    void count(int32_t value) override { total += value; }
    int32_t total = 0;
};
struct VirtualSquareCounter : VirtualCounter {      // a second kind, so that the compiler can't guess which one is called
    void count(int32_t value) override { total += value * value; }
};

void call_virtual(benchmark::State& state)
{
    VirtualCounter counter;
    VirtualSquareCounter other;
    Virtual* receiver = state.max_iterations == 0 ? &other : &counter;
    for (auto _ : state) {
        benchmark::DoNotOptimize(receiver);
        receiver->count(1);
    }
}
BENCHMARK(call_virtual)->Name("call/virtual");

void send_int(benchmark::State& state)
{
    set_up();
    auto* sender = Relay::create();
    outlet_add(sender->out, Counter::create());
    for (auto _ : state)
        outlet_int(sender->out, 1);
}
BENCHMARK(send_int)->Name("send/int");

constexpr kiv::Message<void(int32_t value)> count { sym::count };

template<bool IsDeclared> void send_words(benchmark::State& state)
{
    set_up();
    auto* receiver = Counter::create();
    for (auto _ : state) {
        benchmark::DoNotOptimize(receiver);
        if constexpr (IsDeclared)
            count(receiver, 1);
        else
            object_method(receiver, sym::count, 1);
    }
}
BENCHMARK(send_words<false>)->Name("send/words");
BENCHMARK(send_words<true>)->Name("send/declared");

void send_by_name(benchmark::State& state)
{
    set_up();
    auto* relay = through_new(gensym("bench relay"));
    auto* receiver = Counter::create();
    through_add(main_scheduler, relay, receiver);
    t_atom value { ATOM_LONG, { .l = 1 } };
    for (auto _ : state)
        through_sendit(relay, { sym::int_, 1, &value }, main_scheduler, nullptr);
    through_remove(main_scheduler, relay, receiver);
    through_release(relay);
}
BENCHMARK(send_by_name)->Name("relay/send");

void send_chain(benchmark::State& state)
{
    set_up();
    auto* first = Relay::create();
    auto* last = first;
    for (int i = 1; i < 64; ++i) {
        auto* next = Relay::create();
        outlet_add(last->out, next);
        last = next;
    }
    outlet_add(last->out, Counter::create());
    for (auto _ : state)
        outlet_int(first->out, 1);
}
BENCHMARK(send_chain)->Name("send/chain64");

void send_list(benchmark::State& state)
{
    set_up();
    auto* sender = Relay::create();
    outlet_add(sender->out, Counter::create());
    t_atom atoms[4];
    for (auto& a : atoms)
        atom_setlong(&a, 1);
    for (auto _ : state)
        outlet_list(sender->out, sym::list, 4, atoms);
}
BENCHMARK(send_list)->Name("send/list4");

void signal_boost(benchmark::State& state)
{
    VirtualCounter counter;
    boost::signals2::signal<void(int32_t)> signal;
    signal.connect([&](int32_t value) { counter.count(value); });
    for (auto _ : state)
        signal(1);
}
BENCHMARK(signal_boost)->Name("signal/boost");

}
