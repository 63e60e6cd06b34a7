// Relays: what stands under a name while anybody sends or listens there. A message reaches listeners at once, in the
// sender's call, unless they run on another scheduler than the sender: those get it on theirs, when its time has come to
// where the sender's was. The listeners of each scheduler hang on a relay of their own, a peer of the one under the name.
#pragma once

#include <kiv/box.h>
#include <kiv/clock.h>

#include <atomic>
#include <deque>
#include <memory>

struct t_through_message {
    t_symbol* selector;
    int32_t argc;
    t_atom* argv;
    bool is_only_for_now = false;                // passes over those who would get it later
    void (*done)(void* argument) = nullptr;      // called once, when every listener has had the message
    void* done_argument = nullptr;
};

struct t_through : t_object {
    struct Peers;
    struct Queued;

    t_through(t_symbol* name, t_scheduler* scheduler);
    ~t_through();
    void closed();

    void bang();
    void send_int(int32_t value);
    void send_float(double value);
    void send(t_symbol* selector, kiv::Atoms atoms);
    void flush();

    t_symbol* name;
    std::atomic<int32_t> count = 0;      // of a named relay: its owners; of a peer: its listeners
    t_scheduler* scheduler;              // null unless the relay is a peer
    t_outlet* outlet;
    std::atomic<Peers*> peers = nullptr;

    int32_t atomcount = 0;      // what "value" boxes keep under the name
    t_atom* atoms = nullptr;

    struct Pending {
        double time;
        std::shared_ptr<Queued> message;
    };
    std::deque<Pending> pending;
    kiv::Clock clock;
};

// The relay of a name, with one owner more. Null, and an error, when the name is empty or belongs to something else.
t_through* through_new(t_symbol* name);
void through_release(t_through* x);

// A receiver is an object, one of its inlets or an outlet. Without a scheduler it gets every message at once.
void through_add(t_scheduler* scheduler, t_through* x, void* receiver);
void through_remove(t_scheduler* scheduler, t_through* x, void* receiver);      // the same scheduler as when it was added

t_through* through_findpeer(t_through* x, t_scheduler* scheduler);      // null when nobody listens there

// `sender` is the scheduler that the sender runs on; from the main thread everybody is reached at once. `device`, or null,
// gets "handlesend" (name, selector, count, atoms).
void through_sendit(t_through* x, const t_through_message& message, t_scheduler* sender, t_object* device);

bool has_listeners(const t_through* x);

void through_setatomcount(t_through* x, int32_t count);
