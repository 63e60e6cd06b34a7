#include "core/objectrange.h"

#include <deque>
#include <mutex>

#include "core/sanitizers.h"

Range object_range;

namespace {

constexpr size_t largest_pooled = 2048;
constexpr size_t chunk_size = 1 << 20;
constexpr size_t quarantine = is_watched ? 4096 : 0;      // blocks that wait, so that a stale pointer is caught

// The objects of one size. Small ones share chunks; each large one has pages of its own.
class ObjectPool {
public:
    char* take(size_t size)
    {
        std::lock_guard lock(m_lock);
        if (m_freed.size() <= quarantine)
            return take_new(size);
        char* memory = is_watched ? m_freed.front() : m_freed.back();
        is_watched ? m_freed.pop_front() : m_freed.pop_back();
        return memory;
    }

    void give_back(char* memory)
    {
        std::lock_guard lock(m_lock);
        m_freed.push_back(memory);
    }

private:
    char* take_new(size_t size)
    {
        if (m_left < size) {
            auto wanted = size > largest_pooled ? size : chunk_size;
            static std::mutex range_lock;
            std::lock_guard lock(range_lock);
            char* chunk = object_range.open(wanted);
            if (!chunk)
                return nullptr;
            m_next = chunk;
            m_left = wanted;
        }
        char* memory = m_next;
        m_next += size;
        m_left -= size;
        return memory;
    }

    std::mutex m_lock;
    std::deque<char*> m_freed;
    char* m_next = nullptr;
    size_t m_left = 0;
};

size_t rounded(size_t size)
{
    if (size <= largest_pooled)
        return (size + 15) / 16 * 16;
    size_t step = 4096;      // few sizes for large objects, so that freed pages find a new use
    while (step * 8 < size)
        step *= 2;
    return (size + step - 1) / step * step;
}

ObjectPool& pool_for(size_t size)
{
    static ObjectPool small[largest_pooled / 16 + 1];
    static ObjectPool large[64][8];
    if (size <= largest_pooled)
        return small[size / 16];
    size_t step = 4096, level = 0;
    for (; step * 8 < size; step *= 2)
        ++level;
    return large[level][size / step - 1];
}

}

t_object* take_object_memory(size_t size)
{
    size = rounded(size);
    char* memory = pool_for(size).take(size);
    if (!memory)
        return nullptr;
    permit(memory, size);
    auto* object = reinterpret_cast<t_object*>(memory);
    __atomic_store_n(&object->magic, OBJECT_MAGIC, __ATOMIC_RELAXED);
    return object;
}

void give_back_object_memory(t_object* object, size_t size)
{
    size = rounded(size);
    __atomic_store_n(&object->magic, 0, __ATOMIC_RELAXED);
    forbid(reinterpret_cast<char*>(object) + 16, size - 16);
    pool_for(size).give_back(reinterpret_cast<char*>(object));
}
