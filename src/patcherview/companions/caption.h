// The caption that a box may show over itself, in a small window that takes no input. There is one at a time.
#pragma once

#include "patcherview/components/box_component.h"

void show_caption(BoxComponent& box);      // asks the box for the text and the place
void hide_caption();
void remove_caption_of(const juce::Component& c);      // of this box, or of any box within the component
