// The two layers of a patcher: boxes of the background lie behind all others. A clock may set the flag `background` at any time, and
// the box moves when the main thread comes to it. Until then the order of boxes goes by the layer in which each box still stands.
#pragma once

#include <kiv/jbox.h>

constexpr char IN_BACKGROUND = 4;      // in `boxstate`, beside the others that stand there

inline bool stands_in_background(const t_jbox* b) { return b->boxstate & IN_BACKGROUND; }

inline void enter_layer(t_jbox* b)
{
    b->boxstate = char(b->background ? b->boxstate | IN_BACKGROUND : b->boxstate & ~IN_BACKGROUND);
}
