// The ring of menus that opens at the left edge of a box in an unlocked patcher.
#pragma once

#include <memory>

#include "patcherview/companions/companion.h"

std::unique_ptr<BoxCompanion> make_circle_menu(BoxComponent& box);      // busy while one of its menus is open
int circlemenu_sector(juce::Point<int> way);      // in this direction from the centre; 0 to 5, clockwise from the top
bool circlemenu_inspot(const BoxComponent& box, t_pt place);            // whether the pointer opens it at this canvas point
void circlemenu_painticon(juce::Graphics& g, bool is_highlighted);      // 13 pixels wide and high
