// A box's hint in the clue window, which has more space than a tooltip.
#pragma once

struct t_jbox;

void show_hint_as_clue(t_jbox* b);      // a box without a hint leaves the window as it is
