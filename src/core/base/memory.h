// The pools behind kiv/memory.h. Until utils_init has made them every block comes from the heap; such blocks stay
// valid, since a block knows where it belongs.
#pragma once

#include <atomic>

#include <kiv/lowlevel.h>
#include <kiv/memory.h>

// 1 when the pools could not grow. Whoever loads documents clears it first and looks at it afterwards.
inline std::atomic<int16_t> g_kiv_memislow = 0;

void utils_init();

void sysmem_pool_postcounters();
void sysmem_pool_clearcounters();
