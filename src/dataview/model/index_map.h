// The rows of one section of a data view: their ids in order, and where each stands. An id stands here once, and its place
// is always its index in the order. Any thread may add and delete rows while the main thread looks them up.
#pragma once

#include <optional>
#include <shared_mutex>
#include <span>
#include <unordered_map>
#include <vector>

class IndexMap {
public:
    void append(std::span<void* const> ids);
    int remove(std::span<void* const> ids);      // returns how many of them were there
    void clear();

    // Puts the rows into the given order. Rows that were added meanwhile follow at the end.
    void reorder(std::span<void* const> ids);

    int count() const;
    void* id_at(int index) const;      // null outside of the rows
    std::optional<int> index_of(void* id) const;
    std::vector<void*> ids() const;

private:
    mutable std::shared_mutex m_lock;
    std::vector<void*> m_ids;
    std::unordered_map<void*, int> m_indexes;
};
