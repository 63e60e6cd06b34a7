// The collector frees what a send may still be holding: removed cords, freed boxes with their outlets and inlets. Each waits
// until every thread has been at rest since it was discarded, that is, in no send and in no event context.
#pragma once

#include <kiv/memory.h>

#include <cstddef>

// `reclaim` is called once, on the thread that collects, without a lock.
void discard(void* memory, void (*reclaim)(void* memory));

// Reclaims what can be. Never waits and costs one comparison when nothing is there: the event service calls it in each
// pass. Two calls at rest reclaim everything discarded before.
void object_collect();

// For a text, or a list of words, that one thread may be reading while another sets it: it is replaced as a whole, and the old one
// goes when nobody can be reading it any more. Whoever uses it reads the pointer once.
template<class T> T* shared_at(T* const& place) { return __atomic_load_n(&place, __ATOMIC_ACQUIRE); }
template<class T> void replace_shared(T*& place, T* value)
{
    if (auto* old = __atomic_exchange_n(&place, value, __ATOMIC_ACQ_REL))
        discard(old, sysmem_freeptr);
}
