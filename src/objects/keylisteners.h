// Outlets without an owner through which all keys leave; the boxes that report keys connect their own outlets to them. The
// first box of a class makes its four, the leftmost first here; until then they are null. They are never freed.
#pragma once

#include <kiv/keylistener.h>
#include <kiv/outlet.h>

#include <array>

using KeyOutlets = std::array<t_outlet*, 4>;      // character, platform key, modifiers, key

inline KeyOutlets pressed_key_outlets, released_key_outlets;
