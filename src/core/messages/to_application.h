// What the object of the event loop ("kivapplication") is told.
#pragma once

#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_application {

// Ends the innermost nested run. Without one it ends the program, when that is asked for.
inline constexpr kiv::Message<int32_t(int32_t also_program)> quit { sym::quit };

}
