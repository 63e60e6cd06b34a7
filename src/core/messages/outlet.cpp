// Sending messages through outlets.
#include "core/messages/outlet.h"

#include <kiv/post.h>
#include <kiv/thrown.h>

#include "core/atoms/known_symbols.h"
#include "core/base/number.h"
#include "core/base/thread_state.h"
#include "core/classes/class.h"
#include "core/messages/audience.h"
#include "core/messages/delivery.h"
#include "core/messages/dispatch.h"
#include "core/messages/held_messages.h"
#include "core/messages/message_stack.h"
#include "core/messages/stack_guard.h"
#include "core/object/object_range.h"

namespace {

bool is_still_connected(t_outlet* o, const Connection& connection)
{
    auto* now = o->connections.load(std::memory_order_acquire);
    for (int32_t i = now->count; i-- > 0;)
        if (now->at[i].receiver == connection.receiver && now->at[i].is_there())
            return true;
    return false;
}

// The receiver's method is watched here, not where it is compiled: there a method whose last step is a send would no longer leave the
// stack before that.
template<class Deliver> [[gnu::always_inline]] inline void deliver_to_one(const Connection& c, t_symbol* type, Deliver deliver)
{
    kiv::call_watched([&c] { return object_classname(owner_of_receiver(c.receiver)); }, [&] { deliver(c, type); });
}

// The rest of a send after a receiver has changed the connections: who has been disconnected is passed over.
template<class Deliver>
[[gnu::noinline]] void deliver_to_the_rest(t_outlet* o, const Connections* connections, int32_t i, Deliver deliver)
{
    while (i-- > 0 && !this_thread.is_overflowing)
        if (is_still_connected(o, connections->at[i]))
            deliver_to_one(connections->at[i], connections->type, deliver);
}

template<class Deliver>
[[gnu::noinline]] void deliver_to_several(t_outlet* o, const Connections* connections, int32_t count, Deliver deliver)
{
    for (int32_t i = count; i-- > 0;) {
        deliver_to_one(connections->at[i], connections->type, deliver);
        if (this_thread.is_overflowing || o->connections.load(std::memory_order_relaxed) != connections) [[unlikely]]
            return deliver_to_the_rest(o, connections, i, deliver);
    }
}

// Calls every receiver, the one connected last first. Receivers may change or free anything, also the outlet. Most outlets
// have one receiver, which needs no check for such changes.
template<class Deliver> [[gnu::always_inline]] inline void deliver_to_all(t_outlet* o, Deliver deliver)
{
    const auto* connections = o->connections.load(std::memory_order_acquire);
    int32_t count = connections->count.load(std::memory_order_acquire);
    if (count == 1) [[likely]]
        deliver_to_one(connections->at[0], connections->type, deliver);
    else
        deliver_to_several(o, connections, count, deliver);
}

// A message that enters a leftmost inlet did not come through the proxy that is delivering further out.
class OutsideProxies {
public:
    OutsideProxies() { set(nullptr); }
    ~OutsideProxies() { set(m_proxy); }

private:
    static void set(t_object* proxy)
    {
        this_thread.proxy = proxy;
        this_thread.look_after_sends();
    }
    t_object* m_proxy = this_thread.proxy;
};

void notify_monitors(const Connection& connection, t_symbol* selector, int32_t argc, t_atom* argv)
{
    if (!(connection.flags & 1) || !connection.monitors)
        return;
    for (auto [key, monitor] : std::vector(*connection.monitors))
        if (key == sym::monitor && is_object(monitor))
            object_method(monitor, sym::monitor, selector, argc, argv);
}

// The slow path of a send: after an overflow somewhere, with monitored cords, while connections are marked as removed or a box's messages
// are held, for a thread's first message, and while a thread doesn't speak to everybody.
template<class Deliver> [[gnu::noinline]] t_word send_carefully(t_outlet* o, Deliver deliver)
{
    list_this_thread();
    if (this_thread.stack_limit == 0)
        find_stack_limit();
    bool has_stack = stack_pointer() > this_thread.stack_limit;
    {
        Busy sending(this_thread.depth);
        if (attention != 0 && is_silenced(o->owner))
            return 0;
        OutsideProxies outside;
        if (has_stack)
            deliver_to_all(o, [&](const Connection& c, t_symbol* type) {
                if (c.is_there() && is_reached(owner_of_receiver(c.receiver), o->owner))
                    deliver(c, type);
            });
        else
            begin_overflow(o->owner);
        if (this_thread.is_overflowing)
            end_overflow();
    }
    return has_stack;
}

// Whoever watches the cord hears of the message before the message debugger halts at it.
template<class Notify, class Deliver>
[[gnu::noinline]] t_word send_traced(t_outlet* o, t_symbol* selector, int32_t argc, t_atom* argv, Notify notify, Deliver deliver)
{
    TracedMessage message(o, selector, argc, argv);
    if (message.is_dropped())
        return 0;
    return send_carefully(o, [&](const Connection& c, t_symbol* type) {
        notify(c, selector, argc, argv);
        if (message.may_reach(c))
            deliver(c, type);
    });
}

template<class Deliver>
[[gnu::noinline]] t_word send_monitored(t_outlet* o, t_symbol* selector, int32_t argc, t_atom* argv, Deliver deliver)
{
    return send_traced(o, selector, argc, argv, notify_monitors, [=](const Connection& c, t_symbol* type) {
        if (!is_held(c.receiver, selector, argc, argv))
            deliver(c, type);
    });
}

[[gnu::always_inline]] inline bool must_look_around()
{
    return attention.load(std::memory_order_relaxed) != 0 || stack_pointer() <= this_thread.easy_limit;
}

template<class Deliver> [[gnu::always_inline]] inline t_word send(t_outlet* o, Deliver deliver)
{
    // Not a Busy: no exception gets past here, and the count is put back without waiting to read it once more.
    auto depth = this_thread.depth.load(std::memory_order_relaxed);
    become_busy(this_thread.depth);
    deliver_to_all(o, deliver);
    if (this_thread.is_overflowing) [[unlikely]]
        end_overflow();
    this_thread.depth.store(depth, std::memory_order_release);
    if (depth == 0 && this_thread.is_at_rest())
        this_thread.rests.store(this_thread.rests.load(std::memory_order_relaxed) + 1, std::memory_order_release);
    return 1;
}

using BangMethod = t_word (*)(t_object*);
using IntMethod = t_word (*)(t_object*, t_word);
using FloatMethod = t_word (*)(t_object*, double);
using ListMethod = t_word (*)(t_object*, t_symbol*, int32_t, t_atom*);

}

