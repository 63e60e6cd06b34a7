// The system's clipboard for texts. Without a display the program has one of its own.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

void copy_to_clipboard(const juce::String& text);
juce::String clipboard_text();
