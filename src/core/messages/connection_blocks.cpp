#include "core/messages/connection_blocks.h"

#include <kiv/cords.h>
#include <kiv/memory.h>

#include <algorithm>
#include <new>
#include <utility>

#include "core/base/collector.h"
#include "core/object/object_range.h"

std::mutex& cord_lock = *new std::mutex;
Connections no_connections {};

static Connections* make_block(int32_t capacity, t_symbol* type)
{
    auto* memory = sysmem_newptr(sizeof(Connections) + capacity * sizeof(Connection));
    return memory ? new (memory) Connections { 0, capacity, type } : nullptr;
}

static Connections* copy_block(const t_outlet* o, int32_t capacity)
{
    auto* copy = make_block(capacity, o->type);
    if (copy) {
        copy->count = int32_t(o->own->count);
        std::copy_n(o->own->at, int32_t(o->own->count), copy->at);
    }
    return copy;
}

static void replace_block(t_outlet* o, Connections* block)
{
    auto* old = std::exchange(o->own, block);
    auto* expected = old;
    o->connections.compare_exchange_strong(expected, block, std::memory_order_release);      // unless it borrows others
    if (old != &no_connections)
        discard(old, sysmem_freeptr);
}

bool append_connection(t_outlet* o, const Connection& connection)
{
    int32_t count = o->own->count;
    if (count == o->own->capacity) {
        auto* larger = copy_block(o, std::max(1, count * 2));
        if (!larger)
            return false;
        replace_block(o, larger);
    }
    o->own->at[count] = connection;
    o->own->count.store(count + 1, std::memory_order_release);
    return true;
}

static int32_t place_of(const t_outlet* o, const void* receiver)
{
    for (int32_t i = o->own->count; i-- > 0;)
        if (o->own->at[i].receiver == receiver)
            return i;
    return -1;
}

static void discard_monitors(const std::vector<Monitor>* monitors)
{
    if (!monitors)
        return;
    --attention;
    discard(
        const_cast<std::vector<Monitor>*>(monitors), [](void* monitors) { delete static_cast<std::vector<Monitor>*>(monitors); });
}

bool remove_connection(t_outlet* o, const t_object* receiver)
{
    int32_t place = place_of(o, receiver);
    if (place < 0)
        return false;
    auto* block = o->own;
    auto* smaller = block->count == 1 ? &no_connections : make_block(block->count - 1, o->type);
    if (!smaller)
        return true;
    auto* monitors = block->at[place].monitors;
    if (smaller != &no_connections) {
        std::copy_n(block->at, place, smaller->at);
        std::copy_n(block->at + place + 1, block->count - place - 1, smaller->at + place);
        smaller->count = block->count - 1;
    }
    replace_block(o, smaller);
    discard_monitors(monitors);
    return true;
}

void remove_all_connections(t_outlet* o)
{
    for (int32_t i = o->own->count; i-- > 0;)
        discard_monitors(o->own->at[i].monitors);
    replace_block(o, &no_connections);
    o->connections = &no_connections;      // also when the outlet has borrowed connections
}

// Changes an outlet's connections in a copy.
template<class Change> static void change_connections(t_outlet* o, Change change)
{
    if (auto* changed = copy_block(o, o->own->count)) {
        change(changed->at);
        replace_block(o, changed);
    }
}

void outlet_sort(t_outlet* o, bool (*comes_before)(t_object* a, t_object* b))
{
    CordGuard guard(cord_lock);
    int32_t count = o->own->count;
    if (count > 1)
        change_connections(o, [&](Connection* first) {
            std::stable_sort(first, first + count, [&](auto& a, auto& b) { return comes_before(b.receiver, a.receiver); });
        });
}

std::vector<t_object*> receivers_of(const t_outlet* o)
{
    CordGuard guard(cord_lock);
    std::vector<t_object*> receivers;
    for (int32_t i = o->own->count; i-- > 0;)
        receivers.push_back(o->own->at[i].receiver);
    return receivers;
}

Connections* lend_connections(t_outlet* o, const t_outlet* from)
{
    CordGuard guard(cord_lock);
    auto* before = o->connections.exchange(from->connections);
    return before == o->own ? nullptr : before;
}

void take_back_connections(t_outlet* o, Connections* before)
{
    CordGuard guard(cord_lock);
    if (is_object(o))
        o->connections = before ? before : o->own;
}

// ---- monitors -----------------------------------------------------------------------------------------------------------

// Gives a connection new flags and monitors. The old list of monitors is not changed, since a send may be notifying them.
template<class Change> static void change_monitors(t_outlet* o, void* receiver, Change change)
{
    CordGuard guard(cord_lock);
    int32_t place = place_of(o, receiver);
    if (place < 0)
        return;
    change_connections(o, [&](Connection* first) {
        auto& connection = first[place];
        auto* before = connection.monitors;
        auto monitors = before ? *before : std::vector<Monitor> {};
        change(connection.flags, monitors);
        connection.monitors = nullptr;
        if (!monitors.empty()) {
            connection.monitors = new std::vector(std::move(monitors));
            ++attention;
        }
        discard_monitors(before);
    });
}

void outlet_addmonitor(t_outlet* o, void* monitor, void* receiver, t_symbol* key, int32_t new_flags) noexcept
{
    change_monitors(o, receiver, [&](uint32_t& flags, std::vector<Monitor>& monitors) {
        flags = new_flags;
        std::erase_if(monitors, [&](auto& m) { return m.key == key; });
        monitors.push_back({ key, static_cast<t_object*>(monitor) });
    });
}

void outlet_removemonitor(t_outlet* o, void* receiver, t_symbol* key, int32_t old_flags) noexcept
{
    change_monitors(o, receiver, [&](uint32_t& flags, std::vector<Monitor>& monitors) {
        flags &= ~old_flags;
        std::erase_if(monitors, [&](auto& m) { return m.key == key; });
    });
}
