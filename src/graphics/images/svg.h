// Drawings in SVG files that the program shows again and again.
#pragma once

#include <kiv/svg.h>

#include <juce_gui_basics/juce_gui_basics.h>

// The drawing in a file of the search path, read once and kept. Null when there is none: it is looked for again next time.
juce::Drawable* jsvg_getcached(t_symbol* name);
