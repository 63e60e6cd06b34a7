// Assertions of the three rules for threads: what the main thread owns, who may call a box, and the order of locks. A broken rule
// ends the program with a report. They are checked where KIV_CHECK_THREADS is on, as it is with the sanitizers; elsewhere they do
// nothing.
#pragma once

#include "core/base/critical.h"

extern const bool are_thread_rules_checked;

// For whatever touches a window, or a patcher's view.
void assert_main_thread();

// For whoever calls a box: it could be reclaimed under a thread that is at rest. The main thread has its event loop for that.
void assert_in_event();

// For the critical regions, which report what this thread waits for and holds. A lock that is only tried can't deadlock.
void assert_may_wait_for(const t_critical_region& region);
void note_lock_taken(const t_critical_region& region);
void note_lock_released(const t_critical_region& region);
