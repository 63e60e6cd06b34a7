// Floating windows, such as the colour panel, lie above the program's other windows, but not above another program that is in use.
// The window manager knows only windows that are always on top. So they are so while the program has the keyboard.
#pragma once

bool has_keyboard();      // whether any window of the program has it, or a window embedded in one

void watch_floating_windows();
