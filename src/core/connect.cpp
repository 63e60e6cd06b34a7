// Making outlets, and the cords between them and their receivers.
#include <kiv/box.h>
#include <kiv/memory.h>
#include <kiv/post.h>

#include <algorithm>
#include <new>
#include <utility>

#include "core/class.h"
#include "core/collector.h"
#include "core/critical.h"
#include "core/dispatch.h"
#include "core/extra.h"
#include "core/hooks.h"
#include "core/number.h"
#include "core/objectrange.h"
#include "core/outlet.h"
#include "core/post.h"
#include "core/stackguard.h"
#include "core/symbols.h"

// ---- blocks of connections --------------------------------------------------------------------------------------------------

static Connections no_connections {};      // of every outlet without a cord

static Connections* make_block(int32_t capacity)
{
    auto* memory = sysmem_newptr(sizeof(Connections) + capacity * sizeof(Connection));
    return memory ? new (memory) Connections { 0, capacity } : nullptr;
}

static void discard_block(Connections* block)
{
    if (block != &no_connections)
        discard(block, sysmem_freeptr);
}

static bool append_connection(t_outlet* o, const Connection& connection)
{
    auto* block = o->connections.load();
    int32_t count = block->count;
    if (count == block->capacity) {
        auto* larger = make_block(std::max(1, count * 2));
        if (!larger)
            return false;
        std::copy_n(block->at, count, larger->at);
        larger->at[count] = connection;
        larger->count = count + 1;
        o->connections.store(larger, std::memory_order_release);
        discard_block(block);
    } else {
        block->at[count] = connection;
        block->count.store(count + 1, std::memory_order_release);
    }
    return true;
}

static int32_t place_of(const t_outlet* o, const void* receiver)
{
    auto* block = o->connections.load();
    for (int32_t i = block->count; i-- > 0;)
        if (block->at[i].receiver == receiver)
            return i;
    return -1;
}

static void free_monitors(std::vector<Monitor>* monitors)
{
    if (!monitors)
        return;
    --attention;
    discard(monitors, [](void* monitors) { delete static_cast<std::vector<Monitor>*>(monitors); });
}

static void remove_connection_at(t_outlet* o, int32_t place)
{
    auto* block = o->connections.load();
    auto* smaller = block->count == 1 ? &no_connections : make_block(block->count - 1);
    if (!smaller)
        return;
    free_monitors(block->at[place].monitors);
    if (smaller != &no_connections) {
        std::copy_n(block->at, place, smaller->at);
        std::copy_n(block->at + place + 1, block->count - place - 1, smaller->at + place);
        smaller->count = block->count - 1;
    }
    o->connections.store(smaller, std::memory_order_release);
    discard_block(block);
}

void outlet_sort(t_outlet* o, bool (*comes_before)(t_object* a, t_object* b))
{
    auto* block = o->connections.load();
    auto* sorted = block->count > 1 ? make_block(block->count) : nullptr;
    if (!sorted)
        return;
    std::copy_n(block->at, int32_t(block->count), sorted->at);
    sorted->count = int32_t(block->count);
    std::stable_sort(sorted->at, sorted->at + sorted->count, [&](auto& a, auto& b) { return comes_before(b.receiver, a.receiver); });
    o->connections.store(sorted, std::memory_order_release);
    discard_block(block);
}

// ---- outlets ---------------------------------------------------------------------------------------------------------------------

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
    o->connections = &no_connections;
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
    return block->count > 0 ? block->at[block->count - 1].receiver : nullptr;
}

void free_cords(t_object* owner, t_object* end)
{
    t_object *patcher = nullptr, *box = nullptr;
    object_obex_lookup(owner, sym::hash_P, &patcher);
    object_obex_lookup(owner, sym::hash_B, &box);
    if (patcher && box)
        object_method(patcher, sym::freelinesconnectedto, box, 0, end);
}

void outlet_delete(t_outlet* o) noexcept
{
    if (!is_outlet(o))
        return;
    free_cords(o->owner, o);
    freeobject(o);
}

