// A reserved part of the address space, opened from its beginning as more is needed and never given back. So one
// comparison shows whether an address lies in it, and its records have numbers that are the same in every run.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

class Range {
public:
    bool reserve(size_t size);
    char* open(size_t size);      // whole pages, zeroed; null when nothing is left. Callers hold a lock of their own

    bool contains(const void* word) const
    {
        return reinterpret_cast<uintptr_t>(word) - m_begin < m_end.load(std::memory_order_acquire) - m_begin;
    }
    size_t offset(const void* word) const { return reinterpret_cast<uintptr_t>(word) - m_begin; }
    char* begin() const { return reinterpret_cast<char*>(m_begin); }

private:
    uintptr_t m_begin = 0;
    std::atomic<uintptr_t> m_end = 0;      // of the opened part
    uintptr_t m_limit = 0;
};
