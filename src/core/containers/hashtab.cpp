#include "core/containers/hashtab.h"

#include <kiv/memory.h>
#include <kiv/post.h>

#include <algorithm>
#include <utility>

#include "core/base/collector.h"
#include "core/containers/key_number.h"
#include "core/object/extra.h"
#include "core/object/object_range.h"

namespace {

t_class* entry_class;
std::atomic<int32_t> running_walks;      // over any table

HashtabEntry* new_entry(void* key, void* value)
{
    auto* entry = reinterpret_cast<HashtabEntry*>(object_alloc(entry_class));
    if (entry) {
        entry->key = static_cast<t_symbol*>(key);
        entry->value = static_cast<t_object*>(value);
    }
    return entry;
}

void release(t_object* value, int32_t flags)
{
    if (!value || flags & (OBJPTR_KEEP | OBJPTR_DATA))
        return;
    if (flags & OBJPTR_MEMORY)
        sysmem_freeptr(value);
    else if (is_object(value))
        freeobject(value);
}

// Frees an entry that is in no table any more. Called without the lock: a value may wait for somebody who wants this
// table.
void free_entry(HashtabEntry* entry, int32_t more_flags)
{
    auto* value = entry->value;
    int32_t flags = entry->flags | more_flags;
    write_shared<t_object*>(entry->value, nullptr);
    write_shared(entry->flags, 0);
    release(value, flags);
    if (running_walks.load(std::memory_order_acquire) == 0)
        freeobject(entry);
    else
        discard(entry, freeobject);
}

void notify(t_hashtab* x, t_symbol* message, void* key = nullptr, int32_t entry_flags = 0)
{
    if (extra_of(x) && !((x->flags | entry_flags) & OBJPTR_SILENT))
        object_notify(x, message, key);
}

void remove_all(t_hashtab* x)
{
    std::vector<HashtabEntry*> removed;
    int32_t flags = x->flags;      // read first: freeing a value may free the table
    {
        Access access(x);
        removed = x->in_order();
        for (auto* entry : removed)
            x->unlink(entry);
    }
    for (auto* entry : removed)
        free_entry(entry, flags);
}

// Removes a key. Listeners are notified while the key is still there.
int32_t remove(t_hashtab* x, void* key, int32_t more_flags)
{
    if (!x)
        return -1;
    int32_t flags;
    if (void* value; extra_of(x) && hashtab_lookupflags(x, key, &value, &flags) == 0) {
        notify(x, sym::hashtab_entry_free, key, flags);
        if (!is_object(x))      // a listener freed the table
            return -1;
    }
    HashtabEntry* entry;
    {
        Access access(x);
        entry = x->find(key);
        if (!entry)
            return -1;
        x->unlink(entry);
    }
    free_entry(entry, x->flags | more_flags);
    return 0;
}

}

// ---- entries and buckets: callers hold the lock ------------------------------------------------------------------

t_hashtab::t_hashtab(int32_t wanted_slots)
    : slots(wanted_slots < 1 ? 59 : wanted_slots | 1)
{
}

t_hashtab::~t_hashtab()
{
    if (buckets != few_buckets)
        delete[] buckets;
}

void t_hashtab::closed() { hashtab_clear(this); }

HashtabEntry* t_hashtab::add(void* key, void* value, int32_t entry_flags)
{
    auto* entry = new_entry(key, value);
    if (!entry)
        return nullptr;
    if (count >> (64 - shift) && !is_read_only)
        grow();
    entry->flags = entry_flags;
    entry->table = this;
    entry->number = stores++;
    entry->slot = static_cast<int32_t>(key_number(key) % static_cast<size_t>(slots));
    entry->next = bucket(key);
    __atomic_store_n(&bucket(key), entry, __ATOMIC_RELEASE);
    count.store(count.load(std::memory_order_relaxed) + 1, std::memory_order_relaxed);
    return entry;
}

void t_hashtab::unlink(HashtabEntry* entry)
{
    auto** place = &bucket(entry->key);
    while (*place != entry)
        place = &(*place)->next;
    *place = entry->next;
    write_shared<t_hashtab*>(entry->table, nullptr);
    count.store(count.load(std::memory_order_relaxed) - 1, std::memory_order_relaxed);
}

