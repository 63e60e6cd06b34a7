#include <kiv/sysshmem.h>

#include "system/os/shared_segment.h"

struct t_sysshmem {
    std::unique_ptr<SharedSegment> segment;
    int32_t size;
};

int32_t sysshmem_alloc(t_sysshmem** memory, const char* name, int32_t size, int32_t access) noexcept
{
    if (!memory)
        return -1;
    *memory = nullptr;
    if (!name || size < 0)
        return -1;
    auto segment = SharedSegment::open("memory", name, size_t(size), access & 1);
    if (!segment)
        return -1;
    int32_t whole = int32_t(segment->size());
    *memory = new t_sysshmem { std::move(segment), size > 0 ? size : whole };
    return 0;
}

int32_t sysshmem_open(t_sysshmem** memory, const char* name, int32_t access) noexcept
{
    return sysshmem_alloc(memory, name, 0, access);
}

void* sysshmem_getptr(t_sysshmem* memory) noexcept { return memory ? memory->segment->memory() : nullptr; }
int32_t sysshmem_getsize(t_sysshmem* memory) noexcept { return memory ? memory->size : 0; }

int32_t sysshmem_close(t_sysshmem* memory) noexcept
{
    if (!memory)
        return -1;
    delete memory;
    return 0;
}