t_word outlet_bang(t_outlet* o) noexcept
{
    auto deliver = [](const Connection& c, t_symbol* type) {
        launder<BangMethod>(type == sym::bang ? c.method : direct_methods(c.receiver).bang)(c.receiver);
    };
    if (must_look_around()) [[unlikely]] {
        t_atom atom { ATOM_SYMBOL, { .s = sym::bang } };
        return send_monitored(o, sym::bang, 1, &atom, deliver);
    }
    return send(o, deliver);
}

t_word outlet_int(t_outlet* o, int32_t value) noexcept
{
    auto deliver = [value](const Connection& c, t_symbol* type) {
        launder<IntMethod>(type == sym::int_ ? c.method : direct_methods(c.receiver).int_)(c.receiver, value);
    };
    if (must_look_around()) [[unlikely]] {
        t_atom atom { ATOM_LONG, { .l = value } };
        return send_monitored(o, sym::int_, 1, &atom, deliver);
    }
    return send(o, deliver);
}

t_word outlet_float(t_outlet* o, double value) noexcept
{
    auto deliver = [value](const Connection& c, t_symbol* type) {
        launder<FloatMethod>(type == sym::float_ ? c.method : direct_methods(c.receiver).float_)(c.receiver, value);
    };
    if (must_look_around()) [[unlikely]] {
        t_atom atom { ATOM_FLOAT, { .f = static_cast<float>(value) } };
        return send_monitored(o, sym::float_, 1, &atom, deliver);
    }
    return send(o, deliver);
}

t_word outlet_list(t_outlet* o, t_symbol*, int32_t argc, t_atom* argv) noexcept
{
    if (argc <= 0)
        return 1;
    auto deliver = [argc, argv](const Connection& c, t_symbol*) {
        launder<ListMethod>(direct_methods(c.receiver).list)(c.receiver, sym::list, argc, argv);
    };
    if (must_look_around()) [[unlikely]]
        return send_monitored(o, sym::list, argc, argv, deliver);
    return send(o, deliver);
}

t_word outlet_anything(t_outlet* o, t_symbol* selector, int32_t argc, t_atom* argv) noexcept
{
    auto deliver = [=](const Connection& c, t_symbol*) { typedmess(c.receiver, selector, argc, argv); };
    if (must_look_around()) [[unlikely]]
        return send_monitored(o, selector, argc, argv, deliver);
    return send(o, deliver);
}

// The sender needs the answer at once, so this message is never held.
t_word outlet_sendselector(t_outlet* o, t_symbol* selector) noexcept
{
    return send_traced(o, selector, 0, nullptr, notify_monitors, [=](const Connection& c, t_symbol*) {
        if (auto* entry = typedmess_lookup(c.receiver, selector, true))
            typedmess_callmethod(nullptr, 0, entry, selector, c.receiver);
    });
}

t_word outlet_atoms(t_outlet* o, int32_t argc, t_atom* argv) noexcept
{
    if (argc <= 0)
        return 0;
    switch (argv[0].type) {
    case ATOM_LONG: return argc == 1 ? outlet_int(o, argv[0].l) : outlet_list(o, sym::list, argc, argv);
    case ATOM_FLOAT: return argc == 1 ? outlet_float(o, argv[0].f) : outlet_list(o, sym::list, argc, argv);
    case ATOM_SYMBOL: return outlet_anything(o, atom_getsym(argv), argc - 1, argv + 1);
    default: return 0;
    }
}

// ---- lending outlets ---------------------------------------------------------------------------------------------------