static t_inlet* chained_inlet(void* receiver)
{
    auto* inlet = is_inlet(receiver) ? static_cast<t_inlet*>(receiver) : nullptr;
    return inlet && inlet->is_chained ? inlet : nullptr;
}

template<class T> static void erase_one(std::vector<T*>& all, T* one)
{
    if (auto place = std::find(all.begin(), all.end(), one); place != all.end())
        all.erase(place);
}

// ---- relays ------------------------------------------------------------------------------------------------------------------------

int32_t chainapply(t_outlet* o, void* receiver, int16_t (*function)(t_outlet* o, void* receiver)) noexcept
{
    if (!is_outlet(o)) {
        post_bug("chainapply");
        return 1;
    }
    if (!o->is_chained) {
        auto* entered = chained_inlet(receiver);
        if (!entered)
            return function(o, receiver) != 0;
        auto* relayed = static_cast<t_outlet*>(entered->receiver)->connections.load();
        for (int32_t i = relayed->count; i-- > 0;)
            if (chainapply(o, relayed->at[i].receiver, function))
                return 1;
        return 0;
    }
    if (receiver == o->relay) {
        error("outlet loop");
        return 1;
    }
    if (o->relay)
        for (auto* sender : std::vector(o->relay->incoming))
            if (chainapply(sender, receiver, function))
                return 1;
    return 0;
}

// ---- may it be connected? ------------------------------------------------------------------------------------------------------------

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
    if (place_of(o, receiver) >= 0) {
        if constexpr (!Reports)
            return 1;
        object_warn(receiver, "outlet_add: already in table");
    }
    if (!o->type)
        return 0;
    if (!is_inlet(receiver))
        return !accepts(receiver, o->type);
    if (object_method(receiver, sym::checkin, o->type) == 0)
        return 0;
    if constexpr (Reports) {
        object_error(o->owner, "can't connect (%s) to (%s)", object_classname(o->owner)->name,
            object_classname(owner_of_receiver(receiver))->name);
        post("(doesn't match \"%s\")", o->type->name);
    }
    return 1;
}

int32_t outlet_canadd(t_outlet* o, void* receiver) noexcept { return chainapply(o, receiver, check_connection<false>) == 0; }

// ---- connecting ------------------------------------------------------------------------------------------------------------------------

static t_word int_as_float(t_object* x, t_word value)
{
    return launder<t_word (*)(t_object*, double)>(direct_methods(x).float_)(x, double(value));
}

static t_word float_as_int(t_object* x, double value)
{
    return launder<t_word (*)(t_object*, t_word)>(direct_methods(x).int_)(x, to_int(value));
}

// What an outlet with a type calls. It is settled now: a method that the receiver's class gains later is not seen.
static t_method method_for(t_object* receiver, t_symbol* type)
{
    auto& direct = direct_methods(receiver);
    auto& messages = *class_of(receiver)->messages;
    if (type == sym::bang)
        return messages.find(type) ? direct.bang : reinterpret_cast<t_method>(nullfn);
    if (type == sym::int_)
        return messages.find(type) || !messages.find(sym::float_) ? direct.int_ : reinterpret_cast<t_method>(int_as_float);
    if (type == sym::float_)
        return messages.find(type) || !messages.find(sym::int_) ? direct.float_ : reinterpret_cast<t_method>(float_as_int);
    return nullptr;
}

static std::vector<t_outlet*>* incoming_of(t_object* receiver, bool make)
{
    if (is_inlet(receiver))
        return &static_cast<t_inlet*>(receiver)->incoming;
    auto* extra = make ? make_extra(receiver) : extra_of(receiver);
    return extra ? &extra->incoming : nullptr;
}

static int16_t connect(t_outlet* o, void* word)
{
    auto* receiver = static_cast<t_object*>(word);
    if (append_connection(o, { receiver, method_for(receiver, o->type), 0, nullptr }))
        if (auto* incoming = incoming_of(receiver, true))
            incoming->push_back(o);
    return 0;
}