// Adds buckets. When memory runs out the chains only get longer.
void t_hashtab::grow()
{
    size_t size = size_t(1) << (64 - shift);
    auto** larger = new (std::nothrow) HashtabEntry*[size * 4]();
    if (!larger)
        return;
    auto** old = std::exchange(buckets, larger);
    shift -= 2;
    for (size_t i = 0; i < size; ++i) {
        for (auto* entry = old[i]; entry;) {
            auto* next = entry->next;
            entry->next = std::exchange(bucket(entry->key), entry);
            entry = next;
        }
    }
    if (old != few_buckets)
        delete[] old;
}

std::vector<HashtabEntry*> t_hashtab::in_order() const
{
    std::vector<HashtabEntry*> all;
    all.reserve(static_cast<size_t>(count));
    for (size_t i = 0; i < size_t(1) << (64 - shift); ++i) {
        for (auto* entry = buckets[i]; entry; entry = entry->next)
            all.push_back(entry);
    }
    std::sort(all.begin(), all.end(),
        [](HashtabEntry* a, HashtabEntry* b) { return a->slot != b->slot ? a->slot < b->slot : a->number < b->number; });
    return all;
}

// ---- making and freeing ------------------------------------------------------------------------------------------

t_hashtab* hashtab_new(int32_t slots) noexcept { return kiv::make<t_hashtab>(slots); }

int32_t hashtab_clear(t_hashtab* x) noexcept
{
    if (x) {
        remove_all(x);
        notify(x, sym::hashtab_free);
    }
    return -1;
}

int32_t hashtab_chuck(t_hashtab* x) noexcept
{
    if (x) {
        for (auto* entry : entries(x))
            write_shared<t_object*>(entry->value, nullptr);
        notify(x, sym::hashtab_free);
        object_free(x);
    }
    return -1;
}

// ---- storing -----------------------------------------------------------------------------------------------------

int32_t hashtab_storeflags(t_hashtab* x, void* key, void* value, int32_t flags) noexcept
{
    if (!x)
        return -1;
    t_object* old_value = nullptr;
    int32_t old_flags = x->flags;
    {
        Access access(x);
        if (auto* entry = x->find(key)) {
            old_value = entry->value;
            old_flags |= entry->flags;
            write_shared(entry->value, static_cast<t_object*>(value));
            write_shared(entry->flags, flags);
        } else if (!x->add(key, value, flags)) {
            return -1;
        }
    }
    if (old_value != value)
        release(old_value, old_flags);
    notify(x, sym::hashtab_entry_new, key, flags);
    return 0;
}

int32_t hashtab_store(t_hashtab* x, void* key, void* value) noexcept { return hashtab_storeflags(x, key, value, 0); }

int32_t hashtab_storesym(t_hashtab* x, void* key, t_symbol* value) noexcept
{
    return hashtab_storeflags(x, key, value, OBJPTR_DATA);
}

int32_t hashtab_storelong(t_hashtab* x, void* key, int32_t value) noexcept
{
    return hashtab_storeflags(x, key, reinterpret_cast<void*>(t_word(value)), OBJPTR_DATA);
}

int32_t hashtab_store_safe(t_hashtab* x, void* key, void* value) noexcept
{
    if (!x)
        return -1;
    int32_t flags = 0;
    {
        Access access(x);
        if (auto* entry = x->find(key)) {
            write_shared(entry->value, static_cast<t_object*>(value));
            flags = entry->flags;
        } else if (!x->add(key, value, 0)) {
            return -1;
        }
    }
    notify(x, sym::hashtab_entry_new, key, flags);
    return 0;
}

// ---- looking up --------------------------------------------------------------------------------------------------

int32_t hashtab_lookup(t_hashtab* x, void* key, void* value) noexcept
{
    if (!value)
        return -1;
    t_object* found = nullptr;
    int32_t result = -1;
    if (x) {
        Access access(x);
        if (auto* entry = x->find(key)) {
            found = entry->value;
            result = 0;
        }
    }
    write_word(value, found);
    return result;
}

int32_t hashtab_lookupsym(t_hashtab* x, void* key, t_symbol** value) noexcept { return hashtab_lookup(x, key, value); }

int32_t hashtab_lookuplong(t_hashtab* x, void* key, int32_t* value) noexcept
{
    t_word word;
    int32_t result = hashtab_lookup(x, key, &word);
    *value = static_cast<int32_t>(word);
    return result;
}

int32_t hashtab_lookupentry(t_hashtab* x, void* key, t_hashtab_entry** entry) noexcept
{
    if (!entry)
        return -1;
    *entry = nullptr;
    if (x) {
        Access access(x);
        *entry = x->find(key);
    }
    return *entry ? 0 : -1;
}

