// What an object's inspector is told.
#pragma once

#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_inspector {

inline constexpr kiv::Message<void(t_symbol* attribute)> showrow { sym::showrow };

}
