// Hash tables inside the program, which walks one with
//
//     for (auto* entry : entries(table))
//
// The table is unlocked while the loop's body runs. The loop passes over what is stored or removed meanwhile, ends when
// the table itself is freed, and the entry that it stands on stays readable.
#pragma once

#include <kiv/hashtab.h>

#include <vector>

#include "core/base/thread_state.h"
#include "core/containers/linklist.h"

struct HashtabEntry : t_hashtab_entry {
    HashtabEntry* next;      // in its bucket
    uint64_t number;         // of the store that made it
    int32_t slot;
};

// How a walk reads an entry's fields, which another thread may be changing.
template<class T> T read_shared(const T& field) { return __atomic_load_n(&field, __ATOMIC_RELAXED); }
template<class T> void write_shared(T& field, T value) { __atomic_store_n(&field, value, __ATOMIC_RELAXED); }

// The buckets grow by themselves and are found by the bare key, whatever its address in this run. The order of walking
// is that of the declared slots, which comes from key_number, and within a slot that of storing. A read-only table can
// still be added to while others look up, as happens to a class that gets one more attribute: it does not grow then.
struct t_hashtab : kiv::Object {
    static t_hashtab* create(kiv::Optional<int32_t> slots) { return hashtab_new(slots); }
    explicit t_hashtab(int32_t slots);
    ~t_hashtab();
    void closed();

    HashtabEntry* find(const void* key) const
    {
        auto* entry = __atomic_load_n(&bucket(key), __ATOMIC_ACQUIRE);
        while (entry && entry->key != key)
            entry = entry->next;
        return entry;
    }
    HashtabEntry* add(void* key, void* value, int32_t flags);      // null when memory is out
    void unlink(HashtabEntry* entry);
    std::vector<HashtabEntry*> in_order() const;

    HashtabEntry*& bucket(const void* key) const
    {
        return buckets[reinterpret_cast<uintptr_t>(key) * 0x9e3779b97f4a7c15 >> shift];
    }
    void grow();

    HashtabEntry** buckets = few_buckets;
    int shift = 62;
    std::atomic<int32_t> count = 0;
    std::atomic<int32_t> flags = 0;
    std::atomic<bool> is_read_only = false;
    int32_t slots;
    uint64_t stores = 0;
    HashtabEntry* few_buckets[4] = {};      // enough for most tables
    CriticalRegion lock;
};

class Entries {
public:
    class Iterator {
    public:
        Iterator(HashtabEntry* const* place, HashtabEntry* const* end)
            : m_place(place)
            , m_end(end)
        {
            skip_removed();
        }
        HashtabEntry* operator*() const { return *m_place; }
        Iterator& operator++()
        {
            ++m_place;
            skip_removed();
            return *this;
        }
        bool operator==(std::default_sentinel_t) const { return m_place == m_end; }

    private:
        void skip_removed()
        {
            while (m_place != m_end && !read_shared((*m_place)->table))
                ++m_place;
        }

        HashtabEntry* const* m_place;
        HashtabEntry* const* m_end;
    };

    explicit Entries(t_hashtab* table);      // null is an empty one
    ~Entries();
    Entries(const Entries&) = delete;
    Entries& operator=(const Entries&) = delete;

    void sort(t_hashtab_compare compare);
    Iterator begin() const { return Iterator(m_entries.data(), m_entries.data() + m_entries.size()); }
    std::default_sentinel_t end() const { return {}; }

private:
    static std::atomic<uint32_t>& contexts()
    {
        list_this_thread();
        return this_thread.contexts;
    }

    Busy m_busy { contexts() };      // removed entries stay readable while this lives
    std::vector<HashtabEntry*> m_entries;
};

inline Entries entries(t_hashtab* table) { return Entries(table); }

void hashtab_initclass();

// Namespaces are tables themselves, so lists and tables are used before their classes can be registered.
void register_container_classes();
