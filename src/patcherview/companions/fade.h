// Lets a component that is about to be deleted seem to fade away.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// Puts a picture of it into the layer, for the time of the preference "patcher_boxfadetime".
void fade_out_picture_of(juce::Component& c, juce::Component& layer);
