// What a view tells a box, or the object in an object box. Places are in the box's own pixels.
#pragma once

#include <kiv/geometry.h>
#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_box {

using kiv::Message;

// Files that are dropped on it. A box that doesn't answer the first is offered them as a drag of our own.
inline constexpr Message<bool(t_object* view, int32_t count, t_atom* files)> candropfiles { sym::candropfiles };
inline constexpr Message<bool(t_object* view, t_pt place, int32_t count, t_atom* files)> dropfiles { sym::dropfiles };

}
