// The menus' shortcuts come before whatever component has the keyboard.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

void watch_shortcuts();      // from now on

// JUCE reports a change of the focus later, and a busy program may find keys right behind the click that has moved it. In a window
// that was given to this function they are shortcuts all the same.
void follow_focus_at_each_key(juce::Component& window);