int32_t hashtab_lookupflags(t_hashtab* x, void* key, void* value, int32_t* flags) noexcept
{
    if (!value || !flags)
        return -1;
    write_word(value, nullptr);
    *flags = 0;
    if (!x)
        return -1;
    Access access(x);
    auto* entry = x->find(key);
    if (!entry)
        return -1;
    write_word(value, entry->value);
    *flags = entry->flags;
    return 0;
}

int32_t hashtab_getkeyflags(t_hashtab* x, void* key) noexcept
{
    void* value;
    int32_t flags;
    hashtab_lookupflags(x, key, &value, &flags);
    return flags;
}

int32_t hashtab_keyflags(t_hashtab* x, void* key, int32_t flags) noexcept
{
    if (!x)
        return -1;
    Access access(x);
    auto* entry = x->find(key);
    if (!entry)
        return -1;
    write_shared(entry->flags, flags);
    return 0;
}

// ---- removing ----------------------------------------------------------------------------------------------------

int32_t hashtab_delete(t_hashtab* x, void* key) noexcept { return remove(x, key, 0); }

int32_t hashtab_chuckkey(t_hashtab* x, void* key) noexcept { return remove(x, key, OBJPTR_KEEP); }

// ---- walking -----------------------------------------------------------------------------------------------------

Entries::Entries(t_hashtab* table)
{
    running_walks.fetch_add(1, std::memory_order_relaxed);      // seen by whoever removes from the table after us
    if (!table)
        return;
    Access access(table);
    m_entries = table->in_order();
}

Entries::~Entries() { running_walks.fetch_sub(1, std::memory_order_release); }

void Entries::sort(t_hashtab_compare compare)
{
    auto* list = linklist_new();
    for (auto* entry : m_entries)
        linklist_append(list, entry);
    linklist_sort(list, reinterpret_cast<t_linklist_compare>(compare));
    linklist_makearray(list, reinterpret_cast<void**>(m_entries.data()), static_cast<int32_t>(m_entries.size()));
    linklist_chuck(list);
}

int32_t hashtab_getsize(t_hashtab* x) noexcept { return x ? x->count.load(std::memory_order_relaxed) : 0; }

int32_t hashtab_getkeys(t_hashtab* x, int32_t* count, t_symbol*** keys) noexcept
{
    std::vector<t_symbol*> all;
    for (auto* entry : entries(x))
        all.push_back(entry->key);
    auto size = static_cast<int32_t>(all.size());
    if (size == 0) {
        *keys = nullptr;
    } else if (*count <= 0 || !*keys) {
        *keys = static_cast<t_symbol**>(sysmem_newptr(all.size() * sizeof(t_symbol*)));
        *count = size;
    }
    *count = *keys ? std::min(*count, size) : 0;
    std::copy_n(all.begin(), *count, *keys);
    return 0;
}

int32_t hashtab_funall(t_hashtab* x, t_hashtab_function function, void* argument) noexcept
{
    for (auto* entry : entries(x))
        function(entry, argument);
    return 0;
}

int32_t hashtab_funall_sorted(t_hashtab* x, t_hashtab_function function, void* argument, t_hashtab_compare compare) noexcept
{
    Entries all(x);
    all.sort(compare);
    for (auto* entry : all)
        function(entry, argument);
    return 0;
}

int32_t hashtab_findfirst(t_hashtab* x, void* value, t_linklist_function test, void* argument) noexcept
{
    if (!value)
        return -1;
    for (auto* entry : entries(x)) {
        auto* candidate = read_shared(entry->value);
        if (test(candidate, argument)) {
            write_word(value, candidate);
            return 0;
        }
    }
    return -1;
}

static t_word forward(
    t_hashtab_entry* entry, t_symbol* selector, t_word a, t_word b, t_word c, t_word d, t_word e, t_word f, t_word g, t_word h)
{
    auto* value = read_shared(entry->value);
    int32_t flags = read_shared(entry->flags) | hashtab_getflags(read_shared(entry->table));
    if (flags & (OBJPTR_DATA | OBJPTR_MEMORY) || !is_object(value))
        return 0;
    return object_method_imp(value, selector, a, b, c, d, e, f, g, h);
}

