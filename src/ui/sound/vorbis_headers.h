// The library that decodes Ogg Vorbis takes room on the stack for as many codes as a file's header announces, and sorts them. Two
// hundred bytes that announce millions would end the program, or keep it busy for minutes.
#pragma once

#include <juce_core/juce_core.h>

bool announces_too_many_codes(juce::InputStream& file);      // also in a part further on, which may have headers of its own
