// Making outlets, and the cords between them and their receivers.
#include <kiv/box.h>
#include <kiv/cords.h>
#include <kiv/lowlevel.h>
#include <kiv/post.h>

#include <algorithm>
#include <unordered_set>
#include <utility>

#include "core/atoms/known_symbols.h"
#include "core/base/critical.h"
#include "core/base/number.h"
#include "core/base/post.h"
#include "core/classes/class.h"
#include "core/hooks.h"
#include "core/messages/connection_blocks.h"
#include "core/messages/dispatch.h"
#include "core/messages/stack_guard.h"
#include "core/messages/to_patcher.h"
#include "core/object/extra.h"
#include "core/object/object_range.h"

// ---- outlets ------------------------------------------------------------------------------------------------------------

bool is_outlet(const void* x) { return object_class(x) == kiv::class_of<t_outlet>; }
bool is_inlet(const void* x) { return object_class(x) == kiv::class_of<t_inlet>; }

t_object* owner_of_receiver(t_object* receiver)
{
    if (is_inlet(receiver))
        return static_cast<t_inlet*>(receiver)->owner;
    return is_outlet(receiver) ? static_cast<t_outlet*>(receiver)->owner : receiver;
}

t_outlet* outlet_alloc(void* owner, t_symbol* type) noexcept
{
    auto* o = kiv::make<t_outlet>();
    if (!o)
        return nullptr;
    o->connections = o->own = &no_connections;
    o->owner = static_cast<t_object*>(owner);
    o->type = type;
    if (o->owner)
        o->next = std::exchange(o->owner->outlets, o);
    return o;
}

t_outlet* outlet_new(void* owner, const char* type) noexcept { return outlet_alloc(owner, type ? gensym(type) : nullptr); }

t_outlet* outlet_append(void* word, t_symbol*, t_symbol* type) noexcept
{
    auto* owner = static_cast<t_object*>(word);
    auto* o = outlet_alloc(nullptr, type);
    if (!o)
        return nullptr;
    o->owner = owner;
    auto** last = &owner->outlets;
    while (*last)
        last = &(*last)->next;
    *last = o;
    return o;
}

t_outlet* outlet_nth(void* x, int32_t index) noexcept
{
    auto* o = is_object(x) ? static_cast<t_object*>(x)->outlets : nullptr;
    while (o && index-- > 0)
        o = o->next;
    return o;
}

int32_t outlet_count(void* x) noexcept
{
    int32_t count = 0;
    for (auto* o = is_object(x) ? static_cast<t_object*>(x)->outlets : nullptr; o; o = o->next)
        ++count;
    return count;
}

int32_t outlet_index(const t_outlet* o)
{
    int32_t index = 0;
    for (auto* each = o->owner ? o->owner->outlets : nullptr; each && each != o; each = each->next)
        ++index;
    return index;
}

t_object* outlet_first_receiver(const t_outlet* o)
{
    auto* block = o->connections.load();
    for (int32_t i = block->count; i-- > 0;)
        if (block->at[i].is_there())
            return block->at[i].receiver;
    return nullptr;
}

void free_cords(t_object* owner, t_object* end)
{
    t_object* box = nullptr;
    auto* patcher = patcher_around(owner);
    object_obex_lookup(owner, sym::hash_B, &box);
    if (patcher && box)
        to_patcher::freelinesconnectedto(patcher, box, 0, end);
}

void outlet_delete(t_outlet* o) noexcept
{
    if (!is_outlet(o))
        return;
    free_cords(o->owner, o);
    freeobject(o);
}

template<class T> static void erase_one(std::vector<T*>& all, T* one)
{
    if (auto place = std::find(all.begin(), all.end(), one); place != all.end())
        all.erase(place);
}

// ---- relays -------------------------------------------------------------------------------------------------------------

int32_t chainapply(t_outlet* o, void* receiver, int16_t (*function)(t_outlet* o, void* receiver)) noexcept
{
    if (is_outlet(o))
        return function(o, receiver) != 0;
    post_bug("chainapply");
    return 1;
}

static bool visit_receivers(
    t_outlet* o, void (*function)(void* data, t_object* receiver), void* data, std::unordered_set<t_object*>& relays_on_way)
{
    bool has_circle = false;
    for (auto* receiver : receivers_of(o)) {
        auto* relay = is_inlet(receiver) ? static_cast<t_inlet*>(receiver)->receiver.load() : receiver;
        if (!is_outlet(relay)) {
            function(data, receiver);
        } else if (relays_on_way.insert(relay).second) {
            has_circle |= visit_receivers(static_cast<t_outlet*>(relay), function, data, relays_on_way);
            relays_on_way.erase(relay);
        } else {
            has_circle = true;
        }
    }
    return has_circle;
}

