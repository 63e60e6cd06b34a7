// The library that decodes Ogg Vorbis takes room on the stack for as many codes as a file's header announces, and sorts them. Two
// hundred bytes that announce millions would end the program, or keep it busy for minutes. In a file that holds several sounds it looks for
// the beginning of each, and loses what it knows of them when it is cut off.
#pragma once

#include <juce_core/juce_core.h>

bool asks_too_much_of_decoder(juce::InputStream& file);
