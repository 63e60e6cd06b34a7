// The audio engine's thread drives the clocks, and can't wait for the run lock, which the main thread may take again and again, such as
// for each of thousands of boxes that it deletes. A tick that finds it busy is made up for by another thread, which waits in line.
#pragma once

void start_late_ticks(void (*tick)());
void stop_late_ticks();        // the last has come when this returns, unless it is itself what calls
void ask_for_late_tick();      // never waits
