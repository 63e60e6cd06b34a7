// The collector frees what a send may still be holding: removed cords, freed boxes with their outlets and inlets. Each waits
// until every thread has been at rest since it was discarded, that is, in no send and in no event context.
#pragma once

#include <cstddef>

// `reclaim` is called once, on the thread that collects, without a lock.
void discard(void* memory, void (*reclaim)(void* memory));

// Reclaims what can be. Never waits and costs one comparison when nothing is there: the event service calls it in each
// pass. Two calls at rest reclaim everything discarded before.
void object_collect();
