#include "system/names/relay.h"

#include <kiv/box.h>
#include <kiv/linklist.h>
#include <kiv/memory.h>
#include <kiv/post.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "core/base/collector.h"
#include "core/base/thread_state.h"
#include "core/classes/class.h"
#include "core/messages/outlet.h"
#include "core/object/object_range.h"
#include "system/scheduler/scheduler.h"
#include "system/system.h"

// The peers of a relay in the order in which they were made. A sender may be reading a list, so it is never changed: another
// one takes its place.
struct t_through::Peers {
    std::vector<t_through*> all;
};

// A message with its own atoms, shared by all who get it later.
struct t_through::Queued {
    explicit Queued(const t_through_message& message)
        : selector(message.selector)
        , atoms(message.argv, message.argv + message.argc)
        , done(message.done)
        , done_argument(message.done_argument)
    {
    }
    ~Queued()
    {
        if (done)
            done(done_argument);
    }
    Queued(const Queued&) = delete;
    Queued& operator=(const Queued&) = delete;

    t_symbol* selector;
    std::vector<t_atom> atoms;
    void (*done)(void* argument);
    void* done_argument;
};

static CriticalRegion& region = *new CriticalRegion;      // for names, lists of peers and messages that wait; a leaf

// ---- sending -------------------------------------------------------------------------------------------------------------

static bool is_connected(const t_outlet* o)
{
    return o->connections.load(std::memory_order_acquire)->count.load(std::memory_order_relaxed) != 0;
}

bool has_listeners(const t_through* x) { return x->peers.load(std::memory_order_relaxed) || is_connected(x->outlet); }

static void output(t_through* x, t_symbol* selector, int32_t argc, t_atom* argv)
{
    auto* o = x->outlet;
    if (!is_connected(o))
        return;
    if (selector == sym::int_)
        outlet_int(o, atom_getlong(argv));
    else if (selector == sym::bang)
        outlet_bang(o);
    else if (selector == sym::float_)
        outlet_float(o, atom_getfloat(argv));
    else if (selector == sym::list)
        outlet_list(o, selector, argc, argv);
    else
        outlet_anything(o, selector, argc, argv);
}

static bool is_reached_at_once(const t_through* x, const t_scheduler* sender)
{
    return !sender || sender == x->scheduler || !is_scheduler(x->scheduler)
        || (sender->chaintoglobal && x->scheduler->chaintoglobal);
}

// Messages wait in the order of their times, and the clock is set for the first: neither a stream of them nor one from a time
// that was set back since holds up another.
static void deliver_later(t_through* x, const std::shared_ptr<t_through::Queued>& message, t_scheduler* sender)
{
    double time = sender->current_time();
    bool is_first;
    {
        Locked lock(region);
        auto is_before = [](double time, const t_through::Pending& other) { return time < other.time; };
        auto place = std::upper_bound(x->pending.begin(), x->pending.end(), time, is_before);
        is_first = place == x->pending.begin();
        x->pending.insert(place, { time, message });
    }
    if (is_first)
        x->clock.set(time);
}

void t_through::flush()
{
    double now = clock_gettime();      // of its scheduler, or of the main one when that has gone
    for (;;) {
        Pending next;
        {
            Locked lock(region);
            if (pending.empty())
                return;
            next = pending.front();
            if (next.time <= now)
                pending.pop_front();
        }
        if (next.time > now)
            return clock.set(next.time);
        output(this, next.message->selector, int32_t(next.message->atoms.size()), next.message->atoms.data());
    }
}

// The message goes to those who did not get it at once. It is over when the last of them has had it.
[[gnu::noinline]] static void send_later(const t_through::Peers& peers, const t_through_message& message, t_scheduler* sender)
{
    auto queued = std::make_shared<t_through::Queued>(message);
    for (auto* peer : peers.all)
        if (!is_reached_at_once(peer, sender))
            deliver_later(peer, queued, sender);
}

void through_sendit(t_through* x, const t_through_message& message, t_scheduler* sender, t_object* device)
{
    if (on_main_thread())
        sender = nullptr;
    if (!this_thread.is_listed) [[unlikely]]
        list_this_thread();
    Busy sending(this_thread.depth);      // listeners may go meanwhile, and peers with them
    output(x, message.selector, message.argc, message.argv);
    bool is_for_later = false;
    if (auto* peers = x->peers.load(std::memory_order_acquire)) {
        for (auto* peer : peers->all)
            if (is_reached_at_once(peer, sender)) [[likely]]
                output(peer, message.selector, message.argc, message.argv);
            else
                is_for_later = !message.is_only_for_now;
        if (is_for_later)
            send_later(*peers, message, sender);
    }
    if (device)
        object_method(device, sym::handlesend, x->name, message.selector, message.argc, message.argv);
    if (message.done && !is_for_later)
        message.done(message.done_argument);
}

static void send_on(t_through* x, t_symbol* selector, int32_t argc, t_atom* argv)
{
    through_sendit(x, { selector, argc, argv }, on_main_thread() ? nullptr : scheduler_get(), nullptr);
}

void t_through::bang() { send_on(this, sym::bang, 0, nullptr); }

void t_through::send_int(int32_t value)
{
    t_atom atom { ATOM_LONG, { .l = value } };
    send_on(this, sym::int_, 1, &atom);
}

