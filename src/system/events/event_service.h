// What the main thread does between the events of its windows: milf_idle (kiv/scheduler.h), called every two milliseconds or
// so. A step of the service that calls it does not start it again, unless it waits for the user.
#pragma once

#include <cstdint>

extern uint32_t event_pass;      // tells whether two calls fall into the same pass
inline bool is_in_service = false;

void watch_posts();      // called in a class set-up; from then on posted lines are shown