int32_t hashtab_methodall_imp(
    t_hashtab* x, t_symbol* selector, t_word a, t_word b, t_word c, t_word d, t_word e, t_word f, t_word g, t_word h) noexcept
{
    for (auto* entry : entries(x))
        forward(entry, selector, a, b, c, d, e, f, g, h);
    return 0;
}

static t_word call_with_value(t_hashtab_entry* entry, t_linklist_function function, void* argument)
{
    auto* value = read_shared(entry->value);
    return is_object(value) ? function(value, argument) : 0;
}

int32_t hashtab_objfunall(t_hashtab* x, t_linklist_function function, void* argument) noexcept
{
    for (auto* entry : entries(x))
        call_with_value(entry, function, argument);
    return 0;
}

t_linklist* hashtab_tolinklist(t_hashtab* x, t_linklist* list) noexcept
{
    for (auto* entry : entries(x)) {
        if (!list)
            list = linklist_new();
        linklist_append(list, read_shared(entry->value));
    }
    return list;
}

void hashtab_print(t_hashtab* x) noexcept
{
    if (!x)
        return;
    Entries all(x);
    int used = 0, total = 0, most = 0;
    for (auto entry = all.begin(); entry != all.end();) {
        int32_t slot = (*entry)->slot;
        int size = 0;
        for (; entry != all.end() && (*entry)->slot == slot; ++entry)
            ++size;
        post("slot[%d] contains %d entries", slot, size);
        ++used;
        total += size;
        most = std::max(most, size);
    }
    post("total size is %d entries", total);
    post("using %d out of %d slots", used, x->slots);
    post("average entries per non-empty slot is %f", used ? double(total) / used : 0.0);
    post("maximum entries in a slot is %d", most);
}

// ---- flags -------------------------------------------------------------------------------------------------------

void hashtab_readonly(t_hashtab* x, int32_t flag) noexcept
{
    if (!x)
        return;
    Locked locked(x->lock);
    x->is_read_only = flag != 0;
}

void hashtab_flags(t_hashtab* x, int32_t flags) noexcept
{
    if (x)
        x->flags = flags;
}

int32_t hashtab_getflags(t_hashtab* x) noexcept { return x ? x->flags.load() : 0; }

// ---- the classes -------------------------------------------------------------------------------------------------

// The free function of entries, for one that is freed directly. The table empties its own entries before it frees them.
static void entry_freed(HashtabEntry* entry)
{
    int32_t flags = entry->flags;
    if (auto* table = entry->table) {
        Access access(table);
        table->unlink(entry);
        flags |= table->flags;
    }
    release(std::exchange(entry->value, nullptr), flags);
}

void hashtab_initclass()
{
    kiv::Class<t_hashtab>("hashtab", sym::nobox)
        .raw<method_true>("class_hashtab")
        .raw<hashtab_store>("store")
        .raw<hashtab_storeflags>("storeflags")
        .raw<hashtab_lookup>("lookup")
        .raw<hashtab_lookupflags>("lookupflags")
        .raw<hashtab_lookupentry>("lookupentry")
        .raw<hashtab_delete>("delete")
        .raw<hashtab_chuckkey>("chuckkey")
        .raw<hashtab_clear>("clear")
        .raw<hashtab_chuck>("chuck")
        .raw<hashtab_getsize>("getsize")
        .raw<hashtab_getkeys>("getkeys")
        .raw<hashtab_findfirst>("findfirst")
        .raw<hashtab_funall>("funall")
        .raw<hashtab_funall_sorted>("funall_sorted")
        .raw<hashtab_objfunall>("objfunall")
        .raw<hashtab_methodall_imp>("methodall")
        .raw<hashtab_tolinklist>("tolinklist")
        .raw<hashtab_keyflags>("keyflags")
        .raw<hashtab_getkeyflags>("getkeyflags")
        .raw<hashtab_readonly>("readonly")
        .raw<hashtab_flags>("flags")
        .raw<hashtab_getflags>("getflags")
        .raw<hashtab_print>("print");

    entry_class = class_new("hashtab_entry", reinterpret_cast<t_method>(new_entry), reinterpret_cast<t_method>(entry_freed),
        sizeof(HashtabEntry), nullptr, ATOM_CANT, 0);
    kiv::Members<HashtabEntry>(entry_class).raw<forward>("forward").raw<call_with_value>("objfun");
}

void register_container_classes()
{
    for (auto* c : { kiv::class_of<t_linklist>, kiv::class_of<t_hashtab>, entry_class })
        class_register(sym::nobox, c);
}
