// For whoever draws many small things: those outside of this rectangle need not be drawn.
#pragma once

#include <kiv/jgraphics.h>

t_rect seen_part(t_jgraphics* g);      // in the coordinates in which the next shape is drawn
