// What the box "tab" is told. It belongs to the everyday boxes.
#pragma once

#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_tab {

// Called when the mouse goes down, with the name of the chosen tab and the x of its left edge; null when another was pressed.
using PressCallback = void (*)(t_object* tab, t_symbol* name, double x, void* data);

inline constexpr kiv::Message<void(PressCallback callback, void* data)> setdragcallback { sym::setdragcallback };

}
