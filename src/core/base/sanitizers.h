// Sanitizer annotations for memory that we allocate ourselves. In other builds these calls do nothing.
#pragma once

#include <cstddef>

#ifdef __has_feature      // clang's test for a sanitizer
#if __has_feature(address_sanitizer)
#define __SANITIZE_ADDRESS__
#endif
#endif

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/asan_interface.h>
#include <sanitizer/lsan_interface.h>

constexpr bool is_watched = true;
inline void forbid(const void* memory, size_t size) { __asan_poison_memory_region(memory, size); }
inline void permit(const void* memory, size_t size) { __asan_unpoison_memory_region(memory, size); }
inline void watch_for_leaks(const void* memory, size_t size) { __lsan_register_root_region(memory, size); }
inline void watch_for_leaks(bool flag) { flag ? __lsan_enable() : __lsan_disable(); }      // what this thread allocates
#else
constexpr bool is_watched = false;
inline void forbid(const void*, size_t) { }
inline void permit(const void*, size_t) { }
inline void watch_for_leaks(const void*, size_t) { }
inline void watch_for_leaks(bool) { }
#endif