static bool disconnect_quietly(t_outlet* o, t_object* receiver)
{
    int32_t place = place_of(o, receiver);
    if (place < 0)
        return false;
    remove_connection_at(o, place);
    if (auto* incoming = incoming_of(receiver, false))
        erase_one(*incoming, o);
    return true;
}

static int16_t disconnect(t_outlet* o, void* receiver)
{
    if (!disconnect_quietly(o, static_cast<t_object*>(receiver)))
        post_bug("outlet_rm: wasn't in table");
    return 0;
}

int32_t outlet_add(t_outlet* o, void* receiver) noexcept
{
    if (!is_outlet(o))
        return 1;
    Locked running(hooks.run_lock(o->owner));
    if (chainapply(o, receiver, check_connection<true>) != 0)
        return 1;
    chainapply(o, receiver, connect);
    if (o->is_chained)
        o->chained.push_back(static_cast<t_object*>(receiver));
    if (auto* entered = chained_inlet(receiver))
        entered->incoming.push_back(o);
    return 0;
}

void outlet_rm(t_outlet* o, void* receiver) noexcept
{
    if (!is_outlet(o))
        return;
    Locked running(hooks.run_lock(o->owner));
    chainapply(o, receiver, disconnect);
    if (o->is_chained)
        erase_one(o->chained, static_cast<t_object*>(receiver));
    if (auto* entered = chained_inlet(receiver))
        erase_one(entered->incoming, o);
}

// ---- asking and telling ------------------------------------------------------------------------------------------------------------------

int32_t outlet_isconnectedto(void* x, t_outlet* o) noexcept
{
    auto* block = o->connections.load();
    return std::any_of(block->at, block->at + block->count, [&](auto& c) { return owner_of_receiver(c.receiver) == x; });
}

void outlet_notify(t_outlet* o) noexcept
{
    if (!o->is_chained) {
        if (auto function = zgetfn(o->owner, sym::userconnect))
            kiv::call(function, o->owner, o);
    } else if (o->relay) {
        for (auto* sender : std::vector(o->relay->incoming))
            outlet_notify(sender);
    }
}

void outlet_msg(t_outlet* o, t_symbol* class_name, t_symbol* selector, t_word a, t_word b) noexcept
{
    auto* block = o->connections.load();
    for (int32_t i = block->count; i-- > 0;)
        if (is_inlet(block->at[i].receiver))
            if (auto* owner = owner_of_receiver(block->at[i].receiver); object_classname_compare(owner, class_name))
                object_method(owner, selector, a, b);
}

void outlet_addmonitor(t_outlet* o, void* monitor, void* receiver, t_symbol* key, int32_t flags) noexcept
{
    int32_t place = place_of(o, receiver);
    if (place < 0)
        return;
    auto& connection = o->connections.load()->at[place];
    if (!connection.monitors) {
        connection.monitors = new std::vector<Monitor>;
        ++attention;
    }
    std::erase_if(*connection.monitors, [&](auto& m) { return m.key == key; });
    connection.monitors->push_back({ key, static_cast<t_object*>(monitor) });
    connection.flags = flags;
}

void outlet_removemonitor(t_outlet* o, void* receiver, t_symbol* key, int32_t flags) noexcept
{
    int32_t place = place_of(o, receiver);
    if (place < 0)
        return;
    auto& connection = o->connections.load()->at[place];
    connection.flags &= ~flags;
    if (!connection.monitors)
        return;
    std::erase_if(*connection.monitors, [&](auto& m) { return m.key == key; });
    if (connection.monitors->empty())
        free_monitors(std::exchange(connection.monitors, nullptr));
}

// ---- ends ------------------------------------------------------------------------------------------------------------------------------------

static void end_incoming(t_object* receiver)
{
    auto* incoming = incoming_of(receiver, false);
    while (incoming && !incoming->empty())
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

void t_outlet::closed()
{
    while (auto* receiver = outlet_first_receiver(this))
        disconnect_quietly(this, receiver);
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
