// The remote control against bare sockets. The client runs on a thread of its own, while the main thread runs the event loop.
// The first argument chooses the transport: 0 is TCP, 1 the pipe.
#include <benchmark/benchmark.h>
#include <kiv/box.h>
#include <kiv/remote.h>

#include <atomic>
#include <memory>
#include <thread>
#include <vector>

#include "app/lifecycle/event_pump.h"
#include "core/atoms/atom.h"
#include "params/remote/socket.h"
#include "support/file_tree.h"
#include "support/support.h"
#include "support/wire.h"

namespace {

constexpr int32_t content_size = 64'000'000;

struct Sink : kiv::Object {
    void take(t_symbol*, kiv::Atoms) { }
};

// Calls a method that does nothing, beside so many silent clients.
void measure_calls(benchmark::State& state, int32_t atom_count, int32_t bytes, int silent_count)
{
    start_core();
    if (!kiv::class_of<Sink>) {
        kiv::Class<Sink>("benchsink", sym::nobox).on<&Sink::take>("take");
        gensym("benchsink")->thing = kiv::make<Sink>();
    }
    FileTree folder;
    setenv("XDG_RUNTIME_DIR", folder.name.c_str(), 1);
    bool is_pipe = state.range(0) == 1;
    auto address = is_pipe ? pipe_address("zud_613").path : free_port();
    auto url = is_pipe ? "zud_613" : "kivremote://127.0.0.1:" + address;
    auto port = as_atom(is_pipe ? 0 : std::stoi(address));
    typedmess(sym::kiv->thing, gensym("startkivserver"), is_pipe ? 0 : 1, &port);
    start_event_timer();
    while (!Wire::to(address))
        dispatch_events(10);
    std::vector<Wire> silent;
    for (int i = 0; i < silent_count; ++i)
        silent.push_back(Wire::to(address));

    std::atomic<bool> is_over = false;
    std::thread client([&, take = gensym("take")] {
        std::vector<t_atom> atoms(size_t(atom_count), as_atom(12345));
        std::string content(size_t(bytes), 'c');
        auto* sink = remote_object_get(url.c_str(), gensym("benchsink"), 0, nullptr);
        for (auto _ : state)
            if (remote_object_method_typed(sink, take, atom_count, atoms.data(), nullptr, bytes, content.data()) != 0)
                state.SkipWithError("a call failed");
        object_free(sink);
        is_over = true;
    });
    while (!is_over)
        dispatch_events(10);
    client.join();
    stop_event_timer();
    typedmess(sym::kiv->thing, gensym("stopkivserver"), 0, nullptr);
    unsetenv("XDG_RUNTIME_DIR");
}

// Connects, writes a line and so many bytes, reads a line and closes, against a plain thread that keeps the bytes.
void measure_bare(benchmark::State& state, int32_t bytes)
{
    start_core();
    FileTree folder;
    bool is_pipe = state.range(0) == 1;
    auto listening = Wire::listening_at(is_pipe ? folder.name + "/bare" : "0");
    auto address = is_pipe ? folder.name + "/bare" : listening.port();
    auto request = wire_line("object_method_typed 1 \"take\"") + std::string(size_t(bytes), 'c');
    std::thread server([&, response = wire_line("object_method_typed_response 0 <unknown>")] {
        while (auto client = listening.accept()) {
            auto received = std::make_unique_for_overwrite<char[]>(request.size());
            recv(client.descriptor(), received.get(), request.size(), MSG_WAITALL);
            client.send(response);
        }
    });
    char response[100];
    for (auto _ : state)
        recv(Wire::to(address).send(request).descriptor(), response, sizeof response, 0);
    shutdown(listening.descriptor(), SHUT_RDWR);
    server.join();
}

void bare(benchmark::State& state) { measure_bare(state, 0); }
void call(benchmark::State& state) { measure_calls(state, 0, 0, 0); }
void crowd(benchmark::State& state) { measure_calls(state, 0, 0, 200); }
void bare_content(benchmark::State& state) { measure_bare(state, content_size); }
void content(benchmark::State& state) { measure_calls(state, 0, content_size, 0); }
void line(benchmark::State& state) { measure_calls(state, int32_t(state.range(1)), 0, 0); }

BENCHMARK(bare)->Name("remote/bare")->DenseRange(0, 1)->UseRealTime();
BENCHMARK(call)->Name("remote/call")->DenseRange(0, 1)->UseRealTime();
BENCHMARK(crowd)->Name("remote/crowd")->DenseRange(0, 1)->UseRealTime();
BENCHMARK(bare_content)->Name("remote/bare_content")->DenseRange(0, 1)->UseRealTime();
BENCHMARK(content)->Name("remote/content")->DenseRange(0, 1)->UseRealTime();
BENCHMARK(line)->Name("remote/line")->Args({ 0, 5000 })->Args({ 0, 50000 })->UseRealTime();

}
