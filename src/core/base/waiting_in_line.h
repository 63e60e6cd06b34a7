// A lock for which a thread waits in line, but not for ever: for whoever may meet a thread that holds it and waits for this one.
#pragma once

#include <kiv/thread.h>

// Waits no longer than these milliseconds. Answers whether the thread is in the region; it leaves it with critical_exit.
bool critical_enter_within(t_critical region, double longest);
