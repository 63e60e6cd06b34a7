// The memory of all objects, and the test whether a word is one. Objects of one size come from chunks that never hold
// anything else, so a stale pointer always meets an object's header, whose magic is 0 by then.
#pragma once

#include <kiv/object.h>

#include "core/base/address_range.h"

extern Range object_range;

// Safe for any word, on any thread, also before start-up. The word may point into a freed object, which the address
// sanitizer must not mind.
[[gnu::no_sanitize_address]] inline bool is_object(const void* word)
{
    return object_range.contains(word) && reinterpret_cast<uintptr_t>(word) % 16 == 0
        && __atomic_load_n(&static_cast<const t_object*>(word)->magic, __ATOMIC_RELAXED) == OBJECT_MAGIC;
}

// Whether an object lived there that has been freed.
inline bool is_gone(const void* word) { return object_range.contains(word) && !is_object(word); }

// Memory for an object of this size, or null. It is not cleared, but its magic is 0: whoever fills it in writes that last.
t_object* take_object_memory(size_t size);
void give_back_object_memory(t_object* object, size_t size);