int32_t outlet_eachreceiver(t_outlet* o, void (*function)(void* data, t_object* receiver), void* data) noexcept
{
    std::unordered_set<t_object*> relays_on_way;
    return is_outlet(o) && visit_receivers(o, function, data, relays_on_way) ? -1 : 0;
}

static void (*signal_watcher)();

void outlet_watchsignals(void (*function)()) noexcept { signal_watcher = function; }

static void notify_signal_watcher(const t_outlet* o)
{
    if (signal_watcher && (o->type == sym::signal || o->relay))
        signal_watcher();
}

// ---- may it be connected? -----------------------------------------------------------------------------------------------

static std::vector<t_outlet*>* incoming_of(t_object* receiver, bool make)
{
    if (is_inlet(receiver))
        return &static_cast<t_inlet*>(receiver)->incoming;
    if (is_outlet(receiver))
        return &static_cast<t_outlet*>(receiver)->incoming;
    auto* extra = make ? make_extra(receiver) : extra_of(receiver);
    return extra ? &extra->incoming : nullptr;
}

// Hundreds of cords may leave the outlet, and hundreds enter the receiver. Whichever are fewer tell first.
static bool is_in_table(const t_outlet* o, t_object* receiver)
{
    CordGuard guard(cord_lock);
    auto* incoming = incoming_of(receiver, false);
    if (incoming && incoming->size() < size_t(o->own->count)
        && std::find(incoming->begin(), incoming->end(), o) == incoming->end())
        return false;
    return is_connected(o, receiver);
}

static bool answers_number(void* x) { return zgetfn(x, sym::int_) || zgetfn(x, sym::float_); }

static bool accepts(t_object* receiver, t_symbol* type)
{
    auto knows = [&](t_symbol* selector) { return class_of(receiver)->messages->find(selector) != nullptr; };
    if (knows(type) || knows(sym::anything))
        return true;
    return (type == sym::list || type == sym::float_ || type == sym::int_) && answers_number(receiver);
}

template<bool Reports> static int16_t check_connection(t_outlet* o, void* word)
{
    if (!word)
        return 1;
    if (!is_object(word)) {
        post_bug("egetfn (%s): corrupt object", sym::checkin->name);
        return 1;
    }
    auto* receiver = static_cast<t_object*>(word);
    if (is_in_table(o, receiver)) {
        if constexpr (!Reports)
            return 1;
        object_warn(receiver, "outlet_add: already in table");
    }
    if (!o->type)
        return 0;
    auto* checkin = class_of(receiver)->messages->find(sym::checkin);
    if (!checkin)
        return !accepts(receiver, o->type);
    if (kiv::call(checkin->function, receiver, o->type) == 0)
        return 0;
    if constexpr (Reports) {
        object_error(o->owner, "can't connect (%s) to (%s)", object_classname(o->owner)->name,
            object_classname(owner_of_receiver(receiver))->name);
        post("(doesn't match \"%s\")", o->type->name);
    }
    return 1;
}

int32_t outlet_canadd(t_outlet* o, void* receiver) noexcept { return chainapply(o, receiver, check_connection<false>) == 0; }

// ---- connecting ---------------------------------------------------------------------------------------------------------

static t_word int_as_float(t_object* x, t_word value)
{
    return launder<t_word (*)(t_object*, double)>(direct_methods(x).float_)(x, double(value));
}

static t_word float_as_int(t_object* x, double value)
{
    return launder<t_word (*)(t_object*, t_word)>(direct_methods(x).int_)(x, to_int(value));
}

// What an outlet with a type calls. It is settled now: a method that the receiver's class gains later is not seen. Where the class
// has no method for the type, the direct one complains.
static t_method method_for(t_object* receiver, t_symbol* type)
{
    auto& direct = direct_methods(receiver);
    auto knows = [&](t_symbol* selector) { return class_of(receiver)->messages->find(selector); };
    if (type == sym::bang)
        return direct.bang;
    if (type == sym::int_)
        return !knows(type) && knows(sym::float_) ? reinterpret_cast<t_method>(int_as_float) : direct.int_;
    if (type == sym::float_)
        return !knows(type) && knows(sym::int_) ? reinterpret_cast<t_method>(float_as_int) : direct.float_;
    return reinterpret_cast<t_method>(nullfn);
}

static bool connect(t_outlet* o, t_object* receiver)
{
    CordGuard guard(cord_lock);
    auto* incoming = incoming_of(receiver, true);
    if (is_dying(receiver) || !append_connection(o, { .receiver = receiver, .method = method_for(receiver, o->type) }))
        return false;
    if (incoming)
        incoming->push_back(o);
    return true;
}

// Removes a connection without a notification. The caller holds the lock.
static bool disconnect_quietly(t_outlet* o, t_object* receiver)
{
    if (!remove_connection(o, receiver))
        return false;
    if (auto* incoming = incoming_of(receiver, false))
        erase_one(*incoming, o);
    return true;
}

