// How the pictures that JUCE paints get to the X server: through shared memory, or by the socket where there is none.
#pragma once

void window_pictures_init();      // once the display has been opened
