#include <kiv/memory.h>

#include <algorithm>
#include <cstring>

namespace {

constexpr size_t least_capacity = 16;
constexpr int32_t locked = 128;

// Whether the last byte in use is a 0.
bool is_terminated(t_handle h) { return h->length > 0 && h->data[h->length - 1] == 0; }

// Lengthens the handle by `length` bytes.
int32_t grow(t_handle h, size_t length) { return length > PTRDIFF_MAX ? -1 : sysmem_resizehandle(h, h->length + length); }

}

t_handle sysmem_newhandle(size_t size) noexcept
{
    auto* h = static_cast<t_handle>(sysmem_newptrclear(sizeof(t_sysmem_handle)));
    if (!h)
        return nullptr;
    h->length = size;
    h->capacity = std::max(size, least_capacity);
    h->data = static_cast<char*>(sysmem_newptr(h->capacity));
    if (h->data)
        return h;
    sysmem_freeptr(h);
    return nullptr;
}

t_handle sysmem_newhandleclear(size_t size) noexcept
{
    auto h = sysmem_newhandle(size);
    if (h)
        memset(h->data, 0, size);
    return h;
}

int32_t sysmem_resizehandle(t_handle h, size_t length) noexcept
{
    if (!h || length > PTRDIFF_MAX)
        return -1;
    if (h->capacity < length) {
        size_t capacity = std::max(h->capacity, least_capacity);
        while (capacity < length)
            capacity *= 2;
        auto* data = static_cast<char*>(sysmem_resizeptr(h->data, capacity));
        if (!data)
            return -1;
        h->data = data;
        h->capacity = capacity;
    }
    h->length = length;
    return h->data ? 0 : -1;
}

int32_t sysmem_freehandle(t_handle h) noexcept
{
    if (h) {
        sysmem_freeptr(h->data);
        *h = {};
        sysmem_freeptr(h);
    }
    return 0;
}

size_t sysmem_handlesize(t_handle h) noexcept { return h ? h->length : 0; }

int32_t sysmem_lockhandle(t_handle h, int32_t flag) noexcept
{
    if (!h)
        return 0;
    int32_t before = h->lock;
    h->lock = flag ? locked : 0;
    return before;
}

int32_t sysmem_nullterminatehandle(t_handle h) noexcept
{
    if (!h)
        return -1;
    if (is_terminated(h))
        return 0;
    if (grow(h, 1) != 0)
        return -1;
    h->data[h->length - 1] = 0;
    return 0;
}

int32_t sysmem_ptrandhand(const void* source, t_handle h, size_t length) noexcept
{
    if (!source || !h || length == 0)
        return -1;
    size_t end = h->length;
    if (grow(h, length) != 0)
        return -1;
    memcpy(h->data + end, source, length);
    h->lock = 0;
    return 0;
}

int32_t sysmem_ptrbeforehand(const void* source, t_handle h, size_t length) noexcept
{
    if (!source || !h || length == 0)
        return -1;
    size_t end = h->length;
    if (grow(h, length) != 0)
        return -1;
    memmove(h->data + length, h->data, end);
    memcpy(h->data, source, length);
    h->lock = 0;
    return 0;
}

int32_t sysmem_appendtexttohandle(const char* text, t_handle h) noexcept
{
    if (!text || !h)
        return -1;
    size_t end = h->length - is_terminated(h);
    size_t size = strlen(text) + 1;
    if (sysmem_resizehandle(h, end + size) != 0)
        return -1;
    memcpy(h->data + end, text, size);
    return 0;
}

t_handle newhandle(size_t size) noexcept { return sysmem_newhandle(size); }

void disposhandle(t_handle h) noexcept { sysmem_freehandle(h); }

int32_t growhandle(t_handle h, size_t size) noexcept { return sysmem_resizehandle(h, size); }
