// A call that waits for the X server's answer moves the events that came before it into Xlib's own queue. The connection's
// socket then shows nothing of them, so a loop that only polls it would leave them there until the next event comes.
#pragma once

bool serve_held_events();      // true when there were any
