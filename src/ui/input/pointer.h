// Whether the mouse pointer is shown at all; the look of the windows goes by it.
#pragma once

inline bool is_pointer_hidden = false;

void pointer_init();      // adds the messages; once the kiv object is there
