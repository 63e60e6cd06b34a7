// Accepts peers and serves each on a thread of its own. A few threads wait in accept() together; the one that gets a peer
// serves it and then waits again or ends, so a request pays for no new thread. A thread that is serving outlives its
// listener, until the peer is done or end_peer_threads is called.
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <thread>

#include "params/remote/socket.h"

class Listener {
public:
    struct Job {
        const void* owner;                            // for end_peer_threads
        std::function<SharedSocket()> open;           // tried every 100 ms while there is no listening socket
        std::function<void(SharedSocket)> serve;      // gets each peer, on that peer's thread
        void (*thread_failed)(int error);
    };
    struct State;

    Listener(SharedSocket socket, Job job);      // the socket may be null
    ~Listener();                                 // no peer is accepted afterwards
    Listener(const Listener&) = delete;
    Listener& operator=(const Listener&) = delete;

    bool has_started() const { return m_has_started; }

private:
    std::shared_ptr<State> m_state;
    bool m_has_started;
};

// Shuts the connections of an owner's peers (null: of all owners) and joins their threads, except the spared ones. The
// owner's listeners must be gone, and its threads must wait for nothing but their peers.
void end_peer_threads(const void* owner, std::span<const std::thread::id> spared = {});