namespace {

struct Borrower {
    t_outlet* outlet;
    Connections* before;
};

// Until the message is over, the receiver's outlets send to the connections of the grabbing object's, from `lent` on.
std::vector<Borrower> lend(t_object* receiver, t_outlet* lent, const t_outlet* sending)
{
    std::vector<Borrower> borrowers;
    for (auto* o = receiver->outlets; o && lent && lent != sending; o = o->next, lent = lent->next)
        borrowers.push_back({ o, lend_connections(o, lent) });
    return borrowers;
}

}

void object_mess_withoutlets(t_object* x, t_outlet* lent, const t_outlet* end, t_symbol* selector, int32_t argc, t_atom* argv)
{
    auto borrowers = lend(x, lent, end);
    typedmess(x, selector, argc, argv);
    for (auto [outlet, before] : borrowers)
        take_back_connections(outlet, before);
}

static void send_through(t_object* receiver, t_outlet* lent, t_outlet* sending, t_symbol* selector, int32_t argc, t_atom* argv)
{
    auto* inlet = is_inlet(receiver) ? static_cast<t_inlet*>(receiver) : nullptr;
    auto* x = inlet ? inlet->owner : receiver;
    bool is_leftmost = !inlet || (is_object(x) && class_of(x)->has_no_first_inlet && x->inlets == inlet);
    if (is_object(x) && is_leftmost)
        object_mess_withoutlets(x, lent, sending, selector, argc, argv);
    else
        error("grab: can only connect to leftmost inlet");
}

t_word outlet_grabsend(t_outlet* o, t_outlet* lent, t_symbol* selector, int32_t argc, t_atom* argv) noexcept
{
    auto notify_nobody = [](const Connection&, t_symbol*, int32_t, t_atom*) {};
    return send_traced(o, selector, argc, argv, notify_nobody,
        [=](const Connection& c, t_symbol*) { send_through(c.receiver, lent, o, selector, argc, argv); });
}

t_word outlet_grabchain(t_outlet* o, t_outlet* lent, t_symbol* selector, int32_t argc, t_atom* argv) noexcept
{
    return send_carefully(o, [=](const Connection& c, t_symbol*) {
        if (is_outlet(c.receiver))
            outlet_grabsend(static_cast<t_outlet*>(c.receiver), lent, selector, argc, argv);
    });
}

// ---- receivers that need help -------------------------------------------------------------------------------------------

namespace {

t_word convert(t_object* x, t_symbol* selector, int32_t argc, t_atom* argv)
{
    return typedmess_callmethod(argv, argc, class_of(x)->messages->find(selector), selector, x);
}

t_word convert_bang(t_object* x) { return convert(x, sym::bang, 0, nullptr); }

t_word convert_int(t_object* x, t_word value)
{
    t_atom atom { ATOM_LONG, { .l = static_cast<int32_t>(value) } };
    return convert(x, sym::int_, 1, &atom);
}

t_word convert_float(t_object* x, double value)
{
    t_atom atom { ATOM_FLOAT, { .f = static_cast<float>(value) } };
    return convert(x, sym::float_, 1, &atom);
}

t_word convert_list(t_object* x, t_symbol* s, int32_t argc, t_atom* argv) { return convert(x, s, argc, argv); }

t_word complain(t_object* x, t_symbol* selector)
{
    object_error(x, "doesn't understand \"%s\"", selector->name);
    return 0;
}

t_word miss_bang(t_object* x) { return complain(x, sym::bang); }
t_word miss_int(t_object* x, t_word) { return complain(x, sym::int_); }
t_word miss_float(t_object* x, double) { return complain(x, sym::float_); }

void deliver_number(t_object* x, const t_atom& a)
{
    if (!is_object(x))      // an earlier receiver has freed x
        return;
    if (a.type == ATOM_LONG)
        launder<IntMethod>(direct_methods(x).int_)(x, a.l);
    else if (a.type == ATOM_FLOAT)
        launder<FloatMethod>(direct_methods(x).float_)(x, a.f);
}

// The leftmost inlet is served last, so that its method finds the others' values in place.
t_word spread_list(t_object* x, t_symbol*, int32_t argc, t_atom* argv)
{
    int32_t i = 1;
    for (auto* inlet = x->inlets; inlet && i < argc; inlet = inlet->next)
        deliver_number(inlet, argv[i++]);
    if (argc > 0)
        deliver_number(x, argv[0]);
    return 0;
}

template<class F> t_method method(F* function) { return reinterpret_cast<t_method>(function); }

}

const DirectMethods converting_methods { method(convert_bang), method(convert_int), method(convert_float), method(convert_list) };
const DirectMethods missing_methods { method(miss_bang), method(miss_int), method(miss_float), method(spread_list) };

void stdlist(void* x, t_symbol* selector, int32_t argc, t_atom* argv) noexcept
{
    if (argc > 0 && is_object(x))
        launder<ListMethod>(direct_methods(static_cast<t_object*>(x)).list)(static_cast<t_object*>(x), selector, argc, argv);
}

t_word intmethod_fromfloat(void* x, double value) noexcept { return kiv::call(egetfn(x, sym::int_), x, t_word(to_int(value))); }