void t_through::send_float(double value)
{
    t_atom atom { ATOM_FLOAT, { .f = float(value) } };
    send_on(this, sym::float_, 1, &atom);
}

void t_through::send(t_symbol* selector, kiv::Atoms atoms) { send_on(this, selector, int32_t(atoms.size()), atoms.data()); }

// ---- listeners -----------------------------------------------------------------------------------------------------------

t_through* through_findpeer(t_through* x, t_scheduler* scheduler)
{
    auto* peers = x->peers.load();
    for (size_t i = 0; peers && i < peers->all.size(); ++i)
        if (peers->all[i]->scheduler == scheduler)
            return peers->all[i];
    return nullptr;
}

static void set_peers(t_through* x, std::vector<t_through*> all)
{
    auto* made = all.empty() ? nullptr : new t_through::Peers { std::move(all) };
    if (auto* old = x->peers.exchange(made))
        discard(old, [](void* old) { delete static_cast<t_through::Peers*>(old); });
}

static std::vector<t_through*> peers_of(const t_through* x)
{
    auto* peers = x->peers.load();
    return peers ? peers->all : std::vector<t_through*>();
}

// Counts one listener more. `made`, or null, becomes the peer when there is none.
static t_through* take_peer(t_through* x, t_scheduler* scheduler, t_through* made)
{
    Locked lock(region);
    auto* peer = through_findpeer(x, scheduler);
    if (!peer && made) {
        auto all = peers_of(x);
        all.push_back(peer = made);
        set_peers(x, std::move(all));
    }
    if (peer)
        ++peer->count;
    return peer;
}

void through_add(t_scheduler* scheduler, t_through* x, void* receiver)
{
    if (!scheduler) {
        outlet_add(x->outlet, receiver);
        return;
    }
    auto* peer = take_peer(x, scheduler, nullptr);
    if (!peer) {
        auto* made = kiv::make<t_through>(x->name, scheduler);
        peer = take_peer(x, scheduler, made);
        if (made && made != peer)
            object_free(made);
    }
    if (peer)
        outlet_add(peer->outlet, receiver);
    else
        object_bug(nullptr, "through_add: peer is NULL!");
}

void through_remove(t_scheduler* scheduler, t_through* x, void* receiver)
{
    if (!scheduler)
        return outlet_rm(x->outlet, receiver);
    t_through* peer;
    {
        Locked lock(region);
        peer = through_findpeer(x, scheduler);
    }
    if (!peer)
        return;
    outlet_rm(peer->outlet, receiver);
    {
        Locked lock(region);
        if (--peer->count > 0)
            return;
        auto all = peers_of(x);
        std::erase(all, peer);
        set_peers(x, std::move(all));
    }
    object_free(peer);
}

// ---- names ---------------------------------------------------------------------------------------------------------------

t_through::t_through(t_symbol* name, t_scheduler* scheduler)
    : name(name)
    , scheduler(scheduler)
    , clock(this, kiv::method<&t_through::flush>, scheduler ? scheduler : main_scheduler)
{
    object_obex_storeflags(this, sym::hash_S, scheduler, OBJPTR_KEEP);
    outlet = outlet_new(this, nullptr);
}

t_through::~t_through() { sysmem_freeptr(atoms); }

void t_through::closed()
{
    Locked lock(region);
    if (name->thing == this)
        std::atomic_ref(name->thing) = nullptr;
    set_peers(this, {});
}

// Counts one owner more. `made`, or null, becomes the name's relay when there is nothing under it.
static t_through* take_relay(t_symbol* name, t_through* made)
{
    Locked lock(region);
    auto* thing = std::atomic_ref(name->thing).load();
    if (!thing && made)
        std::atomic_ref(name->thing) = thing = made;
    if (object_class(thing) != kiv::class_of<t_through>)
        return nullptr;
    auto* x = static_cast<t_through*>(thing);
    ++x->count;
    return x;
}

t_through* through_new(t_symbol* name)
{
    if (name == sym::empty) {      // each event clears what stands under that
        error("send, receive and value need a name");
        return nullptr;
    }
    if (auto* x = take_relay(name, nullptr))
        return x;
    t_through* made = name->thing ? nullptr : kiv::make<t_through>(name, nullptr);
    auto* x = take_relay(name, made);
    if (made && made != x)
        object_free(made);
    if (!x)
        error("%s: already exists", name->name);
    return x;
}

void through_release(t_through* x)
{
    {
        Locked lock(region);
        if (--x->count > 0)
            return;
        std::atomic_ref(x->name->thing) = nullptr;
    }
    object_free(x);
}

void through_setatomcount(t_through* x, int32_t count)
{
    sysmem_freeptr(x->atoms);
    x->atoms = static_cast<t_atom*>(sysmem_newptrclear(size_t(std::max(count, 0)) * sizeof(t_atom)));
    x->atomcount = x->atoms ? std::max(count, 0) : 0;
}

void through_initclass()
{
    auto* c = kiv::Class<t_through>("through", sym::nobox)
                  .on<&t_through::bang>("bang")
                  .on<&t_through::send_int>("int")
                  .on<&t_through::send_float>("float")
                  .on<&t_through::send>("list")
                  .on<&t_through::send>("anything")
                  .get();
    static_cast<Class*>(c)->is_kept_for_senders = true;
}
