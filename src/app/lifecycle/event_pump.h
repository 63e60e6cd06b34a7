// The main thread's message loop, and the program's own work in it: a timer asks for the event service every few
// milliseconds, but never while one is still to come. It runs with and without a display.
#pragma once

void kivapplication_initclass();      // makes the object "kivapplication", through which others nest and end the loop

void start_event_timer();
void stop_event_timer();           // no service is asked for afterwards
void request_event_service();      // from any thread: the next service comes at once, not with the timer
void begin_new_services();         // though the present one isn't over

void block_quit_signals();        // before any other thread is started, so that they reach the loop
void unblock_quit_signals();      // for a wait outside of the loop
void heed_quit_signals();         // from now on they ask for the end, in nested loops, too

// Handles waiting events, and waits so many milliseconds at most for one. JUCE's own loop would do the same, but it fails
// when a handler begins another loop, as every menu does, while others are still to be called.
void dispatch_events(int longest_wait);
void run_event_loop();      // until the application is told to quit
