#include "core/messages/connection_blocks.h"

#include <kiv/cords.h>
#include <kiv/memory.h>

#include <algorithm>
#include <cstdint>
#include <new>
#include <span>
#include <unordered_map>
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

// Without what is marked as removed, and without `skipped`.
static Connections* copy_block(const t_outlet* o, int32_t capacity, const Connection* skipped = nullptr)
{
    auto* copy = make_block(capacity, o->type);
    if (copy)
        copy->count = int32_t(std::copy_if(o->own->at, o->own->at + o->own->count, copy->at, [=](auto& connection) {
            return connection.is_there() && &connection != skipped;
        }) - copy->at);
    return copy;
}

// Where the receivers of the outlets that are thinning stand in their blocks, in the order of their addresses. What was appended since
// is missing. Guarded as the connections are.
using Places = std::vector<std::pair<const void*, int32_t>>;
static auto& thinning = *new std::unordered_map<const t_outlet*, Places>;

static void replace_block(t_outlet* o, Connections* block)
{
    if (o->is_thinning)
        thinning[o].clear();
    auto* old = std::exchange(o->own, block);
    auto* expected = old;
    o->connections.compare_exchange_strong(expected, block, std::memory_order_release);      // unless it borrows others
    if (old != &no_connections)
        discard(old, sysmem_freeptr);
    o->removed = 0;
}

bool append_connection(t_outlet* o, const Connection& connection)
{
    if (o->own->count == o->own->capacity) {
        auto* larger = copy_block(o, std::max(1, o->own->count * 2));
        if (!larger)
            return false;
        replace_block(o, larger);
    }
    int32_t count = o->own->count;      // without what was marked as removed
    o->own->at[count] = connection;
    o->own->count.store(count + 1, std::memory_order_release);
    return true;
}

static std::span<const Places::value_type> places_in(const t_outlet* o)
{
    auto& places = thinning[o];
    if (places.empty()) {
        for (int32_t i = 0; i < o->own->count; ++i)
            places.emplace_back(o->own->at[i].receiver, i);
        std::sort(places.begin(), places.end());
    }
    return places;
}

static int32_t place_of(const t_outlet* o, const void* receiver)
{
    auto is_at = [=](int32_t i) { return o->own->at[i].receiver == receiver && o->own->at[i].is_there(); };
    std::span<const Places::value_type> places;
    if (o->is_thinning)
        places = places_in(o);
    for (int32_t i = o->own->count; i-- > int32_t(places.size());)
        if (is_at(i))
            return i;
    auto next = std::upper_bound(places.begin(), places.end(), Places::value_type(receiver, INT32_MAX));
    while (next != places.begin() && (--next)->first == receiver)
        if (is_at(next->second))
            return next->second;
    return -1;
}

bool is_connected(const t_outlet* o, const void* receiver) { return place_of(o, receiver) >= 0; }

static void discard_monitors(const std::vector<Monitor>* monitors)
{
    if (!monitors)
        return;
    --attention;
    discard(
        const_cast<std::vector<Monitor>*>(monitors), [](void* monitors) { delete static_cast<std::vector<Monitor>*>(monitors); });
}

static void end_thinning(t_outlet* o)
{
    if (!std::exchange(o->is_thinning, false))
        return;
    --attention;
    thinning.erase(o);
}

// At the next rest the marked connections go. The outlet's memory can't have gone by then: it would be discarded later.
static void tidy(void* outlet)
{
    CordGuard guard(cord_lock);
    auto* o = static_cast<t_outlet*>(outlet);
    if (!o->is_thinning)
        return;
    if (o->removed > 0) {
        auto* tidied = copy_block(o, o->own->count - o->removed);
        if (!tidied)
            return discard(o, tidy);
        replace_block(o, tidied);
    }
    end_thinning(o);
}

// While an outlet is thinning, all sends look around, and pass over the marked connections. Sends that have begun before notice the new
// block with which it starts.
static void begin_thinning(t_outlet* o)
{
    o->is_thinning = true;
    ++attention;
    discard(o, tidy);
}

bool remove_connection(t_outlet* o, const t_object* receiver)
{
    constexpr int32_t many = 64;
    int32_t place = place_of(o, receiver);
    if (place < 0)
        return false;
    auto* block = o->own;
    auto& connection = block->at[place];
    auto* monitors = connection.monitors;
    int32_t left = block->count - o->removed - 1;
    if (o->is_thinning && left > block->count / 2) {
        connection.remove();
        ++o->removed;
    } else {
        if (left >= many && !o->is_thinning)
            begin_thinning(o);
        if (auto* smaller = left == 0 ? &no_connections : copy_block(o, left, &connection))
            replace_block(o, smaller);
    }
    discard_monitors(monitors);
    return true;
}

void remove_all_connections(t_outlet* o)
{
    for (int32_t i = o->own->count; i-- > 0;)
        if (o->own->at[i].is_there())
            discard_monitors(o->own->at[i].monitors);
    replace_block(o, &no_connections);
    o->connections = &no_connections;      // also when the outlet has borrowed connections
    end_thinning(o);
}

// Changes an outlet's connections in a copy.
template<class Change> static void change_connections(t_outlet* o, Change change)
{
    if (auto* changed = copy_block(o, o->own->count)) {
        change(std::span(changed->at, size_t(changed->count)));
        replace_block(o, changed);
    }
}

void outlet_sort(t_outlet* o, bool (*comes_before)(t_object* a, t_object* b))
{
    CordGuard guard(cord_lock);
    auto is_served_later = [&](auto& a, auto& b) { return comes_before(b.receiver, a.receiver); };
    if (o->removed > 0 || !std::is_sorted(o->own->at, o->own->at + o->own->count, is_served_later))
        change_connections(o, [&](std::span<Connection> all) { std::stable_sort(all.begin(), all.end(), is_served_later); });
}

std::vector<t_object*> receivers_of(const t_outlet* o)
{
    CordGuard guard(cord_lock);
    std::vector<t_object*> receivers;
    for (int32_t i = o->own->count; i-- > 0;)
        if (o->own->at[i].is_there())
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
    if (!is_connected(o, receiver))
        return;
    change_connections(o, [&](std::span<Connection> all) {
        auto& connection = *std::find_if(all.rbegin(), all.rend(), [=](auto& each) { return each.receiver == receiver; });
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
