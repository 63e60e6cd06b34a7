// The display service stands in front of JUCE, which fails in many places where there is no display. With the service
// started, components, windows and popup menus can be made anywhere: without a display they have a screen of 1280 x 800
// that nobody sees, and popup menus close at once. What waits for the user's answer (alerts, dialogs) is to ask
// has_display() first, never JUCE, and to answer "cancelled" when there is none.
#pragma once

void display_init();      // on the main thread, before any use of JUCE other than drawing
bool has_display();
