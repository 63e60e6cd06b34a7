// Keeps JUCE's list of screens true while the program runs. JUCE reads it once, and on a projector that is plugged in later,
// menus would open on the old screen, far from the pointer.
#pragma once

void follow_screen_changes();      // once the display has been opened
