// Converts JUCE's keys and modifiers to those of messages, and back.
#pragma once

#include <kiv/screen.h>

#include <juce_gui_basics/juce_gui_basics.h>

int32_t modifiers_of(juce::ModifierKeys modifiers);
int32_t jkeyboard_getmodifiers_realtime();      // as they are now, not as of the last event

int32_t jkeyboard_keycode_tojuce(int32_t code);
int32_t jkeyboard_keycode_fromjuce(int32_t code);

// The one byte that older boxes know a key by.
int32_t jkeyboard_keypress_tokeycode(const juce::KeyPress& key);
