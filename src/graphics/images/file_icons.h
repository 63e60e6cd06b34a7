// The icons of file kinds, as lists and menus show them. The icon of a kind is the drawing "filekind_KIND.svg" in the search
// path, made for a square of 16 units; the program's own lie in "interfaces/icons".
#pragma once

#include <kiv/symbol.h>

#include <juce_graphics/juce_graphics.h>

// The icon of a kind as a square image, drawn once for each size. A kind without a drawing has its parent's icon, or else that
// of "file". There is no image for a null or empty kind. Main thread only.
juce::Image filekind_nametoicon(t_symbol* kind, int size = 16);
