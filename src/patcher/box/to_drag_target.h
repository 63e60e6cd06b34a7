// What a drag asks the box or the patcher under it, and tells it. Places are in the canvas's units.
#pragma once

#include <kiv/jdrag.h>
#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_drag_target {

using kiv::Message;
using kiv::UnnamedMessage;

inline constexpr Message<bool(t_jdrag* drag, t_object* view)> acceptsdrag { sym::acceptsdrag };

using Movement = Message<void(t_jdrag* drag, t_object* view, void* source, double x, double y)>;
inline constexpr Movement dragenter { sym::dragenter }, dragmove { sym::dragmove }, dragexit { sym::dragexit };
inline constexpr Movement dragdrop { sym::dragdrop };

// What is done with each item that is dropped. The target has named it, with its data, when it was asked: see jdrag_add.
inline constexpr UnnamedMessage<void(t_jdrag* drag, int32_t index, t_object* view, void* data)> action;

}