int32_t outlet_add(t_outlet* o, void* receiver) noexcept
{
    if (!is_outlet(o))
        return 1;
    Locked running(hooks.run_lock(o->owner));
    if (check_connection<true>(o, receiver) != 0 || !connect(o, static_cast<t_object*>(receiver)))
        return 1;
    notify_signal_watcher(o);
    return 0;
}

void outlet_rm(t_outlet* o, void* receiver) noexcept
{
    if (!is_outlet(o))
        return;
    Locked running(hooks.run_lock(o->owner));
    bool was_connected;
    {
        CordGuard guard(cord_lock);
        was_connected = disconnect_quietly(o, static_cast<t_object*>(receiver));
    }
    if (!was_connected)
        post_bug("outlet_rm: wasn't in table");
    notify_signal_watcher(o);
}

void inlet_notify(t_inlet* i, t_outlet* o, const void* connection) noexcept
{
    if (!is_inlet(i))
        return;
    if (connection && !is_outlet(o)) {
        error("inlet: can only be connected to outlets");
        return;
    }
    std::vector<t_outlet*> before;
    {
        CordGuard guard(cord_lock);
        before = i->incoming;
        if (connection)
            i->incoming.push_back(o);
        else
            erase_one(i->incoming, o);
    }
    bool was_known = std::find(before.begin(), before.end(), o) != before.end();
    if (connection && was_known)
        post_bug("inlet_notify: already in table");
    if (connection || was_known)
        return;
    post_bug("disconnect: not in inlet");
    post("inlet:");
    for (auto* sender : before)
        post(" %s", object_classname(sender)->name);
}

// ---- queries -------------------------------------------------------------------------------------------------------

int32_t outlet_isconnectedto(void* x, t_outlet* o) noexcept
{
    auto receivers = receivers_of(o);
    return std::any_of(receivers.begin(), receivers.end(), [&](auto* receiver) { return owner_of_receiver(receiver) == x; });
}

void outlet_notify(t_outlet* o) noexcept
{
    if (auto function = zgetfn(o->owner, sym::userconnect))
        kiv::call(function, o->owner, o);
}

void outlet_msg(t_outlet* o, t_symbol* class_name, t_symbol* selector, t_word a, t_word b) noexcept
{
    for (auto* receiver : receivers_of(o))
        if (is_inlet(receiver))
            if (auto* owner = owner_of_receiver(receiver); object_classname_compare(owner, class_name))
                object_method(owner, selector, a, b);
}

// ---- ends ---------------------------------------------------------------------------------------------------------------

static void end_incoming(t_object* receiver)
{
    auto* incoming = incoming_of(receiver, false);
    if (!incoming)
        return;
    CordGuard guard(cord_lock);
    while (!incoming->empty())
        if (!disconnect_quietly(incoming->back(), receiver))
            incoming->pop_back();
}

template<class End> static void free_ends(t_object* x, End* t_object::*first)
{
    while (auto* end = x->*first) {
        if (end->owner != x) {      // a copy of another object's list: a box shows the ends of what it holds
            x->*first = nullptr;
            return;
        }
        freeobject(end);
        if (x->*first == end)
            x->*first = end->next;
    }
}

void end_connections(t_object* x)
{
    if (class_of(x)->is_old_style)
        return;
    end_incoming(x);
    free_ends(x, &t_object::outlets);
    free_ends(x, &t_object::inlets);
}

template<class End> static bool unlink(End* end, End* t_object::*first)
{
    if (!end->owner)
        return true;
    for (auto** link = &(end->owner->*first); *link; link = &(*link)->next)
        if (*link == end) {
            *link = end->next;
            return true;
        }
    return false;
}

static void end_outgoing(t_outlet* o)
{
    CordGuard guard(cord_lock);
    for (int32_t i = o->own->count; i-- > 0;)
        if (auto& connection = o->own->at[i]; connection.is_there())
            if (auto* incoming = incoming_of(connection.receiver, false))
                erase_one(*incoming, o);
    remove_all_connections(o);
}

void t_outlet::closed()
{
    end_outgoing(this);
    end_incoming(this);
    if (!unlink(this, &t_object::outlets))
        post_bug("outlet: %s: didn't find it", object_classname(owner)->name);
}

void t_inlet::closed()
{
    end_incoming(this);
    if (!unlink(this, &t_object::inlets))
        post_bug("inlet: %s: didn't find it", object_classname(owner)->name);
}

void set_up_outlets()
{
    auto* c = kiv::Class<t_outlet>("outlet", sym::nobox)
                  .on<outlet_bang>("bang")
                  .on<outlet_int>("int")
                  .on<outlet_float>("float")
                  .on<outlet_list>("list")
                  .on<outlet_anything>("anything")
                  .get();
    static_cast<Class*>(c)->is_old_style = true;
    static_cast<Class*>(c)->is_kept_for_senders = true;
}
