#include "dataview/model/index_map.h"

#include <algorithm>
#include <mutex>

void IndexMap::append(std::span<void* const> ids)
{
    std::unique_lock lock(m_lock);
    for (auto* id : ids)
        if (id && m_indexes.try_emplace(id, int(m_ids.size())).second)
            m_ids.push_back(id);
}

int IndexMap::remove(std::span<void* const> ids)
{
    std::unique_lock lock(m_lock);
    size_t first = m_ids.size();
    int count = 0;
    for (auto* id : ids) {
        auto known = m_indexes.find(id);
        if (known == m_indexes.end())
            continue;
        first = std::min(first, size_t(known->second));
        m_ids[size_t(known->second)] = nullptr;
        m_indexes.erase(known);
        ++count;
    }
    size_t next = first;
    for (size_t i = first; i < m_ids.size(); ++i)
        if (auto* id = m_ids[i]) {
            m_ids[next] = id;
            m_indexes[id] = int(next++);
        }
    m_ids.resize(next);
    return count;
}

void IndexMap::clear()
{
    std::unique_lock lock(m_lock);
    m_ids.clear();
    m_indexes.clear();
}

void IndexMap::reorder(std::span<void* const> ids)
{
    std::unique_lock lock(m_lock);
    std::vector<void*> all = std::move(m_ids);
    m_ids.clear();
    m_ids.reserve(all.size());
    auto place = [&](void* id) {
        auto known = m_indexes.find(id);
        bool is_placed = known == m_indexes.end() || (size_t(known->second) < m_ids.size() && m_ids[size_t(known->second)] == id);
        if (!is_placed) {
            known->second = int(m_ids.size());
            m_ids.push_back(id);
        }
    };
    std::for_each(ids.begin(), ids.end(), place);
    if (m_ids.size() < all.size())
        std::for_each(all.begin(), all.end(), place);
}

int IndexMap::count() const
{
    std::shared_lock lock(m_lock);
    return int(m_ids.size());
}

void* IndexMap::id_at(int index) const
{
    std::shared_lock lock(m_lock);
    return index >= 0 && size_t(index) < m_ids.size() ? m_ids[size_t(index)] : nullptr;
}

std::optional<int> IndexMap::index_of(void* id) const
{
    std::shared_lock lock(m_lock);
    auto known = m_indexes.find(id);
    return known == m_indexes.end() ? std::nullopt : std::optional(known->second);
}

std::vector<void*> IndexMap::ids() const
{
    std::shared_lock lock(m_lock);
    return m_ids;
}
