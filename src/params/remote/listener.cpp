#include "params/remote/listener.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <list>
#include <mutex>
#include <system_error>
#include <utility>

#include "system/threads/threads.h"

using namespace std::chrono_literals;

struct Listener::State {
    Job job;
    SharedSocket socket;
    int waiting = 0;      // threads without a peer
    bool is_stopping = false;
};

namespace {

using Lock = std::unique_lock<std::mutex>;
using SharedState = std::shared_ptr<Listener::State>;

// One takes the next peer, one may still see the last peer off, and one keeps the port attended meanwhile.
constexpr int spare_threads = 3;

struct Worker {
    const void* owner = nullptr;
    std::thread thread;
    bool is_serving = false;
    std::weak_ptr<Socket> peer;
};
using Workers = std::list<Worker>;

// Guards all listeners' states and both lists. None of these is ever destroyed: threads may run until the process ends.
auto& mutex = *new std::mutex;
auto& changed = *new std::condition_variable;
auto& working = *new Workers;
auto& ended = *new Workers;      // not joined yet

void join(Workers workers)
{
    for (auto& worker : workers)
        worker.thread.join();
}

void join_ended(Lock& lock)
{
    auto taken = std::exchange(ended, {});
    lock.unlock();
    join(std::move(taken));
}

void work(SharedState state, Workers::iterator self);

// The caller holds the lock.
void add_threads(const SharedState& state, int wanted)
{
    while (state->waiting < wanted) {
        auto worker = working.emplace(working.end());
        worker->owner = state->job.owner;
        try {
            worker->thread = start_thread([=] { work(state, worker); });
        } catch (const std::system_error& failure) {
            working.erase(worker);
            state->job.thread_failed(failure.code().value());
            return;
        }
        ++state->waiting;
    }
}

// Null when the listener stops.
SharedSocket wait_for_peer(Lock& lock, const SharedState& state)
{
    auto pause = [&](auto time) { return !changed.wait_for(lock, time, [&] { return state->is_stopping; }); };
    while (!state->socket && pause(100ms))
        if ((state->socket = state->job.open()))
            add_threads(state, spare_threads);
    while (!state->is_stopping) {
        auto& listening = *state->socket;
        lock.unlock();
        auto peer = accept_peer(listening);
        lock.lock();
        if (peer && !state->is_stopping)
            return peer;
        pause(5ms);
    }
    return nullptr;
}

void serve_peers(Lock& lock, const SharedState& state, Worker& self)
{
    for (;;) {
        auto peer = wait_for_peer(lock, state);
        --state->waiting;
        if (!peer)
            return;
        self.is_serving = true;
        self.peer = peer;
        add_threads(state, 1);
        lock.unlock();
        state->job.serve(std::move(peer));
        lock.lock();
        self.is_serving = false;
        if (state->is_stopping || state->waiting >= spare_threads)
            return;
        ++state->waiting;
    }
}

// A thread that ends joins those that ended before it, so at most one is left unjoined.
void work(SharedState state, Workers::iterator self)
{
    Lock lock(mutex);
    serve_peers(lock, state, *self);
    auto earlier = std::exchange(ended, {});
    ended.splice(ended.end(), working, self);
    changed.notify_all();
    lock.unlock();
    join(std::move(earlier));
}

}

Listener::Listener(SharedSocket socket, Job job)
    : m_state(std::make_shared<State>(State { std::move(job), std::move(socket) }))
{
    Lock lock(mutex);
    add_threads(m_state, m_state->socket ? spare_threads : 1);
    m_has_started = m_state->waiting > 0;
}

Listener::~Listener()
{
    Lock lock(mutex);
    m_state->is_stopping = true;
    if (m_state->socket)
        m_state->socket->shut();
    changed.notify_all();
    changed.wait(lock, [this] { return m_state->waiting == 0; });
    m_state->socket.reset();
    join_ended(lock);
}

void end_peer_threads(const void* owner, std::span<const std::thread::id> spared)
{
    auto must_end = [&](const Worker& worker) {
        return worker.is_serving && (!owner || worker.owner == owner) && std::ranges::count(spared, worker.thread.get_id()) == 0;
    };
    Lock lock(mutex);
    for (auto& worker : working)
        if (auto peer = must_end(worker) ? worker.peer.lock() : nullptr)
            peer->shut();
    changed.wait(lock, [&] { return std::ranges::none_of(working, must_end); });
    join_ended(lock);
}
