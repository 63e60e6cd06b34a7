// Events that wait in Xlib's own queue. The connection's socket shows nothing of them, so a loop that only polls it would leave
// them there until the next event comes. They get there in two ways:
// - A call that waits for the X server's answer moves the events that came before it.
// - We hold them back until the key or click before them has had its effect. JUCE takes all events at once, but acts on Return in
//   a field or on a choice in a menu only afterwards. On a busy machine what the user does next would overtake that effect.
#pragma once

void keep_input_in_order();      // once the display has been opened
bool serve_held_events();        // true when there were any whose turn had come
