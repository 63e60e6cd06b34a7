// Drawing a picture pixel for pixel, as the layers of boxes are at each repaint. The result is that of JUCE's `drawImageAt`,
// which builds an edge table for each picture and blends one pixel at a time.
#pragma once

#include <juce_graphics/juce_graphics.h>

void blit(juce::Graphics& target, const juce::Image& image, juce::Point<int> place);
