// The part of kiv/thread.h that is the program's own.
#pragma once

#include <kiv/thread.h>

// Marks the calling thread as one that runs a scheduler; the main thread is never marked.
void mark_scheduler_thread();
