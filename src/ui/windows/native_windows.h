// What the window manager must know of our windows and JUCE doesn't say: that a position is that of the window and not of its
// frame, the program's name and icon, which window a dialog belongs to, and that menus and bubbles leave the keyboard alone. It
// holds for every window, also for those that JUCE makes by itself, since it is added where JUCE calls Xlib.
#pragma once

namespace juce {
class ComponentPeer;
}

void native_windows_init();      // once the display has been opened, and before the first window

// Whether the window manager has maximised a window. JUCE knows only what was asked through it, and nothing of the user's doing.
bool is_maximized(const juce::ComponentPeer& peer);
void set_maximized(const juce::ComponentPeer& peer, bool is_on);
void tell_limits(const juce::ComponentPeer& peer);      // those of its size, which the window manager keeps
