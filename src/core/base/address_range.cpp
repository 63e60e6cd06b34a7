#include "core/base/address_range.h"

#include <sys/mman.h>

#include "core/base/sanitizers.h"

constexpr size_t page = 4096;

bool Range::reserve(size_t size)
{
    for (; size >= 64 << 20; size /= 2) {
        void* begin = mmap(nullptr, size, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
        if (begin == MAP_FAILED)
            continue;
        m_begin = reinterpret_cast<uintptr_t>(begin);
        m_limit = m_begin + size;
        m_end = m_begin;
        return true;
    }
    return false;
}

char* Range::open(size_t size)
{
    size = (size + page - 1) / page * page;
    auto begin = m_end.load(std::memory_order_relaxed);
    auto* memory = reinterpret_cast<char*>(begin);
    if (size > m_limit - begin || mprotect(memory, size, PROT_READ | PROT_WRITE) != 0)
        return nullptr;
    watch_for_leaks(memory, size);
    m_end.store(begin + size, std::memory_order_release);
    return memory;
}
