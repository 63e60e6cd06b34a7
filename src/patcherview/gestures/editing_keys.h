// The keys that edit an unlocked patcher: arrows, Delete, Help, typing into the selected box, and those that make a box.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class PatcherComponent;

bool handle_editing_key(PatcherComponent& canvas, const juce::KeyPress& key, bool is_repeat);      // true when it was used
