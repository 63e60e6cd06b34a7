// Reads the first picture of a GIF file. JUCE's own reader trusts what the file says and writes past its tables
// when the file lies, so it must not be given one.
#pragma once

#include <juce_graphics/juce_graphics.h>

#include <span>

juce::Image read_gif(std::span<const uint8_t> bytes);      // what is missing at the end stays empty
