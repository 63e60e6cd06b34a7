// Whether the mouse pointer is shown at all; the look of the windows goes by it.
#pragma once

inline bool is_pointer_hidden = false;       // by message
inline bool is_pointer_resting = false;      // hidden while the user types

void hide_pointer_until_used();      // until a button is pressed, or the pointer moves more than a little

// For a component that goes while it is dragged past the edges of the screen: JUCE would look at it once more after the movement.
void end_unbounded_drag();

void pointer_init();      // adds the messages; once the kiv object is there
