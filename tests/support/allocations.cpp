// The program's own heap functions, which count their calls. A sanitizer has functions of its own, and reports each block to a hook.
#include "support/allocations.h"

#include <cerrno>

static constinit thread_local size_t count = 0;

size_t allocations() { return count; }

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
extern "C" [[gnu::visibility("default")]] void __sanitizer_malloc_hook(const volatile void*, size_t) { ++count; }
#else
extern "C" {
void* __libc_malloc(size_t size);
void* __libc_calloc(size_t number, size_t size);
void* __libc_realloc(void* block, size_t size);
void* __libc_memalign(size_t alignment, size_t size);

void* malloc(size_t size) noexcept
{
    ++count;
    return __libc_malloc(size);
}

void* calloc(size_t number, size_t size) noexcept
{
    ++count;
    return __libc_calloc(number, size);
}

void* realloc(void* block, size_t size) noexcept
{
    ++count;
    return __libc_realloc(block, size);
}

void* aligned_alloc(size_t alignment, size_t size) noexcept
{
    ++count;
    return __libc_memalign(alignment, size);
}

int posix_memalign(void** block, size_t alignment, size_t size) noexcept
{
    *block = aligned_alloc(alignment, size);
    return *block ? 0 : ENOMEM;
}
}
#endif
