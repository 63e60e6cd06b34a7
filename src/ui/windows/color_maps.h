// JUCE makes a color map of 33 KB for each window, and leaves it to the X server until the program ends. Here it goes with its window.
#pragma once

void color_maps_init();      // once the display has been opened
