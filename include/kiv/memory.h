// Memory that changes hands: who receives a block frees it. Small blocks come from pools with a store for each thread, so
// a pair of calls costs a few nanoseconds; what is larger, and a new chunk for a pool, is asked of the system's heap.
#pragma once

#include <kiv/api.h>

// A block that grows. The handle stays, its data may move with each resizing.
typedef struct t_sysmem_handle {
    char* data;
    size_t length;
    size_t capacity;
    int32_t lock;
}* t_handle;

KIV_BEGIN

void* getbytes(t_word size) noexcept;
void freebytes(void* block, t_word size) noexcept;      // the size is known; it is only asked for by tradition

void* sysmem_newptr(size_t size) noexcept;
void* sysmem_newptrclear(size_t size) noexcept;
void* sysmem_resizeptr(void* block, size_t size) noexcept;
void* sysmem_resizeptrclear(void* block, size_t size) noexcept;
void sysmem_freeptr(void* block) noexcept;
size_t sysmem_ptrsize(const void* block) noexcept;
void sysmem_copyptr(const void* source, void* destination, size_t length) noexcept;

t_handle sysmem_newhandle(size_t size) noexcept;
t_handle sysmem_newhandleclear(size_t size) noexcept;
int32_t sysmem_resizehandle(t_handle h, size_t length) noexcept;
int32_t sysmem_freehandle(t_handle h) noexcept;
size_t sysmem_handlesize(t_handle h) noexcept;
int32_t sysmem_lockhandle(t_handle h, int32_t flag) noexcept;      // only stores the flag; answers the stored one
int32_t sysmem_nullterminatehandle(t_handle h) noexcept;
int32_t sysmem_ptrandhand(const void* source, t_handle h, size_t length) noexcept;      // appends
int32_t sysmem_ptrbeforehand(const void* source, t_handle h, size_t length) noexcept;
int32_t sysmem_appendtexttohandle(const char* text, t_handle h) noexcept;

t_handle newhandle(size_t size) noexcept;
void disposhandle(t_handle h) noexcept;
int32_t growhandle(t_handle h, size_t size) noexcept;

KIV_END
