// The two layers of a patcher: boxes of the background lie behind all others. A clock may set the flag `background` at any time, and
// the box moves when the main thread comes to it. Until then the order of boxes goes by the layer in which each box still stands.
#pragma once

#include "patcher/box/box.h"

inline bool stands_in_background(const t_jbox* b) { return b->boxstate & BOX_IN_BACKGROUND; }

inline void enter_layer(t_jbox* b)
{
    b->boxstate = char(b->background ? b->boxstate | BOX_IN_BACKGROUND : b->boxstate & ~BOX_IN_BACKGROUND);
}
