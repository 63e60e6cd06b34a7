// What the window manager must know of our windows and JUCE doesn't say: that a position is that of the window and not of its
// frame, the program's name and icon, which window a dialog belongs to, and that menus and bubbles leave the keyboard alone. It
// holds for every window, also for those that JUCE makes by itself, since it is added where JUCE calls Xlib.
#pragma once

void native_windows_init();      // once the display has been opened, and before the first window
