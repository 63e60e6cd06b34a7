// What the main thread does between the events of its windows: milf_idle (kiv/scheduler.h), called every two milliseconds or
// so. A step that runs events itself, such as a dialog, does not start the service again.
#pragma once

#include <cstdint>

extern uint32_t event_pass;      // tells whether two calls fall into the same pass

void watch_posts();      // called in a class set-up; from then on posted lines are shown
