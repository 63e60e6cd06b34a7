// Memory that processes of the same user share under a name. It lasts until the last of them has closed it.
#pragma once

#include <kiv/api.h>

typedef struct t_sysshmem t_sysshmem;

KIV_BEGIN

// With bit 0 of `access` the memory is only read. A size of 0 opens what another process has made.
int32_t sysshmem_alloc(t_sysshmem** memory, const char* name, int32_t size, int32_t access) noexcept;
int32_t sysshmem_open(t_sysshmem** memory, const char* name, int32_t access) noexcept;
void* sysshmem_getptr(t_sysshmem* memory) noexcept;
int32_t sysshmem_getsize(t_sysshmem* memory) noexcept;
int32_t sysshmem_close(t_sysshmem* memory) noexcept;

KIV_END
