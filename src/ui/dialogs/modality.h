// What holds for every dialog: it belongs to a window, and what the user types goes into its field.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// The dialog that was open before this one, or else the window that the user works in; null when there is neither. JUCE learns only
// later which window is active, so a dialog is given this one to stand above.
juce::ComponentPeer* parent_of_dialog(const juce::Component* dialog);
juce::Component* window_below_dialog();      // for one that is yet to come

// Makes the dialog's first text field, if it has one, the component that gets the keyboard when the dialog becomes active.
// Asking for the keyboard doesn't do that: the window manager activates the dialog some time after it is shown.
void give_keyboard_to_first_field(juce::Component& dialog);

bool is_dialog_open();      // menus and bubbles don't count
