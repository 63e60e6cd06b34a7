// How soon a jweb box has its pages, and what a busy page costs the main thread. These need a display:
//     xvfb-run -a build/bench --benchmark_filter=web/
#include <benchmark/benchmark.h>
#include <kiv/convenience.h>
#include <kiv/scheduler.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <string>

#include "app/lifecycle/event_pump.h"
#include "core/atoms/known_symbols.h"
#include "docs/web/page_process.h"
#include "graphics/drawing/display.h"
#include "patcher/model/patcher.h"
#include "support/file_tree.h"
#include "support/support.h"

namespace {

using Clock = std::chrono::steady_clock;

double seconds_since(Clock::time_point begin) { return std::chrono::duration<double>(Clock::now() - begin).count(); }

struct Counter : kiv::Object {
    void take(t_symbol* selector, kiv::Atoms)
    {
        pages += selector == sym::url;
        links += selector == gensym("kivmessage");
    }
    int pages = 0, links = 0;
};

// The event loop with its timer, and pages to show.
struct Stage {
    explicit Stage(benchmark::State& state)
        : state(state)
    {
        start_core();
        display_init();
        if (!has_display())
            state.SkipWithError("needs a display");
        if (!kiv::class_of<Counter>)
            kiv::Class<Counter>("benchpagecounter", sym::nobox).on<&Counter::take>("anything");
        setenv("XDG_CONFIG_HOME", files.name.c_str(), 1);      // WebKit's sandbox needs one that can exist
        systimer_start();
        start_event_timer();
    }
    ~Stage()
    {
        stop_event_timer();
        systimer_stop();
        setenv("XDG_CONFIG_HOME", usual_settings.c_str(), 1);
    }

    std::string page(const std::string& name, const std::string& script = "")
    {
        files.write(
            name, "<title>A page</title><p>Some text<script>onload = () => setTimeout(() => {" + script + "}, 100)</script>");
        return "file://" + files.name + '/' + name;
    }

    template<class Condition> bool run_until(Condition condition)
    {
        constexpr double patience = 30;
        for (auto begin = Clock::now(); !condition() && seconds_since(begin) < patience;)
            dispatch_events(10);
        if (!condition())
            state.SkipWithError("the page has not loaded");
        return condition();
    }

    benchmark::State& state;
    FileTree files;
    std::string usual_settings = getenv("XDG_CONFIG_HOME");
};

struct Document {
    explicit Document(const std::string& address)
    {
        object_attr_setchar(patcher, sym::locked, 1);
        outlet_add(static_cast<t_outlet*>(jbox_getoutlet(box, 0)), counter);
        read(address);
    }
    ~Document()
    {
        object_free(patcher);
        object_free(counter);
    }
    void read(const std::string& address) { object_attr_setsym(box, sym::url, gensym(address.c_str())); }
    bool show(Stage& stage)
    {
        patcher->vis();
        return stage.run_until([this] { return counter->pages > 0; });
    }

    t_jpatcher* patcher = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr));
    t_jbox* box = static_cast<t_jbox*>(newobject_sprintf(patcher, "@kivclass jweb"));
    Counter* counter = kiv::make<Counter>();
};

void first_page(benchmark::State& state)
{
    Stage stage(state);
    for (auto _ : state) {
        Document document(stage.page("first.html"));
        auto begin = Clock::now();
        if (!document.show(stage))
            break;
        state.SetIterationTime(seconds_since(begin));
    }
}

// The counterpart: the page program alone, which is asked for the page as it starts.
void first_page_of_program_alone(benchmark::State& state)
{
    Stage stage(state);
    for (auto _ : state) {
        bool is_loaded = false;
        auto address = stage.page("first.html");
        auto begin = Clock::now();
        auto process = PageProcess::start([&](auto& event) { is_loaded |= event.kind == web::Kind::LOADED; });
        if (process)
            process->send({ web::Kind::NAVIGATE, 0, address });
        if (!stage.run_until([&] { return is_loaded; }))
            break;
        state.SetIterationTime(seconds_since(begin));
    }
}

void next_page(benchmark::State& state)
{
    Stage stage(state);
    const std::string addresses[] = { stage.page("even.html"), stage.page("odd.html") };
    Document document(addresses[0]);
    if (!has_display() || !document.show(stage))
        return;
    for (auto _ : state) {
        int pages = document.counter->pages;
        document.read(addresses[pages % 2]);
        if (!stage.run_until([&] { return document.counter->pages > pages; }))
            break;
    }
}

// The time is the longest turn of the event loop within two seconds. A turn waits one millisecond at most for an event.
void busy_page(benchmark::State& state, const char* script)
{
    Stage stage(state);
    Document document(stage.page("busy.html", script));
    if (!has_display() || !document.show(stage))
        return;
    for (auto _ : state) {
        double longest = 0;
        for (auto begin = Clock::now(); seconds_since(begin) < 2;) {
            auto turn = Clock::now();
            dispatch_events(1);
            longest = std::max(longest, seconds_since(turn));
        }
        state.SetIterationTime(longest);
    }
    state.counters["links"] = document.counter->links;
}

constexpr const char* flood = "let c = new MessageChannel, n = 0;"
                              "c.port1.onmessage = () => { location = 'kivmessage:count/' + ++n; c.port2.postMessage(0); };"
                              "c.port2.postMessage(0); window.keep = c;";

void by_own_clock(benchmark::internal::Benchmark* b) { b->UseManualTime()->Iterations(3)->Unit(benchmark::kMillisecond); }

}

BENCHMARK(first_page)->Name("web/first_page")->Apply(by_own_clock);
BENCHMARK(first_page_of_program_alone)->Name("web/first_page/program_alone")->Apply(by_own_clock);
BENCHMARK(next_page)->Name("web/next_page")->UseRealTime()->Iterations(30)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(busy_page, at_rest, "")->Name("web/busy_page/at_rest")->Apply(by_own_clock);
BENCHMARK_CAPTURE(busy_page, looping, "for (;;);")->Name("web/busy_page/looping")->Apply(by_own_clock);
BENCHMARK_CAPTURE(busy_page, sending, flood)->Name("web/busy_page/sending")->Apply(by_own_clock);
