// JUCE asks its own list of windows which of them lies uppermost under the pointer: the wheel, hints and drags go there. It notes only
// what the program itself brings to the front, not what the user does with a title bar or Alt+Tab. Here the list follows the window
// manager's. Windows that nobody can see, such as minimized ones, come last. Where there is no window manager, it is the list that counts.
#pragma once

namespace juce {
class Component;
}

void follow_stacking_order();      // once the display has been opened

void put_behind(juce::Component& window, juce::Component& other);      // both are on the desktop
