// The program's clocks in milliseconds, and the thread that refreshes the timer time and, with overdrive on, runs the main
// scheduler. Intervals are measured with raw_time, since any message may set the others.
#pragma once

#include <kiv/scheduler.h>

#include <atomic>

double raw_time();        // never set, and never goes back
double timer_time();      // what the main scheduler goes by, unless the audio engine drives it

inline std::atomic<double> timer_period = 0;      // counts from the timer's next call on; 0 is the usual 1

extern t_takeover takeover;

bool is_overdrive_on();
// Hands the main scheduler's clocks from the main thread to the timer's or the engine's, or back.
void sched_setoverdrive(bool is_on);
