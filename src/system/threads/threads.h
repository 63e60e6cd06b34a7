// The part of kiv/thread.h that is the program's own.
#pragma once

#include <kiv/thread.h>

// Whoever runs a scheduler on a thread says so; the main thread is never marked.
void mark_scheduler_thread();
