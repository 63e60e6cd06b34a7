#include "core/object/object_range.h"

#include <sys/mman.h>

#include <mutex>
#include <utility>

#include "core/base/sanitizers.h"

Range object_range;

namespace {

constexpr size_t largest_pooled = 2048;
constexpr size_t page = 4096;
constexpr size_t chunk_size = 1 << 20;
constexpr size_t quarantine = is_watched ? 4096 : 0;      // blocks that wait, so that a stale pointer is caught

// A pool for the objects of one size. Small ones share chunks; each large one has pages of its own. A freed object links to
// the next in its last header word.
class ObjectPool {
public:
    t_object* take(size_t size)
    {
        std::lock_guard lock(m_lock);
        if (m_freed_count <= quarantine)
            return take_new(size);
        auto* object = m_first_freed;
        m_first_freed = static_cast<t_object*>(next(object));
        --m_freed_count;
        return object;
    }

    void give_back(t_object* object)
    {
        std::lock_guard lock(m_lock);
        if (is_watched && m_freed_count > 0)
            next(m_last_freed) = object;      // used again last
        else
            next(object) = std::exchange(m_first_freed, object);
        m_last_freed = object;
        ++m_freed_count;
    }

private:
    static void*& next(t_object* object) { return object->extra; }

    t_object* take_new(size_t size)
    {
        if (m_left < size) {
            static std::mutex range_lock;
            std::lock_guard lock(range_lock);
            static bool is_reserved = object_range.reserve(size_t(64) << 30);
            if (!is_reserved)
                return nullptr;
            auto wanted = size > largest_pooled ? size : chunk_size;
            char* chunk = object_range.open(wanted);
            if (!chunk)
                return nullptr;
            m_next = chunk;
            m_left = wanted;
        }
        char* memory = std::exchange(m_next, m_next + size);
        m_left -= size;
        return reinterpret_cast<t_object*>(memory);
    }

    std::mutex m_lock;
    t_object* m_first_freed = nullptr;
    t_object* m_last_freed = nullptr;
    size_t m_freed_count = 0;
    char* m_next = nullptr;
    size_t m_left = 0;
};

size_t rounded(size_t size)
{
    if (size <= largest_pooled)
        return (size + 15) / 16 * 16;
    size_t step = page;      // few sizes for large objects, so that freed pages find a new use
    while (step * 8 < size)
        step *= 2;
    return (size + step - 1) / step * step;
}

ObjectPool& pool_for(size_t size)
{
    static constinit ObjectPool small[largest_pooled / 16 + 1];
    static constinit ObjectPool large[48][8];
    if (size <= largest_pooled)
        return small[size / 16];
    size_t step = page, level = 0;
    for (; step * 8 < size; step *= 2)
        ++level;
    return large[level][size / step - 1];
}

}

t_object* take_object_memory(size_t size)
{
    size = rounded(size);
    auto* object = pool_for(size).take(size);
    if (!object)
        return nullptr;
    permit(object, size);
    return object;
}

void give_back_object_memory(t_object* object, size_t size)
{
    size = rounded(size);
    __atomic_store_n(&object->magic, 0, __ATOMIC_RELAXED);
    if (size >= 64 * page)
        madvise(reinterpret_cast<char*>(object) + page, size - page, MADV_DONTNEED);
    forbid(reinterpret_cast<char*>(object) + sizeof(t_object), size - sizeof(t_object));
    pool_for(size).give_back(object);
}
