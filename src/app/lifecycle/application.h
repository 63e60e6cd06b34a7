// The program as a user starts it.
#pragma once

#include "app/lifecycle/single_copy.h"

// The start-up sequence calls its argument before each step.
struct Sequences {
    void (*start_up)(void (*before_step)(const char* name));
    void (*tear_down)();
};

// Opens the documents named and goes on until the program is told to quit, or hands them to the copy that runs already.
// Answers the exit status.
int run_application(const Arguments& arguments, const Sequences& sequences);
